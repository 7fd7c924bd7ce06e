#include "assistant/browser/install/builds.h"

#include <gmock/gmock.h>

#include "assistant/browser/install/archive.h"
#include "assistant/browser/install/find.h"
#include "base/files/files.h"
#include "base/process/process.h"
#include "platform/browsers.h"
#include "testing/home.h"
#include "testing/outcome.h"
#include "testing/server.h"

namespace browser {
namespace {

using testing::HasSubstr;

class Installing : public testing::Test {
protected:
    // The script runs in an empty folder, and is to write ../a.zip. It finds the program's path in $1.
    std::string archiveOf(const std::string& script) {
        const auto folder = files::MakeTemporaryFolder("archive-*").value() + "/in";
        EXPECT_TRUE(files::MakeFolders(folder));
        const auto made = base::Run(
            ctx,
            {.Arguments = {"sh", "-ec", script, "sh", platform::TestingBrowser().Program}, .Folder = folder});
        EXPECT_EQ(made->Status, 0) << made->Errors;
        auto bytes = files::Read(folder + "/../a.zip").value();
        EXPECT_TRUE(files::RemoveAll(std::string(files::Folder(folder))));
        return bytes;
    }
    void release(const std::string& version) {
        server.Answer("GET", "/list", 200,
                      R"({"channels":{"Stable":{"version":")" + version +
                          R"(","downloads":{"chrome":[{"platform":")" + platform::TestingBrowser().Platform +
                          R"(","url":")" + server.Url() + R"(/a.zip"}]}}}})");
        server.Answer("GET", "/a.zip", 200,
                      archiveOf(R"sh(mkdir -p "$(dirname "$1")"; echo x >"$1"; chmod +x "$1"; ln -s "$1" link
                                     zip -qry ../a.zip .)sh"));
    }
    std::shared_ptr<Builds> builds() { return NewBuilds(home.File("engine"), server.Url() + "/list"); }

    base::Context ctx;
    test::TemporaryHome home;
    test::ScriptedServer server;
};

TEST_F(Installing, InstallsThenLooksForANewerOneOnceADay) {
    release("9.0.1");
    const auto program = builds()->Await(ctx).value();
    EXPECT_TRUE(files::Stat(program)->Mode & 0100);
    EXPECT_TRUE(files::LStat(home.File("engine/9.0.1/link"))->IsLink);

    release("10.0.0");
    EXPECT_EQ(builds()->Await(ctx).value(), program);
    ASSERT_TRUE(files::Remove(home.File("engine/checked")));
    EXPECT_THAT(builds()->Await(ctx).value(), HasSubstr("/10.0.0/"));
    EXPECT_THAT(FindBrowser(ctx, builds().get()).value(), HasSubstr("/10.0.0/"));
}

TEST_F(Installing, FollowsRedirectsButNotForEver) {
    release("9.0.1");
    server.Answer("GET", "/moved", 302, "", {{"Location", "/list"}});
    server.Answer("GET", "/circle", 302, "", {{"Location", "/circle"}});
    const auto from = [&](const std::string& path) {
        return test::Failure(NewBuilds(home.File("engine"), server.Url() + path)->Await(ctx));
    };
    EXPECT_THAT(from("/circle"), HasSubstr("redirects too often"));
    EXPECT_EQ(from("/moved"), "");
}

TEST_F(Installing, ABrokenDownloadLeavesNothing) {
    release("9.0.1");
    server.Answer("GET", "/a.zip", 200, "PK half");
    const auto own = builds();
    EXPECT_EQ(test::Failure(own->Await(ctx)), "unpack the browser: it is no ZIP archive");
    EXPECT_EQ(own->State().State, "failed");
    EXPECT_TRUE(files::List(home.File("engine"))->empty());
}

TEST_F(Installing, NothingInAnArchiveLeadsOut) {
    for (const auto* script : {"echo x >../out; zip -q ../a.zip ../out", "ln -s .. up; zip -qy ../a.zip up",
                               "echo x >../out; ln -s .. up; zip -qy ../a.zip up up/out"}) {
        ASSERT_TRUE(files::Write(home.File("a.zip"), archiveOf(script)));
        ASSERT_TRUE(files::RemoveAll(home.File("build")) && files::MakeFolders(home.File("build")));
        EXPECT_THAT(test::Failure(Unpack(ctx, home.File("a.zip"), home.File("build"))), HasSubstr("leads out"))
            << script;
        EXPECT_FALSE(files::Exists(home.File("out"))) << script;
    }
}

}  // namespace
}  // namespace browser
