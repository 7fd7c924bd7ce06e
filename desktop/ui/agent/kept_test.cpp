// What a chat keeps from one message to the next.
#include "base/text.h"
#include "desktop/ui/agent/test_window.h"
#include "testing/tool_server.h"

namespace ui {
namespace {

using namespace testing;

using KeptFromMessageToMessage = test::AgentSocket;

TEST_F(KeptFromMessageToMessage, ItsToolServers) {
    test::ToolServer server;
    Write("../.kovowenlo/mcp.json", R"({"mcpServers":{"mine":{"url":")" + server.Url() + R"("}}})");
    engine.AnswerWith("Hello.");
    for (const auto* words : {"One", "Two", "Three"})
        EXPECT_EQ(Converse({.Prompt = words}).Seen.at(0).Servers.at(0).State, "connected");
    EXPECT_THAT(server.Asked("initialize"), SizeIs(1));
    EXPECT_THAT(server.Asked("tools/list"), SizeIs(1));
}

TEST_F(KeptFromMessageToMessage, AServerThatComesLateIsShownAndUsedAllTheSame) {
    test::ToolServer server;
    base::Context ctx;
    base::Queue<bool> awake(1);
    server.On("initialize", [&](const std::string& id, net::ResponseWriter& writer) {
        (void)awake.Pop(ctx);
        writer.Write(test::RpcAnswer(id, R"({"capabilities":{"tools":{}}})"));
    });
    Write("../.kovowenlo/mcp.json", R"({"mcpServers":{"mine":{"url":")" + server.Url() + R"("}}})");
    engine.FallSilentAfter("Hm");
    auto window = Start({.Prompt = "One"});
    window.Await("message_delta");  // the run has not waited for it
    awake.TryPush(true);
    EXPECT_EQ(window.Await("servers").Servers.at(0).State, "connected");
    window.Say({.Type = "cancel"});
    EXPECT_TRUE(Idle());
    engine.AnswerWith("Hello.");
    Converse({.Prompt = "Two"});
    EXPECT_THAT(engine.WaitForChat(2).String(), HasSubstr("mcp__mine__echo"));
}

TEST_F(KeptFromMessageToMessage, WhatWasAllowedForTheSession) {
    for (const bool first : {true, false}) {
        engine.AnswerWithCall("bash", {{"command", "touch x"}});
        engine.AnswerWith("Done.");
        auto window = Start({.Prompt = "Go"});
        if (first) {
            const auto asked = window.Await("approval_request");
            window.Say({.Type = "approval", .RequestID = asked.RequestID, .Decision = "session"});
        }
        EXPECT_EQ(window.AwaitClose(), 1000);
        EXPECT_THAT(window.Types(), Contains("approval_request").Times(first ? 1 : 0));
    }
}

// The model was told that the next command starts there, and removed other files.
TEST_F(KeptFromMessageToMessage, WhereTheShellIs) {
    auto run = [&, asked = 0](const char* command) mutable {
        engine.AnswerWithCall("bash", {{"command", command}});
        engine.AnswerWith("Done.");
        Converse({.Prompt = "Go", .Mode = "bypassPermissions"});
        return engine.WaitForChat(asked += 2);
    };
    Write("a.jpg", "");
    Write("Pictures/a.jpg", "");
    run("cd Pictures");
    run("rm *.jpg");
    EXPECT_TRUE(Exists("a.jpg"));
    EXPECT_FALSE(Exists("Pictures/a.jpg"));

    desktop.Restart();
    EXPECT_THAT(run("touch x").Messages,
                Contains(testing::Field(&sdk::Message::Content, HasSubstr("The shell is in "))));
    EXPECT_TRUE(Exists("Pictures/x"));

    ASSERT_TRUE(files::RemoveAll(folder + "/Pictures"));
    EXPECT_THAT(run("touch y").Messages.back().Content, HasSubstr("no longer exists"));
    run("touch z");
    EXPECT_FALSE(Exists("y"));
    EXPECT_TRUE(Exists("z"));
}

TEST_F(KeptFromMessageToMessage, TheWholeOfALongOutputWhichIsReadUnasked) {
    engine.Server.Answer("GET", "/api/experimental/serverless-status", 200,
                         R"({"model_details":[{"name":"large","context_length":200000}]})");
    engine.AnswerWithCall("bash", {{"command", "seq 100000"}});
    engine.AnswerWith("Done.");
    Converse({.Prompt = "Run", .Mode = "bypassPermissions"});
    const auto told = engine.WaitForChat(2).Messages.back().Content;
    const auto saved = text::Cut(text::Cut(told, "saved at ").value().second, ": ").value().first;

    desktop.Restart();
    engine.AnswerWithCall("read", {{"path", json::Value(saved)}, {"start", 99'999}});
    engine.AnswerWith("Done.");
    auto window = Start({.Prompt = "Read on"});
    window.Await("tool_finished");
    EXPECT_EQ(window.AwaitClose(), 1000);
    EXPECT_THAT(engine.WaitForChat(4).Messages.back().Content, StartsWith("99999\n100000"));

    desktop.Ask("DELETE", "/api/v1/chat/chat");
    EXPECT_FALSE(files::Exists(std::string(saved)));
}

}  // namespace
}  // namespace ui
