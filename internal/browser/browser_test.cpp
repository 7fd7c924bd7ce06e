#include "internal/browser/browser.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>

#include "base/files/files.h"
#include "testing/home.h"
#include "testing/server.h"

namespace browser {
namespace {

// The system's opener, which notes what it was asked to open.
class Opener : public testing::Test {
protected:
    test::TemporaryHome home;
    test::Variable path{"PATH", home.Path() + ":/usr/bin:/bin"};

    void SetUp() override {
        for (auto name : {"open", "xdg-open"})
            ASSERT_TRUE(files::Write(
                home.File(name),
                "#!/bin/sh\nprintf '%s|' \"$@\" > \"$HOME/part\"\nmv \"$HOME/part\" \"$HOME/opened\"\n", 0755));
    }
    std::string Opened() {
        EXPECT_TRUE(test::Eventually([&] { return files::Exists(home.File("opened")); }));
        auto arguments = files::Read(home.File("opened")).value_or("nothing");
        (void)files::Remove(home.File("opened"));
        return arguments;
    }
};

TEST_F(Opener, GetsWebAddressesOnly) {
    const std::string address = "https://a.example/x?name=$(id)&key=';b";
    ASSERT_TRUE(Open(address));
    EXPECT_EQ(Opened(), address + "|");
    ASSERT_TRUE(Open("mailto:help@a.example", Schemes::WebAndMail));
    EXPECT_EQ(Opened(), "mailto:help@a.example|");

    for (auto other : {"mailto:help@a.example", "file:///etc/passwd", "/bin/sh", "-a", "javascript:alert(1)",
                       "kovowenlo://open", "https:", "http://", "https://a.example/b c", ""})
        EXPECT_FALSE(Open(other)) << other;
}

TEST_F(Opener, MayBeMissing) {
    test::Variable nowhere("PATH", "/nowhere");
    EXPECT_FALSE(Open("https://a.example/"));
}

}  // namespace
}  // namespace browser
