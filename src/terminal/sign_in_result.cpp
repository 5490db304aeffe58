#include "terminal/sign_in_result.hpp"

#include <fmt/format.h>

#include "common/text.hpp"
#include "logging/line_redaction.hpp"
#include "platform/captured_output.hpp"

namespace terminal {

std::string late_reason(std::chrono::seconds limit) {
    const auto minutes = std::chrono::floor<std::chrono::minutes>(limit).count();
    return "no answer from the browser in " + (minutes == 0   ? fmt::format("{} seconds", limit.count())
                                               : minutes == 1 ? "1 minute"
                                                              : fmt::format("{} minutes", minutes));
}

std::string failure_reason(const SignInEnd& end) {
    std::vector<std::string> words;
    for (const std::string& line : platform::last_lines(end.lines, 1, logging::redact_line_secrets))
        for (std::string_view word : common::split(line, ' '))
            words.emplace_back(word.contains("://") ? word.substr(0, word.find('?')) : word);
    const std::string last = common::join(words, " ");
    if (!common::trim(last).empty()) return last;
    return end.exit && end.exit->code ? fmt::format("the sign-in exited with code {}", *end.exit->code)
                                      : "the sign-in stopped";
}

std::string sign_in_result_text(const SignInResult& result) {
    if (!result.completed()) return "Sign-in didn't finish: " + result.reason.value_or("it stopped") + ". Try again.";
    return result.account ? "Signed in as " + *result.account + "." : "Signed in.";
}

std::vector<std::string> last_words(const SignInEnd& end) {
    if (end.success()) return {};
    return platform::last_lines(end.lines, 6, logging::redact_line_secrets);
}

std::string exit_summary_line(std::string_view who, const SignInEnd& end, common::Duration time) {
    const auto code = end.exit ? end.exit->code : std::nullopt;
    std::string line =
        fmt::format("{} sign-in exited ok={} code={} ms={}", who, end.success(), code ? std::to_string(*code) : "none",
                    std::chrono::floor<std::chrono::milliseconds>(time).count());
    if (end.success()) return line;
    std::vector<std::string> words;
    for (const std::string& last : last_words(end)) words.push_back(common::write_json(last));
    return line + " last=[" + common::join(words, ", ") + "]";
}

}  // namespace terminal
