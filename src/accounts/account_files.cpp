#include "accounts/account_files.hpp"

#include "common/error_words.hpp"
#include "platform/files.hpp"

namespace accounts {

common::Result<> save_account_file(const std::filesystem::path& path, std::string_view bytes,
                                   std::source_location caller) {
    if (const auto made = platform::make_private_folder(path.parent_path()); !made)
        return common::fail("could not make the account store (" + common::error_words(made.error()) + ")");
    if (const auto written = platform::write_file_atomic(path, bytes); !written)
        return common::fail("could not save the account (" + common::error_words(written.error()) + ") at " +
                            path.native() + " (from " + caller.file_name() + ":" + std::to_string(caller.line()) + ")");
    return {};
}

}  // namespace accounts
