#include "logging/log_slice.hpp"

#include <fmt/format.h>
#include <algorithm>
#include <fstream>
#include <functional>
#include <optional>

#include "common/text.hpp"

namespace logging {
namespace {

using Redact = std::function<std::string(std::string_view)>;

constexpr size_t none = std::string_view::npos;
constexpr size_t longest_tail = 16384;
constexpr size_t longest_journey = 262144;

// The file before the present one, and then this. Together they are large enough for every copy to be felt.
std::string read_log(const std::filesystem::path& folder) {
    const std::filesystem::path files[] = {folder / "host.log.1", folder / "host.log"};
    const auto size_of = [](const std::filesystem::path& file) -> size_t {
        std::error_code error;
        const auto size = std::filesystem::file_size(file, error);
        return error ? 0 : size;
    };
    std::string log;
    log.reserve(size_of(files[0]) + size_of(files[1]) + std::size(files));
    for (const std::filesystem::path& file : files) {
        const size_t start = log.size();
        log.resize(start + size_of(file));
        std::ifstream input(file);
        input.read(log.data() + start, static_cast<std::streamsize>(log.size() - start));
        log.resize(start + static_cast<size_t>(input.gcount()));
        if (!log.empty() && !log.ends_with('\n')) log += '\n';
    }
    return log;
}

// The end of a text, from the beginning of a line on.
std::string_view tail_at_line(std::string_view text, size_t longest) {
    if (text.size() <= longest) return text;
    const size_t line_end = text.find('\n', text.size() - longest);
    return line_end == none ? "" : text.substr(line_end + 1);
}

bool ends_within_private_key(std::string_view text) {
    constexpr size_t longest_key = 65536;  // one that never ends hides no more than that
    text.remove_prefix(text.size() - std::min(text.size(), longest_key));
    size_t marker = none;
    for (const std::string_view end : {"PRIVATE KEY-----", "PRIVATE KEY BLOCK-----"})
        if (const size_t at = text.rfind(end); at != none && (marker == none || at > marker)) marker = at;
    const size_t start = marker == none ? none : text.rfind("-----", marker);
    return start != none && text.substr(start).starts_with("-----BEGIN ");
}

// A secret may take several lines, or stand on the one below its name. Where it begins above the text it is hidden,
// too.
std::string redact_below(std::string_view above, std::string_view text, const Redact& redact) {
    if (ends_within_private_key(above)) return redact("-----BEGIN PRIVATE KEY-----" + std::string(text));
    above = common::trim_end(above);
    const std::string_view last_line = above.substr(above.rfind('\n') + 1);
    const std::string redacted = redact(std::string(last_line) + "\n" + std::string(text));
    return redacted.substr(std::min(redacted.find('\n'), redacted.size() - 1) + 1);
}

// Where the last piece of a text begins that may be redacted for itself. Many small pieces are done sooner than a large
// one.
size_t find_piece(std::string_view text) {
    for (size_t size = 16384;; size *= 2) {
        const size_t start = text.size() - tail_at_line(text, size).size();
        if (start == 0 || (start < text.size() && !ends_within_private_key(text.substr(0, start)))) return start;
    }
}

std::string_view first_word(std::string_view text) {
    const auto words = common::words(text);
    return words.empty() ? "" : words.front();
}

// Leaves out what pages say about their events and errors.
std::string compact_log_line(std::string_view line) {
    constexpr std::string_view event = "ui: ", error = "webview[", error_end = "]: ";
    const auto begins_with = [&](std::string_view mark) {
        const size_t at = line.find(mark);  // "[time] [stream] " may stand before it
        return at == 0 || (at != none && line.substr(0, at).ends_with("] ")) ? at : none;
    };
    if (const size_t at = begins_with(event); at != none) {
        const size_t head = at + event.size();
        return std::string(line.substr(0, head)).append(first_word(line.substr(head)));
    }
    const size_t at = begins_with(error);
    const size_t end = at == none ? none : line.find(error_end, at);
    if (end == none) return std::string(line);
    const size_t head = end + error_end.size();
    std::string compact(line.substr(0, head));
    const auto words = common::words(line.substr(head));
    for (size_t i = 0; i < words.size(); ++i) {
        constexpr std::string_view repeats = "repeats=";
        const std::string_view count = words[i].substr(std::min(words[i].size(), repeats.size()));
        const bool is_count =
            words[i].starts_with(repeats) && !count.empty() && count.find_first_not_of("0123456789") == none;
        if (i == 0) compact += words[i];
        if (i > 0 && is_count) compact.append(" ").append(words[i]);
    }
    return compact;
}

std::string read_tail(const std::filesystem::path& folder, const Redact& redact) {
    const std::string log = read_log(folder);
    const std::string_view tail = tail_at_line(log, longest_tail);
    std::string compact;
    for (const std::string_view line : common::lines(tail)) compact += compact_log_line(line) + "\n";
    const std::string_view above = std::string_view(log).substr(0, log.size() - tail.size());
    return std::string(tail_at_line(redact_below(above, compact, redact), longest_tail));
}

// From the first line that carries the journey's mark to the last; none when there is none.
struct Stretch {
    size_t start;
    size_t end;
};
std::optional<Stretch> find_journey(std::string_view log, const std::string& mark) {
    const auto line_around = [&](size_t at) -> Stretch {
        return {log.rfind('\n', at) + 1, std::min(log.find('\n', at), log.size())};
    };
    const auto is_marked = [&](const Stretch& line) {
        const std::string_view text = log.substr(line.start, line.end - line.start);
        return text.contains("onb: ") && std::ranges::count(common::words(text), mark) > 0;
    };
    size_t first = log.find(mark);
    while (first != none && !is_marked(line_around(first))) first = log.find(mark, line_around(first).end);
    if (first == none) return std::nullopt;
    size_t last = log.rfind(mark);
    while (!is_marked(line_around(last))) last = log.rfind(mark, line_around(last).start - 1);
    return Stretch{line_around(first).start, line_around(last).end};
}

std::string read_journey(const std::filesystem::path& folder, std::string_view id, const Redact& redact) {
    if (common::words(id).size() != 1) return "";
    const std::string file = read_log(folder);
    const auto journey = find_journey(file, "j=" + std::string(id));
    if (!journey) return "";
    std::string_view log = std::string_view(file).substr(0, journey->end + 1);
    // Of a long journey only the end is wanted.
    std::string text;
    while (log.size() > journey->start && text.size() <= longest_journey) {
        const size_t start = std::max(journey->start, find_piece(log));
        text.insert(0, redact_below(log.substr(0, start), log.substr(start), redact));
        log = log.substr(0, start);
    }
    return std::string(tail_at_line(text, longest_journey));
}

}  // namespace

LogSlice read_log_slice(const Redaction& redaction, const std::filesystem::path& folder, std::string_view journey_id,
                        const std::filesystem::path& home) {
    std::vector<std::string> variants = home_path_variants(home);
    // Folders elsewhere may have the user's name, too.
    if (home.parent_path() != home.root_path()) variants.push_back(fmt::format("/{}/", home.filename().string()));
    const auto redact = [&](std::string_view text) { return redaction.redact_diagnostics_text(text, variants); };
    const std::string_view id = common::trim(journey_id);
    if (id.empty()) return {"tail", read_tail(folder, redact)};
    return {"journey", read_journey(folder, id, redact)};
}

}  // namespace logging
