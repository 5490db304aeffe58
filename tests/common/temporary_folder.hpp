#pragma once
// A folder of a test's own, which goes with the test.

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

class TemporaryFolder {
public:
    TemporaryFolder() {
        std::string name = testing::TempDir() + "quill-test-XXXXXX";
        if (!::mkdtemp(name.data())) std::abort();
        path_ = name;
    }
    ~TemporaryFolder() { std::filesystem::remove_all(path_); }
    TemporaryFolder(const TemporaryFolder&) = delete;

    std::filesystem::path operator/(const std::filesystem::path& name) const { return path_ / name; }
    const std::filesystem::path& path() const { return path_; }

private:
    std::filesystem::path path_;
};
