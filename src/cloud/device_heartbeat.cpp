#include "cloud/device_heartbeat.hpp"

#include "common/digest.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "logging/page_text.hpp"
#include "platform/computer.hpp"
#include "platform/files.hpp"

namespace cloud {
namespace {

using common::fail, common::Json, common::Result;

Result<std::string> read_machine_id(const std::string& path, const std::string& record) {
    const auto document = common::parse_json(record);
    if (!document) return fail("parse " + path + ": " + document.error().text);
    const std::string text = (*document)["machineId"].text_or("");
    const std::string_view id = common::trim(text);
    if (id.empty() || id.size() > 128) return fail(path + " has no usable machineId");
    return std::string(id);
}

// The name that the cloud has for this computer, made at the first call. A damaged record stays: with a new name the
// computer would stand in the account's list twice.
Result<std::string> ensure_device_machine_id(const std::filesystem::path& workspace) {
    const std::filesystem::path path = workspace / "state/auth/device.json";
    std::string id;
    CHECK(platform::edit_file(path, [&](std::optional<std::string> record) -> Result<std::optional<std::string>> {
        if (!record)
            record =
                common::write_json(Json::Object{{"machineId", common::random_uuid()}, {"schema_version", 1}}) + "\n";
        TRY(id, read_machine_id(path, *record));
        return record;
    }));
    return id;
}

std::string device_heartbeat_body(const std::string& machine_id, const std::string& version) {
    Json::Object body{{"machineId", machine_id}};
    const auto add = [&](std::string_view name, std::string_view text, size_t longest) {
        text = common::trim(text);
        if (!text.empty() && text.size() <= longest) body.set(name, text);
    };
    add("hostname", platform::short_host_name(), 255);
    add("appVersion", version, 32);
    return common::write_json(std::move(body));
}

}  // namespace

void DeviceHeartbeat::start_device_heartbeat_now() {
    {
        const std::scoped_lock lock(mutex_);
        last_start_ = engine_.host.clock.now();
    }
    engine_.tasks.run("device heartbeat", [this](std::stop_token stop) { run_device_heartbeat(std::move(stop)); });
}

void DeviceHeartbeat::nudge_device_heartbeat() {
    {
        const std::scoped_lock lock(mutex_);
        if (last_start_ && engine_.host.clock.now() - *last_start_ < std::chrono::minutes(10)) return;
    }
    start_device_heartbeat_now();
}

void DeviceHeartbeat::run_device_heartbeat(std::stop_token stop) {
    const auto workspace = engine_.workspace.resolve_workspace_cached();
    if (!workspace) {
        if (!missing_workspace_logged_.exchange(true)) common::log("device heartbeat skipped: no engine workspace");
        return;
    }
    auto session = session_.load(stop);
    if (!session) return;  // nobody is signed in
    const auto machine_id = ensure_device_machine_id(*workspace);
    if (!machine_id) return common::log("device heartbeat skipped: machine id: " + machine_id.error().text);
    const auto answer =
        calls_.post("/api/devices", device_heartbeat_body(*machine_id, version_), stop, *std::move(session));
    if (!answer) {
        success_logged_ = false;
        // It may be a whole page, of the cloud or of a network that wants a sign-in first.
        common::log("device heartbeat failed (non-fatal): " + logging::clean_and_cap(answer.error().text, 300));
    } else if (!success_logged_.exchange(true)) {
        common::log("device heartbeat sent: POST /api/devices accepted (appVersion " + version_ + ")");
    }
}

}  // namespace cloud
