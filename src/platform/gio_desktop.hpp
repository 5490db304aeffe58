#pragma once
// The user's real desktop, reached through GIO and the session bus. Any thread may call it, and no main loop is needed.

#include "platform/desktop.hpp"

namespace platform {

class GioDesktop : public Desktop {
public:
    // Notifications name the application as their sender.
    explicit GioDesktop(std::string application_name) : application_name_(std::move(application_name)) {}

    common::Result<> open_url(const std::string& url) override;
    common::Result<> reveal(
        const std::filesystem::path& item) override;  // opens its folder where nothing can point to it
    common::Result<> notify(const std::string& title, const std::string& body, std::function<void()> on_click) override;

private:
    const std::string application_name_;
};

}  // namespace platform
