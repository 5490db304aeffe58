#include "engine/ax_read_helper.hpp"

#include <thread>

#include "engine_fixture.hpp"
#include "platform/computer.hpp"

namespace engine {
namespace {

using namespace std::chrono_literals;

using AxReadHelperTest = EngineTest;

TEST_F(AxReadHelperTest, IsTheProgramItselfAndAsNew) {
    const auto skill = layout.checkout() / "skills/context-drop", program = platform::running_program();
    EXPECT_EQ(log_of([&] { EXPECT_EQ(ensure_ax_read_helper(layout), skill / "ax-read"); }), "");
    EXPECT_FALSE(std::filesystem::exists(skill));  // that comes with the engine

    // An older one of the same size.
    std::filesystem::create_directories(skill);
    std::filesystem::copy_file(program, skill / "ax-read");
    std::filesystem::last_write_time(skill / "ax-read", std::filesystem::last_write_time(program) - 1h);
    {
        std::vector<std::jthread> callers;
        for (int i = 0; i < 8; ++i) callers.emplace_back([&] { ensure_ax_read_helper(layout); });
    }
    EXPECT_EQ(std::filesystem::last_write_time(skill / "ax-read"), std::filesystem::last_write_time(program));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(skill), {}), 1);
}

}  // namespace
}  // namespace engine
