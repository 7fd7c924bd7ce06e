#include "cli/internal/filedata/filedata.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "base/files/files.h"
#include "testing/home.h"

namespace cli::filedata {
namespace {

const std::string png = "\x89PNG\r\n\x1a\n";

TEST(FileData, NormalizesEveryWayToWriteAPath) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"("/My\ Pictures/\(1\)\x.png")", R"(/My Pictures/(1)\x.png)"},
        {"file:///tmp/a%20b.png", "/tmp/a b.png"},
        {"file:///tmp/a%2520b.png", "/tmp/a%20b.png"},
        {"FILE://LocalHost/tmp/a.png", "/tmp/a.png"},
        {"file:///C:/pics/a.png", "C:/pics/a.png"},
        {"file://C:/pics/../a.png", "C:/a.png"},
        {R"(file://C:\pics\a.png)", R"(C:\pics\a.png)"},
        {"file://server/share/a.png", R"(\\server/share/a.png)"},
    };
    for (const auto& [written, path] : cases) EXPECT_EQ(NormalizePath(written), path) << written;
}

TEST(FileData, FindsAPictureHoweverItIsNamed) {
    const test::TemporaryHome home;
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(home.File(""));
    for (const auto* name : {"cat.png", "my cat.PNG", "pictures/cat.png"})
        ASSERT_TRUE(files::WriteAtomic(home.File(name), png));
    const struct {
        std::string text;
        std::vector<std::string> paths;  // of what goes along
        std::size_t problems = 0;
    } cases[] = {
        {"what is in cat.png?", {"cat.png"}},
        {"~/cat.png", {home.File("cat.png")}},
        {"compare cat.png with pictures/cat.png, please", {"cat.png", "pictures/cat.png"}},
        {"red and/or blue? ./cat.png", {"./cat.png"}},
        {"look at my cat.PNG and my\\ cat.PNG", {"my cat.PNG"}},
        {"'" + home.File("my cat.PNG") + "'\nfile://" + home.File("my%20cat.PNG"), {home.File("my cat.PNG")}},
        {R"(<img src="./cat.png">)", {"./cat.png"}},
        {"is there a dog.png?", {}, 1},
        {"either/or " + std::string(3000, 'x') + " logo.png", {}, 1},
        {"a .png is larger than a .jpg; see https://example.test/logo.png", {}},
    };
    for (const auto& c : cases) {
        const auto named = FilesNamedIn(c.text);
        std::vector<std::string> paths;
        for (const auto& file : named.Files) paths.push_back(file.Path);
        EXPECT_EQ(paths, c.paths) << c.text;
        EXPECT_EQ(named.Problems.size(), c.problems) << c.text;
    }
    std::filesystem::current_path(before);
}

TEST(FileData, SaysWhyAFileDoesNotGoAlong) {
    const test::TemporaryHome home;
    ASSERT_TRUE(files::Write(home.File("notes.png"), std::string(600, 'a')));
    ASSERT_TRUE(files::Write(home.File("empty.png"), ""));
    ASSERT_TRUE(files::Write(home.File("huge.png"), png));
    ASSERT_EQ(::truncate(home.File("huge.png").c_str(), (100 << 20) + 1), 0);
    ASSERT_EQ(::mkfifo(home.File("pipe.png").c_str(), 0600), 0);
    const std::pair<std::string, std::string> cases[] = {
        {"notes.png", "invalid file type: text/plain; charset=utf-8"},
        {"empty.png", "EOF"},
        {"huge.png", "file size exceeds maximum limit (100MB)"},
        {"pipe.png", "not a regular file"},
    };
    for (const auto& [name, why] : cases)
        EXPECT_THAT(FilesNamedIn("see " + home.File(name)).Problems,
                    testing::ElementsAre("'" + home.File(name) + "' was not attached: " + why));
}

TEST(FileData, ReadsTextInOtherEncodingsAndDamagedText) {
    const std::pair<std::string, std::string> cases[] = {
        {std::string("\xFF\xFEh\0i\0", 6), "hi"},
        {"Gr\xFC\xDF"
         "e",
         "Grüße"},
        {"Grüße \xC3", "Grüße \uFFFD"},
    };
    for (const auto& [bytes, text] : cases) EXPECT_EQ(TextOf(bytes).value_or("(failed)"), text);
}

}  // namespace
}  // namespace cli::filedata
