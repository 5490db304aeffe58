#include "mcp/skill_archive.hpp"

#include "../common/host_test.hpp"
#include "mcp/skill_bundle.hpp"

namespace mcp {
namespace {

using SkillArchiveTest = HostTest;

TEST_F(SkillArchiveTest, IsTheSameWhoeverPacksTheSameFiles) {
    EXPECT_EQ(bundle_version("abc"), "local-4aa3e4b34416");
    const std::string deep = std::string(90, 'd') + "/" + std::string(90, 'e') + "/é.txt";
    for (const char* skill : {"one", "two"}) {
        write(folder / skill / "SKILL.md", "text");
        write(folder / skill / deep, "x");
        write_program(folder / skill / "run", "true");
    }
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
    write(folder / "make.py", R"(import sys, tarfile
with tarfile.open("bundle.tar", "w") as bundle:
    for name, target in ("a", sys.argv[1]), ("a/notes", "elsewhere"):
        link = tarfile.TarInfo(name)
        link.type, link.linkname = tarfile.SYMTYPE, target
        bundle.addfile(link)
)");
    const auto made = host.children.run(
        {.program = "python3", .arguments = {"make.py", folder / "home"}, .folder = folder.path()}, {});
    ASSERT_TRUE(made && made->exit.success());
    EXPECT_FALSE(unpack_bundle(read(folder / "bundle.tar"), folder / "skill", {}));
    EXPECT_EQ(read(folder / "home/notes"), "mine");
}

}  // namespace
}  // namespace mcp
