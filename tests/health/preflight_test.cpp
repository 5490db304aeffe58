#include "health/preflight.hpp"

#include <future>

#include "../cloud/cloud_test.hpp"
#include "health/engine_checks.hpp"
#include "net/loopback_server.hpp"
#include "state/homeserver_base.hpp"

namespace health {
namespace {

using namespace std::chrono_literals;
using common::Json;

class PreflightTest : public cloud::CloudTest {
protected:
    // What one check finds: "block {…}".
    std::string look(const std::string& id, Asked asked = {.stage = Stage::core}) {
        for (const Check& check : all_checks(engine, session)) {
            if (check.id != id) continue;
            const Finding finding = check.look(asked, {});
            return std::string(name_of(finding.verdict)) + " " + common::write_json(finding.facts);
        }
        return "no such check";
    }
    void write_engine(const std::string& module) { write(layout.engine_dir() / "backend-supervisor.mjs", module); }
};

TEST_F(PreflightTest, AnswersForEachInOrderAlsoWhileOneHangs) {
    std::promise<void> begun, go_on;
    std::atomic<int> count = 0;
    Preflight preflight(tasks, host.clock,
                        {{"quick",
                          [](const Asked& asked, auto) -> Finding {
                              return {.facts = {{"for", *asked.account}}};
                          }},
                         {"broken", [](auto&, auto) -> Finding { throw std::runtime_error("boom"); }},
                         {"stuck", [&](auto&, auto) -> Finding {
                              if (++count == 1) begun.set_value(), go_on.get_future().wait();
                              return {Verdict::block};
                          }}});
    const auto run = [&](const std::vector<std::string>& ids) {
        return common::write_json(preflight.run(ids, {Stage::core, "ann"}, {}));
    };
    const std::string quick = R"({"id":"quick","verdict":"pass","facts":{"for":"ann"}})";
    const auto unfinished = [](const std::string& id, const std::string& outcome) {
        return R"({"id":")" + id + R"(","verdict":"warn","facts":{"outcome":")" + outcome + R"(","timeout_ms":8000}})";
    };
    std::string log;
    auto late = std::async([&] {
        std::string found;
        log = log_of([&] { found = run({"stuck", "broken", "Quick", "quick"}); });
        return found;
    });
    begun.get_future().wait();
    host.clock.advance(8s);
    EXPECT_EQ(late.get(), "[" + unfinished("stuck", "timeout") + "," + unfinished("broken", "panic") +
                              R"(,{"id":"Quick","verdict":"pass","facts":{"skipped":"unknown-id"}},)" + quick + "]");
    EXPECT_TRUE(log.contains("preflight: stage=core id=stuck verdict=warn outcome=timeout\n")) << log;
    EXPECT_TRUE(log.contains("preflight: stage=core id=Quick verdict=pass warning: unknown check id\n")) << log;

    EXPECT_EQ(run({"stuck", "quick"}), "[" + unfinished("stuck", "still-running") + "," + quick + "]");
    go_on.set_value();
    EXPECT_TRUE(becomes_true([&] { return run({"stuck"}).contains("block"); }));
    EXPECT_EQ(count, 2);
}

TEST_F(PreflightTest, FindsThePortsOfTheEnginesServices) {
    const std::pair<std::string, std::set<uint16_t>> cases[] = {
        {"const SERVICES = [ { port: 1 } ];", {}},
        {"export const SERVICES = [\n    { id: 'a', port: 1 },\r\n    { healthPort: 2, port:3 },\n    // { port: 4 },\n"
         "    { port: LATER }, { port: 5 },\n    { port: NOWHERE, port: 6 },\n    { port: 65536 },\n];\n"
         "{ port: 7 }\n  export const LATER = 8 ;;\nconst LATER = 9;",
         {1, 3, 6, 8}},
        {read(tests_folder().parent_path() / "resources/engine/backend-supervisor.mjs"),
         {3100, 4000, 7843, 7844, 7845, 7846, 8080, 9900}},
    };
    for (const auto& [module, ports] : cases) EXPECT_EQ(read_service_ports(module), ports) << module;
}

TEST_F(PreflightTest, NamesStrangersWhoHoldAPortAndNeverTheEngine) {
    const auto own = net::LoopbackServer::start(host.clock, {}, [](auto&) { return net::Response(); });
    ASSERT_TRUE(own);
    write_engine("export const SERVICES = [\n{ port: " + std::to_string((*own)->port()) + " },\n];");
    EXPECT_EQ(look("ports"), "pass {}") << "its holder is this program";

    // Each leaves its parent, as the engine's services do, which says on which port it listens.
    const std::string script =
        "import os, socket, time\ns = socket.socket()\ns.bind(('127.0.0.1', 0))\ns.listen()\n"
        "if child := os.fork():\n print(s.getsockname()[1], child, flush=True)\n os._exit(0)\n"
        "os.setsid()\ntime.sleep(1000)";
    const std::pair<std::filesystem::path, bool> holders[] = {{layout.engine_dir() / "kestrel/my gateway.py", true},
                                                              {folder / "squat me.py", false}};
    for (const auto& [file, is_ours] : holders) {
        write(file, script);
        const auto output =
            host.children.run({.program = "python3", .arguments = {file, layout.engine_dir() / "x"}}, {});
        ASSERT_TRUE(output && output->exit.success());
        const auto words = common::words(std::string_view(output->out));
        const std::string port(words.at(0)), id(words.at(1));
        write_engine("export const SERVICES = [\n{ port: " + port + " },\n];");
        const std::string facts = R"( {"holder":"python3","pid":)" + id + R"(,"port":)" + port + "}";
        EXPECT_EQ(look("ports"), is_ours ? "pass {}" : "block" + facts);
        EXPECT_EQ(look("ports", {}), is_ours ? "pass {}" : "warn" + facts);
        ::kill(std::stoi(id), SIGKILL);
    }
}

TEST_F(PreflightTest, JudgesTheSessionWithTheCloud) {
    const std::string start = R"( {"cloud":")" + base.substr(7) + R"(",)";
    EXPECT_EQ(look("cloud-session", {}), R"(pass {"skipped":"before-sign-in"})");
    EXPECT_EQ(look("cloud-session"), "block" + start + R"("reason":"no-session"})");
    sign_in();
    const Json me = Json::Object{{"body", Json::Object{{"id", "u1"}}}};
    const Json page = Json::Object{{"body", "<html>"}}, odd = Json::Object{{"body", "odd"}};
    const struct {
        Json answer;
        std::string account;
        std::string verdict;
        std::string reason;
        int status = 200;
    } cases[] = {
        {me, "", "pass", ""},
        {me, " u1 ", "pass", ""},
        {me, "u2", "block", "other-account"},
        {odd, "u1", "warn", "account-unknown"},
        {page, "", "warn", "intercepted"},
        {Json::Object{{"status", 401}}, "", "block", "expired", 401},
        {Json::Object{{"status", 401}, {"body", "<html>"}}, "", "warn", "intercepted", 401},
        {Json::Object{{"status", 403}}, "", "warn", "refused", 403},
        {Json::Object{{"status", 503}}, "", "warn", "cloud-down", 503},
    };
    for (const auto& [answer, account, verdict, reason, status] : cases) {
        server.answers({{"GET /api/me", answer}});
        const std::string facts = start + R"("proxy":false,)" +
                                  (reason.empty() ? "" : R"("reason":")" + reason + R"(",)") + R"("status":)" +
                                  std::to_string(status) + "}";
        EXPECT_EQ(look("cloud-session", {Stage::connect, account}), verdict + facts);
    }
    write(vault / "out-of-order", "");
    EXPECT_EQ(look("cloud-session"), "warn" + start + R"("reason":"vault-error"})");
}

TEST_F(PreflightTest, NamesAProxyThatOnlyBrowsersFind) {
    addresses.product_domains = {"nowhere.invalid"};
    addresses.portal_page = "http://127.0.0.1:1";
    const std::string offline = R"(block {"reason":"no-internet")";
    EXPECT_TRUE(look("reachability").starts_with(offline));
    write_program(folder / "bin/reg", "echo '    AutoConfigURL    REG_SZ    http://pac.test/proxy.pac'");
    engine.network.resolve_proxy_env();
    EXPECT_TRUE(look("reachability").starts_with(R"(block {"pac":true,"reason":"no-internet")"));
    host.environment.set("HTTP_PROXY", "http://127.0.0.1:1");
    EXPECT_TRUE(look("reachability").starts_with(offline)) << "the person has named one himself";
}

TEST_F(PreflightTest, TellsWhyTheRelayCannotBeReached) {
    const std::string domain = addresses.product_domains.front();
    addresses.portal_page = base + "/portal";
    const auto relay_at = [&](const std::string& url) { state::record_homeserver_base(host.folders, domain, url); };
    const auto reason = [&](const std::string& found) {
        const size_t at = found.find(R"("reason":")");
        return found.substr(0, found.find(' ')) +
               (at == found.npos ? "" : " " + found.substr(at + 10, found.find('"', at + 10) - at - 10));
    };
    relay_at(base);
    const std::pair<Json, std::string> cases[] = {
        {Json::Object{{"status", 401}}, "pass"},
        {Json::Object{{"status", 503}}, "block wyf-down"},
        {Json::Object{{"status", 302}}, "block intercepted"},
        {Json::Object{{"body", "<!DOCTYPE html>"}}, "block intercepted"},
    };
    for (const auto& [answer, expected] : cases) {
        server.answers({{"GET /relay/v1/tasks", answer}, {"GET /relay/v1/events", Json::Object{{"status", 401}}}});
        EXPECT_EQ(reason(look("relay", {Stage::connect})), expected);
    }
    relay_at("http://127.0.0.1:1/");
    EXPECT_EQ(look("relay", {}),
              R"(warn {"proxy":false,"reason":"wyf-blocked","relay":"127.0.0.1:1","routes":[)"
              R"({"error":"refused","route":"/v1/tasks?wait=0"},{"error":"refused","route":"/v1/events"}]})");
    addresses.portal_page = "http://127.0.0.1:1/";
    EXPECT_EQ(reason(look("relay", {Stage::connect})), "block no-internet");

    // A lane's own address counts as long as it leads to the same server.
    relay_at(base);
    write(layout.lane_environment(), "WYF_REMOTE_TOKEN='" + base + "/mine/|t'\n");
    server.requests();
    look("relay");
    std::set<std::string> asked;
    for (const Json& request : server.requests()) asked.insert(request["request"].text_or(""));
    EXPECT_EQ(asked, (std::set<std::string>{"GET /mine/v1/tasks", "GET /mine/v1/events"}));
}

TEST_F(PreflightTest, AsksForACodingAssistantOnlyWhileThereIsNone) {
    addresses.download_hosts.claude = base + "/ping";
    const std::string start = R"( {"host":")" + base.substr(7) + R"(",)";
    const std::pair<Json, std::string> cases[] = {
        {Json::Object{{"headers", Json::Object{{"Content-Type", "Text/HTML;x"}}}},
         "block" + start + R"("proxy":false,"reason":"login page","status":200})"},
        {Json::Object{{"status", 407}}, "block" + start + R"("proxy":false,"reason":"proxy auth","status":407})"},
        {Json::Object{{"status", 404}}, "pass" + start + R"("proxy":false,"status":404})"},
    };
    for (const auto& [answer, expected] : cases) {
        server.answers({{"HEAD /ping", answer}});
        EXPECT_EQ(look("download-host"), expected);
    }
    put_cli("claude");
    EXPECT_EQ(look("download-host"), "pass" + start + R"("skipped":"installed"})");

    addresses.download_hosts.claude = "";
    write_program(layout.engine_dir() / "runtime/node/bin/node", "echo http://user:secret@localhost:1/npm/");
    write(layout.engine_dir() / "runtime/node/lib/node_modules/npm/bin/npm-cli.js", "");
    EXPECT_EQ(look("download-host"), R"(pass {"host":"localhost:1","skipped":"installed"})");
}

}  // namespace
}  // namespace health
