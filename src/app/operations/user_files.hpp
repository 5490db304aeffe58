#pragma once
// Files that pages write for the user: below the download, desktop and documents folders and nowhere else, whatever
// links lie there. Any thread may call it.

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "common/record.hpp"
#include "platform/descriptor.hpp"
#include "platform/host.hpp"

namespace app {

struct OpenOptions {
    bool write = false;
    bool append = false;
    bool create = false;      // when there is none
    bool create_new = false;  // only when there is none
    bool truncate = false;

    static constexpr auto members() {
        return common::members(
            "OpenOptions", common::member("write", &OpenOptions::write), common::member("append", &OpenOptions::append),
            common::member("create", &OpenOptions::create), common::member("createNew", &OpenOptions::create_new),
            common::member("truncate", &OpenOptions::truncate));
    }
};

class UserFiles {
public:
    explicit UserFiles(const platform::Host& host) : host_(host) {}

    // Replaces the whole file, or makes it: a failure leaves the old content.
    common::Result<> write_file(const std::string& path, std::string_view bytes);

    // An open file has a number. It belongs to the window that opened it, and ends with it.
    common::Result<uint64_t> open(const std::string& window, const std::string& path, const OpenOptions& options);
    common::Result<> write(const std::string& window, uint64_t file, std::string_view bytes);
    common::Result<> close(const std::string& window, uint64_t file);
    void close_all(const std::string& window);

private:
    struct Place;
    using Files =
        std::map<std::pair<std::string, uint64_t>, std::shared_ptr<platform::Descriptor>>;  // by window and number

    common::Result<Place> find_place(const std::string& path) const;
    static common::Result<platform::Descriptor> open_in(const Place& place, const std::string& name, int flags);
    uint64_t next_number();

    const platform::Host& host_;
    std::mutex mutex_;
    Files files_;
    uint64_t last_number_ = 0;
};

}  // namespace app
