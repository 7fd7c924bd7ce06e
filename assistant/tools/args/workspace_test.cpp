#include "assistant/tools/args/workspace.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <thread>

#include "assistant/tools/args/test_workspace.h"
#include "base/files/open_file.h"
#include "testing/home.h"

namespace tools {
namespace {

std::string told(const base::Result<std::string>& result) { return result ? *result : result.error().Text(); }

class WorkspacePaths : public testing::Test {
protected:
    void link(const std::string& name, const std::string& target) {
        ASSERT_EQ(::symlink(target.c_str(), work.File(name).c_str()), 0);
    }
    std::string read(std::string_view path) { return told(ReadWorkingFile(work.Path(), path, 10)); }
    base::Result<> write(const std::string& path, std::string_view content) {
        return WriteFileAtomic(work.Path(), path, content, FileThen(work.Path(), path));
    }

    test::Workspace work;
};

TEST_F(WorkspacePaths, AreCleanedOrRefused) {
    link("../alias", "work");
    link("shortcut", "target");
    const std::pair<std::string, std::string> cases[] = {
        {"   ", "path parameter is required"},
        {"a//b/./c", "a/b/c"},
        {"~/x", "~/x"},
        {"a/../../x", "path escapes working directory"},
        {"a/..", "path escapes working directory"},
        {work.File("new/x"), "new/x"},
        {work.File("../alias/shortcut"), "shortcut"},
        {work.Path(), work.Path() + " is the working directory itself, not a file"},
    };
    for (const auto& [path, want] : cases) EXPECT_EQ(told(CleanWorkspacePath(work.Path(), path)), want) << path;
    EXPECT_EQ(told(CleanWorkspacePath(work.File("../alias"), work.File("x"))), "x");
    EXPECT_TRUE(CleanWorkspacePath(work.Path(), work.Path() + "2/x").error().As<OutsideWorkspaceError>());
}

TEST_F(WorkspacePaths, AreTakenAsTheModelMeansThem) {
    const test::TemporaryHome home;
    for (const auto* name : {"src/a.py", "My File", "~/old", R"(odd\name)", R"(C:\old)"}) work.Write(name, "x");
    const std::pair<std::string, std::string> cases[] = {
        {" ~/Desktop/a ", home.File("Desktop/a")},
        {"~", home.Path()},
        {R"(~\Documents\a b)", home.File("Documents/a b")},
        {"./~/old", "~/old"},
        {R"(src\new.py)", "src/new.py"},
        {R"(My\ File)", "My File"},
        {R"(odd\name)", R"(odd\name)"},
        {R"(C:\old)", R"(C:\old)"},
    };
    for (const auto& [typed, want] : cases) {
        const auto meant = MeantPath(work.Path(), typed);
        EXPECT_EQ(meant.starts_with('/') ? meant : told(CleanWorkspacePath(work.Path(), meant)), want) << typed;
    }
    for (const auto* typed : {R"(C:\Users\me\a.txt)", "d:/a.txt", "file:///etc/passwd", "FILE://a"})
        EXPECT_FALSE(write(MeantPath(work.Path(), typed), "x")) << typed;
}

TEST_F(WorkspacePaths, FindWhatIsThereInAnotherLetterCase) {
    for (const auto* name : {"src/deep/a.py", "two/x", "TWO/x"}) work.Write(name, "x");
    const std::pair<std::string, std::string> cases[] = {
        {"SRC/Deep/A.py", "src/deep/a.py"},
        {"SRC/new.py", "src/new.py"},
        {"SRC/New/Deep/b.py", "src/New/Deep/b.py"},
        {work.File("SRC/new.py"), work.File("src/new.py")},
        {"src/new.py", "src/new.py"},
        {"Two/new.py", "Two/new.py"},  // in which of the two?
        {"New.py", "New.py"},
    };
    for (const auto& [typed, want] : cases) EXPECT_EQ(ExistingPath(work.Path(), typed), want) << typed;
}

TEST_F(WorkspacePaths, LinksAreFollowedOnlyInside) {
    work.Write("../secret", "outside");
    work.Write("a/b/file", "inside");
    link("up", "..");
    link("absolute", work.File("a"));
    link("a/b/back", "../../a");
    link("loop", "loop");
    link("final", "a/b/file");
    ASSERT_EQ(::mkfifo(work.File("pipe").c_str(), 0600), 0);

    EXPECT_EQ(read("a/b/back/b/file"), "inside");
    EXPECT_EQ(read("up/secret"), "path escapes working directory");
    EXPECT_EQ(read("absolute/b/file"), "path escapes working directory");
    EXPECT_EQ(read("loop/x"), "open loop/x: too many levels of symbolic links");
    EXPECT_EQ(read("final"), "final is a symlink; read the target file directly");
    EXPECT_EQ(read("pipe"), "pipe is not a regular file");
    EXPECT_EQ(read("a"), "a is a directory");
    EXPECT_EQ(read("x//y"),
              "x/y does not exist in the working directory; list the directory to find the right path");
    for (auto path : {"up/new/file", "final", "pipe", "a"}) EXPECT_FALSE(write(path, "x")) << path;
    EXPECT_FALSE(files::Exists(work.File("../new")));
}

TEST_F(WorkspacePaths, AFolderSwappedForALinkLeadsNowhere) {
    work.Write("../out/file", "outside");
    work.Write("real/file", "inside");
    link("false", "../out");
    std::jthread swapping([&](std::stop_token stop) {
        while (!stop.stop_requested())
            for (auto name : {"real", "false"}) {
                EXPECT_TRUE(files::Rename(work.File(name), work.File("folder")));
                EXPECT_TRUE(files::Rename(work.File("folder"), work.File(name)));
            }
    });
    for (int i = 0; i < 3000; i++) ASSERT_NE(read("folder/file"), "outside");
}

TEST_F(WorkspacePaths, WritingKeepsTheModeAndOthersTemporaryFiles) {
    ASSERT_TRUE(write("new/dir/run", "one"));
    EXPECT_EQ(files::Stat(work.File("new/dir/run"))->Mode, 0644u);

    const auto leftover = fmt::format("new/dir/.run.kovowenlo-tmp-{}", ::getpid());
    work.Write(leftover, "left");
    ::chmod(work.File("new/dir/run").c_str(), 0770);
    ASSERT_TRUE(write("new/dir/run", "0123456789"));
    EXPECT_EQ(read("new/dir/run"), "0123456789");
    EXPECT_EQ(files::Stat(work.File("new/dir/run"))->Mode, 0770u);
    EXPECT_EQ(work.Read(leftover), "left");
    EXPECT_EQ(told(ReadWorkingFile(work.Path(), "new/dir/run", 9)), "content is too large (9 byte limit)");
}

TEST_F(WorkspacePaths, AFailedWriteLeavesTheOldFileAndNothingElse) {
    work.Write("file", "old");
    const auto root = OpenWorkingRoot(work.Path()).value();
    const auto half = [](int file) -> base::Result<> {
        TRY(files::WriteAll(file, "file", "half"));
        return base::Error::System("write", ENOSPC);
    };
    EXPECT_FALSE(root.Replace("file", 0644, Root::Umask::Ignore, half, [] { return base::Result<>(); }));
    EXPECT_EQ(work.Read("file"), "old");
    EXPECT_EQ(root.List(".")->size(), 1u);
}

}  // namespace
}  // namespace tools
