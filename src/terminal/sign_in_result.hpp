#pragma once
// How a sign-in went, in the words for its page, its terminal and the log.

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/clock.hpp"
#include "common/record.hpp"
#include "platform/children.hpp"

namespace terminal {

struct SignInResult {
    std::string runtime;
    std::string outcome;                      // "completed", "timed_out" or "failed"
    std::optional<std::string> account = {};  // an address, when it is known
    std::optional<std::string> reason = {};   // why it did not complete

    static constexpr auto members() {
        using common::member, common::omitted;
        return common::members("SignInResult", member("runtime", &SignInResult::runtime),
                               member("outcome", &SignInResult::outcome), omitted("account", &SignInResult::account),
                               omitted("reason", &SignInResult::reason));
    }
    bool completed() const { return outcome == "completed"; }
};

// How the CLI ended: none when it was stopped, or did not start.
struct SignInEnd {
    std::optional<platform::Exit> exit = {};
    std::vector<std::string> lines = {};  // its last, as LastLines gives them
    bool success() const { return exit && exit->success(); }
};

std::string late_reason(std::chrono::seconds limit);  // "no answer from the browser in 10 minutes"
// The CLI's last words, without secrets.
std::string failure_reason(const SignInEnd& end);

std::string sign_in_result_text(const SignInResult& result);  // "Signed in as ann@example.org."
std::string exit_summary_line(std::string_view who, const SignInEnd& end, common::Duration time);
// Its last six lines, without secrets; none when it went well.
std::vector<std::string> last_words(const SignInEnd& end);

}  // namespace terminal
