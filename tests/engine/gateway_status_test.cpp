#include "engine/gateway_status.hpp"

#include "engine_fixture.hpp"

namespace engine {
namespace {

using std::chrono::seconds;

class GatewayStatusTest : public EngineTest {
protected:
    struct File {
        std::string name;
        int age_s;
        std::string content;
    };

    std::filesystem::path write_status(const File& file) {
        const auto path = folder / "workspace/state" / file.name;
        write(path, file.content);
        last_write_time(path, std::filesystem::file_time_type::clock::now() - seconds(file.age_s));
        return path;
    }
};

TEST_F(GatewayStatusTest, AFileOfAConnectedGatewayIsReadFirst) {
    const std::string up = R"({"connected":true})", down = R"({"connected":false})";
    const struct {
        std::vector<File> files;
        std::optional<std::string> lane;
        std::string chosen;
    } cases[] = {
        {{}, {}, "gateway-status.json"},
        {{{"gateway-status.json", 2000, up}, {"gateway-status.work.json", 5, up}}, {}, "gateway-status.work.json"},
        {{{"gateway-status.json", 9, up}, {"gateway-status.work.json", 5, up}}, "all", "gateway-status.work.json"},
        {{{"gateway-status.json", 900, up}, {"gateway-status.work.json", 5, down}}, {}, "gateway-status.json"},
        {{{"gateway-status.json", 901, up}, {"gateway-status.work.json", 5, down}}, {}, "gateway-status.work.json"},
        {{{"gateway-status.json", 9, "{"}, {"gateway-status.work.json", 2000, up}}, {}, "gateway-status.json"},
        {{{"gateway-status.a.b.json", 1, up}, {"gateway-status..json", 1, up}, {"gateway-status.json.bak", 1, up}},
         {},
         "gateway-status.json"},
        {{{"gateway-status.work.json", 5, up}}, "primary", "gateway-status.json"},
        {{{"gateway-status.work.json", 5, up}}, "home", "gateway-status.home.json"},
    };
    for (const auto& [files, lane, chosen] : cases) {
        std::filesystem::remove_all(folder / "workspace");
        for (const File& file : files) write_status(file);
        EXPECT_EQ(gateway_status_path(folder / "workspace", lane, host.clock).filename(), chosen)
            << (files.empty() ? "" : files[0].name) << " " << lane.value_or("");
    }
    write(layout.data_dir() / "channels/active-gateway-lane", "home\n");
    write(layout.data_dir() / "channels/wayfarer/.env", "WYF_REMOTE_TOKEN_HOME=t\n");
    EXPECT_EQ(active_gateway_status_path(engine, folder / "workspace").filename(), "gateway-status.home.json");
}

TEST_F(GatewayStatusTest, SaysHowTheGatewayIsConnected) {
    const struct {
        int age_s;
        std::string content;
        std::string state;
        std::string reenrolment;
    } cases[] = {
        {900, R"({"connected":true})", "connected 900", "none"},
        {901, R"({"connected":true})", "stale 901", "none"},
        {100, R"({"connected":false,"error":"  auth rejected: HTTP 401"})", "auth_rejected 100", "none"},
        {0, R"({"connected":false,"error":"no auth rejected"})", "reconnecting 0", "none"},
        {0, R"({"connected":false,"reenroll":{"pending":true,"later":1}})", "auth_rejected 0", R"({"pending":true})"},
        {0, R"({"connected":false,"reenroll":{"refused_error":"no","refused_status":403,"refused":true,"pending":0}})",
         "reconnecting 0", R"({"refused":true,"refused_status":403,"refused_error":"no"})"},
        {0, R"({"connected":"yes","reenroll":{"pending":0}})", "none", "none"},
        {0, R"({"connected":)", "none", "none"},
    };
    for (const auto& [age_s, content, expected_state, expected_reenrolment] : cases) {
        const auto path = write_status({"gateway-status.json", age_s, content});
        const auto state = read_gateway_state(path, host.clock);
        EXPECT_EQ(state ? state->state + " " + std::to_string(state->age_s) : "none", expected_state) << content;
        const auto reenrolment = read_gateway_reenrolment(path);
        EXPECT_EQ(reenrolment ? common::write_json(common::encode(*reenrolment)) : "none", expected_reenrolment)
            << content;
    }
    EXPECT_FALSE(read_gateway_state(folder / "missing", host.clock));
}

}  // namespace
}  // namespace engine
