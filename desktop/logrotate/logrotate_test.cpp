/*
 * Rotates real files in a temporary home and compares folders as one line of name=content pairs.
 * One test follows the numbered chain, the other a writer that keeps its descriptor open across
 * the rotation.
 */
#include "desktop/logrotate/logrotate.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "base/process/console.h"
#include "testing/home.h"

namespace logrotate {
namespace {

// The comparisons rely on the order in which files::List gives the entries.
std::string contents(const std::string& folder) {
    std::string all;
    const auto entries = files::List(folder).value();
    for (const auto& entry : entries)
        all += entry.Name + "=" + files::Read(folder + "/" + entry.Name).value() + " ";
    return all;
}

TEST(Rotate, KeepsTwoCopiesAndWhatIsNotItsOwn) {
    const test::TemporaryHome home;
    // A file holds the fifth character of its name, so its content shows where it came from.
    for (const char* name : {"app-1.log", "app-2.log", "app-7.log", "app-x.log", "app-3.txt"})
        ASSERT_TRUE(files::Write(home.File(name), std::string(1, name[4])));
    const auto before = contents(home.Path());
    Rotate(home.File("app.log"));
    EXPECT_EQ(contents(home.Path()), before);

    ASSERT_TRUE(files::Write(home.File("app.log"), "0"));
    Rotate(home.File("app.log"));
    // The old "2" has been replaced and app-7.log pruned; the other two do not fit the pattern of
    // a numbered copy.
    EXPECT_EQ(contents(home.Path()), "app-1.log=0 app-2.log=1 app-3.txt=3 app-x.log=x ");
}

TEST(Rotate, LetsAnotherProgramGoOnWriting) {
    const test::TemporaryHome home;
    const auto path = LogPath("server.log");
    const auto writer = Open(path).value();
    ASSERT_TRUE(base::Print(writer.Number(), "1234"));
    // Four bytes are not above a limit of 4, but are above 3.
    EXPECT_FALSE(RotateIfLarger(path, 4, Way::Copy));
    EXPECT_TRUE(RotateIfLarger(path, 3, Way::Copy));
    ASSERT_TRUE(base::Print(writer.Number(), "5"));
    EXPECT_EQ(contents(std::string(files::Folder(path))), "server-1.log=1234 server.log=5 ");
}

}  // namespace
}  // namespace logrotate
