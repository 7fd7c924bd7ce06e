/*
 * Tries the file functions in a temporary home, and the path and content type functions on tables
 * of cases. Several tests count the entries of a folder afterwards, since a forgotten temporary
 * file shows in no other result.
 */
#include "base/files/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "testing/home.h"

namespace base {
namespace {

struct Files : testing::Test {
    test::TemporaryHome home;
    std::string At(const std::string& name) { return home.File(name); }
    void Link(const std::string& to, const std::string& name) {
        ASSERT_EQ(symlink(to.c_str(), At(name).c_str()), 0);
    }
    // Counts hidden names too, which those of temporary files are.
    std::size_t Entries(const std::string& folder) {
        return static_cast<std::size_t>(std::ranges::distance(std::filesystem::directory_iterator(folder)));
    }
};

TEST_F(Files, ReadsWithinItsLimit) {
    ASSERT_TRUE(files::Write(At("a"), std::string(10000, 'x')));
    EXPECT_EQ(files::Read(At("a"))->size(), 10000u);
    // A limit equal to the size is enough; one byte less, below, fails.
    EXPECT_EQ(files::Read(At("a"), 10000)->size(), 10000u);
    EXPECT_FALSE(files::Read(At("a"), 9999));
    EXPECT_TRUE(files::Read(At("missing")).error().Is(ErrNotExist));
    EXPECT_EQ(files::Read(At("missing")).error().Text(),
              "open " + At("missing") + ": no such file or directory");
    // A folder can be opened for reading, but the read fails.
    EXPECT_FALSE(files::Read(home.Path()));
    EXPECT_GT(files::Read("/proc/self/status")->size(), 100u);  // says that its size is 0
}

TEST_F(Files, ReplacesAFileWholeOrNotAtAll) {
    auto path = At("new/folder/settings.json");
    ASSERT_TRUE(files::WriteAtomic(path, "one", {.Mode = 0600, .FolderMode = 0700}));
    ASSERT_TRUE(files::WriteAtomic(path, "two", {.Mode = 0600}));
    EXPECT_EQ(*files::Read(path), "two");
    EXPECT_EQ(files::Stat(path)->Mode, 0600u);
    // The second write came with the default 0755, yet the folder keeps 0700: the mode is for
    // folders being made.
    EXPECT_EQ(files::Stat(At("new"))->Mode, 0700u);

    ASSERT_TRUE(files::MakeFolders(At("taken")));
    // A file can't be renamed over a folder, so this fails at the last step, when the temporary
    // file is already written.
    EXPECT_FALSE(files::WriteAtomic(At("taken"), "x"));
    EXPECT_EQ(Entries(At("new/folder")), 1u);
    // The two are "new" and "taken".
    EXPECT_EQ(Entries(home.Path()), 2u) << "a temporary file was left behind";
}

TEST_F(Files, ReplacesAFileWithTheLongestName) {
    // The full name with the dot and the random end would make 1 + 255 + 11 = 267 bytes, more than
    // file systems usually take, so it must be cut.
    EXPECT_TRUE(files::WriteAtomic(At(std::string(255, 'n')), "x"));
}

TEST_F(Files, SweepsOnlyItsOwnOldTemporaryFiles) {
    // Only the first fits the pattern. The second lacks the dot in front, the third the dot before
    // six random letters.
    for (auto* name : {".key.a1B2c3.tmp", "key.a1B2c3.tmp", ".notes-of-mine.tmp"}) {
        ASSERT_TRUE(files::Write(At(name), "x"));
        // An hour is well past the ten minutes after which a file counts as abandoned.
        std::filesystem::last_write_time(At(name),
                                         std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
    }
    ASSERT_TRUE(files::Write(At(".key.young1.tmp"), "being written"));
    files::SweepTemporaries(home.Path());
    EXPECT_FALSE(files::Exists(At(".key.a1B2c3.tmp")));
    // The two lookalikes and the young one.
    EXPECT_EQ(Entries(home.Path()), 3u);
}

TEST_F(Files, WritesThroughLinks) {
    ASSERT_TRUE(files::MakeFolders(At("dotfiles")));
    // The target doesn't exist yet: the first write has to make it, the second to replace it, and
    // both must leave the link alone.
    Link("dotfiles/settings.json", "settings.json");
    ASSERT_TRUE(files::WriteAtomic(At("settings.json"), "first"));
    ASSERT_TRUE(files::WriteAtomic(At("settings.json"), "second"));
    EXPECT_TRUE(files::LStat(At("settings.json"))->IsLink);
    EXPECT_EQ(*files::Read(At("dotfiles/settings.json")), "second");
    // A link to itself, which ends at the limit for links.
    Link("loop", "loop");
    EXPECT_FALSE(files::WriteAtomic(At("loop"), "x"));
}

TEST_F(Files, MakesFoldersOnce) {
    ASSERT_TRUE(files::MakeFolders(At("a/b/c/")));
    ASSERT_TRUE(files::MakeFolders(At("a/b/c")));
    ASSERT_TRUE(files::Append(At("a/b/file"), "1"));
    ASSERT_TRUE(files::Append(At("a/b/file"), "2"));
    EXPECT_EQ(*files::Read(At("a/b/file")), "12");
    // Here mkdir says that the name exists, and the look at what stands there finds a file.
    EXPECT_FALSE(files::MakeFolders(At("a/b/file")));
    // One level deeper mkdir answers ENOTDIR, not ENOENT, so no parent is tried.
    EXPECT_FALSE(files::MakeFolders(At("a/b/file/d")));
    EXPECT_TRUE(files::RemoveAll(At("a")));
    // The second time there is nothing left, which RemoveAll accepts and Remove, below, reports.
    EXPECT_TRUE(files::RemoveAll(At("a")));
    EXPECT_TRUE(files::Remove(At("a")).error().Is(ErrNotExist));
}

TEST_F(Files, KnowsWhatLiesInsideAFolder) {
    ASSERT_TRUE(files::MakeFolders(At("work/sub")));
    // Shares its first letters with "work" without lying in it.
    ASSERT_TRUE(files::MakeFolders(At("workshop")));
    Link("/etc", "work/out");
    // Leads to a file beside "work" that doesn't exist, so it must be judged by its target and not
    // by where the link lies.
    Link("../elsewhere.txt", "work/dangling");
    Link("sub", "work/in");
    // "work/missing/../../x" goes up twice from a folder that isn't there and ends beside "work".
    // "work/in/../new" goes through the link to work/sub and up again, so it stays inside.
    const struct {
        const char* path;
        bool inside;
    } cases[] = {
        {"work", true},           {"work/new.txt", true},          {"work/in/new/er.txt", true},
        {"workshop", false},      {"work/../workshop", false},     {"work/out/passwd", false},
        {"work/dangling", false}, {"work/missing/../../x", false}, {"work/in/../new", true},
    };
    for (const auto& c : cases) EXPECT_EQ(files::IsInside(At("work"), At(c.path)), c.inside) << c.path;
    EXPECT_TRUE(files::IsInside("/", At("work")));
}

TEST_F(Files, AMissingPathIsResolvedAsFarAsItExists) {
    Link("later/notes", "link");
    // The temporary home may itself lie behind a link, so the expected paths start from its
    // resolved name.
    const auto here = files::Resolve(At(".")).value();
    const struct {
        std::string path, resolved;
    } cases[] = {
        {"new//a/../b/", "/new/b"}, {"link/a", "/later/notes/a"}, {"new/../link/..", ""}, {"new/../..", "/.."}};
    // Clean takes the ".." out of the expected path: "/.." behind the home gives the folder above
    // it.
    for (const auto& c : cases)
        EXPECT_EQ(files::Resolve(At(c.path)).value(), files::Clean(here + c.resolved)) << c.path;
    // Each part of it would be looked for, over and over.
    std::string endless = At("new");
    while (endless.size() < 100'000) endless += "/../new";
    // Refused for its length alone, before a part of it is looked for.
    EXPECT_FALSE(files::Resolve(endless));
}

TEST(Paths, AreCleanedJoinedAndTakenApart) {
    // Folder and Base cut the text without cleaning it: "./a/../../b.tar.gz" has the folder
    // "./a/../..". A dot in a folder's name, as in "x.y/name", makes no extension.
    const struct {
        const char *path, *clean, *folder, *base, *extension;
    } cases[] = {
        {"", ".", ".", ".", ""},
        {"/", "/", "/", "/", ""},
        {"a", "a", ".", "a", ""},
        {"/a", "/a", "/", "a", ""},
        {"a//b/", "a/b", "a", "b", ""},
        {"./a/../../b.tar.gz", "../b.tar.gz", "./a/../..", "b.tar.gz", ".gz"},
        {"/../a/.", "/a", "/../a", ".", "."},
        {"x.y/name", "x.y/name", "x.y", "name", ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(files::Clean(c.path), c.clean) << c.path;
        EXPECT_EQ(files::Folder(c.path), c.folder) << c.path;
        EXPECT_EQ(files::Base(c.path), c.base) << c.path;
        EXPECT_EQ(files::Extension(c.path), c.extension) << c.path;
    }
    EXPECT_EQ(files::Join("/a/", "/b"), "/a/b");
    EXPECT_EQ(files::Join("", "b"), "b");
    EXPECT_EQ(files::Join("/", "b"), "/b");
}

TEST(ContentType, TellsWhatTheFirstBytesSay) {
    using namespace std::string_view_literals;
    // The sv keeps the zero bytes of a case. In the MP4 case 0x18 gives a box of 24 bytes, with
    // "mp41" found at 16; the literal is split there, or the "f" of "ftyp" would be read as part
    // of the hex number. The box with only "qt  " names no MP4 form, and its zeros make it binary.
    const std::pair<std::string_view, const char*> cases[] = {
        {"", "text/plain; charset=utf-8"},
        {"hello é", "text/plain; charset=utf-8"},
        {"a\0b"sv, "application/octet-stream"},
        {"\n <!doctype html>", "text/html; charset=utf-8"},
        {"<address>", "text/plain; charset=utf-8"},
        {"<?xml version", "text/xml; charset=utf-8"},
        {"\x89PNG\r\n\x1A\n...", "image/png"},
        {"\xFF\xD8\xFF\xE0", "image/jpeg"},
        {"GIF89a", "image/gif"},
        {"RIFF\1\2\3\4WEBPVP8 ", "image/webp"},
        {"RIFF\1\2\3\4WAVEfmt ", "audio/wave"},
        {"%PDF-1.7", "application/pdf"},
        {"PK\x03\x04", "application/zip"},
        {"\0\0\0\x18"
         "ftypisom\0\0\0\0mp41mp42"sv,
         "video/mp4"},
        {"\0\0\0\x18"
         "ftypqt  \0\0\0\0qt  qt  "sv,
         "application/octet-stream"},
    };
    for (const auto& [data, type] : cases) EXPECT_EQ(files::ContentType(data), type) << data;
}

}  // namespace
}  // namespace base
