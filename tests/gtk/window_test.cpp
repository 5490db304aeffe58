#include "gtk_shell_fixture.hpp"

namespace {

TEST_F(GtkShell, OpensAWindowInItsPlaceAndTellsWhenItChanges) {
    spec_.position = {{30, 40}};
    open("");
    wait_for(WindowEvent::shown);
    const auto state = *the_shell->state("main");
    EXPECT_EQ(state.position, (shell::Position{30, 40}));
    ASSERT_TRUE(state.monitor);
    EXPECT_EQ(state.monitor->size, the_shell->monitor_at({30, 40})->size);
    EXPECT_FALSE(the_shell->monitor_at({-1, 40}));

    window_events.clear();
    ASSERT_TRUE(the_shell->resize("main", {600, 450}));
    wait_for(WindowEvent::rearranged);
}

}  // namespace
