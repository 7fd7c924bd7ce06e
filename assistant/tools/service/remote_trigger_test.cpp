/*
 * Runs remote_trigger against a scripted server that plays the other machine, with the list of
 * machines written into a temporary home. As the tool reads that list anew on each use, a test can
 * rewrite it and go on with the same tool. The tests follow a task from the machines on offer,
 * through the request that is sent, to the answers that count as started or refused.
 */
#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/service/service.h"
#include "base/text.h"
#include "testing/home.h"
#include "testing/server.h"

namespace tools {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr auto route = "/api/v1/agent/trigger";

class RemoteTrigger : public testing::Test {
protected:
    // "URL" stands for the other machine's address.
    void configure(std::string_view machines) {
        // Only "URL" in capitals is replaced, so the key "url" in the same text stays as it is.
        ASSERT_TRUE(files::WriteAtomic(home.File(".kovowenlo/remotes.json"),
                                       text::ReplaceAll(machines, "URL", other.Url())));
    }
    // The prompt has outer blanks so that a test can see it arrive word for word.
    std::string startOn(std::string machine) {
        return at.Call(*tool, {{"machine", machine}, {"prompt", " Build. "}});
    }

    // Declared first, so the temporary home is in place before the other members are built and
    // goes away after them.
    test::TemporaryHome home;
    test::Workspace at;
    test::ScriptedServer other;
    const std::shared_ptr<assistant::Tool> tool = NewRemoteTriggerTool();
};

TEST_F(RemoteTrigger, OffersTheUsableMachinesButNotTheirTokens) {
    // The 7 is no string, and that makes the whole list unreadable: "b" is lost along with "c".
    configure(R"([{"name":"b","url":"https://b"},{"name":"c","url":7}])");
    EXPECT_FALSE(HasRemoteMachines());
    EXPECT_THAT(tool->Description(), HasSubstr("No remote machines are configured"));
    EXPECT_THAT(startOn("b"), StartsWith("error: no remote machines are configured;"));

    // Two of the four are usable: "old" has an ftp address and the last has a blank name. The key
    // "NAME" is accepted in capitals, and "a" comes before "b" although the file has it second.
    configure(
        R"([{"name":"b","url":"https://b","token":"secret"},{"NAME":" a ","url":" URL/ ","description":"fast"},
                  {"name":"old","url":"ftp://c"},{"name":" ","url":"https://d"}])");
    EXPECT_TRUE(HasRemoteMachines());
    EXPECT_THAT(tool->Description(), EndsWith("Configured machines:\n- a: fast\n- b"));
    EXPECT_THAT(tool->Schema().String(), AllOf(HasSubstr(R"("enum":["a","b"])"), Not(HasSubstr("secret"))));
    EXPECT_EQ(startOn("old"), "error: no configured machine named \"old\"; available: a, b");
}

TEST_F(RemoteTrigger, HandsTheTaskOver) {
    // "box" has a slash at the end and a token, "open" has neither, and both must reach the same
    // route.
    configure(R"([{"name":"box","url":"URL/","token":"secret"},{"name":"open","url":"URL"}])");
    other.Answer("POST", route, 202, R"({"runId":"r1","taskId":"t1"})");
    EXPECT_EQ(
        startOn(" Box "),
        "Started the task on box (run r1). It is running there; this conversation will not see its output.");
    const auto request = other.WaitFor(route);
    EXPECT_EQ(request.Body, R"({"prompt":" Build. "})");
    EXPECT_EQ(request.Headers.Get("Authorization"), "Bearer secret");

    other.Answer("POST", route, 200, R"({"taskId":"t1"})");
    EXPECT_THAT(startOn("open"), HasSubstr("(run t1)"));
    // The 2 asks for the second request to this route, the one sent to "open".
    EXPECT_FALSE(other.WaitFor(route, 2).Headers.Has("Authorization"));
    // Without a body there is no run to name, but the task still counts as started.
    other.Answer("POST", route, 200, "");
    EXPECT_THAT(startOn("open"), StartsWith("Started the task on open. It is"));
}

TEST_F(RemoteTrigger, SaysWhenTheTaskDidNotStart) {
    configure(R"([{"name":"box","url":"URL"},{"name":"gone","url":"http://gone.test"},
                  {"name":"plain","url":"http://gone.test","token":"secret"}])");
    other.Answer("POST", route, 403, "{}");
    EXPECT_EQ(startOn("box"), "error: box refused the task (403 Forbidden)");
    other.Answer("POST", route, 302, "", {{"Location", "/login"}});
    // The login page answers 200, so a redirect that was followed would be reported as a started
    // task.
    other.Answer("GET", "/login", 200, "");
    EXPECT_EQ(startOn("box"), "error: box refused the task (302 Found)");
    // Names under .test are reserved and don't resolve, so this fails without a server. "plain"
    // has the same address but must fail earlier, with the message about its token.
    EXPECT_EQ(startOn("gone"), "error: gone could not be reached");
    EXPECT_THAT(startOn("plain"), StartsWith("error: plain was not called: its token would cross the network"));
}

}  // namespace
}  // namespace tools
