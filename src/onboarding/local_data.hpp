#pragma once
// What an account leaves on this computer, and its removal. The engine's copy, saved sign-ins and the user's choices
// are the program's own and stay. Any thread may call; a call takes as long as the disk.

#include <filesystem>
#include <optional>
#include <stop_token>

#include "cloud/clean_up_step.hpp"

namespace onboarding {

// Removes it from the program's data folder. Outside of that nothing goes, wherever a link leads: a link goes itself.
// What cannot be removed keeps nothing else. A stop request ends it at once, and it can be called again.
cloud::StepResult delete_local_account_data(const std::filesystem::path& data,
                                            const std::optional<std::filesystem::path>& workspace,
                                            const std::filesystem::path& home, std::stop_token stop);

}  // namespace onboarding
