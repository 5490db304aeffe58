#include "logging/redaction.hpp"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "common/bug.hpp"
#include "common/digest.hpp"
#include "common/text.hpp"
#include "logging/page_text.hpp"

namespace logging {
namespace {

constexpr std::string_view mark = "«redacted»";

constexpr std::string_view keywords[] = {"token",       "secret",        "key",    "password", "passwd", "credential",
                                         "credentials", "authorization", "auth",   "jwt",      "cookie", "session",
                                         "tokens",      "passphrase",    "apikey", "pwd"};
constexpr std::string_view schemes[] = {"basic", "bearer", "digest"};

enum CharacterClass : uint8_t {
    letter = 1,
    digit = 2,
    key = 4,
    word = 8,
    opener = 16,
    quote = 32,
    value_end = 64,
    before_value = 128
};

constexpr auto character_classes = [] {
    std::array<uint8_t, 256> classes{};
    const auto add = [&](std::string_view characters, int flags) {
        for (const char c : characters) classes[static_cast<unsigned char>(c)] |= flags;
    };
    add("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ", letter | key | word);
    add("0123456789", digit | key | word);
    add("-._", key | word);
    add("+", word);
    add("(<[{\\", opener);
    add("\"'`", quote | value_end);
    add("),;>]}", value_end);
    add("=:-%", before_value);
    return classes;
}();

bool is(char c, int classes) { return character_classes[static_cast<unsigned char>(c)] & classes; }

// Compares with a text that is in lower case already, without making copies.
bool equals_lower(std::string_view text, std::string_view lower) {
    return std::ranges::equal(text, lower, {}, [](char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; });
}

size_t skip(std::string_view text, size_t at, int classes) {
    while (at < text.size() && is(text[at], classes)) ++at;
    return at;
}

// The bytes of the blank that starts here, 0 when there is none.
size_t blank_size(std::string_view text, size_t at) {
    if (at == text.size()) return 0;
    const auto byte = static_cast<unsigned char>(text[at]);
    if (byte < 0x80) return common::is_blank(byte);
    const common::Character character = common::first_character(text.substr(at));
    return common::is_blank(character.code) ? character.size : 0;
}

size_t skip_blanks(std::string_view text, size_t at) {
    while (const size_t size = blank_size(text, at)) at += size;
    return at;
}

size_t find_value_end(std::string_view text, size_t at) {
    while (at < text.size() && !is(text[at], value_end) && !blank_size(text, at)) ++at;
    return at;
}

// Where the text ends that a quote began. One that never closes was cut off: all the rest of it may be secret.
size_t find_closing_quote(std::string_view text, size_t opening) {
    const bool is_escaped = opening > 0 && text[opening - 1] == '\\';  // JSON within a quoted text
    for (size_t at = opening + 1; at < text.size(); ++at) {
        if (text[at] == text[opening]) return at;
        if (text[at] != '\\') continue;
        if (is_escaped && text.substr(at + 1).starts_with(text[opening])) return at;
        ++at;
    }
    return text.size();
}

bool is_scheme(std::string_view word) {
    return std::ranges::any_of(schemes, [&](auto scheme) { return equals_lower(word, scheme); });
}

// Copies a text, with the mark in place of what is hidden.
class MaskedCopy {
public:
    explicit MaskedCopy(std::string_view text) : text_(text) { copy_.reserve(text.size() + mark.size()); }

    void hide(size_t start, size_t end) {
        copy_ += text_.substr(copied_, start - copied_);
        copy_ += mark;
        copied_ = end;
    }
    std::string finish() {
        copy_ += text_.substr(copied_);
        return std::move(copy_);
    }

private:
    const std::string_view text_;
    size_t copied_ = 0;
    std::string copy_;
};

// "token", "access_token", "x-api-key" and "apiKey", but not "monkey".
bool is_secret_key(std::string_view key) {
    if (key == "room-gemini-key") return false;  // the subject of lines that say what came of it
    return std::ranges::any_of(keywords, [&](std::string_view keyword) {
        if (key.size() < keyword.size()) return false;
        const std::string_view end = key.substr(key.size() - keyword.size());
        if (!equals_lower(end, keyword)) return false;
        if (key.size() == keyword.size() || (end[0] >= 'A' && end[0] <= 'Z')) return true;
        const char before = key[key.size() - keyword.size() - 1];
        return before == '-' || before == '.' || before == '_';
    });
}

std::string_view key_before(std::string_view text, size_t separator) {
    size_t end = separator;
    while (end > 0 && std::string_view(" \"'\\").contains(text[end - 1])) --end;
    size_t start = end;
    while (start > 0 && is(text[start - 1], key)) --start;
    return text.substr(start, end - start);
}

struct Span {
    size_t start = 0;
    size_t end = 0;
};

// The secret itself: without the blanks, brackets, quotes, type name ("Some(") and authorization scheme before it.
Span find_value(std::string_view text, size_t at) {
    std::optional<size_t> opening_quote;
    for (size_t before = std::string_view::npos; before != at;) {
        before = at;
        at = skip_blanks(text, at);
        if (!opening_quote) {
            const size_t wrapper = skip(text, at, key);
            if (wrapper > at && wrapper < text.size() && text[wrapper] == '(') at = wrapper + 1;
            at = skip(text, at, opener);
            if (at < text.size() && is(text[at], quote)) opening_quote = at++;
        }
        const size_t scheme = skip(text, at, letter);
        if (is_scheme(text.substr(at, scheme - at)) && blank_size(text, scheme)) at = scheme;
    }
    return {at, opening_quote ? find_closing_quote(text, *opening_quote) : find_value_end(text, at)};
}

// "?code=abc" in an address, though "code=5" is none elsewhere.
bool is_secret_parameter(std::string_view text, std::string_view key) {
    return key.data() > text.data() && std::string_view("?&#").contains(key.data()[-1]) && is_secret_query_key(key);
}

// "ann:password" in "https://ann:password@example.org/".
Span find_user_information(std::string_view text, size_t start) {
    size_t end = start;
    for (size_t at = start; at < text.size() && !std::string_view("/?#\"<>").contains(text[at]); ++at) {
        if (text[at] == '@') end = at;
        if (blank_size(text, at)) break;
    }
    return {start, end};
}

// "abc" in "--token abc".
Span find_option_value(std::string_view text, size_t at) {
    if (!text.substr(at).starts_with("--") || (at > 0 && is(text[at - 1], key))) return {};
    const size_t start = at + 2;
    const size_t end = skip(text, start, key);
    if (!blank_size(text, end) || !is_secret_key(text.substr(start, end - start))) return {};
    const Span value = find_value(text, end);
    return text.substr(value.start).starts_with('-') ? Span() : value;  // the next option
}

// "abc" in "?next=%2F%3Ftoken%3Dabc", an address within another.
Span find_escaped_value(std::string_view text, size_t at) {
    if (!equals_lower(text.substr(at, 3), "%3d")) return {};
    std::string_view key = key_before(text, at);
    const bool is_parameter = text.substr(0, key.data() - text.data()).ends_with('%') && key.size() > 2;
    if (is_parameter) key.remove_prefix(2);  // of the escape before it
    return is_secret_key(key) || (is_parameter && is_secret_query_key(key)) ? find_value(text, at + 3) : Span();
}

// What the character at this place makes a secret; it may be empty.
Span find_secret(std::string_view text, size_t at) {
    if (text[at] == '-') return find_option_value(text, at);
    if (text[at] == '%') return find_escaped_value(text, at);
    if (text.substr(at).starts_with("://"))
        if (const Span user = find_user_information(text, at + 3); user.end > user.start) return user;
    const std::string_view key = key_before(text, at);
    return is_secret_key(key) || is_secret_parameter(text, key) ? find_value(text, at + 1) : Span();
}

// "channel-credentials: Done", which says what became of them.
bool is_outcome(std::string_view value) {
    constexpr std::string_view outcomes[] = {"Done", "NotFound", "Failed", "NotRun", "Skipped", "Kept"};
    return std::ranges::find(outcomes, value) != std::end(outcomes);
}

std::string hide_named_secrets(std::string_view text) {
    MaskedCopy copy(text);
    for (size_t at = 0; at < text.size(); ++at) {
        if (!is(text[at], before_value)) continue;
        const Span value = find_secret(text, at);
        if (value.start == value.end || is_outcome(text.substr(value.start, value.end - value.start))) continue;
        copy.hide(value.start, value.end);
        at = value.end - 1;
    }
    return copy.finish();
}

bool holds_keyword(std::string_view line) {
    const std::string lower = common::lower_ascii(line);
    return std::ranges::any_of(keywords, [&](auto keyword) { return lower.contains(keyword); });
}

constexpr size_t shortest_random_word = 40;

bool looks_random(std::string_view word) {
    const auto holds = [&](CharacterClass wanted) {
        return std::ranges::any_of(word, [&](char c) { return is(c, wanted); });
    };
    return word.size() >= shortest_random_word && holds(digit) && holds(letter);
}

bool is_commit_id(std::string_view word) {
    return word.size() == shortest_random_word &&
           word.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos;
}

// Letters among digits among letters, as they come out of a machine: "abc123xyz", though not "missing-python3".
bool looks_made(std::string_view word) {
    int changes = 0;
    for (size_t at = 1; at < word.size(); ++at)
        changes +=
            (is(word[at - 1], letter) && is(word[at], digit)) || (is(word[at - 1], digit) && is(word[at], letter));
    return word.size() >= 8 && changes >= 2;
}

// "code=abc123xyz" and "the API key is abc123", though not "exit code=5" or "the API key is missing".
bool is_told_before(std::string_view text, size_t at) {
    constexpr std::string_view verb = " is ";
    constexpr size_t enough = 64;  // to know it by
    std::string_view before = text.substr(0, at), value = text.substr(at, enough);
    if (before.ends_with('"')) before.remove_suffix(1);
    const bool is_code = before.ends_with("code=");
    if (!is_code && !before.ends_with(verb)) return false;
    value = value.substr(0, find_value_end(value, 0));
    if (is_code) return looks_made(value);
    return value.size() >= 6 && std::ranges::any_of(value, [](char c) { return is(c, digit); }) &&
           is_secret_key(key_before(text, before.size() - verb.size()));
}

std::string hide_tokens(std::string_view text, std::string_view line, const std::vector<std::string>& prefixes) {
    MaskedCopy copy(text);
    std::optional<bool> speaks_of_secrets;  // known once there is a commit id, which stays in other lines
    const auto is_token = [&](std::string_view word) {
        // The first character alone rules out most prefixes at once.
        const auto is_prefix = [&](const auto& prefix) { return word[0] == prefix[0] && word.starts_with(prefix); };
        if (std::ranges::any_of(prefixes, is_prefix)) return true;
        if (!looks_random(word)) return false;
        if (!is_commit_id(word)) return true;
        if (!speaks_of_secrets) speaks_of_secrets = holds_keyword(line);
        return *speaks_of_secrets;
    };
    for (size_t at = 0; at < text.size();) {
        size_t end = skip(text, at, word);
        if (end > at && is_told_before(text, at))
            copy.hide(at, end = find_value_end(text, end));
        else if (end - at >= 3 && is_token(text.substr(at, end - at)))
            copy.hide(at, end);
        at = end + 1;
    }
    return copy.finish();
}

std::string hide_values_of_schemes(std::string_view text) {
    MaskedCopy copy(text);
    for (size_t at = 0; at < text.size();) {
        const size_t word_end = skip(text, at, letter);
        if (is_scheme(text.substr(at, word_end - at)) && blank_size(text, word_end)) {
            const size_t start = skip_blanks(text, word_end);
            const size_t end = find_value_end(text, start);
            if (end > start) copy.hide(start, end);
            at = end;
        } else {
            at = skip(text, word_end, key) + 1;
        }
    }
    return copy.finish();
}

std::string hash_tag(std::string_view text) { return common::sha256_hex(text).substr(0, 8); }

// The engine's own \s and \w know only ASCII. They stand in brackets here, and are spelled out.
std::string with_unicode_classes(std::string pattern) {
    pattern = common::replace_all(std::move(pattern), R"(\s)", R"(\pZ\t-\r\x{85})");
    return common::replace_all(std::move(pattern), R"(\w)", R"(\pL\pM\pN_)");
}

// Also behind a type name ("Some("), within quoted JSON, or cut off before its closing quote.
constexpr char quoted_text[] =
    R"((?:[\w.-]+\()?(?:\\"(?:[^"\\\n]|\\[^"\n])*(?:\\")?|"(?:[^"\\\n]|\\.)*"?|'(?:[^'\\\n]|\\.)*'?|`[^`\n]*`?))";

// What programs ask for in other languages.
constexpr char passwords_elsewhere[] =
    "passwort|kennwort|wachtwoord|mot de passe|contraseña|senha|hasło|пароль|密码|密碼|パスワード|비밀번호";

// Of the host log, when the value stands on the line below its name.
constexpr char line_head[] = R"((?:\[[0-9TZ:.-]+\] \[[a-z]+\] +)?)";

// A password as a part of an address: twenty letters and digits on end, and not letters alone.
std::string random_part() {
    std::vector<std::string> patterns;
    for (int letters = 0; letters < 20; ++letters)
        patterns.push_back(fmt::format("[A-Za-z]{{{}}}[0-9][A-Za-z0-9]{{{},}}", letters, 19 - letters));
    return "[A-Za-z0-9_-]*?(?:" + common::join(patterns, "|") + "|[A-Za-z]{20,}[0-9])";
}

std::string any_of(const std::vector<std::string>& texts) {
    std::vector<std::string> patterns;
    for (const std::string& text : texts) patterns.push_back(re2::RE2::QuoteMeta(text));
    return common::join(patterns, "|");
}

struct Rule {
    re2::RE2 pattern;
    std::string_view replacement;
    bool keeps_first_group = false;
    std::optional<int> hashed_group = {};  // whose hash follows the replacement
};

bool is_hash_of(std::string_view text, std::string_view prefix) {
    return text.size() == prefix.size() + 8 && text.starts_with(prefix) &&
           text.find_first_not_of("0123456789abcdef", prefix.size()) == std::string_view::npos;
}

std::string replace_matches(const Rule& rule, const std::string& text) {
    std::array<re2::StringPiece, 3> groups;  // a newer RE2 has a string view of its own
    const auto text_of = [&](int group) { return std::string_view(groups[group].data(), groups[group].size()); };
    const int group_count = rule.pattern.NumberOfCapturingGroups() + 1;
    std::string result;
    size_t copied = 0;
    while (rule.pattern.Match(text, copied, text.size(), re2::RE2::UNANCHORED, groups.data(), group_count)) {
        const size_t start = groups[0].data() - text.data();
        result.append(text, copied, start - copied);
        copied = start + groups[0].size();
        if (rule.keeps_first_group) result += text_of(1);
        const std::string_view hashed = rule.hashed_group ? text_of(*rule.hashed_group) : "";
        if (is_hash_of(hashed, rule.replacement)) {  // a text that is redacted twice keeps its hashes
            result += hashed;
            continue;
        }
        result += rule.replacement;
        if (rule.hashed_group) result += hash_tag(common::percent_decode(hashed));
    }
    return result.append(text, copied);
}

}  // namespace

struct Redaction::Rules {
    explicit Rules(const std::vector<std::string>& token_prefixes)
        : colours{R"(\x1b\[[0-?]*[ -/]*[@-~])", ""},
          list{
              {R"((?s)-----BEGIN [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----.*?)"
               R"((?:-----END [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----|\z))",
               "[REDACTED PRIVATE KEY]"},
              {with_unicode_classes(R"((?i)(authorization\\?["']?[\s]*[:=][\s]*)(?:)" + std::string(quoted_text) +
                                    R"(|digest[\s][^\n]+|(?:bearer[\s]+|basic[\s]+)?[^\s,;]+))"),
               "[REDACTED]", true},
              {R"((?i)(\bcookie: *)[^\s"'][^\n"']*)", "[REDACTED]", true},
              {with_unicode_classes(R"((?i)((?:token|secret|password|api[ _-]?key|cookie|credential|)" +
                                    std::string(passwords_elsewhere) + R"()[\w.-]*\\?["']?[\s]*[:=：][\s]*)" +
                                    std::string(line_head) + ")(?:" + std::string(quoted_text) + R"(|[^\s,;}]+))"),
               "[REDACTED]", true},
              {R"(\b(?:)" + any_of(token_prefixes) + R"()[A-Za-z0-9=_-]+)", "[REDACTED]"},
              {R"(\beyJ[A-Za-z0-9_-]+\.[A-Za-z0-9_-]+\.[A-Za-z0-9_-]+)", "[REDACTED JWT]"},
              {R"((?i)(\bcurl (?:[^\n|;]*? )?(?:-[a-z]*u|--(?:proxy-)?user)[ =]*))"
               R"((?:"[^"\n]*"|'[^'\n]*'|[^\s:]+:[^\s]+))",
               "[REDACTED]", true},
              {with_unicode_classes("(https?://[^\\s?#]*?/)" + random_part() + "[^\\s?#\"'<>),;]*"), "[REDACTED]",
               true},
              {with_unicode_classes(R"((https?://[^\s?#]+)[?#][^\s]*)"), "[REDACTED QUERY]", true},
              // A shell's prompt: "ann@host:~/src$" or "[ann@host src]$".
              {with_unicode_classes(R"([\w.-]+@[\w.-]+:[~/][^\s$#]*[$#]|\[[\w.-]+@[\w.-]+ [^\]\n]+\][$#])"), "[USER]$"},
              {with_unicode_classes(R"((?i)\b(handle[\s]*[:=][\s]*)([^\s,;}]+))"), "agent-", true, 2},
              {with_unicode_classes(R"([\w.%+-]+(?:@|%40)[\w.-]+\.[\pL]{2,})"), "[EMAIL]"},
              {R"((?:@|%40)[A-Za-z0-9._=/+\-]+(?::|%3[Aa])[A-Za-z0-9.\-]+(?::\d+)?)", "@agent-", false, 0},
              {R"((/(?:home|Users|media)/)[^/\s:'"]+)", "[USER]", true},
          },
          of_crashes{
              {with_unicode_classes(R"((?:/private)?/(?:Users|home)/[^/\s:'"]+)"), "~"},
              {with_unicode_classes(R"((?i)\b[A-Z]:[\\/]+Users[\\/]+[^\\/\s:'"]+)"), "~"},
              {R"([!$#][A-Za-z0-9._=/+\-]+:[A-Za-z0-9.\-]+(?::\d+)?|\$[A-Za-z0-9_+\-]{20,})", "{matrix_id}"},
          } {
        for (const std::span<const Rule> rules : {std::span<const Rule>(list), std::span<const Rule>(of_crashes)})
            for (const Rule& rule : rules)
                if (!rule.pattern.ok()) common::bug("static pattern");
    }

    const Rule colours;
    const Rule list[14];
    const Rule of_crashes[3];
};

Redaction::Redaction(const std::string& cloud_token_prefix)
    : token_prefixes_{"sk-",         "sk_",   "pk_live_",        "rk_live_", "ghp_", "gho_", "ghu_", "ghs_",
                      "github_pat_", "xoxb-", "xoxp-",           "xoxa-",    "AIza", "AKIA", "ASIA", "ya29.",
                      "glpat-",      "syt_",  cloud_token_prefix},
      rules_(std::make_unique<Rules>(token_prefixes_)) {}

Redaction::~Redaction() = default;

std::string Redaction::applog_redact(std::string_view line) const {
    return hide_values_of_schemes(hide_tokens(hide_named_secrets(line), line, token_prefixes_));
}

std::string Redaction::redact_diagnostics_text(std::string_view text, std::vector<std::string> home_variants) const {
    std::string result = replace_matches(rules_->colours, common::to_utf8(text));
    // Before a rule takes a part of it, for it may have blanks.
    std::ranges::sort(home_variants, std::ranges::greater(), &std::string::size);
    for (const std::string& home : home_variants) result = common::replace_all(std::move(result), home, "~");
    for (const Rule& rule : rules_->list) result = replace_matches(rule, result);
    return common::strip_control_chars(result, "\t\n");
}

std::string Redaction::redact_crash_text(std::string_view text, const std::vector<std::string>& home_variants,
                                         size_t limit) const {
    std::string result = redact_diagnostics_text(common::first_characters(text, 4 * limit), home_variants);
    for (const Rule& rule : rules_->of_crashes) result = replace_matches(rule, result);
    return cap(common::strip_control_chars(result), limit);
}

namespace {

std::string in_url(const std::string& path) {
    return common::replace_all(common::percent_encode_component(path), "%2F", "/");
}

std::string in_ascii_json(std::string_view text) {
    std::string result;
    while (!text.empty()) {
        const common::Character character = common::first_character(text);
        const uint32_t code = character.code;
        if (code < 0x80)
            result += static_cast<char>(code);
        else if (code < 0x10000)
            result += fmt::format("\\u{:04x}", code);
        else
            result += fmt::format("\\u{:04x}\\u{:04x}", 0xD7C0 + (code >> 10), 0xDC00 + (code & 0x3FF));
        text.remove_prefix(character.size);
    }
    return result;
}

}  // namespace

std::vector<std::string> home_path_variants(const std::filesystem::path& home) {
    std::error_code error;
    std::vector<std::string> variants;
    for (const std::filesystem::path& path : {home, std::filesystem::canonical(home, error)}) {
        std::string text = common::to_utf8(path.native());
        while (text.ends_with('/')) text.pop_back();
        // Without a home folder, or with "/" as one, there is nothing to look for.
        if (text.empty()) continue;
        for (const std::string& spelling : {text, in_url(text), in_ascii_json(text)})
            if (std::ranges::find(variants, spelling) == variants.end()) variants.push_back(spelling);
    }
    return variants;
}

bool is_secret_query_key(std::string_view key) {
    constexpr std::string_view secrets[] = {"token", "key", "secret", "session", "auth", "sig", "password", "code"};
    const std::string name = common::lower_ascii(common::percent_decode(key));
    return std::ranges::any_of(secrets, [&](auto secret) { return name.contains(secret); });
}

}  // namespace logging
