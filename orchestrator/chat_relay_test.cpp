#include "orchestrator/relay/chat_relay.h"

#include <fmt/format.h>

#include <gmock/gmock.h>

#include "identity/identity.h"
#include "orchestrator/test_engine.h"
#include "sdk/chat_failure.h"
#include "sdk/client.h"

namespace orchestrator {
namespace {

// The texts of a stream's frames joined, then what the last line says.
std::string told(const answered& answer) {
    std::string text, last;
    for (auto line : text::Split(answer.Body, "\n")) {
        if (line.empty()) continue;
        auto frame = json::Parse(line);
        if (!frame) return "not JSON: " + std::string(line);
        auto* message = json::Find(*frame, "message");
        if (message) text += json::Text(json::Find(*message, "content"));
        text += json::Text(json::Find(*frame, "response"));
        last = json::Text(json::Find(*frame, "done_reason"));
        if (auto error = json::Text(json::Find(*frame, "error")); !error.empty()) last = error;
    }
    return text + " | " + last;
}

TEST(ChatRelay, StreamsTheCloudsAnswer) {
    engine engine;
    auto answer = engine.Chat();
    EXPECT_EQ(answer.Status, 200);
    EXPECT_EQ(answer.Headers.Get("Content-Type"), "application/x-ndjson");
    EXPECT_EQ(told(answer), "Hello from the cloud | stop");

    auto seen = engine.Cloud.WaitForChat();
    EXPECT_EQ(seen.Headers.Get("Authorization"), "Bearer test-key");
    EXPECT_EQ(seen.Query, "");
    EXPECT_EQ(seen.Body, R"({"model":"practice","messages":[{"role":"user","content":"hi"}],"stream":true,)"
                         R"("stream_options":{"include_usage":true}})");
}

TEST(ChatRelay, HandsOnHeadersButNoSecretsAndNothingOfTheConnection) {
    engine engine({.Token = "secret"});
    engine.Ask("POST", "/api/chat", R"({"model":"practice:cloud","messages":[{"role":"user","content":"hi"}]})",
               {{"X-Kovo-Wenlo-Token", "secret"},
                {"Accept", "text/html"},
                {"Accept-Encoding", "br"},
                {"Expect", "100-continue"},
                {"Connection", "X-Trace"},
                {"X-Trace", "1"},
                {"X-Kept", "2"}});
    auto seen = engine.Cloud.WaitForChat();
    EXPECT_EQ(seen.Headers.Get("X-Kept"), "2");
    EXPECT_EQ(seen.Headers.Get("Content-Type"), "application/json");
    EXPECT_EQ(seen.Headers.Get("Host"), engine.Cloud.Server.Address());
    EXPECT_FALSE(seen.Headers.Get("X-KovoWenlo-Client-Version").empty());
    EXPECT_EQ(seen.Headers.Get("Accept-Encoding").find("br"), std::string_view::npos);
    for (auto name : {"X-Kovo-Wenlo-Token", "X-Trace", "Accept", "Expect"})
        EXPECT_FALSE(seen.Headers.Has(name)) << name;
}

TEST(ChatRelay, AnswersInOneFrameWhenAsked) {
    engine engine;
    auto answer = engine.Chat(R"(,"stream":false)");
    EXPECT_EQ(answer.Status, 200);
    EXPECT_TRUE(answer.Headers.Get("Content-Type").starts_with("application/json"));
    EXPECT_EQ(told(answer), "Hello from the cloud | stop");

    engine.Cloud.AnswerWithCall("files_read", R"({"path":"x"})");
    auto tools = R"(,"stream":false,"tools":[{"type":"function","function":{"name":"files.read"}}])";
    answer = engine.Chat(tools);
    EXPECT_NE(answer.Body.find(R"("tool_calls":[{"id":"call-1","function":{"index":0,"name":"files.read",)"
                               R"("arguments":{"path":"x"}}}])"),
              std::string::npos)
        << answer.Body;
    engine.Cloud.AnswerWithCall("files_read", "{,}");
    answer = engine.Chat(tools);
    EXPECT_EQ(answer.Status, 400);  // after a 502 the agent would ask for the same again without end
    EXPECT_EQ(answer.Error(), "invalid tool call arguments");
}

TEST(ChatRelay, ReadsTheSingleAnswerAsFarAsItIsKnown) {
    engine engine;
    const struct {
        std::string_view choice, message, reason;
    } cases[] = {
        {R"({"message":{"content":["part"]},"finish_reason":"tool_calls"})",
         R"({"role":"assistant","content":""})", R"(,"done_reason":"stop")"},
        {R"({"message":{"content":[{"type":"thinking","thinking":[{"type":"text","text":"hm"}]},)"
         R"({"type":"text","text":"1"},{"type":"text","text":"44"}]}})",
         R"({"role":"assistant","content":"144","thinking":"hm"})", ""},
        {R"({"message":{"content":"x","reasoning_content":"hm"},"finish_reason":null})",
         R"({"role":"assistant","content":"x","thinking":"hm"})", ""},
        {R"({"message":{"content":"x"},"finish_reason":"length"})", R"({"role":"assistant","content":"x"})",
         R"(,"done_reason":"length")"},
    };
    for (const auto& c : cases) {
        engine.Cloud.RefuseWith(200, R"({"choices":[)" + std::string(c.choice) + "]}");
        auto body = engine.Chat(R"(,"stream":false)").Body;
        EXPECT_TRUE(body.ends_with("\"message\":" + std::string(c.message) + ",\"done\":true" +
                                   std::string(c.reason) + "}"))
            << body;
    }
    for (const auto& [reason, status] : {std::pair("content_filter", 400),
                                         {"context_length_exceeded_error", 400},
                                         {"overloaded_error", 502}}) {
        engine.Cloud.RefuseWith(
            200,
            fmt::format(R"({{"choices":[{{"message":{{"content":"x"}},"finish_reason":"{}"}}]}})", reason));
        const auto stopped = engine.Chat(R"(,"stream":false)");
        EXPECT_EQ(stopped.Status, status);
        EXPECT_EQ(stopped.Error(), "the provider stopped the answer: " + std::string(reason));
    }
    engine.Cloud.RefuseWith(200, "{\"choices\":[");
    auto answer = engine.Chat(R"(,"stream":false)");
    EXPECT_EQ(answer.Status, 502);
    EXPECT_TRUE(answer.Error().starts_with("invalid cloud response: ")) << answer.Error();
}

TEST(ChatRelay, TellsWhyTheCloudRefused) {
    engine engine({.Makers = true});
    const struct {
        int status;
        std::string body;
        int want;
        std::string text;
    } cases[] = {
        {503, R"({"error":{"message":"busy"}})", 503, "busy"},
        {429, " slow down\n", 429, "slow down"},
        {422,
         R"({"object":"error","message":{"detail":[{"loc":["body"],"msg":"no such key"},{"msg":"nor this"}]}})",
         422, "no such key; nor this"},
        {400, R"([{"error":{"code":400,"message":"bad schema"}}])", 400, "bad schema"},
        {400, R"({"code":"x","error":"bad name"})", 400, "bad name"},
        {400, R"({"error":"Bad Request","message":"no such key"})", 400, "no such key"},
        {503, "", 503, "503 Service Unavailable"},
        {502, "<html><head><title>502 Bad Gateway</title></head><body><h1>502 Bad Gateway</h1><hr>nginx</body>",
         502, "502 Bad Gateway nginx"},
        {413, "<html>", 413, "The request to the model was too large for Orvanta to accept ("},
        {400, R"({"error":{"message":"Could NOT read request body"}})", 408,
         "Orvanta did not receive the whole request in time ("},
        {400, "m does not support tools", 400, "m does not support tools"},
        {500, R"({"error":{"message":"error parsing tool call: raw='{\"path'"}})", 400,
         "error parsing tool call"},
    };
    for (const auto& c : cases) {
        engine.Cloud.RefuseWith(c.status, c.body, {{"Retry-After", "7"}});
        auto answer = engine.Chat();
        EXPECT_EQ(answer.Status, c.want) << c.body;
        EXPECT_TRUE(answer.Error().starts_with(c.text)) << answer.Body;
        EXPECT_EQ(answer.Headers.Get("Retry-After"), c.want == c.status && c.status != 413 ? "7" : "")
            << c.body;
    }
}

// The agent goes on by these alone, whatever the words are.
TEST(ChatRelay, TellsOfWhatKindAFailureIs) {
    engine engine({.Makers = true});
    const auto kindsOf = [&](bool stream) {
        base::Context ctx;
        const sdk::Client client{.Base = net::Url::Parse(engine.Url("")).value()};
        const sdk::ChatRequest chat{.Model = "m", .Messages = {{"user", "hi"}}, .Stream = stream};
        const auto done = client.Chat(ctx, chat, [](auto&) { return base::Result<>(); });
        std::string kinds;
        for (const auto* kind : sdk::ChatFailures)
            if (!done && done.error().Is(*kind)) kinds += std::string(kind->Text) + " ";
        return kinds;
    };
    const struct {
        int status;
        std::string body;
        std::string_view want;
        bool stream = true;
    } cases[] = {
        {400, "no such key", "unexplained "},
        {400, "Prompt is too long", "context_length "},
        {400, "Range of input length should be [1, 30720]", "context_length "},
        {400, "Prompt exceeds max length", "context_length "},
        {422, "`inputs` tokens + `max_new_tokens` must be <= 8192. Given: 9000 `inputs` tokens",
         "context_length "},
        {422, "`inputs` cannot be empty", "unexplained "},
        {400, "tools[0].function.name exceeds max length 64", "unexplained "},
        {413, "the maximum context is 100 tokens", "context_length too_large "},
        {429, "Request too large for m on tokens per min (TPM): Limit 9, Requested 10",
         "context_length too_large "},
        {429, "Rate limit reached for m on tokens per min (TPM): Limit 9, Used 8", ""},
        {500, "the maximum context is 100 tokens", ""},
        {502, "dial tcp 10.0.0.1:443: Connection refused", "connection "},
        {503, "dial tcp 10.0.0.1:443: Connection refused", ""},
        {502, "post: EOF", "connection "},
        {502, "EOF while parsing a value", ""},
        {400, "could not read request body", "connection "},
        {400, "the gateway did not receive the whole request", "connection "},
        {500, "could not read request body", "connection "},
        {400, "messages.3: invalid tool call arguments", "answer_cut_off "},
        {422, "arguments are not valid JSON", "answer_cut_off "},
        {500, "Failed to parse tool call arguments as JSON", "answer_cut_off "},
        {400, "Failed to call a function. Please adjust your prompt.", "answer_cut_off "},
        {400, "m does not support tool calling", "tools_refused "},
        {404, "No endpoints found that support tool use", "tools_refused "},
        {403, "Your chosen model requires moderation and your input was flagged", "content_forbidden "},
        {400, "m cannot stop thinking", "thinking_refused unexplained "},
        {400, "m does not support thinking", "thinking_refused think_value "},
        {200, "data: {\"error\":\"busy\"}\n\n", "answer_cut_off "},
        {200, "data: {\"error\":{\"type\":\"overloaded_error\"}}\n\n", "answer_cut_off may_pass "},
        {200, "data: {\"error\":\"i/o timeout\"}\n\n", "connection answer_cut_off "},
        {200, "data: {\"error\":\"read: EOF\"}\n\n", "connection answer_cut_off may_pass "},
        {200, "data: {\"error\":\"EOF while parsing a value\"}\n\n", "answer_cut_off may_pass "},
        {200, "data: {\"error\":\"typeof x\"}\n\n", "answer_cut_off "},
        {200, "", "connection answer_cut_off "},
        {200, test::CallEvent(0, "1", "write", R"({"path":"a)"), "connection answer_cut_off call_cut_off "},
        {200, R"({"choices":[{"message":{"tool_calls":[{"function":{"name":"x","arguments":"{"}}]}}]})",
         "answer_cut_off ", false},
        {200, R"({"error":"input is too long"})", "context_length ", false},
    };
    for (const auto& c : cases) {
        engine.Cloud.RefuseWith(c.status, c.body);
        EXPECT_EQ(kindsOf(c.stream), c.want) << c.status << " " << c.body;
    }
}

// Clients take a 401 for "sign in", which would not help here.
TEST(ChatRelay, TellsThatTheKeyWasRefused) {
    engine engine;
    engine.Cloud.RefuseWith(401, R"({"error":{"message":"no such key"}})");
    const auto answer = engine.Chat();
    EXPECT_EQ(answer.Status, 403);
    EXPECT_EQ(answer.Error(), "The cloud refused the key in KOVOWENLO_API_KEY: no such key");
}

TEST(ChatRelay, TellsWhatIsMissingWhereNoKeyIsSet) {
    const test::TemporaryHome home;
    engine own, makers({.Makers = true});
    const test::Variable noKey("KOVOWENLO_API_KEY", std::nullopt);
    ASSERT_TRUE(identity::ReplaceKey());
    for (auto* engine : {&own, &makers})
        engine->Cloud.RefuseWith(401, R"({"error":{"message":"who are you?"}})");
    const auto refused = own.Chat();
    EXPECT_EQ(refused.Status, 403);
    EXPECT_EQ(refused.Error(), "The cloud wants a key; set it in KOVOWENLO_API_KEY: who are you?");
    const auto signedOut = makers.Chat();
    EXPECT_EQ(signedOut.Status, 401);
    EXPECT_TRUE(signedOut.Body.contains(R"("signin_url":"http)")) << signedOut.Body;
}

TEST(ChatRelay, TellsWhatHappenedOnTheWay) {
    engine engine;
    engine.Cloud.BreakOffAfter("Half a");
    EXPECT_TRUE(
        told(engine.Chat()).starts_with("Half a | the model's response was cut off before it completed: "))
        << told(engine.Chat());
    {
        test::Variable off("KOVOWENLO_NO_CLOUD", "1");
        auto answer = engine.Chat();
        EXPECT_EQ(answer.Status, 403);
        EXPECT_EQ(answer.Error(), "Kovo Wenlo cloud is disabled: remote model is unavailable");
    }
    orchestrator::engine makers({.Makers = true});
    test::Variable noKey("KOVOWENLO_API_KEY", std::nullopt);
    auto answer = makers.Chat();
    EXPECT_EQ(answer.Status, 401);
    EXPECT_EQ(answer.Error(), "unauthorized");
}

TEST(ChatRelay, TellsThatTheCloudCannotBeReached) {
    engine engine({.Address = "http://127.0.0.1:1"});
    auto answer = engine.Chat();
    EXPECT_EQ(answer.Status, 502);
    EXPECT_NE(answer.Error().find("connection refused"), std::string::npos) << answer.Error();
}

TEST(ChatRelay, EndsTheCloudsWorkWhenTheClientLeaves) {
    engine engine;
    engine.Cloud.FallSilentAfter("one");
    auto answer =
        engine.Open("POST", "/api/chat", R"({"model":"m","messages":[{"role":"user","content":"hi"}]})");
    ASSERT_TRUE(answer);
    answer->reset();
    EXPECT_TRUE(engine.Cloud.WaitForAbandoned());
}

// Calls the relay itself, since nobody waits fifteen minutes in a test.
answered relayWithin(const relayLimits& limits, bool stream, modelHabits& habits) {
    const auto cloud = chooseCloud();
    wenloconfig::Cache document;
    serverlessStatusCache models(cloud, document);
    auto server = net::Server::Serve(*net::Listener::Open("127.0.0.1:0"), [&](auto& request, auto& writer) {
        proxyCloudChatViaOpenAI(
            {cloud, models, habits, limits}, request, writer, nullptr,
            {.Model = "m", .Messages = {{.Role = "user", .Content = "hi"}}, .Stream = stream});
    });
    base::Context ctx;
    auto response = net::Client().Do(ctx, {.Url = "http://" + (*server)->Address()});
    return {(*response)->Status, {}, *net::ReadAll(ctx, **response)};
}

TEST(ChatRelay, DoesNotWaitForEver) {
    engine engine;
    modelHabits habits;
    relayLimits limits{.answer = std::chrono::milliseconds(30)};
    engine.Cloud.Server.On("POST", "/v1/chat/completions",
                           [](auto& request, auto&) { (void)request.Ctx.Sleep(test::Limit); });
    auto answer = relayWithin(limits, true, habits);
    EXPECT_EQ(answer.Status, 502);
    EXPECT_EQ(answer.Error(), "no answer from your own cloud within 15 minutes: connection timed out");

    limits = {.idle = std::chrono::milliseconds(30)};
    engine.Cloud.FallSilentAfter("Half");
    EXPECT_EQ(told(relayWithin(limits, true, habits)),
              "Half | the model's response was cut off before it completed: "
              "nothing from your own cloud for 10 minutes: connection timed out");
    EXPECT_EQ(relayWithin(limits, false, habits).Error(),
              "invalid cloud response: nothing from your own cloud for 10 minutes: connection timed out");
}

// Too early, an errand would lose its details, or end where nothing is left to summarise.
TEST(ChatRelay, CallsAChatTooLongForItsPlanOnlyWhenNoWaitingHelps) {
    engine engine;
    auto time = modelHabits::Clock::now();
    modelHabits habits([&] { return time; });
    const auto isTooLongFor = [&](std::string_view plan) {
        engine.Cloud.RefuseWith(
            429, fmt::format("This request would exceed your rate limit of {} input tokens per minute.", plan));
        return relayWithin({}, true, habits).Body.contains("context_length");
    };
    EXPECT_FALSE(isTooLongFor("20"));
    time += std::chrono::minutes(1);
    EXPECT_FALSE(isTooLongFor("20,000"));
    EXPECT_TRUE(isTooLongFor("20"));
    engine.Cloud.AnswerWith("Hello");
    EXPECT_EQ(relayWithin({}, true, habits).Status, 200);
    EXPECT_FALSE(isTooLongFor("20"));
}

TEST(GenerateRelay, AnswersAPromptAsAChatWould) {
    engine engine;
    auto ask = [&](std::string_view members) {
        return engine.Ask("POST", "/api/generate", R"({"model":"practice",)" + std::string(members) + "}");
    };
    auto answer = ask(R"("system":"Be brief","prompt":"hi")");
    EXPECT_EQ(told(answer), "Hello from the cloud | stop");
    EXPECT_EQ(answer.Body.find("\"message\""), std::string::npos);
    EXPECT_THAT(answer.Body, testing::ContainsRegex(R"("done_reason":"stop","total_duration":[0-9]+,)"
                                                    R"("prompt_eval_count":7,"prompt_eval_duration":[0-9]+,)"
                                                    R"("eval_count":4,"eval_duration":[0-9]+})"));
    EXPECT_NE(engine.Cloud.WaitForChat().Body.find(
                  R"("messages":[{"role":"system","content":"Be brief"},{"role":"user","content":"hi"}])"),
              std::string::npos);

    answer = ask(R"("prompt":"hi","stream":false)");
    EXPECT_EQ(told(answer), "Hello from the cloud | stop");
    EXPECT_TRUE(answer.Body.ends_with("}"));

    engine.Cloud.BreakOffAfter("Half a");
    EXPECT_TRUE(told(ask(R"("prompt":"hi")")).starts_with("Half a | the model's response was cut off"));
    engine.Cloud.RefuseWith(429, R"({"error":{"message":"busy"}})", {{"Retry-After", "7"}});
    answer = ask(R"("prompt":"hi")");
    EXPECT_EQ(answer.Status, 429);
    EXPECT_EQ(answer.Error(), "busy");
    EXPECT_EQ(answer.Headers.Get("Retry-After"), "7");

    EXPECT_EQ(ask(R"("prompt":"hi","suffix":"x")").Error(), "suffix is not supported for cloud models");
    EXPECT_EQ(told(ask(R"("stream":true)")), " | load");
}

}  // namespace
}  // namespace orchestrator
