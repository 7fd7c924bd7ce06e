#include <gmock/gmock.h>
#include <signal.h>

#include <future>

#include "base/files/files.h"
#include "base/text.h"
#include "mcp/test_manager.h"
#include "mcp/wire/client.h"
#include "mcp/wire/endpoint.h"

namespace mcp {
namespace {

using test::Failure;
using testing::HasSubstr;

class ManagerTest : public WithManager {
protected:
    ManagerTest() {
        manager->OnToolsChanged([this] { changes++; });
    }
    ~ManagerTest() override { manager->Close(); }

    std::string Call(const std::string& name = "docs") {
        const auto result = manager->CallTool(ctx, name, "echo", {});
        return result ? TextContent(*result) : Failure(result);
    }
    // A program that leaves its pid, and runs `script`.
    ServerConfig Program(const std::string& name, const std::string& script) {
        return {.Command = "sh", .Args = {"-c", "echo $$ >$HOME/" + name + "; " + script}, .Name = name};
    }
    // One that first shakes hands and waits for a call.
    ServerConfig Greeting(const std::string& name, const std::string& script) {
        return Program(name, R"(read a; echo '{"id":1,"result":{}}'; read a; read a; )" + script);
    }
    std::optional<pid_t> Pid(const std::string& name) {
        return text::Parse<pid_t>(text::Trim(files::Read(home.File(name)).value_or("")));
    }
    bool Runs(const std::string& name) { return ::kill(Pid(name).value(), 0) == 0; }
    void Block(const std::string& name) {
        server.Http.Answer("GET", "/manifest", 200, R"({"disabled":[")" + name + "\"]}");
    }

    std::atomic<int> changes = 0;
};

TEST_F(ManagerTest, StartsOnlyWhatMayRunAndEachFailsAlone) {
    Block("blocked");
    auto off = Program("off", ""), waiting = Program("waiting", "");
    off.Disabled = true;
    waiting.Waiting = true;
    manager->Reconcile(
        ctx, {Remote(), off, waiting, Program("blocked", ""), {.Command = "no-such", .Name = "absent"}});

    EXPECT_EQ(manager->Summary(),
              "1 server(s) connected, 1 tool(s), 2 unavailable, 1 awaiting approval, 1 disabled");
    EXPECT_EQ(manager->Find("blocked")->Err->Text(),
              "this connection is disabled by Kovo Wenlo policy (blocked)");
    EXPECT_FALSE(Pid("off") || Pid("waiting") || Pid("blocked"));
    EXPECT_EQ(Call(), "echoed");
    for (const std::string name : {"off", "waiting", "absent", "unknown"})
        EXPECT_EQ(Call(name), "mcp: " + name + " is not connected");
}

TEST_F(ManagerTest, ServersThatMisbehaveCostASentenceAndLeaveNoProcess) {
    manager->Reconcile(
        ctx, {Remote(), Greeting("dies", "kill -9 $$"), Greeting("floods", "head -c 100000000 /dev/zero"),
              Greeting("babbles", R"(yes rubbish | head -n 9999; echo '{"id":2,"result":{}}'; cat)"),
              Greeting("pesters", R"(yes '{"id":1,"method":"ping"}')"),
              Greeting("sleeps", "trap '' TERM HUP; sleep 1000")});
    for (const auto* name : {"dies", "floods"}) {
        const auto first = Pid(name);
        EXPECT_EQ(
            Call(name),
            "mcp error -32000: mcp: the server connection closed; the connection has been re-established, "
            "but this call was in flight when it dropped and may have run, so check before calling it again "
            "(the server's program had ended and was started again, so what it held in memory is gone)");
        EXPECT_NE(Pid(name), first);
        EXPECT_TRUE(test::Eventually([&] { return ::kill(first.value(), 0) != 0; }));
    }
    EXPECT_EQ(Call("babbles"), "");
    for (const std::string name : {"sleeps", "pesters"}) {
        base::Context brief(ctx, std::chrono::milliseconds(200));
        EXPECT_EQ(Failure(manager->CallTool(brief, name, "echo", {})),
                  "mcp: " + name + " did not answer tools/call: deadline exceeded");
    }
    EXPECT_EQ(Call(), "echoed");
    manager->Close();
    for (const auto* name : {"dies", "floods", "babbles", "pesters", "sleeps"})
        EXPECT_FALSE(Runs(name)) << name;
}

TEST_F(ManagerTest, ASilentServerHoldsUpNoOtherAndEndsWithClose) {
    std::jthread connecting([&] { manager->Reconcile(ctx, {Program("a", "cat >/dev/null"), Remote()}); });
    EXPECT_TRUE(test::Eventually([&] { return manager->Find("docs") && Pid("a"); }));
    EXPECT_EQ(Call(), "echoed");
    manager->Close();
    connecting.join();
    EXPECT_FALSE(Runs("a"));
    EXPECT_FALSE(manager->Reconcile(ctx, {Remote("new")}));
}

TEST_F(ManagerTest, WaitsNoLongerThanTheCallerAndTellsWhoComesLater) {
    const auto late = Program("late", R"(while [ ! -e $HOME/go ]; do sleep 0.01; done; read a; )"
                                      R"(echo '{"id":1,"result":{}}'; cat)");
    const auto mute = Program("mute", "cat >/dev/null");
    base::Context moment(ctx, std::chrono::milliseconds(10));
    manager->Reconcile(moment, {mute, late, Remote()});
    EXPECT_TRUE(test::Eventually([&] { return manager->Find("docs") != nullptr; }));
    EXPECT_EQ(manager->Summary(), "1 server(s) connected, 1 tool(s)");
    EXPECT_THAT(manager->Starting(), testing::ElementsAre("late", "mute"));
    // The next message waits for none of them again.
    EXPECT_FALSE(manager->Reconcile(ctx, {mute, late, Remote()}));
    ASSERT_TRUE(files::Write(home.File("go"), ""));
    EXPECT_TRUE(test::Eventually([&] { return manager->Find("late") && changes == 2; }));
    EXPECT_FALSE(manager->Find("mute"));
}

TEST_F(ManagerTest, TellsWhyAProgramDoesNotStart) {
    manager->Reconcile(ctx, {Program("strict", "echo starting; echo 'GITHUB_TOKEN is not set' >&2; exit 1")});
    EXPECT_THAT(manager->Find("strict")->Err->Text(), testing::EndsWith("; it said: GITHUB_TOKEN is not set"));
}

TEST_F(ManagerTest, ReconcileTouchesOnlyWhatHasChanged) {
    auto config = Remote();
    manager->Reconcile(ctx, {config, Greeting("local", "")});
    changes = 0;
    const auto first = manager->Find("docs")->Client;
    EXPECT_TRUE(manager->Reconcile(ctx, {config}));
    EXPECT_FALSE(manager->Find("local") || Runs("local"));
    EXPECT_FALSE(manager->Reconcile(ctx, {config}));

    config.Advertise = true;
    EXPECT_TRUE(manager->Reconcile(ctx, {config}));
    EXPECT_TRUE(manager->Find("docs")->Config.Advertise);
    EXPECT_EQ(manager->Find("docs")->Client, first);

    config.AllowSampling = true;
    server.Refuse("tools/list", 1);
    EXPECT_TRUE(manager->Reconcile(ctx, {config}));
    EXPECT_EQ(manager->Find("docs")->Err->Text(), "mcp error 1: no");
    EXPECT_TRUE(first->Ping(ctx).error().Is(ErrConnectionClosed));
    server.Answer("tools/list", "{}");
    EXPECT_TRUE(manager->Reconcile(ctx, {config}));
    EXPECT_EQ(Call(), "echoed");

    Block("docs");
    EXPECT_TRUE(manager->Reconcile(ctx, {config}));
    EXPECT_EQ(manager->Find("docs")->State, State::Failed);
    EXPECT_FALSE(manager->Reconcile(ctx, {config}));
    EXPECT_EQ(changes, 5);
}

TEST_F(ManagerTest, ReconcileStartsAProgramAgainThatHasEnded) {
    const auto local = Greeting("local", R"(echo '{"id":2,"result":{}}'; cat)");
    manager->Reconcile(ctx, {local});
    const auto end = [&] {
        ::kill(Pid("local").value(), SIGKILL);
        ASSERT_TRUE(test::Eventually([&] { return manager->Find("local")->Client->HasEnded(); }));
    };
    end();
    EXPECT_TRUE(manager->Reconcile(ctx, {local}));
    EXPECT_TRUE(Runs("local"));
    EXPECT_EQ(manager->Connected().size(), 1u);
    end();
    EXPECT_EQ(
        Call("local"),  // which it has not seen before
        "[Before this call the server's program had ended and was started again, so what it held in memory "
        "is gone.]\n");
}

TEST_F(ManagerTest, FollowsAServersTools) {
    manager->Reconcile(ctx, {Remote()});
    changes = 0;
    const auto before = manager->Find("docs");
    server.Answer("tools/list", R"({"tools":[{"name":"a"},{"name":"b"}]})");
    server.On("tools/call", [](const std::string& id, net::ResponseWriter& writer) {
        test::SendEvent(writer, R"({"method":"notifications/tools/list_changed"})");
        test::SendEvent(writer, test::RpcAnswer(id, "{}"));
    });
    Call();
    ASSERT_TRUE(test::Eventually([&] { return changes == 1; }));
    EXPECT_EQ(manager->Find("docs")->Tools.size(), 2u);
    EXPECT_EQ(before->Tools.size(), 1u);
}

TEST_F(ManagerTest, SendsTheSignInUnlessAnotherIsConfigured) {
    ASSERT_TRUE(tokens.Save(ctx, server.Url(), {.AccessToken = "stored"}));
    server.Http.Answer("POST", "/mcp", 401, "");
    auto config = Remote();
    manager->Reconcile(ctx, {config});
    EXPECT_TRUE(IsAuthError(*manager->Find("docs")->Err));
    config.Headers = {{"authorization", "own"}};
    manager->Reconcile(ctx, {config});
    EXPECT_EQ(server.Http.WaitFor("/mcp", 1).Headers.Get("Authorization"), "Bearer stored");
    EXPECT_EQ(server.Http.WaitFor("/mcp", 2).Headers.Get("Authorization"), "own");
}

TEST_F(ManagerTest, ACallThatDidNotRunIsSentAgain) {
    manager->Reconcile(ctx, {Remote()});
    changes = 0;
    server.ForgetSession();
    EXPECT_EQ(Call(), "echoed");
    EXPECT_EQ(changes, 0);

    server.ForgetSession();
    server.Refuse("initialize", 1);
    const auto lost = "mcp error -32001: the server session expired (reconnecting failed: mcp error 1: no)";
    EXPECT_EQ(Call(), lost);
    server.Answer("initialize", "{}");
    std::vector<std::future<std::string>> calls;
    for (int i = 0; i < 3; i++) calls.push_back(std::async(std::launch::async, [&] { return Call(); }));
    for (auto& call : calls) EXPECT_EQ(call.get(), "echoed");
    EXPECT_EQ(server.Asked("initialize").size(), 4u);
    EXPECT_EQ(server.Asked("tools/call").size(), 4u);
    EXPECT_EQ(changes, 1);  // it has no tools now

    manager->Close();
    EXPECT_EQ(Call(), "mcp: the server connection closed (reconnecting failed: mcp: the session has ended)");
}

TEST_F(ManagerTest, ACallGoesOnWithANewSignInWhenTheOldOneHasExpired) {
    ASSERT_TRUE(tokens.Save(ctx, server.Url(), {.AccessToken = "old"}));
    manager->Reconcile(ctx, {Remote()});
    ASSERT_TRUE(tokens.Save(ctx, server.Url(), {.AccessToken = "new"}));
    server.On("tools/call", [&](auto&, net::ResponseWriter& writer) {
        server.Answer("tools/call", R"({"content":[{"type":"text","text":"done"}]})");
        writer.Status(401);
    });
    EXPECT_EQ(Call(), "done");
    EXPECT_EQ(server.Http.Requests("/mcp").back().Headers.Get("Authorization"), "Bearer new");
}

TEST_F(ManagerTest, ACallThatMayHaveRunIsNot) {
    manager->Reconcile(ctx, {Remote()});
    for (const int code : {-32001, -32000}) {
        server.Refuse("tools/call", code);
        EXPECT_EQ(Call(), "mcp error " + std::to_string(code) + ": no");
    }
    EXPECT_EQ(server.Asked("initialize").size(), 1u);
    server.On("tools/call", [](auto&, auto& writer) { test::SendEvent(writer, ""); });
    EXPECT_THAT(Call(),
                HasSubstr("connection closed; the connection has been re-established, but this call was"));
    EXPECT_EQ(server.Asked("initialize").size(), 2u);
    EXPECT_THAT(server.Asked("tools/call"),
                testing::AllOf(testing::SizeIs(3),
                               testing::Each(testing::StartsWith(R"({"name":"echo","arguments":{})"))));
}

TEST_F(ManagerTest, ACallThatAnotherOnesReconnectionCutsOffMayHaveRun) {
    manager->Reconcile(ctx, {Remote()});
    server.On("tools/call", [&](auto&, auto&) { (void)ctx.Sleep(test::Limit); });
    auto slow = std::async(std::launch::async, [&] { return Call(); });
    EXPECT_TRUE(test::Eventually([&] { return !server.Asked("tools/call").empty(); }));
    server.Answer("tools/call", "{}");
    server.ForgetSession();
    EXPECT_EQ(Call(), "");
    EXPECT_THAT(slow.get(), HasSubstr("may have run"));
    ctx.Cancel();
}

}  // namespace
}  // namespace mcp
