#include <gtest/gtest.h>

#include "../common/tests_folder.hpp"
#include "platform/files.hpp"
#include "state/addresses.hpp"

namespace {

TEST(DesktopEntry, BringsEveryLinkOfOurs) {
    const std::string entry = *platform::read_file(tests_folder() / "../resources/quill.desktop");
    for (const std::string& scheme : state::Addresses().deep_link_schemes)
        EXPECT_TRUE(entry.contains("x-scheme-handler/" + scheme + ";")) << scheme;
}

}  // namespace
