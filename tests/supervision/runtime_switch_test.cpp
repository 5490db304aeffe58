#include "supervision/runtime_switch.hpp"

#include <gtest/gtest.h>

namespace supervision {
namespace {

TEST(RuntimeSwitch, UnderstandsTheEnginesScript) {
    struct Case {
        std::optional<int> exit_code;
        std::string output, expected;
    };
    const Case cases[] = {
        {0, "waiting\n  core-switch: drained rid= 7-1 \r\ncore-switch: drained rid=8\n", "7-1"},
        {0, "core-switch: drained rid=\ncore-switch: drained rid=8\n", "no id"},
        {0, "", "no id"},
        {3, "", "!the core could not get ready to restart (its restart prep failed)"},
        {4, "core-switch: drained rid=7", "!another restart was already under way"},
        {5, "", "!the restart was only rehearsed"},
        {-1, "", "!waiting for the core's current reply failed (exit -1)"},
        {std::nullopt, "", "!waiting for the core's current reply was stopped"},
    };
    for (const auto& [exit_code, output, expected] : cases) {
        const auto id = graceful_restart_result(exit_code, output);
        EXPECT_EQ(id ? id->value_or("no id") : "!" + id.error().text, expected);
    }
}

}  // namespace
}  // namespace supervision
