#include "shell/headless/headless_shell.hpp"

#include <gtest/gtest.h>

#include <future>

#include "common/print.hpp"

namespace shell {
namespace {

// Plays the partner of the shell, over pipes.
class HeadlessShellTest : public testing::Test {
protected:
    HeadlessShellTest() {
        EXPECT_EQ(pipe(input), 0);
        EXPECT_EQ(pipe(output), 0);
        shell.emplace(input[0], output[1]);
        running = std::async(std::launch::async, [this] {
            Listeners listeners;
            listeners.on_quit_requested = [this] { shell->end(0); };
            return shell->run(listeners);
        });
    }
    ~HeadlessShellTest() override {
        close(input[1]);
        EXPECT_EQ(running.get(), 0);
        for (const int end : {input[0], output[0], output[1]}) close(end);
    }

    void send(const std::string& line) { common::write_fully(input[1], line + "\n"); }
    std::string receive() {
        std::string line;
        for (char c; ::read(output[0], &c, 1) == 1 && c != '\n';) line += c;
        return line;
    }

    int input[2], output[2];
    std::optional<HeadlessShell> shell;
    std::future<int> running;
};

TEST_F(HeadlessShellTest, DialogsAndNotificationsHaveTheirOwnAnswers) {
    const auto ask = [&](const char* title) {
        return std::async(std::launch::async, [=, this] {
            return shell->ask({.title = title, .message = "", .buttons = {"Yes", "No"}}, {});
        });
    };
    auto first = ask("first");
    EXPECT_EQ(receive(), R"({"buttons":["Yes","No"],"desktop":"dialog","id":1,"message":"","title":"first"})");
    auto second = ask("second");
    EXPECT_EQ(receive(), R"({"buttons":["Yes","No"],"desktop":"dialog","id":2,"message":"","title":"second"})");
    send(R"({"do":"answer","id":2,"button":1})");
    EXPECT_EQ(second.get(), 1);

    // A click may ask in its turn.
    std::promise<std::optional<size_t>> clicked;
    ASSERT_TRUE(shell->notify("done", "", [&] { clicked.set_value(ask("third").get()); }));
    EXPECT_EQ(receive(), R"({"body":"","can_click":true,"desktop":"notification","id":3,"title":"done"})");
    send(R"({"do":"click","id":3})");
    EXPECT_EQ(receive(), R"({"buttons":["Yes","No"],"desktop":"dialog","id":4,"message":"","title":"third"})");
    send(R"({"do":"answer","id":4})");
    EXPECT_EQ(clicked.get_future().get(), std::nullopt);
    send(R"({"do":"answer","id":1,"button":0})");
    EXPECT_EQ(first.get(), 0);

    send(R"({"do":"click","id":3})");
    EXPECT_EQ(receive(), R"({"error":"there is no such notification"})");
    send(R"({"do":"answer","id":1,"button":0})");
    EXPECT_EQ(receive(), R"({"error":"there is no such dialog"})");
}

}  // namespace
}  // namespace shell
