#include "accounts/connector.hpp"

#include "common/text.hpp"
#include "engine/engine.hpp"
#include "engine/scripts.hpp"
#include "platform/pseudo_terminal.hpp"
#include "runtimes/agent_script.hpp"

namespace accounts {

using namespace std::chrono_literals;
using common::ErrorKind, common::fail, common::Json, common::Result, common::Secret;

namespace {

constexpr size_t longest_output = 1024 * 1024;

std::optional<std::string> parse_sign_in_event(const Json& reply) {
    if (reply["signed_in"] != Json(true) && reply["changed"] != Json("account")) return std::nullopt;
    return text_in(reply["account"]).value_or("Signed in");
}

common::Failure could_not_run(const common::Error& error) {
    return fail("could not run the Claude Code connector (" + error.text + ")");
}

}  // namespace

Result<Connector::Outcome> Connector::run(const std::string& agent, std::vector<std::string> arguments, In where,
                                          const Secret& code, std::stop_token stop) {
    arguments.insert(arguments.begin(), "account");
    arguments.insert(arguments.end(), {"--agent", agent});
    TRY(const platform::Command command,
        runtimes::agent_script(engine_, state::CodingCli::claude, std::move(arguments), stop));
    const auto too_late = [] { return fail("The sign-in did not answer in time. Start it again."); };

    if (where == In::pipes) {
        const auto output =
            platform::run_with_timeout(engine_.host.children, engine_.host.clock, command, 110s, std::move(stop));
        if (!output && output.error().kind == ErrorKind::timed_out) return too_late();
        if (!output) return could_not_run(output.error());
        return Outcome{output->exit.success(),
                       engine::printed_object(common::to_utf8(output->out), engine::Printed::last)};
    }

    const common::TimeLimit limit(engine_.host.clock, 110s, stop);
    auto terminal =
        platform::PseudoTerminal::start(engine_.host, command, {.rows = 24, .columns = 400}, platform::Typing::lines);
    if (!terminal) return could_not_run(terminal.error());
    if (!code.empty() && !(*terminal)->write(code.reveal() + "\n", limit.token()))
        return fail("could not hand the code over");
    std::string text, buffer(4096, '\0');
    for (std::string_view piece; !(piece = (*terminal)->read(buffer, limit.token())).empty();)
        if (text.size() <= longest_output) text += piece;
    const auto exit = (*terminal)->exit();
    if (!exit) {
        (*terminal)->end_tree();
        if (limit.passed()) return too_late();
        return fail("the sign-in was stopped", ErrorKind::stopped);
    }
    Json reply = engine::printed_object(common::to_utf8(text), engine::Printed::last);
    const common::TimeLimit patience(engine_.host.clock, 4s, stop);
    while (!reply.as_object() || reply.as_object()->empty()) {  // a program that it has left may say the rest
        const std::string_view piece = (*terminal)->read_rest(buffer, patience.token());
        if (piece.empty()) break;
        if (text.size() <= longest_output) text += piece;
        reply = engine::printed_object(common::to_utf8(text), engine::Printed::last);
    }
    keep_open(*std::move(terminal), text.size());
    return Outcome{exit->success(), std::move(reply)};
}

// The program that waits for the code would end with its terminal.
void Connector::keep_open(std::shared_ptr<platform::PseudoTerminal> terminal, size_t length) {
    engine_.tasks.run("sign-in-terminal", [terminal = std::move(terminal), length](std::stop_token stop) mutable {
        std::string buffer(4096, '\0');
        for (size_t size = 1; size > 0 && length <= longest_output; length += size)
            size = terminal->read_rest(buffer, stop).size();
    });
}

Result<std::string> Connector::start(const std::string& agent, std::stop_token stop) {
    TRY(const Outcome outcome, run(agent, {"--start"}, In::terminal, {}, std::move(stop)));
    const std::string link = outcome.reply["link"].text_or("");
    if (outcome.success && link.starts_with("https://")) return link;
    return fail(text_in(outcome.reply["detail"]).value_or("The sign-in did not start."));
}

Result<SignInCodeResult> Connector::submit_sign_in_code(const std::string& agent, const Secret& code,
                                                        std::stop_token stop) {
    const std::string_view text = common::trim(code.reveal());
    if (text.empty() || text.size() > 4096 || text.find_first_of(std::string_view("\0\r\n", 3)) != text.npos)
        return fail("Paste the code the sign-in page showed, on one line.");
    TRY(const Outcome outcome, run(agent, {"--code"}, In::terminal, Secret(std::string(text)), std::move(stop)));
    if (!outcome.success)
        return fail(text_in(outcome.reply["detail"]).value_or("The code was not accepted. Start the sign-in again."));
    const std::string* restart = outcome.reply["restart"].as_text();
    return SignInCodeResult{parse_sign_in_event(outcome.reply), restart ? std::optional(*restart) : std::nullopt};
}

Result<> Connector::cancel(const std::string& agent, std::stop_token stop) {
    CHECK(run(agent, {"--cancel"}, In::pipes, {}, std::move(stop)));
    return {};
}

std::optional<std::string> Connector::account(const std::string& agent, std::stop_token stop) {
    const auto outcome = run(agent, {}, In::pipes, {}, std::move(stop));
    return outcome ? parse_sign_in_event(outcome->reply) : std::nullopt;
}

}  // namespace accounts
