#include "app/single_instance.hpp"

#include <gtest/gtest.h>

#include "../common/temporary_folder.hpp"
#include "common/wait.hpp"

namespace app {
namespace {

TEST(SingleInstance, TakesOverLaterStartsUntilItEnds) {
    const TemporaryFolder folder;
    const auto run = folder / std::string(120, 'x');  // too long for the address of a socket
    common::Clock clock;
    auto first = SingleInstance::claim(run, {}, clock);
    ASSERT_TRUE(first) << first.error().text;

    common::Signal asked;
    std::vector<std::string> arguments;
    (*first)->listen([&](const Start& start) {
        arguments = start.arguments;
        asked.notify();
        return start.folder == "/here";
    });
    const auto second = SingleInstance::claim(run, {{"--now", "ä b"}, "/here"}, clock);
    ASSERT_TRUE(second) << second.error().text;
    EXPECT_FALSE(*second);
    EXPECT_EQ(arguments, std::vector<std::string>({"--now", "ä b"}));
    asked.wait({});

    // The first one refuses this start, because it is ending.
    std::jthread ending([&] {
        asked.wait({});
        first->reset();
    });
    const auto third = SingleInstance::claim(run, {{}, "/there"}, clock);
    ASSERT_TRUE(third) << third.error().text;
    EXPECT_TRUE(*third);
}

}  // namespace
}  // namespace app
