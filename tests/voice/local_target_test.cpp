#include "voice/local_target.hpp"

#include "../cloud/cloud.hpp"
#include "../engine/engine_fixture.hpp"

namespace voice {
namespace {

using common::Json;

// A program of the test's own listens in the voice agent's place.
class LocalTargetTest : public engine::EngineTest {
protected:
    LocalTargetTest() {
        host.environment.set("HTTP_PROXY", server.address());
        server.answers({{"GET /v1/whoami", Json::Object{{"body", Json::Object{{"agent_mxid", "@a:hs.example"}}}}}});
        const auto entry = layout.checkout() / "dist/voice-agent.js";
        write(entry,
              "import socket, sys\ns = socket.create_server(('127.0.0.1', 0))\n"
              "print(s.getsockname()[1], flush=True)\nsys.stdin.read()");
        const auto port = folder / "port";
        agent = *host.children.start({.program = "python3", .arguments = {entry}, .output_file = port}, {}, true);
        EXPECT_TRUE(becomes_true([&] { return read(port).ends_with('\n'); }));
        addresses.voice_port = static_cast<uint16_t>(std::stoi(read(port)));

        const std::string pid = std::to_string(agent->id()), number = std::to_string(addresses.voice_port);
        const int64_t now = host.clock.unix_ms();
        files = {
            {layout.workspace_link() / "state/supervisor-status.json",
             R"({"heartbeatAt":)" + std::to_string(now) +
                 R"(,"supervisorPid":7,"ownership":"bundled","appSessionId":"test-session"})"},
            {layout.workspace_link() / "state/voice-agent.json",
             R"({"pid":)" + pid + R"(,"port":)" + number + R"(,"voice_ws":"ws://127.0.0.1:)" + number + "\"}"},
            {layout.workspace_link() / "state/locks/voice-agent.pid",
             R"({"v":1,"lockId":"l","pid":)" + pid + R"(,"startTimeMs":)" + std::to_string(now) + R"(,"entry":")" +
                 entry.native() + R"(","workspace":")" + layout.workspace_link().native() + "\"}"},
            {preferences.path(), R"({"corePath":" "})"},
            {layout.data_dir() / "channels/active-gateway-lane", " primary\n"},
            {layout.data_dir() / "channels/wayfarer/.env", "WYF_REMOTE_TOKEN='http://hs.example|t'\n"},
        };
        for (const auto& [file, text] : files) write(file, text);
    }

    std::string target() {
        const auto target = resolve_local_voice_target(engine, {});
        return target ? target->agent_id + " " + target->runtime_key : "none";
    }

    Cloud server;
    std::shared_ptr<platform::Child> agent;
    std::vector<std::pair<std::filesystem::path, std::string>> files;
};

TEST_F(LocalTargetTest, CountsOnlyWhileAllFitsTogether) {
    const std::string known = target();
    EXPECT_TRUE(known.starts_with("@a:hs.example ")) << known;
    const struct {
        size_t file;
        const char *text, *instead;
        bool fits = false;
    } cases[] = {
        {0, "test-session", "another"},
        {0, "heartbeatAt\":", "heartbeatAt\":9"},
        {0, ":7,", ":1,"},
        {0, "bundled", "other"},
        {1, "ws://127.0.0.1", "ws://localhost"},
        {1, "\"pid\":", "\"pid\":1"},
        {2, "\"v\":1", "\"v\":2"},
        {2, "\"l\"", "\"\""},
        {2, "dist/", "dist/./", true},
        {2, "voice-agent.js", "voice-agent"},
        {2, "Ms\":1", "Ms\":2"},
        {2, "workspace\"}", "\"}"},
        {2, "\"v\":1", "\"v\":1,\"v\":1"},
        {3, "\" \"", "3"},
        {3, "\" \"", "null", true},
        {3, "\" \"", "\"/engine\""},
        {3, "{", ""},
        {4, "primary", "all"},
        {5, "'http://hs.example|t'", "http://hs.example|t"},
    };
    for (const auto& [file, text, instead, fits] : cases) {
        const auto& [path, whole] = files[file];
        ASSERT_TRUE(whole.contains(text)) << text;
        write(path, common::replace_all(whole, text, instead));
        EXPECT_EQ(target() != "none", fits) << path << " " << instead;
        write(path, whole);
    }
    for (const char* agent : {"a:hs.example", "@:hs.example", "@a:", "@a b:hs.example"}) {
        server.answers({{"GET /v1/whoami", Json::Object{{"body", Json::Object{{"agent_mxid", agent}}}}}});
        EXPECT_EQ(target(), "none") << agent;
    }
}

}  // namespace
}  // namespace voice
