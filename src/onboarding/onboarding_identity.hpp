#pragma once
// By what a chat server that is being set up knows this computer: an id of the computer for each of its users, and one
// of the installation for each server. Only one running program at a time may set up, so
// DATA/onboarding/onboarding.lock is held from the first time that the page asks for it until the program ends.
//
// The ids of the computer are made of one secret, which lies where the desktop keeps passwords, and as a copy in
// DATA/onboarding/device-secret. It is never replaced, and comes back from either place. Any thread may call; whoever
// asks for an id may wait until the user has unlocked the desktop's store.

#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "commands/table.hpp"
#include "platform/file_lock.hpp"
#include "platform/host.hpp"
#include "state/addresses.hpp"

namespace onboarding {

class OnboardingIdentity {
public:
    OnboardingIdentity(platform::Host& host, const state::Addresses& addresses) : host_(host), addresses_(addresses) {}

    void add_commands(commands::Table& table);

private:
    common::Json lock();  // null, or why it isn't ours
    common::Result<std::string> device_id(const std::string& owner, std::stop_token stop);
    common::Result<common::Secret> ensure_device_secret(std::stop_token stop);
    common::Result<std::string> install_id(const std::optional<std::string>& homeserver) const;

    platform::Host& host_;
    const state::Addresses& addresses_;
    std::mutex mutex_;
    std::optional<platform::FileLock> lock_;
};

}  // namespace onboarding
