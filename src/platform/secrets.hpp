#pragma once
// The user's tokens and passwords, where the desktop keeps them; on one that keeps none, in a private file. Any thread
// may call; a call may wait until the user has unlocked the store.

#include <optional>
#include <stop_token>
#include <string>

#include "common/result.hpp"
#include "common/secret.hpp"
#include "platform/environment.hpp"
#include "platform/folders.hpp"

namespace platform {

class Secrets {
public:
    enum class Locked { asks_user, fails };  // what a locked store does

    Secrets(const Environment& environment, const Folders& folders, Locked when_locked = Locked::asks_user)
        : environment_(environment), folders_(folders), when_locked_(when_locked) {}

    // The same secrets for whoever only looks at them, or holds what others wait for.
    Secrets without_asking() const { return {environment_, folders_, Locked::fails}; }
    common::Result<> unlock(std::stop_token stop = {}) const;  // the user may be asked

    // A target names one secret, such as "tessel.wyf.app.codex-api-key.core/OPENAI_API_KEY"; the user name only tells
    // people what it is. Nothing means that there is none. A store that stays locked is a failure of kind `locked`, one
    // that does not answer of kind `timed_out`.
    common::Result<std::optional<common::Secret>> get(const std::string& target, std::stop_token stop = {});
    common::Result<> set(const std::string& target, const std::string& user, const common::Secret& value,
                         std::stop_token stop = {});
    common::Result<> remove(const std::string& target, std::stop_token stop = {});  // also when there is none

private:
    const Environment& environment_;
    const Folders& folders_;
    const Locked when_locked_;
};

}  // namespace platform
