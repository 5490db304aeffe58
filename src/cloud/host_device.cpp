#include "cloud/host_device.hpp"

#include "common/digest.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "platform/file_lock.hpp"
#include "platform/files.hpp"

namespace cloud {
namespace {

using common::Result;

std::filesystem::path id_file(const platform::Host& host) { return host.folders.app_data_dir() / "host-device-id"; }

bool is_device_id(std::string_view text) {
    return common::is_uuid(text) && text[14] == '4' && std::string_view("89ab").contains(text[19]);
}

// None when there is no file, or nothing of ours in it.
Result<std::optional<std::string>> read_host_device_id(const std::filesystem::path& file) {
    TRY(const auto text, platform::read_file_if_present(file));
    const std::string_view id = text ? common::trim(*text) : "";
    return is_device_id(id) ? std::optional(std::string(id)) : std::nullopt;
}

}  // namespace

Result<std::string> mint_host_device_id(platform::Host& host, std::stop_token stop) {
    const std::filesystem::path file = id_file(host);
    TRY(auto id, read_host_device_id(file));
    if (id) return *std::move(id);
    TRY(const auto lock, platform::lock_file(file.parent_path() / ".host-device-id.lock", host.clock,
                                             std::chrono::seconds(30), std::move(stop)));
    TRY(id, read_host_device_id(file));
    if (id) return *std::move(id);
    id = common::random_uuid();
    CHECK(platform::write_file_atomic(file, *id + "\n"));
    return *std::move(id);
}

std::optional<std::string> load_host_device_id(platform::Host& host, std::stop_token stop) {
    auto id = mint_host_device_id(host, std::move(stop));
    common::log("connect: host_device_id " + (id ? "present" : "absent: " + id.error().text));
    return id ? std::optional(*std::move(id)) : std::nullopt;
}

std::string compare_host_device_id(platform::Host& host, const std::string& candidate) {
    const auto id = read_host_device_id(id_file(host));
    if (!id || !*id || !is_device_id(candidate)) return "unknown";
    return **id == candidate ? "match" : "different";
}

}  // namespace cloud
