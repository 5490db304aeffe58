#include "helpers/clip_recorder.hpp"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include "../common/own_display.hpp"
#include "../common/patience.hpp"
#include "../common/temporary_folder.hpp"
#include "platform/files.hpp"

namespace helpers {
namespace {

TEST(ClipRecorder, KeepsToSizesThatPlayEverywhere) {
    const std::pair<FrameSize, FrameSize> cases[] = {
        {{1920, 1080}, {1920, 1080}}, {{3840, 2160}, {3840, 2160}}, {{5120, 2880}, {2560, 1440}},
        {{7680, 4320}, {3840, 2160}}, {{1365, 767}, {1364, 766}},   {{2560, 1600}, {2560, 1600}},
        {{15360, 1}, {3840, 2}},
    };
    for (const auto& [monitor, frame] : cases) EXPECT_EQ(frame_size(monitor), frame) << monitor.width;
}

TEST(ClipRecorder, LosesNothingWhenItIsKilled) {
    const OwnDisplay display;
    const TemporaryFolder folder;
    const auto film = [&](bool is_killed) {
        int input[2];
        EXPECT_EQ(::pipe2(input, O_CLOEXEC), 0);
        const pid_t recorder = ::fork();
        if (recorder == 0) {
            ::dup2(input[0], STDIN_FILENO);
            ::close(input[1]);
            ::setenv("DISPLAY", display.name().c_str(), 1);
            ::unsetenv("WAYLAND_DISPLAY");  // of the developer's own desktop
            ::_exit(run_clip_recorder(folder / "clip.mp4"));
        }
        ::close(input[0]);
        const auto seconds_of_film = [&] {
            const std::string bytes = platform::read_file(folder / "clip.mp4").value_or("");
            int count = 0;
            for (size_t place = 0; (place = bytes.find("moof", place)) != std::string::npos; ++place) ++count;
            return count;
        };
        if (is_killed) {
            becomes_true([&] { return seconds_of_film() > 0; });
            ::kill(recorder, SIGKILL);
        }
        ::close(input[1]);
        int status = 0;
        ::waitpid(recorder, &status, 0);
        EXPECT_GE(seconds_of_film(), 1);
        return status;
    };
    EXPECT_EQ(film(true), SIGKILL);
    EXPECT_EQ(film(false), 0);  // however short it is
}

}  // namespace
}  // namespace helpers
