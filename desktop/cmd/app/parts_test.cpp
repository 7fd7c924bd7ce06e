// What needs no display.
#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/json/json.h"
#include "desktop/auth/connect.h"
#include "desktop/cmd/app/addresses.h"
#include "desktop/cmd/app/arguments.h"
#include "desktop/cmd/app/pickers.h"
#include "desktop/cmd/app/placement.h"
#include "identity/identity.h"
#include "testing/home.h"

namespace app {
namespace {

using testing::HasSubstr;
using words = std::vector<std::string>;

TEST(ApplicationArguments, AreReadInTheirOrder) {
    // The job comes from "--version", though a word stands before it and another after it.
    EXPECT_EQ(ParseArguments(words{"hidden", "--version", "serve"}).Job, Job::Version);
    EXPECT_EQ(ParseArguments(words{"___launch___", "file:///A.app"}).Bundle, "/A.app");
    // Of two addresses the later one wins, and unknown words such as "other" do not stop the
    // reading.
    const auto given = ParseArguments(words{"kovowenlo://a", "-j", "other", "kovowenlo://b"});
    EXPECT_EQ(std::tuple(given.Job, given.Hidden, given.Address), std::tuple(Job::Run, true, "kovowenlo://b"));
}

TEST(Addresses, NameTheirActionAsHostOrPath) {
    using enum AddressAction;
    // "update/connect" gives Connect, so the path outweighs the host. "x/" still opens the
    // application, while "open" without a path names no action at all.
    const std::pair<std::string, std::optional<AddressAction>> cases[] = {
        {"kovowenlo://connect", Connect}, {"kovowenlo://update/connect", Connect},
        {"kovowenlo:///update", Update},  {"kovowenlo://", Open},
        {"kovowenlo://x/", Open},         {"kovowenlo://open", {}},
    };
    for (const auto& [address, want] : cases) {
        const auto action = ActionOf(address);
        EXPECT_EQ(action ? std::optional(*action) : std::nullopt, want) << address;
    }
}

TEST(Addresses, ConnectWithThePublicKey) {
    const test::TemporaryHome home;
    // A new home has no key yet, so the address cannot be built until EnsureKey has run.
    EXPECT_THAT(auth::BuildConnectURL("https://c").error().Text(), HasSubstr("failed to get public key"));
    ASSERT_TRUE(identity::EnsureKey());
    // The key may hold only letters, digits, '-' and '_', so it needs no escaping inside the
    // query.
    EXPECT_THAT(
        auth::BuildConnectURL("https://c").value(),
        testing::MatchesRegex("https://c/connect\\?name=.*&key=c3NoLWVkMjU1[-_A-Za-z0-9]*&launch=true"));
}

TEST(Pickers, LeaveOutWhatIsTooLargeOrOfAnotherKind) {
    const test::TemporaryHome home;
    const auto file = [&](const std::string& name, std::size_t size) {
        EXPECT_TRUE(files::Write(home.File(name), std::string(size, 'a')));
        return home.File(name);
    };
    // One byte over the limit, an extension that is not listed, a name without a dot, and a file
    // that was never written.
    const words skipped{file("large.pdf", (10u << 20) + 1), file("a.exe", 1), file("txt", 1),
                        home.File("gone.md")};
    EXPECT_EQ(ReadSupportedFiles(skipped), "null");
    // Exactly 10 MiB is still accepted, and "PDF" matches "pdf". The 4 is the length of "null", so
    // any other length means that a record was written.
    EXPECT_NE(ReadSupportedFiles(words{file("full.PDF", 10u << 20)}).size(), 4u);
    const words mixed{file("a.mp3", 3), file("a.txt", 1)};
    // Three 'a' bytes become YWFh in base64. The type is text/plain despite the name a.mp3,
    // because it is taken from the content.
    const auto sound =
        R"({"dataURL":"data:text/plain; charset=utf-8;base64,YWFh","filename":"a.mp3","path":")" + mixed[0] +
        "\"}";
    EXPECT_EQ(ReadMediaFiles(mixed), "[" + sound + "]");
    // A dropped a.txt is no media file, so it stays in the list with an empty dataURL.
    EXPECT_EQ(ReadDroppedFiles(mixed),
              "[" + sound + R"(,{"dataURL":"","filename":"a.txt","path":")" + mixed[1] + "\"}]");
}

TEST(Placement, TakesThePathThatTheLoginShellTells) {
    const test::TemporaryHome home;
    // The greeting stands for start files that print something; it must not end up in the path.
    ASSERT_TRUE(files::Write(home.File(".profile"), "echo Welcome\nexport PATH=/opt/tools/bin:$PATH\n"));
    base::Context ctx;
    EXPECT_TRUE(LoginPath(ctx, "/bin/sh").starts_with("/opt/tools/bin:/"));
    // A shell that exits with a failure gives an empty path.
    EXPECT_EQ(LoginPath(ctx, "/bin/false"), "");
}

TEST(Placement, ReplacesAnInstalledBundleOnlyByAWholeCopy) {
    const test::TemporaryHome home;
    // Nobody is asked for rights: whoever is not root meets this one.
    ASSERT_TRUE(files::Write(home.File("pkexec"), "#!/bin/sh\nshift; exec \"$@\"", 0755));
    const test::Variable path("PATH", home.Path() + ":/usr/bin:/bin");
    const auto bundle = home.File("Down loads/KovoWenlo.app"),
               installed = home.File("Applications/KovoWenlo.app");
    const std::string program = "/Contents/Resources/kovowenlo";
    // The bundle to copy does not exist yet, so the copy step fails before the installed one is
    // moved, and its file "old" must survive.
    ASSERT_TRUE(files::WriteAtomic(installed + "/old", ""));
    base::Context ctx;
    EXPECT_FALSE(CopyBundle(ctx, bundle, installed));
    EXPECT_TRUE(files::Exists(installed + "/old"));

    ASSERT_TRUE(files::WriteAtomic(bundle + program, "new"));
    EXPECT_TRUE(CopyBundle(ctx, bundle, installed));
    EXPECT_FALSE(files::Exists(installed + "/old"));
    // The second round finds a link to the first bundle and has to point it at the installed one.
    for (const auto& from : {bundle, installed}) {
        InstallSymlink(ctx, from, home.File("bin/kovowenlo"));
        EXPECT_TRUE(files::IsSame(home.File("bin/kovowenlo"), from + program));
    }
}

}  // namespace
}  // namespace app
