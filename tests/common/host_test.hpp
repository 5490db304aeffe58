#pragma once
// A test with a computer of its own: a temporary home, an environment, a clock that it moves and a desktop that
// records.

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <thread>

#include "patience.hpp"
#include "platform/files.hpp"
#include "platform/host.hpp"
#include "recording_desktop.hpp"
#include "temporary_folder.hpp"

class HostTest : public testing::Test {
protected:
    static void write(const std::filesystem::path& path, const std::string& content) {
        ASSERT_TRUE(platform::write_file_atomic(path, content));
    }
    static void write_program(const std::filesystem::path& path, const std::string& script) {
        ASSERT_TRUE(
            platform::write_file_atomic(path, "#!/bin/sh\n" + script + "\n", std::filesystem::perms::owner_all));
    }
    static std::string read(const std::filesystem::path& path) { return platform::read_file(path).value_or(""); }

    // What the work writes into the log.
    static std::string log_of(const std::function<void()>& work) {
        testing::internal::CaptureStderr();
        work();
        return testing::internal::GetCapturedStderr();
    }

    const TemporaryFolder folder;
    RecordingDesktop desktop;
    platform::Host host{{{"HOME", folder / "home"}, {"PATH", folder.path().native() + "/bin:/usr/bin:/bin"}}, desktop};
};
