/*
 * Checks the fallback: with no session bus to reach, the folder is opened instead.
 */
#include "platform/file_manager.h"

#include <gtest/gtest.h>

#include "testing/opener.h"

namespace platform {
namespace {

TEST(RevealInFileManager, OpensTheFolderWhereNoFileManagerAnswers) {
    const test::TemporaryHome home;
    const test::Opener opener(home);
    // No socket is behind this address, so dbus-send fails.
    const test::Variable noBus("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + home.File("none"));
    base::Context ctx;
    // The file does not exist yet, which is an error and no reason to open the folder.
    EXPECT_FALSE(RevealInFileManager(ctx, home.File("downloads/a.pdf")));
    files::WriteAtomic(home.File("downloads/a.pdf"), "x").value();
    EXPECT_TRUE(RevealInFileManager(ctx, home.File("downloads/a.pdf")));
    EXPECT_TRUE(opener.WaitFor(home.File("downloads\n"))) << opener.Opened();
}

}  // namespace
}  // namespace platform
