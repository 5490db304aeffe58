#pragma once
// The user's real desktop, reached through GIO and the session bus. Any thread may call it, and no main loop is needed.

#include <memory>
#include <mutex>

#include "platform/desktop.hpp"
#include "platform/environment.hpp"

namespace platform {

class GioDesktop : public Desktop {
public:
    // Notifications name the application as their sender. What is opened gets that environment, and nothing that would
    // end it with the program.
    explicit GioDesktop(std::string application_name, Variables environment = Environment::of_process());
    ~GioDesktop() override;

    common::Result<> open_url(const std::string& url) override;
    common::Result<> reveal(
        const std::filesystem::path& item) override;  // opens its folder where nothing can point to it
    common::Result<> notify(const std::string& title, const std::string& body, std::function<void()> on_click) override;

private:
    class Clicks;

    const std::string application_name_;
    const Variables environment_;
    std::mutex mutex_;
    std::unique_ptr<Clicks> clicks_;  // once somebody wants to know of one
};

}  // namespace platform
