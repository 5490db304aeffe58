// The program's own page in a real window, with the test in the program's place.

#include "app/ui_server.hpp"
#include "engine/core_state.hpp"
#include "gtk_shell_fixture.hpp"

namespace {

class OwnPage : public GtkShell {
protected:
    void open_page() {
        spec_.url = "http://localhost:" + std::to_string((*pages_)->port());
        spec_.size = {1000, 700};
        ASSERT_TRUE(the_shell->open_window(spec_));
    }

    // Answers calls as the program would, until this one comes.
    Call take(std::string_view name) {
        for (;;) {
            Call call = calls.pop();
            if (call.name == name) return call;
            if (call.name == "console_status") {
                call.answer(status_);
            } else if (call.name == "plugin:event|listen") {
                listeners_.emplace_back(*call.arguments["event"].as_text(),
                                        call.channel(*call.arguments["handler"].as_text()));
                call.answer(Json(listeners_.size()));
            } else {
                call.answer(Json());
            }
        }
    }
    Json answer(std::string_view name, Json result = {}) {
        Call call = take(name);
        call.answer(std::move(result));
        return call.arguments;
    }
    void emit(const std::string& event, const Json& payload = {}) {
        for (size_t place = 0; place < listeners_.size(); ++place)
            if (listeners_[place].first == event)
                listeners_[place].second->send(Json::Object{{"id", place + 1}, {"payload", payload}}, {});
    }

    Json status_;

private:
    const common::Result<std::unique_ptr<app::UiServer>> pages_ = app::UiServer::start(the_clock, 0);
    std::vector<std::pair<std::string, shell::ChannelHandle>> listeners_;
};

TEST_F(OwnPage, ShowsTheTerminalAndReturnsToIt) {
    status_ = Json::Object{{"core_running", true}, {"core_kind", "bundled"}, {"core_runtime", "claude"}};
    open_page();
    for (const int viewer : {1, 2}) {
        Call attach = take("core_terminal_attach");
        EXPECT_GT(attach.arguments["cols"].as_number(), 80);
        const auto output = attach.channel(*attach.arguments["onOutput"].as_text());
        attach.answer(Json(viewer));

        // A character in two pieces, and the question where the cursor is now.
        output->send_bytes("\xe6\x97", {});
        output->send_bytes("\xa5\x1b[6n", {});
        EXPECT_EQ(answer("core_terminal_write")["data"], Json("\x1b[1;3R"));

        emit("core-terminal-exit", "kestrel-core");
        EXPECT_EQ(answer("core_terminal_detach")["sessionId"], Json(viewer));
    }
}

TEST_F(OwnPage, HasWordsForEveryRefusalAndTriesAgain) {
    spec_.start_script = R"(
        new MutationObserver(() => wyf.invoke("words", document.body.innerText))
            .observe(document, { subtree: true, childList: true, characterData: true });
        wyf.listen("press", () => document.getElementById("next-step").click());)";
    open_page();
    for (const auto runtime : {state::CoreRuntime::claude, state::CoreRuntime::codex})
        for (int exit_code = 1; exit_code < 100; ++exit_code) {
            const auto reason = engine::prereq_reason_code(exit_code, runtime);
            if (!reason) continue;
            const std::string detail = "detail " + std::to_string(exit_code) + std::string(name_of(runtime));
            status_ = Json::Object{{"core_running", false},
                                   {"core_runtime", name_of(runtime)},
                                   {"core_refusal_reason", *reason},
                                   {"core_refusal_detail", detail}};
            emit("core-no-agent");
            std::string words;
            while (!words.contains(detail)) words = *answer("words").as_text();
            EXPECT_FALSE(words.contains(*reason)) << words;
            EXPECT_TRUE(words.contains("Try again")) << words;

            if (!reason->starts_with("missing-c")) continue;
            emit("press");
            EXPECT_EQ(answer("set_core_runtime")["runtime"], Json(name_of(runtime)));
            answer("retry_engine_start");
        }
}

}  // namespace
