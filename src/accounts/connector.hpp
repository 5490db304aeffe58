#pragma once
// Signs in an agent on this computer that works with Claude Code: its own program opens the sign-in, whose page shows a
// code, and takes that code. Between the two the sign-in waits in that program. Failures are sentences for the user.
// Any thread may call; a call lasts two minutes at most.

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "common/json.hpp"
#include "common/record.hpp"
#include "common/result.hpp"
#include "common/secret.hpp"

namespace engine {
struct Engine;
}

namespace platform {
class PseudoTerminal;
}

namespace accounts {

struct SignInCodeResult {
    std::optional<std::string> account = {};
    std::optional<std::string> restart = {};  // what the agent's program says about starting it anew

    static constexpr auto members() {
        return common::members("SignInCodeResult", common::member("account", &SignInCodeResult::account),
                               common::member("restart", &SignInCodeResult::restart));
    }
};

class Connector {
public:
    explicit Connector(engine::Engine& engine) : engine_(engine) {}

    common::Result<std::string> start(const std::string& agent, std::stop_token stop);  // the link to open
    common::Result<SignInCodeResult> submit_sign_in_code(const std::string& agent, const common::Secret& code,
                                                         std::stop_token stop);
    common::Result<> cancel(const std::string& agent, std::stop_token stop);  // also when none waits
    std::optional<std::string> account(const std::string& agent, std::stop_token stop);

private:
    struct Outcome {
        bool success;
        common::Json reply;
    };
    enum class In { terminal, pipes };
    common::Result<Outcome> run(const std::string& agent, std::vector<std::string> arguments, In where,
                                const common::Secret& code, std::stop_token stop);
    void keep_open(std::shared_ptr<platform::PseudoTerminal> terminal, size_t length);

    engine::Engine& engine_;
};

}  // namespace accounts
