// The engine before a cloud that is not the maker's.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "orchestrator/test_engine.h"
#include "sdk/chat.h"

namespace orchestrator {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

answered ask(engine& engine, std::string_view path, std::string_view model, std::string_view more = "") {
    return engine.Ask(
        "POST", path,
        fmt::format(R"({{"model":"{}","messages":[{{"role":"user","content":"hi"}}]{}}})", model, more));
}

std::string lastChat(engine& engine) {
    return engine.Cloud.Server.Requests("/v1/chat/completions").back().Body;
}

TEST(OwnCloud, NeedsNoAccountAndIsAskedForModelsOnly) {
    test::TemporaryHome home;
    test::Variable nobody("https_proxy", "http://127.0.0.1:1");  // no test asks the real search engine
    engine engine({.NoAccount = true});
    const auto user = json::Read<sdk::UserResponse>(engine.Ask("POST", "/api/me").Body);
    ASSERT_TRUE(user);
    EXPECT_NE(user->ID, sdk::Uuid());
    EXPECT_NE(user->Name, "");
    EXPECT_EQ(user->Plan, "local");
    EXPECT_EQ(engine.Ask("GET", "/api/compliance").Body, R"({"ok":true,"required":false,"mayDisable":true})");
    EXPECT_EQ(engine.Ask("POST", "/api/experimental/web_fetch", R"({"url":"x"})").Status, 404);
    EXPECT_THAT(engine.Ask("POST", "/api/experimental/web_search", R"({"query":"x"})").Error(),
                HasSubstr("search request failed"));
    EXPECT_EQ(engine.Chat().Status, 200);
    engine.Stop();

    base::Context ctx;
    engine.Server.UsageReporter.ReportOnce(ctx);
    EXPECT_FALSE(files::Exists(home.File(".kovowenlo/telemetry.json"))) << "a report was begun";
    EXPECT_FALSE(files::Exists(home.File(".kovowenlo/request-events.jsonl")));
    EXPECT_EQ(engine.Cloud.Server.Requests().size(), 1u);
}

TEST(OwnCloud, MayWantItsKeyInAnotherFormForItsList) {
    engine engine;
    engine.Cloud.Server.On("GET", "/v1/models", [](net::Request& request, net::ResponseWriter& writer) {
        if (request.Headers.Get("x-api-key") != "test-key" || request.Headers.Has("Authorization")) {
            writer.Status(401);
            return writer.Write(R"({"type":"error","error":{"message":"x-api-key header is required"}})");
        }
        writer.Write(R"({"data":[{"type":"model","id":"mine","display_name":"Mine"}],"has_more":false})");
    });
    EXPECT_THAT(engine.Ask("GET", "/api/tags").Body, HasSubstr("mine"));
    EXPECT_EQ(ask(engine, "/api/show", "mine").Status, 200);
}

TEST(OwnCloud, RunsEveryNameThatItLists) {
    engine engine;
    const std::string names[] = {"accounts/maker/models/big", "~maker/big-latest", "big:120b-cloud", "a:local"};
    json::Array list;
    for (const auto& name : names) list.push_back(json::Object{{"id", name}});
    engine.Cloud.Server.Answer("GET", "/v1/models", 200, json::Write(json::Value(list)));
    for (const auto& name : names) {
        for (const auto& written : {name, name + ":cloud"}) {
            EXPECT_THAT(ask(engine, "/api/show", written).Body, HasSubstr(R"("remote_model":")" + name + "\""));
            EXPECT_EQ(ask(engine, "/api/chat", written).Status, 200) << written;
            EXPECT_THAT(lastChat(engine), HasSubstr(R"("model":")" + name + "\""));
        }
    }
    EXPECT_THAT(ask(engine, "/api/show", "big:free").Body, Not(HasSubstr("remote_model")));
}

// Azure lists what could be deployed, and runs what the person has named.
TEST(OwnCloud, TakesATypedNameBesideItsList) {
    engine engine;
    const auto models = [&](std::string_view of) {
        return engine.Ask("GET", fmt::format("/api/experimental/serverless-status?model=mine{}", of)).Body;
    };
    EXPECT_THAT(models(""), HasSubstr(R"("default_model":"practice","models":["practice","mine"])"));
    EXPECT_THAT(models("&cloud=https://elsewhere.test/v1"), HasSubstr(R"("models":["practice"])"));
}

TEST(OwnCloud, NeedsNoModelListButMustBeThere) {
    {
        engine engine({.Path = "/api"});
        EXPECT_THAT(ask(engine, "/api/show", "any/name").Body,
                    HasSubstr(R"("capabilities":["completion","vision","tools"])"));
        EXPECT_THAT(engine.Chat().Error(),
                    HasSubstr("/api/v1/chat/completions answered 404; check KOVOWENLO_CLOUD"));
    }
    engine engine({.Address = "http://127.0.0.1:1"});
    EXPECT_THAT(engine.Ask("GET", "/api/tags").Body,
                HasSubstr("could not reach the cloud at http://127.0.0.1:1"));
    EXPECT_EQ(ask(engine, "/api/show", "any/name").Status, 404);
}

// Has the model answer with `message`, then gives what the cloud gets when that goes to `next` with its result.
std::string secondRound(engine& engine, bool stream, std::string_view message, const std::string& next) {
    if (stream)
        engine.Cloud.AnswerWithEvents({fmt::format("data: {{\"choices\":[{{\"delta\":{}}}]}}\n\n", message),
                                       std::string(test::DoneEvent)});
    else
        engine.Cloud.RefuseWith(200, fmt::format(R"({{"choices":[{{"message":{}}}]}})", message));
    const auto first = ask(engine, "/api/chat", "m", stream ? "" : R"(,"stream":false)");
    auto said = json::Read<sdk::ChatResponse>(text::Split(text::Trim(first.Body), "\n").back()).value().Message;
    said.Thinking = "hm";
    const sdk::ChatRequest again{.Model = next,
                                 .Messages = {{.Role = "assistant", .Content = "earlier", .Thinking = "unsent"},
                                              said,
                                              {.Role = "tool", .ToolCallID = said.ToolCalls.at(0).ID}}};
    engine.Ask("POST", "/api/chat", json::Write(again));
    return lastChat(engine);
}

TEST(OwnCloud, GetsBackWhatTheSameModelSaidAndNothingElse) {
    constexpr auto silent = R"({"tool_calls":[{"id":"1","function":{"name":"now"}}]})";
    constexpr auto plain = R"({"reasoning":"hm","tool_calls":[{"id":"1","function":{"name":"now"}}]})";
    constexpr auto particular =
        R"({"reasoning_content":"hm","tool_calls":[{"function":{"name":"now"},"extra_content":{"sign":"x"}}],)"
        R"("reasoning_details":[{"type":"reasoning.text","text":"h"},)"
        R"({"type":"reasoning.text","text":"m","signature":"s"}]})";
    const auto bare = testing::AllOf(HasSubstr("tool_calls"), Not(HasSubstr("reasoning")),
                                     Not(HasSubstr("extra")), Not(HasSubstr("index")));
    for (const bool stream : {true, false}) {
        engine engine;
        EXPECT_THAT(secondRound(engine, stream, silent, "m"), bare);
        EXPECT_THAT(secondRound(engine, stream, plain, "m"), HasSubstr(R"("reasoning":"hm","tool_calls")"));
        EXPECT_THAT(secondRound(engine, stream, particular, "other"), bare);
        const auto sent = secondRound(engine, stream, particular, "m");
        EXPECT_THAT(sent,
                    HasSubstr(R"("reasoning_content":"hm","reasoning_details":[{"signature":"s","text":"hm",)"
                              R"("type":"reasoning.text"}],"tool_calls")"));
        EXPECT_THAT(sent, HasSubstr(R"("arguments":"{}"},"extra_content":{"sign":"x"}})"));
        EXPECT_THAT(sent, Not(HasSubstr("unsent")));
    }
}

TEST(OwnCloud, GetsBackTheThoughtsThatItWroteIntoTheText) {
    for (const bool stream : {true, false}) {
        engine engine;
        constexpr auto written =
            R"({"content":"<think>hm</think>\n\nI look.","tool_calls":[{"id":"1","function":{"name":"now"}}]})";
        EXPECT_THAT(secondRound(engine, stream, written, "m"),
                    HasSubstr(R"("content":"<think>hm</think>\n\n)"));
        EXPECT_THAT(secondRound(engine, stream, written, "other"), Not(HasSubstr("think")));
    }
}

TEST(OwnCloud, HearsNothingOfOtherConversationsWhoseCallsHaveTheSameIds) {
    engine engine;
    const auto round = [&](std::string_view arguments, std::string_view details) {
        return secondRound(
            engine, true,
            fmt::format(R"({{"tool_calls":[{{"id":"now:0","function":{{"name":"now","arguments":"{}"}}}}]{}}})",
                        arguments, details),
            "m");
    };
    constexpr auto thought =
        R"(,"reasoning_details":[{"type":"reasoning.text","text":"private","format":"unknown"}])";
    EXPECT_THAT(round(R"({ \"zone\": 1.0 })", thought), HasSubstr("private"));
    EXPECT_THAT(round(R"({\"zone\": 2})", ""), Not(HasSubstr("private")));
}

// Refuses every chat whose body has one of these, in the words beside it.
void refuse(engine& engine, std::vector<std::pair<std::string, std::string>> refusals) {
    engine.Cloud.Server.On(
        "POST", "/v1/chat/completions", [refusals](net::Request& request, net::ResponseWriter& writer) {
            for (const auto& [part, words] : refusals) {
                if (!request.Body.contains(part)) continue;
                writer.Status(400);
                return writer.Write(json::Write(json::Value{{"error", {{"message", words}}}}));
            }
            writer.Write(test::DoneEvent);
        });
}

// What strict providers refuse, in their words, and what they take instead.
TEST(OwnCloud, GetsEachRequestInTheFormThatItTakes) {
    constexpr auto afterCall =
        R"({"model":"m","messages":[{"role":"user","content":"hi"},)"
        R"({"role":"assistant","tool_calls":[{"id":"1","function":{"name":"now"}}]},)"
        R"({"role":"tool","content":"12:00","tool_call_id":"1"},{"role":"user","content":"and now?"}]})";
    constexpr auto withTool = R"({"model":"m","messages":[{"role":"user","content":"hi"}],)"
                              R"("tools":[{"type":"function","function":{"name":"now"}}]})";
    const auto withLongTool = fmt::format(R"({{"model":"m","messages":[{{"role":"system","content":"Help."}},)"
                                          R"({{"role":"user","content":"hi"}}],)"
                                          R"("tools":[{{"type":"function","function":{{"name":"now",)"
                                          R"("description":"{:é<1024}!"}}}}]}})",
                                          "Tells");
    constexpr auto withOddTool =
        R"({"model":"m","messages":[{"role":"user","content":"hi"}],"tools":[{"type":"function","function":{)"
        R"("name":"dive","description":"Dives.","parameters":{"type":"object","required":["depth","depth","gone"],)"
        R"("$defs":{"place":{"type":"object","properties":{"name":{"type":["string","null"],"pattern":"["}}}},)"
        R"("properties":{"depth":{"type":"int","exclusiveMinimum":true},"gas":{"enum":["air","nitrox"]},)"
        R"("places":{"type":"array","items":{"$ref":"#/$defs/place"}},)"
        R"("with whom":{"type":"string","description":"A name."}}}}}]})";
    constexpr auto withPicture =
        R"({"model":"m","messages":[{"role":"user","content":"see","images":["R0lGODlh"]},)"
        R"({"role":"assistant","content":" ","tool_calls":[{"id":"1","function":{}}]},)"
        R"({"role":"tool","content":"12:00","tool_call_id":"1"}]})";
    constexpr auto blind = R"("content":"see\n\n[A picture, which you can't see]"})";
    constexpr auto withPictures = R"({"model":"m","messages":[{"role":"user","content":"see",)"
                                  R"("images":["R0lGODlh","R0lGODdh","/9j/IQ==","R0lGODlhIQ=="]}]})";
    const struct {
        const char* name;
        int status;
        std::string_view refused;  // a body that holds it; with '!' one that doesn't
        std::string words;
        const char* taken;
        const char* chat = afterCall;
        std::size_t tries = 2;
    } cases[] = {
        {"extra keys", 422, R"("stream_options")",
         R"({"detail":[{"type":"extra_forbidden","loc":["body","stream_options"],)"
         R"("msg":"Extra inputs are not permitted"}]})",
         R"("stream":true})"},
        {"thinking due", 400, R"(!"reasoning_content":"")",
         R"({"error":{"message":"The `reasoning_content` in the thinking mode must be passed back to the API."}})",
         R"("content":null,"reasoning_content":"","tool_calls")"},
        {"strict turns", 500, R"("tool_call_id":"1"},{"role":"user")",
         R"({"error":{"code":500,"message":"After the optional system message, conversation roles must alternate )"
         R"(user/assistant/user/assistant/..."}})",
         R"("tool_call_id":"1"},{"role":"assistant","content":"Noted."},{"role":"user")"},
        {"text wanted", 400, R"("content":null)",
         R"({"error":{"message":"messages.1.content: expected a string, got null"}})",
         R"({"role":"assistant","content":"","tool_calls")"},
        {"no blank text", 400, R"("content":" ")",
         R"({"error":{"message":"messages: text content blocks must contain non-whitespace text"}})",
         R"({"role":"assistant","content":null,"tool_calls")", withPicture, 1},
        {"nine letters", 400, R"("id":"1")",
         R"({"object":"error","message":"Tool call id was 1 but must be a-z, A-Z, 0-9, with a length of 9."})",
         R"("tool_call_id":"6b86b273f"},{"role":"user")"},
        {"short ids", 400, R"("id":"1")",
         R"({"error":{"message":"Invalid 'messages[1].tool_calls[0].id': string too long. Expected a string with )"
         R"(maximum length 40, but got a string with length 53 instead."}})",
         R"("id":"6b86b273f")"},
        {"no colon", 400, R"("id":"1")",
         R"({"error":{"message":"messages.1.content.0.tool_use.id: String should match pattern '^[a-zA-Z0-9_-]+$'"}})",
         R"("id":"6b86b273f")"},
        {"no thinking with tools", 400, R"(!"reasoning_effort":"none")",
         R"({"error":{"message":"Function tools with reasoning_effort are not supported for m in )"
         R"(/v1/chat/completions. To use function tools, use /v1/responses or set reasoning_effort to 'none'."}})",
         R"("reasoning_effort":"none")", withTool},
        {"short descriptions", 400, R"(é!","parameters")",
         R"({"error":{"message":"Invalid 'tools[0].function.description': string too long. Expected a string with )"
         R"(maximum length 1024, but got a string with length 1025 instead."}})",
         R"(é!"},{"role":"user")", withLongTool.c_str()},
        {"plain tools", 400, R"("exclusiveMinimum":true)",
         R"({"error":{"message":"tools.0.custom.input_schema: JSON schema is invalid"}})",
         R"("description":"Dives. It also takes \"with whom\". A name.","parameters":{"type":"object",)"
         R"("required":["depth"],"properties":{"depth":{"type":"integer"},)"
         R"("gas":{"type":"string","description":"One of: [\"air\",\"nitrox\"]"},"places":{"type":"array",)"
         R"("items":{"type":"object","properties":{"name":{"type":"string"}}}}}}}}]})",
         withOddTool},
        {"blind", 400, "image_url",
         R"({"error":{"message":"Failed to deserialize the JSON body into the target type: messages[1]: unknown )"
         R"(variant `image_url`, expected `text` at line 1 column 9"}})",
         blind, withPicture},
        {"blind at home", 500, "image_url",
         R"({"error":{"code":500,"message":"image input is not supported - hint: if this is unexpected, you may need )"
         R"(to provide the mmproj"}})",
         blind, withPicture},
        {"no room for pictures", 500, "image_url",
         R"({"error":{"code":500,"message":"failed to encode the multimodal inputs: out of memory"}})", blind,
         withPicture},
        {"blind by routing", 404, "image_url",
         R"({"error":{"message":"No endpoints found that support image input","code":404}})", blind,
         withPicture},
        {"blind and strict", 400, R"("content":[)",
         R"({"error":{"message":"'messages.0.content' must be a string"}})",
         R"([{"role":"user","content":"see\n\n[A picture, which you can't see]"}])",
         R"({"model":"m","messages":[{"role":"user","content":"see","images":["R0lGODlh"]}]})"},
        {"a picture too large", 400, "R0lGODdh",
         R"({"error":{"message":"messages.0.content.2.image.source.base64: image exceeds 5 MB maximum"}})",
         R"({"url":"data:image/gif;base64,R0lGODlh"}},{"type":"text","text":"[A picture, which you can't see]"},)"
         R"({"type":"image_url","image_url":{"url":"data:image/jpeg;base64,/9j/IQ=="}},{"type":"image_url")",
         withPictures, 4},
        {"a phone's pictures", 400, "base64,AAAAGGhlaWM",
         R"({"error":{"message":"You uploaded an unsupported image. Please use one of the formats ['png', 'jpeg']."}})",
         R"({"url":"data:image/gif;base64,R0lGODlh"}})",
         R"({"model":"m","messages":[{"role":"user","content":"see",)"
         R"("images":["AAAAGGhlaWMh","R0lGODlh","AAAAGGhlaWM="]}]})"},
        {"two strange pictures", 400, "base64,R0lGODlh",
         R"({"error":{"message":"You uploaded an unsupported image. Please use one of the formats ['png', 'jpeg']."}})",
         R"({"role":"user","content":[{"type":"text","text":"see"},{"type":"text","text":"[A pic)",
         withPictures, 6},
    };
    for (const auto& c : cases) {
        engine engine;
        engine.Cloud.Server.On("POST", "/v1/chat/completions",
                               [&c](net::Request& request, net::ResponseWriter& writer) {
                                   const bool inverted = c.refused.starts_with('!');
                                   const auto part = c.refused.substr(inverted ? 1 : 0);
                                   if (request.Body.contains(part) == inverted) {
                                       writer.Write(test::DoneEvent);
                                   } else {
                                       writer.Status(c.status);
                                       writer.Write(c.words);
                                   }
                               });
        for (const std::size_t requests : {c.tries, c.tries + 1}) {  // the second time it is known
            EXPECT_EQ(engine.Ask("POST", "/api/chat", c.chat).Status, 200) << c.name;
            EXPECT_EQ(engine.Cloud.Server.Requests("/v1/chat/completions").size(), requests) << c.name;
            EXPECT_THAT(lastChat(engine), HasSubstr(c.taken)) << c.name;
        }
    }
}

// Else the model would say that it sees none, and the summary that is due would not be made.
TEST(OwnCloud, KeepsItsPicturesWhenItRefusesAChatForAnotherReason) {
    constexpr auto chat = R"({"model":"m","messages":[{"role":"user","content":"see",)"
                          R"("images":["R0lGODlh","R0lGODdh"]}]})";
    const std::pair<const char*, const char*> refusals[] = {
        {"The decoder prompt (length 40127) is longer than the maximum model length of 32768. Make sure that "
         "`max_model_len` is no smaller than the number of text tokens plus multimodal tokens. For image "
         "inputs, "
         "the number of image tokens depends on the number of images.",
         "context_length"},
        {"Your input image may contain content that is not allowed by our safety system.", ""},
        {"Your credit balance is too low for image input.", ""},
    };
    for (const auto& [words, kind] : refusals) {
        engine engine;
        refuse(engine, {{"image_url", words}});
        const auto answer = engine.Ask("POST", "/api/chat", chat);
        EXPECT_EQ(answer.Status, 400) << words;
        EXPECT_THAT(answer.Body, HasSubstr(kind));
        EXPECT_THAT(lastChat(engine), AllOf(HasSubstr("R0lGODlh"), HasSubstr("R0lGODdh"))) << words;
    }
}

// What it says once would else hold for the picture until the engine ends.
TEST(OwnCloud, GetsAPictureAgainWhenItAsksForThat) {
    engine engine;
    int chats = 0;
    engine.Cloud.Server.On("POST", "/v1/chat/completions", [&](net::Request&, net::ResponseWriter& writer) {
        if (++chats > 1) return writer.Write(test::DoneEvent);
        writer.Status(400);
        writer.Write(R"({"error":{"message":"Unable to process input image. Please retry or report it."}})");
    });
    engine.Ask("POST", "/api/chat",
               R"({"model":"m","messages":[{"role":"user","content":"see","images":["R0lGODlh"]}]})");
    EXPECT_EQ(chats, 2);
    EXPECT_THAT(lastChat(engine), HasSubstr("R0lGODlh"));
}

TEST(OwnCloud, MayTakeOnlySomePicturesAtOnce) {
    engine engine;
    refuse(engine,
           {{R"(R0lGODlh"}},{"type":"image_url")", "At most 1 image(s) may be provided in one request."}});
    const auto see = [&](std::string_view images) {
        return engine.Ask(
            "POST", "/api/chat",
            fmt::format(R"({{"model":"m","messages":[{{"role":"user","content":"see","images":[{}]}}]}})",
                        images));
    };
    EXPECT_EQ(see(R"("R0lGODlh","R0lGODdh")").Status, 200);
    EXPECT_THAT(lastChat(engine), HasSubstr("R0lGODdh")) << "the newest is what the person asks about";
    EXPECT_EQ(see(R"("R0lGODlh")").Status, 200);
    EXPECT_THAT(lastChat(engine), HasSubstr("R0lGODlh")) << "alone it was never refused";
}

// Examples show the address of chats without the version that some services need, and others don't know.
TEST(OwnCloud, IsFoundByTheWholeAddressOfItsChats) {
    for (const std::string path : {"/api/v1/chat/completions", "/api/chat/completions"}) {
        engine engine({.Path = "/api/chat/completions"});
        engine.Cloud.Server.On(
            "POST", path, [](net::Request&, net::ResponseWriter& writer) { writer.Write(test::DoneEvent); });
        for (const std::size_t requests : {1, 2}) {
            EXPECT_EQ(ask(engine, "/api/chat", "m").Status, 200) << path;
            EXPECT_EQ(engine.Cloud.Server.Requests(path).size(), requests);
        }
        EXPECT_LE(engine.Cloud.Server.Requests().size(), 3u) << "the other address is asked once";
    }
}

TEST(OwnCloud, MayShowAPageAtEachOtherAddress) {
    engine engine({.Path = "/api/chat/completions"});
    engine.Cloud.Server.On("GET", "/api/v1/models", [](net::Request&, net::ResponseWriter& writer) {
        writer.Write("<!doctype html><title>Chats</title>");
    });
    engine.Cloud.Server.On("POST", "/api/v1/chat/completions", [](net::Request&, net::ResponseWriter& writer) {
        writer.Status(405);
        writer.Write(R"({"detail":"Method Not Allowed"})");
    });
    engine.Cloud.Server.On("POST", "/api/chat/completions",
                           [](net::Request&, net::ResponseWriter& writer) { writer.Write(test::DoneEvent); });
    EXPECT_EQ(ask(engine, "/api/chat", "m").Status, 200);
    EXPECT_THAT(engine.Ask("GET", "/api/experimental/serverless-status?model=m").Body,
                HasSubstr(R"("models":["m"])"));
}

TEST(OwnCloud, LeavesOutThinkingThatTheModelSendsAndRefuses) {
    engine engine;
    constexpr auto thought = R"({"reasoning":"hm","tool_calls":[{"id":"1","function":{"name":"now"}}]})";
    EXPECT_THAT(secondRound(engine, true, thought, "m"), HasSubstr(R"("reasoning":"hm")"));
    refuse(engine, {{R"("reasoning":)", "'messages.1': property 'reasoning' is unsupported"}});
    const auto again = R"({"model":"m","messages":[{"role":"assistant","thinking":"hm","tool_calls":)"
                       R"([{"id":"1","function":{"name":"now"}}]},{"role":"tool","tool_call_id":"1"}]})";
    EXPECT_EQ(engine.Ask("POST", "/api/chat", again).Status, 200);
    EXPECT_THAT(lastChat(engine), Not(HasSubstr("reasoning")));
}

TEST(OwnCloud, HearsThePersonsNeighbouringMessagesAsOne) {
    engine engine;
    engine.Ask("POST", "/api/chat",
               R"({"model":"m","messages":[{"role":"user","content":"a"},{"role":"user","content":"b"},)"
               R"({"role":"user","content":"c","images":["R0lGODlh"]},{"role":"assistant","content":"d"},)"
               R"({"role":"user","content":"e"}]})");
    EXPECT_THAT(
        lastChat(engine),
        HasSubstr(R"({"role":"user","content":[{"type":"text","text":"a\n\nb"},{"type":"text","text":"c"},)"
                  R"({"type":"image_url","image_url":{"url":"data:image/gif;base64,R0lGODlh"}}]},)"
                  R"({"role":"assistant","content":"d"},{"role":"user","content":"e"}])"));
}

TEST(OwnCloud, EndsTheTurnWithTheWordsThatCameInPlaceOfAnAnswer) {
    engine engine;
    const auto page = fmt::format(
        "<!DOCTYPE html>\n<html><head><meta charset=\"utf-8\"><style>{}</style><title>Access "
        "denied</title></head>"
        "<body><h1>Category &quot;AI&quot; is blocked.</h1><p>Ask the help desk.</p></body></html>",
        std::string(3000, 'x'));
    const struct {
        const char *body, *words;
    } cases[] = {
        {R"({"code":1113,"msg":"insufficient balance"})", "insufficient balance"},
        {"<html><title>Blocked by your network</title></html>", "Blocked by your network"},
        {page.c_str(), R"(the answer: Access denied Category \"AI\" is blocked. Ask the help desk.")"},
    };
    for (const auto& c : cases) {
        engine.Cloud.RefuseWith(200, c.body);
        for (const std::string_view stream : {"true", "false"}) {
            const auto answer = ask(engine, "/api/chat", "m", fmt::format(R"(,"stream":{})", stream));
            EXPECT_THAT(answer.Body, HasSubstr(c.words));
            EXPECT_THAT(answer.Body, Not(HasSubstr("kinds"))) << "it would be asked again";
            EXPECT_EQ(answer.Status, stream == "true" ? 200 : 400);
        }
    }
}

TEST(OwnCloud, MaySendEventsWhereOnePieceWasAsked) {
    engine engine;
    engine.Cloud.RefuseWith(200, test::TextEvent("Hel") + test::TextEvent("lo") + test::UsageEvent(7, 2) +
                                     std::string(test::DoneEvent));
    const auto answer = ask(engine, "/api/chat", "m", R"(,"stream":false)");
    EXPECT_THAT(answer.Body, HasSubstr(R"("content":"Hello")"));
    EXPECT_THAT(answer.Body, HasSubstr(R"("eval_count":2)"));
}

TEST(OwnCloud, GetsItsLimitUnderTheKeyThatItTakes) {
    engine engine;
    refuse(engine, {{"max_tokens", "Unsupported parameter: 'max_tokens'"}});
    const struct {
        const char* model;
        std::size_t requestsSoFar;
    } steps[] = {{"m", 2}, {"m", 3}, {"other", 5}};
    for (const auto& step : steps) {
        EXPECT_EQ(ask(engine, "/api/chat", step.model, R"(,"options":{"num_predict":9})").Status, 200);
        EXPECT_EQ(engine.Cloud.Server.Requests("/v1/chat/completions").size(), step.requestsSoFar);
        EXPECT_THAT(lastChat(engine), HasSubstr(R"("max_completion_tokens":9)"));
    }
}

// Some say so with the status for those who are to wait.
TEST(OwnCloud, MayCountTheLimitAgainstThePlan) {
    constexpr std::string_view words =
        "Request too large for model `m` on tokens per minute (TPM): Limit 6000, Requested 32790, please "
        "reduce your message size and try again.";
    for (const int status : {413, 429}) {
        engine engine;
        engine.Cloud.Server.On(
            "POST", "/v1/chat/completions", [&](net::Request& request, net::ResponseWriter& writer) {
                if (!request.Body.contains("max_tokens") && !request.Body.contains("long story"))
                    return writer.Write(test::DoneEvent);
                writer.Status(status);
                writer.Write(json::Write(json::Value{{"error", {{"message", words}}}}));
            });
        const auto say = [&](std::string_view text) {
            return engine.Ask("POST", "/api/chat",
                              fmt::format(R"({{"model":"m","messages":[{{"role":"user","content":"{}"}}],)"
                                          R"("options":{{"num_predict":32768}}}})",
                                          text));
        };
        EXPECT_EQ(say("hi").Status, 200);
        const auto refused = say("long story");
        EXPECT_THAT(refused.Body, HasSubstr("too_large"));
        EXPECT_THAT(refused.Error(), HasSubstr(words));
    }
}

TEST(OwnCloud, IsNotAskedForMoreThanItsModelCanDo) {
    engine engine;
    refuse(
        engine,
        {{R"("max_tokens":90)", "max_tokens: 90 > 50, which is the maximum allowed number of output tokens"},
         {R"("max_tokens":8)", "could not finish: max_tokens was reached; try again with higher max_tokens"},
         {R"("reasoning_effort":"none")", "'reasoning_effort' does not support 'none' with this model"},
         {R"("max_tokens":32768)",
          "This model's maximum context length is 8192 tokens. However, you requested 32790 tokens (22 in the "
          "messages, 32768 in the completion)."}});
    const struct {
        const char* more;
        std::size_t requestsSoFar;
        const char* sent;
    } steps[] = {
        {R"(,"options":{"num_predict":90},"think":false)", 3, ""},
        {R"(,"options":{"num_predict":90},"think":false)", 4, ""},
        {R"(,"options":{"num_predict":40},"think":"low")", 5, R"("max_tokens":40,"reasoning_effort":"low")"},
        {R"(,"options":{"num_predict":8})", 7, ""},
        {R"(,"options":{"num_predict":50})", 8, R"("max_tokens":50)"}};
    for (const auto& step : steps) {
        EXPECT_EQ(ask(engine, "/api/chat", "m", step.more).Status, 200);
        EXPECT_EQ(engine.Cloud.Server.Requests("/v1/chat/completions").size(), step.requestsSoFar);
        EXPECT_THAT(lastChat(engine), HasSubstr(step.sent));
    }
    EXPECT_EQ(ask(engine, "/api/chat", "small", R"(,"options":{"num_predict":32768})").Status, 200);
}

// One short question, as it is asked whether a command only reads. The newest models refuse its temperature and
// its limit, or think all the same.
TEST(OwnCloud, AnswersShortQuestionsWhateverItsModelsAllow) {
    using refusals = std::vector<std::pair<std::string, std::string>>;
    const refusals strict{
        {R"("temperature")",
         "Unsupported value: 'temperature' does not support 0 with this model. Only the "
         "default (1) value is supported."},
        {R"("max_tokens")",
         "Unsupported parameter: 'max_tokens' is not supported with this model. Use "
         "'max_completion_tokens' instead."},
        {R"("none")", "Unsupported value: 'reasoning_effort' does not support 'none' with this model."}};
    const struct {
        const char* name;
        refusals refused;
        bool thinks;
        std::size_t requests;
        const char* taken;
    } cases[] = {
        {"strict", strict, true, 4, R"("stream_options":{"include_usage":true}})"},
        {"strict, the other way round", {strict.rbegin(), strict.rend()}, true, 3, R"(usage":true}})"},
        {"no temperature",
         {{R"("temperature")", "`temperature` is deprecated for this model."}},
         false,
         2,
         R"("max_tokens":8,"reasoning_effort":"none")"},
        {"no temperature while thinking",
         {{R"("temperature")", "`temperature` may only be set to 1 when thinking is enabled."}},
         false,
         2,
         R"("max_tokens":8,"reasoning_effort":"none")"},
        {"no temperature, without a word why",
         {{R"("temperature")", "Bad Request"}},
         false,
         2,
         R"(usage":true}})"},
        {"thinks all the same", {}, true, 2, R"("temperature":0,"reasoning_effort":"none"})"},
        {"takes all", {}, false, 1, R"("max_tokens":8,"temperature":0,"reasoning_effort":"none")"},
    };
    for (const auto& c : cases) {
        engine engine;
        engine.Cloud.Server.On(
            "POST", "/v1/chat/completions", [&c](net::Request& request, net::ResponseWriter& writer) {
                for (const auto& [part, words] : c.refused) {
                    if (!request.Body.contains(part)) continue;
                    writer.Status(400);
                    return writer.Write(json::Write(json::Value{{"error", {{"message", words}}}}));
                }
                const bool hasRoom = !c.thinks || !request.Body.contains("tokens\":8");
                writer.Write(hasRoom ? test::TextEvent("READONLY") + test::FinishEvent("stop")
                                     : test::FinishEvent("length"));
                writer.Write(test::DoneEvent);
            });
        for (const std::size_t requests : {c.requests, c.requests + 1}) {  // the second time it is known
            const auto answer =
                ask(engine, "/api/chat", "m", R"(,"think":false,"options":{"temperature":0,"num_predict":8})");
            EXPECT_THAT(answer.Body, HasSubstr("READONLY")) << c.name;
            EXPECT_EQ(engine.Cloud.Server.Requests("/v1/chat/completions").size(), requests) << c.name;
            EXPECT_THAT(lastChat(engine), HasSubstr(c.taken)) << c.name;
        }
    }
}

}  // namespace
}  // namespace orchestrator
