#include "voice/vision_control.hpp"

#include "common/text.hpp"
#include "common/url.hpp"
#include "engine/console_status.hpp"
#include "engine/engine.hpp"
#include "net/json_api.hpp"

namespace voice {
namespace {

using namespace std::chrono_literals;
using common::fail, common::Json;

std::string vision_reply_error(const net::HttpResponse& reply) {
    if (const Json answer = reply.json(); answer["error"].as_text()) return *answer["error"].as_text();
    if (!common::trim(reply.body).empty()) return reply.body;
    return "vision control returned HTTP " + std::to_string(reply.status);
}

}  // namespace

common::Result<Json> VisionControl::vision_service_request(std::string method, const std::string& path,
                                                           std::optional<std::string> body, std::stop_token stop) {
    const std::string address = engine::vision_control_url(engine_);
    const auto check_owner = [&]() -> common::Result<> {
        TRY(const common::Url url, common::parse_url(address));
        const uint16_t port = url.port.value_or(80);
        if (url.host != "127.0.0.1" || engine_.is_own_port(port)) return {};
        return fail("another user of this computer has port " + std::to_string(port));
    };
    bool has_answered = false;
    const auto note_answer = [&](int) { has_answered = true; };
    net::JsonApi service(engine_.host, address, {}, 30s, {.may_send = check_owner, .on_status = note_answer});
    const auto reply = service.send(std::move(method), path, std::move(body), std::move(stop));
    if (!reply)
        return fail((has_answered ? "vision control: read failed: " : "vision control unreachable: ") +
                    reply.error().text);
    if (!reply->ok()) return fail(vision_reply_error(*reply));
    auto answer = common::parse_json(reply->body);
    if (!answer) return fail("vision control: bad JSON: " + answer.error().text);
    return answer;
}

common::Result<Json> VisionControl::ask(std::string method, const std::string& path, std::optional<std::string> body,
                                        std::stop_token stop) {
    auto answer = vision_service_request(std::move(method), path, std::move(body), std::move(stop));
    const bool is_active = answer && (*answer)["active"] == Json(true);
    if (sees_.exchange(is_active) != is_active) engine_.events.emit("vision-changed", {});
    if (is_active) keep_asking();
    return answer;
}

void VisionControl::keep_asking() {
    if (asks_.exchange(true)) return;
    engine_.tasks.run("vision", [this](std::stop_token stop) {
        if (!engine_.host.clock.sleep(5s, stop)) return;
        asks_ = false;
        (void)ask("GET", "/vision/state", {}, std::move(stop));  // which goes on, if it still sees
    });
}

void VisionControl::add_commands(commands::Table& table) {
    const auto add = [&](const char* name, const char* method, const char* path, std::optional<std::string> body = {}) {
        table.add(name, {}, [this, method, path, body](std::stop_token stop) {
            return ask(method, path, body, std::move(stop));
        });
    };
    add("vision_state", "GET", "/vision/state");
    add("vision_start", "POST", "/vision/start", R"({"source":"screen"})");
    add("vision_stop", "POST", "/vision/stop");
}

void VisionControl::stop() {
    const auto answered = std::make_shared<common::Signal>();
    engine_.tasks.run("vision-stop", [this, answered](std::stop_token stop) {
        (void)ask("POST", "/vision/stop", {}, std::move(stop));
        answered->notify();
    });
    const common::TimeLimit limit(engine_.host.clock, 1s);
    answered->wait(limit.token());
}

}  // namespace voice
