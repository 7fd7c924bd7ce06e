/*
 * Exercises the request logger in two ways: on its own, with a scripted server in the engine's
 * place, and inside a whole engine that refuses a request. Both tests set TMPDIR and the debug
 * variable first, because the logger is made, or left out, when initRequestLogging runs.
 */
#include "orchestrator/request_log.h"

#include <gmock/gmock.h>

#include "base/process/process.h"
#include "orchestrator/test_engine.h"

namespace orchestrator {
namespace {

TEST(RequestLog, KeepsRequestsThatCanBeSentAgain) {
    test::TemporaryHome home;
    test::Variable folder("TMPDIR", home.Path()), on("KOVOWENLO_DEBUG_LOG_REQUESTS", "1");
    test::ScriptedServer server;
    server.Answer("POST", "/api/chat", 200, "again");
    const auto logger = *initRequestLogging(server.Address());
    const auto& dir = logger->Dir;
    EXPECT_EQ(files::Stat(dir)->Mode, 0700u);

    // Anything may stand in a request; none of it may run.
    const std::string body = "{\"model\":\"it's $(touch ran) `touch ran`\"}\n",
                      type = "a';touch ran;'$(touch ran)\"";
    logger->Log("/api/chat", "POST", type, body);
    logger->Log("/api/generate", "POST", "", "{}");
    auto files = *files::List(dir);
    // Two requests, each with a body and a script, make four files. The test counts on them coming
    // by name: time and number first, then "body" before "request", so files[1] is the chat's
    // script.
    ASSERT_EQ(files.size(), 4u);
    EXPECT_THAT(files[0].Name, testing::MatchesRegex("[0-9]+T[0-9]+\\.[0-9]+Z-000001_api_chat_body\\.json"));
    EXPECT_THAT(files[3].Name, testing::HasSubstr("-000002_api_generate_request.sh"));
    for (const auto& file : files) EXPECT_EQ(files::Stat(dir + "/" + file.Name)->Mode, 0600u);

    // Set only after the script was written, so the script has to take the token from its
    // environment when it runs.
    test::Variable token("KOVOWENLO_GATEWAY_TOKEN", "the-token");
    base::Context ctx;
    // Runs in the home folder, so a `touch ran` that slipped out of its quotes would leave its
    // file where the test looks for it.
    auto run = base::Run(ctx, {.Arguments = {"sh", dir + "/" + files[1].Name}, .Folder = home.Path()});
    ASSERT_TRUE(run) << run.error().Text();
    EXPECT_EQ(run->Output, "again") << run->Errors;
    auto seen = server.WaitFor("/api/chat");
    EXPECT_EQ(seen.Body, body);
    EXPECT_EQ(seen.Headers.Get("Content-Type"), type);
    EXPECT_EQ(seen.Headers.Get("X-Kovo-Wenlo-Token"), "the-token");
    EXPECT_FALSE(files::Exists(home.File("ran")));
    EXPECT_EQ(files::Read(dir + "/" + files[1].Name)->find("the-token"), std::string::npos);
}

TEST(RequestLog, HoldsRefusedRequestsToo) {
    test::TemporaryHome home;
    test::Variable folder("TMPDIR", home.Path()), on("KOVOWENLO_DEBUG_LOG_REQUESTS", "1");
    engine engine;
    EXPECT_EQ(engine.Ask("POST", "/api/generate", "{").Status, 400);
    const auto dir = home.File(files::List(home.Path())->back().Name);  // behind the home's own folder
    ASSERT_TRUE(test::Eventually([&] { return files::List(dir)->size() == 2; }));  // after the answer
    EXPECT_EQ(*files::Read(dir + "/" + files::List(dir)->front().Name), "{");
}

}  // namespace
}  // namespace orchestrator
