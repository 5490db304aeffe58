#include "logging/log_slice.hpp"

#include <gtest/gtest.h>

#include "../common/temporary_folder.hpp"
#include "platform/files.hpp"

namespace logging {
namespace {

const Redaction redaction("wyfc_");
constexpr size_t longest_journey = 262144;

class ReadLogSlice : public testing::Test {
protected:
    void write(const std::string& before, const std::string& present) {
        ASSERT_TRUE(platform::write_file_atomic(folder / "host.log.1", before));
        ASSERT_TRUE(platform::write_file_atomic(folder / "host.log", present));
    }
    std::string read(const std::string& journey = "") {
        const LogSlice slice = read_log_slice(redaction, folder.path(), journey, "/home/ann");
        return slice.kind + ":" + slice.text;
    }

    const TemporaryFolder folder;
};

TEST_F(ReadLogSlice, LeavesOutWhatPagesSay) {
    EXPECT_EQ(read(), "tail:");
    write("[1] [stderr] ui: opened the diary of Ann\n[1] [stderr] gui: opened a window",
          "webview[main]: error in the diary repeats=4 repeats=x\r\n[2] [stdout] in /home/ann by ann@example.org\nui: "
          "\n");
    EXPECT_EQ(read(" "),
              "tail:[1] [stderr] ui: opened\n[1] [stderr] gui: opened a window\nwebview[main]: error repeats=4\n"
              "[2] [stdout] in ~ by [EMAIL]\nui: \n");
}

TEST_F(ReadLogSlice, TakesAJourneyFromItsFirstLineToItsLast) {
    write("before\nonb: hello j=one1\nonb: begin j=one\nbetween",
          "mentions j=one\nonb: other j=two\nonb: end j=one x\nafter");
    EXPECT_EQ(read("one\n"), "journey:onb: begin j=one\nbetween\nmentions j=one\nonb: other j=two\nonb: end j=one x\n");
    EXPECT_EQ(read("two"), "journey:onb: other j=two\n");
    EXPECT_EQ(read("on"), "journey:");
    EXPECT_EQ(read("one x"), "journey:");
}

// Wherever a long log is cut, it must read as if all of it had been redacted.
TEST_F(ReadLogSlice, HidesWhatBeginsAboveTheCut) {
    const std::string secrets =
        "a line of no interest\npassword:\n\nhunter2\n-----BEGIN RSA PRIVATE "
        "KEY-----\nMIIhunter2\nMIIhunter2\nMIIhunter2\n"
        "-----END RSA PRIVATE KEY-----\n-----BEGIN PGP PRIVATE KEY BLOCK-----\nhunter2\nhunter2\n"
        "-----END PGP PRIVATE KEY BLOCK-----\n";
    std::string log = "onb: j=one\n";
    while (log.size() < 4 * longest_journey) log += secrets;
    for (size_t cut = 0; cut < secrets.size(); cut += 20) {
        const std::string end = "onb: " + std::string(cut, 'x') + " j=one\n";
        write("", log + end);
        const std::string whole = redaction.redact_diagnostics_text(log + end, {});
        EXPECT_TRUE(read("one") == "journey:" + whole.substr(whole.find('\n', whole.size() - longest_journey) + 1));
        EXPECT_FALSE(read().contains("hunter2"));
    }
}

}  // namespace
}  // namespace logging
