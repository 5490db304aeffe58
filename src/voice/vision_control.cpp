#include "voice/vision_control.hpp"

#include "common/text.hpp"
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

common::Result<Json> vision_service_request(engine::Engine& engine, std::string method, const std::string& path,
                                            std::optional<std::string> body, std::stop_token stop) {
    bool has_answered = false;
    const auto note_answer = [&](int) { has_answered = true; };
    net::JsonApi service(engine.host, engine::vision_control_url(engine), {}, 30s, {.on_status = note_answer});
    const auto reply = service.send(std::move(method), path, std::move(body), std::move(stop));
    if (!reply)
        return fail((has_answered ? "vision control: read failed: " : "vision control unreachable: ") +
                    reply.error().text);
    if (!reply->ok()) return fail(vision_reply_error(*reply));
    auto answer = common::parse_json(reply->body);
    return answer ? std::move(answer) : fail("vision control: bad JSON: " + answer.error().text);
}

}  // namespace

void add_vision_commands(commands::Table& table, engine::Engine& engine) {
    const auto add = [&](const char* name, const char* method, const char* path, std::optional<std::string> body = {}) {
        table.add(name, {}, [&engine, method, path, body](std::stop_token stop) {
            return vision_service_request(engine, method, path, body, std::move(stop));
        });
    };
    add("vision_state", "GET", "/vision/state");
    add("vision_start", "POST", "/vision/start", R"({"source":"screen"})");
    add("vision_stop", "POST", "/vision/stop");
}

void stop_vision(engine::Engine& engine) {
    const auto answered = std::make_shared<common::Signal>();
    engine.tasks.run("vision-stop", [&engine, answered](std::stop_token stop) {
        (void)vision_service_request(engine, "POST", "/vision/stop", {}, std::move(stop));
        answered->notify();
    });
    const common::TimeLimit limit(engine.host.clock, 1s);
    answered->wait(limit.token());
}

}  // namespace voice
