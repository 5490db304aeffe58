#pragma once
// Whether the user's Chrome can work with Claude: its extension there, and the program by which that reaches Claude
// Code. Only looks. Any thread may call.

#include <optional>
#include <string>

#include "common/record.hpp"
#include "platform/host.hpp"
#include "state/addresses.hpp"

namespace health {

struct BrowserExtensionStatus {
    bool chrome = false;
    bool extension = false;
    bool native_host = false;
    std::string install_url;
    std::optional<std::string> profile = {};  // that has the extension; the user's first one, if it can be

    static constexpr auto members() {
        return common::members("BrowserExtensionStatus", common::member("chrome", &BrowserExtensionStatus::chrome),
                               common::member("extension", &BrowserExtensionStatus::extension),
                               common::member("native_host", &BrowserExtensionStatus::native_host),
                               common::member("install_url", &BrowserExtensionStatus::install_url),
                               common::member("profile", &BrowserExtensionStatus::profile));
    }
};

BrowserExtensionStatus detect_browser_extension(const platform::Host& host, const state::Addresses& addresses);

}  // namespace health
