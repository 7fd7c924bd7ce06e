#include "cli/internal/filedata/filedata.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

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

TEST(FileData, TakesFilesOutOfTheTextAndLeavesWhatIsNone) {
    test::TemporaryHome home;
    ASSERT_TRUE(files::Write(home.File("my cat.PNG"), png));
    const auto found = ExtractWithFiles("look '" + home.File("my cat.PNG") + "' and\nfile://" +
                                        home.File("my%20cat.PNG") + "\n/no/such.jpg");
    ASSERT_TRUE(found) << found.error().Text();
    EXPECT_EQ(found->Text, "look  and\n\n/no/such.jpg");
    ASSERT_EQ(found->Files.size(), 2u);
    EXPECT_EQ(found->Files[1].Data.Bytes, png);

    const auto sentence = "either/or " + std::string(300, 'x') + " logo.png";
    EXPECT_EQ(ExtractWithFiles(sentence)->Text, sentence);
}

TEST(FileData, RefusesWhatIsNoPicture) {
    test::TemporaryHome home;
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
    for (const auto& [name, why] : cases) {
        const auto found = ExtractWithFiles("see " + home.File(name));
        ASSERT_FALSE(found) << name;
        EXPECT_EQ(found.error().Text(), "couldn't process file \"" + home.File(name) + "\": " + why);
    }
}

}  // namespace
}  // namespace cli::filedata
