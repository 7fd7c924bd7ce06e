/*
 * Tests against real processes: a shell script in a temporary bundle notes the arguments that it
 * is started with, and this test program is started again through a link to see which path it
 * prints.
 */
#include "platform/system.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>

#include "base/files/files.h"
#include "base/process/process.h"
#include "testing/home.h"
#include "testing/server.h"

namespace platform {
namespace {

TEST(System, StartsTheApplicationOfTheBundle) {
    test::TemporaryHome home;
    base::Context ctx;
    // The quote, the blank and $HOME would be changed or split if the path went through a shell
    // unquoted.
    const auto bundle = home.File("Kovo's $HOME.app");
    EXPECT_TRUE(StartApplicationHidden(ctx, bundle).error().Is(base::ErrNotExist));

    ASSERT_TRUE(files::MakeFolders(bundle + "/Contents/MacOS"));
    // The script renames its output when it is done, so "started" appears only with all the
    // arguments in it.
    ASSERT_TRUE(files::Write(
        bundle + "/Contents/MacOS/KovoWenlo",
        "#!/bin/sh\nprintf '%s|' \"$@\" > \"$HOME/part\"\nmv \"$HOME/part\" \"$HOME/started\"\n", 0755));
    // Removes the file after reading, so that the next call waits for a new start.
    auto arguments = [&] {
        EXPECT_TRUE(test::Eventually([&] { return files::Exists(home.File("started")); }));
        auto text = files::Read(home.File("started")).value_or("nothing");
        (void)files::Remove(home.File("started"));
        return text;
    };
    ASSERT_TRUE(StartApplicationHidden(ctx, bundle));
    EXPECT_EQ(arguments(), "hidden|--fast-startup|");
    ASSERT_TRUE(HandToApplication(ctx, bundle, "kovowenlo://update"));
    EXPECT_EQ(arguments(), "hidden|kovowenlo://update|");
}

// The next test reads what this one prints.
TEST(System, TellsItsPath) {
    const auto path = OwnPath();
    ASSERT_TRUE(path) << path.error().Text();
    std::puts(path->c_str());
}

TEST(System, KnowsTheLinkItWasStartedBy) {
    test::TemporaryHome home;
    base::Context ctx;
    std::filesystem::create_symlink(OwnPath().value(), home.File("kovowenlo"));
    for (std::string name : {"./kovowenlo", "kovowenlo"}) {
        test::Variable path("PATH", home.Path());
        // Without the filter the child would run this test too and start children of its own.
        const auto told =
            base::Run(ctx, {.Arguments = {name, "--gtest_filter=*TellsItsPath"}, .Folder = home.Path()});
        ASSERT_TRUE(told) << told.error().Text();
        EXPECT_NE(told->Output.find("\n" + home.File("kovowenlo") + "\n"), std::string::npos) << told->Output;
    }
}

}  // namespace
}  // namespace platform
