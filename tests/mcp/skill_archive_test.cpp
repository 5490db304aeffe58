/*
 * Checks that skill folders are packed into the same bytes wherever they lie, and that unpacking
 * refuses archives that are cut off, lead through links or hold too much. The odd archives come
 * from make_bundle, which has Python write a bundle.tar whose bytes the tests hand to
 * unpack_bundle.
 */
#include "mcp/skill_archive.hpp"

#include "../common/host_test.hpp"
#include "mcp/skill_bundle.hpp"

namespace mcp {
namespace {

class SkillArchiveTest : public HostTest {
protected:
    // `adds` becomes the body of the `with` block. Only its first line is indented here, so
    // further lines must bring their own spaces.
    void make_bundle(const std::string& adds) {
        write(folder / "make.py",
              "import os, tarfile\nwith tarfile.open('bundle.tar', 'w') as bundle:\n    " + adds + "\n");
        const auto made =
            host.children.run({.program = "python3", .arguments = {"make.py"}, .folder = folder.path()}, {});
        ASSERT_TRUE(made && made->exit.success());
    }
};

TEST_F(SkillArchiveTest, IsTheSameWhoeverPacksTheSameFiles) {
    EXPECT_EQ(bundle_version("abc"), "local-4aa3e4b34416");
    // At 188 bytes this path is longer than the 100-byte name field of a tar header, and it is not
    // pure ASCII.
    const std::string deep = std::string(90, 'd') + "/" + std::string(90, 'e') + "/é.txt";
    for (const char* skill : {"one", "two"}) {
        write(folder / skill / "SKILL.md", "text");
        write(folder / skill / deep, "x");
        write_program(folder / skill / "run", "true");
    }
    // The two folders now differ in a file's mode and time, neither of which may show in the
    // archive.
    std::filesystem::permissions(folder / "two/SKILL.md", std::filesystem::perms(0640));
    std::filesystem::last_write_time(folder / "two/SKILL.md", {});
    const auto archive = pack_skill_archive(folder / "one", {});
    ASSERT_TRUE(archive);
    EXPECT_EQ(*archive, *pack_skill_archive(folder / "two", {}));

    ASSERT_TRUE(unpack_bundle(*archive, folder / "three", {}));
    EXPECT_EQ(read(folder / "three" / deep), "x");
    EXPECT_EQ(*archive, *pack_skill_archive(folder / "three", {}));
    EXPECT_FALSE(unpack_bundle(archive->substr(0, archive->size() / 2), folder / "four", {}));
}

TEST_F(SkillArchiveTest, WritesNothingWhereItsLinksLead) {
    write(folder / "home/notes", "mine");
    // If unpacking followed the first link, the second entry would land in `home` and take the
    // place of the user's notes.
    make_bundle(R"(for name, target in ("a", "home"), ("a/notes", "elsewhere"):
        link = tarfile.TarInfo(name)
        link.type, link.linkname = tarfile.SYMTYPE, os.path.abspath(target)
        bundle.addfile(link))");
    EXPECT_FALSE(unpack_bundle(read(folder / "bundle.tar"), folder / "skill", {}));
    EXPECT_EQ(read(folder / "home/notes"), "mine");
}

TEST_F(SkillArchiveTest, TakesNoMoreFilesThanASkillHas) {
    // These are only 12 files, but each lies 900 folders deep, which makes 10,800 folders. Folders
    // must therefore count towards the limit too.
    make_bundle(R"(for number in range(12):
        bundle.addfile(tarfile.TarInfo(str(number) + "/d" * 900)))");
    const auto unpacked = unpack_bundle(read(folder / "bundle.tar"), folder / "skill", {});
    ASSERT_FALSE(unpacked);
    EXPECT_TRUE(unpacked.error().text.ends_with("the bundle has too many files")) << unpacked.error().text;
}

TEST_F(SkillArchiveTest, WalksNotEveryWayThatLinksMake) {
    write(folder / "skill/SKILL.md", "text");
    // Both links of a folder lead to the next one, so there are 2^29 ways from the first to the
    // last, over 500 million. Packing must give up instead of walking them.
    for (int i = 0; i < 30; ++i) {
        const std::filesystem::path level = folder / "skill" / std::to_string(i);
        std::filesystem::create_directories(level);
        for (const char* link : {"a", "b"})
            std::filesystem::create_directory_symlink("../" + std::to_string(i + 1), level / link);
    }
    EXPECT_FALSE(pack_skill_archive(folder / "skill", {}));
}

}  // namespace
}  // namespace mcp
