#include "orchestrator/relay/chat_request.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/random.h"
#include "orchestrator/relay/tool_schema.h"

namespace orchestrator {
namespace {

std::string converted(std::string_view chat, bool stream = false) {
    auto request = json::Read<sdk::ChatRequest>(chat);
    EXPECT_TRUE(request) << request.error().Text();
    return json::Write(openAIRequestFromChat(stream, *request, modelHabits()).body);
}

TEST(ChatRequest, CarriesOptionsFormatAndEffort) {
    const struct {
        std::string_view given, want;
    } cases[] = {
        {R"("options":{"num_predict":1000.9,"seed":7,"top_k":4,"temperature":1,"top_p":0.5,"stop":["a"]})",
         R"("max_tokens":1000,"seed":7,"stop":["a"],"temperature":1,"top_p":0.5)"},
        {R"("options":{"temperature":"hot","seed":null,"num_predict":1e300})",
         R"("max_tokens":9223372036854774784)"},
        {R"("think":false)", R"("reasoning_effort":"none")"},
        {R"("think":true)", ""},
        {R"("think":"max")", R"("reasoning_effort":"max")"},
        {R"("format":null)", ""},
        {R"("format":"json")", R"("response_format":{"type":"json_object"})"},
        {R"("format":{"type": "object"})",
         R"("response_format":{"type":"json_schema","json_schema":{"schema":{"type": "object"}}})"},
    };
    for (const auto& c : cases) {
        auto body = converted(R"({"model":"m",)" + std::string(c.given) + "}");
        EXPECT_EQ(body, R"({"model":"m","messages":[])" + std::string(c.want.empty() ? "" : ",") +
                            std::string(c.want) + "}");
    }
    EXPECT_EQ(converted(R"({"model":"m"})", true),
              R"({"model":"m","messages":[],"stream":true,"stream_options":{"include_usage":true}})");
}

TEST(ChatRequest, GivesCallsWithoutIdsTheSameIdAsTheirResults) {
    auto body = converted(R"({"model":"m","messages":[
        {"role":"assistant","thinking":"hm","tool_calls":[{"function":{"name":"a","arguments":{"z":1,"b":2}}},
                                                          {"function":{"name":"b"}}]},
        {"role":"tool","content":"1"},{"role":"tool","content":"2"},
        {"role":"Assistant","tool_calls":[{"id":"x","function":{"name":"a"}},{"function":{"name":"a"}}]},
        {"role":"tool","content":"3","tool_call_id":"x"},{"role":"tool","content":"4","tool_name":"a"}]})");
    EXPECT_EQ(
        body,
        R"({"model":"m","messages":[)"
        R"({"role":"assistant","content":"","tool_calls":[)"
        R"({"id":"call_0_a","index":0,"type":"function","function":{"name":"a","arguments":"{\"z\":1,\"b\":2}"}},)"
        R"({"id":"call_1_b","index":1,"type":"function","function":{"name":"b","arguments":"{}"}}]},)"
        R"({"role":"tool","content":"1","tool_call_id":"call_0_a"},)"
        R"({"role":"tool","content":"2","tool_call_id":"call_1_b"},)"
        R"({"role":"assistant","content":"","tool_calls":[)"
        R"({"id":"x","index":0,"type":"function","function":{"name":"a","arguments":"{}"}},)"
        R"({"id":"call_3_a","index":1,"type":"function","function":{"name":"a","arguments":"{}"}}]},)"
        R"({"role":"tool","content":"3","tool_call_id":"x"},)"
        R"({"role":"tool","content":"4","tool_call_id":"call_3_a"}]})");
}

// Some clouds number the calls of each answer from 0 again, and refuse a request in which an id comes twice.
TEST(ChatRequest, GivesAnIdThatWasUsedBeforeANewOne) {
    const sdk::Message asks{.Role = "assistant", .ToolCalls = {{.ID = "call_0"}, {.ID = "call_1"}}},
        second{.Role = "tool", .Content = "b", .ToolCallID = "call_1"},
        first{.Role = "tool", .Content = "a", .ToolCallID = "call_0"};
    std::string ids;
    const sdk::ChatRequest request{.Model = "m",
                                   .Messages = {asks, first, second, asks, second, first, asks, first}};
    for (const auto& message : openAIRequestFromChat(false, request, modelHabits()).body.messages) {
        for (const auto& call : message.toolCalls) ids += call.id + " ";
        if (!message.toolCallID.empty()) ids += "-" + message.toolCallID + " ";
    }
    EXPECT_EQ(ids, "call_0 call_1 -call_0 -call_1 call_0_2 call_1_2 -call_1_2 -call_0_2 call_0_3 -call_0_3 ");
}

TEST(ChatRequest, LeavesOutAnAnswerThatIsOnlyThinking) {
    EXPECT_EQ(converted(R"({"model":"m","messages":[{"role":"user","content":"a"},
                            {"role":"assistant","thinking":"hm"},{"role":"user","content":"b"}]})"),
              R"({"model":"m","messages":[{"role":"user","content":"a"},{"role":"user","content":"b"}]})");
}

TEST(ChatRequest, SendsImagesAsDataAddresses) {
    using namespace std::string_literals;
    sdk::ChatRequest request{
        .Model = "m",
        .Messages = {{.Role = "user", .Content = " ", .Images = {{"\xff\xd8\xff!"}, {""}}},
                     {.Role = "assistant", .ToolCalls = {{.ID = "1", .Function = {.Name = "look"}}}},
                     {.Role = "tool",
                      .Content = "done",
                      .Images = {{"GIF89a"}},
                      .ToolName = " look ",
                      .ToolCallID = "1"}}};
    auto body = json::Parse(json::Write(openAIRequestFromChat(false, request, modelHabits()).body));
    ASSERT_TRUE(body);
    auto& messages = body->at("messages").as_array();
    ASSERT_EQ(messages.size(), 4u);
    EXPECT_EQ(json::Write(messages[0].at("content")),
              R"([{"image_url":{"url":"data:image/jpeg;base64,/9j/IQ=="},"type":"image_url"}])");
    EXPECT_EQ(messages[2].at("content"), "done");
    EXPECT_EQ(messages[3].at("role"), "user");
    EXPECT_EQ(json::Write(messages[3].at("content")),
              R"([{"text":"Screenshot from the look tool:","type":"text"},)"
              R"({"image_url":{"url":"data:image/gif;base64,R0lGODlh"},"type":"image_url"}])");

    EXPECT_EQ(imageMediaType("\x89PNG\r\n\x1a\n"), "image/png");
    EXPECT_EQ(imageMediaType("RIFF\0\0\0\0WEBP"s), "image/webp");
    EXPECT_EQ(imageMediaType("RIFF\0\0\0\0WAVE"s), "image/png");
    EXPECT_EQ(imageMediaType("RIFF"), "image/png");
}

TEST(ChatRequest, SaysWhichFileAPictureShows) {
    const sdk::ChatRequest request{
        .Model = "m",
        .Messages = {{.Role = "assistant",
                      .ToolCalls = {{.ID = "1", .Function = {.Name = "read", .Arguments = {{"path", "a.png"}}}},
                                    {.Function = {.Name = "read", .Arguments = {{"path", "b.png"}}}}}},
                     {.Role = "tool", .Images = {{"GIF89a"}}, .ToolName = "read", .ToolCallID = "1"},
                     {.Role = "tool", .Images = {{"GIF89a"}}, .ToolName = "read"}}};
    const auto sent = json::Write(openAIRequestFromChat(false, request, modelHabits()).body);
    EXPECT_NE(sent.find("a.png, from the read tool:"), sent.npos);
    EXPECT_NE(sent.find("b.png, from the read tool:"), sent.npos);
}

TEST(ChatRequest, KeepsTheResultsOfOneBatchTogether) {
    sdk::ChatRequest request{.Model = "m",
                             .Messages = {{.Role = "assistant", .ToolCalls = {{.ID = "1"}, {.ID = "2"}}},
                                          {.Role = "tool", .Images = {{"GIF89a"}}, .ToolCallID = "1"},
                                          {.Role = "tool", .Content = "text", .ToolCallID = "2"},
                                          {.Role = "assistant", .Content = "seen"}}};
    std::string roles;
    const auto sent = openAIRequestFromChat(false, request, modelHabits());
    for (const auto& message : sent.body.messages) roles += message.role + " ";
    EXPECT_EQ(roles, "assistant tool tool user assistant ");
}

sdk::Tool tool(std::string name) { return {.Type = "function", .Function = {.Name = std::move(name)}}; }

// The server at home has been started anew with what it lacked.
TEST(ModelHabits, ABlindModelMayLearnToSee) {
    auto time = modelHabits::Clock::now();
    modelHabits habits([&] { return time; });
    for (const auto seen : {habit::noPictures, habit::strictTurns}) habits.Note("m", seen);
    EXPECT_TRUE(habits.Has("m", habit::noPictures));
    time += std::chrono::minutes(11);
    EXPECT_FALSE(habits.Has("m", habit::noPictures));
    EXPECT_TRUE(habits.Has("m", habit::strictTurns));
}

TEST(ToolNames, AreMadeSafeAndUnique) {
    std::string longName(70, 'n');
    auto sent = sanitizeOutboundTools({tool("files.read"), tool(" ok "), tool(""), tool("files/read"),
                                       tool(longName), tool("ok"), tool("…"), tool("_a b_")},
                                      "m");
    std::vector<std::string> names;
    for (auto& one : sent.tools) names.push_back(one.Function.Name);
    auto hashed = "files_read_" + base::Hex(base::Sha256("files/read")).substr(0, 8);
    EXPECT_EQ(names, (std::vector<std::string>{"files_read", "ok", hashed, longName.substr(0, 64), "ok", "tool",
                                               "a_b"}));
    EXPECT_EQ(otherName(sent.names.given, "files_read"), "files.read");
    EXPECT_EQ(otherName(sent.names.given, "ok"), "ok");
    EXPECT_EQ(otherName(sent.names.safe, "files/read"), hashed);
    EXPECT_EQ(json::Write(sent.tools[0].Function.Parameters), R"({"type":"object","properties":{}})");

    auto longest = std::string(64, 'x');
    EXPECT_EQ(safeToolName(longest + "y", {longest}),
              std::string(55, 'x') + "_" + base::Hex(base::Sha256(longest + "y")).substr(0, 8));
}

TEST(ToolSchema, IsMadeAsStrictProvidersWantIt) {
    const struct {
        std::string_view name, given, want;  // the members beside the type
    } cases[] = {
        {"choices between arguments",
         R"("properties":{"a":{"type":"string"}},"anyOf":[{"required":["a"]},{"required":["b"]}])",
         R"("properties":{"a":{"type":"string"}})"},
        {"choices that bring their own",
         R"("oneOf":[{"properties":{"kind":{"const":"page"},"text":{"type":"string"}}},)"
         R"({"properties":{"kind":{"const":"table"},"text":{"type":"string"},"rows":{"type":"integer"}}}])",
         R"("properties":{"kind":{"anyOf":[{"const":"page"},{"const":"table"}]},"text":{"type":"string"},)"
         R"("rows":{"type":"integer"}})"},
        {"what every choice requires",
         R"("required":["a"],"properties":{"a":{}},"oneOf":[{"properties":{"b":{}},"required":["a","b","x"]},)"
         R"({"properties":{"b":{},"c":{}},"required":["c","b","x"]}],"allOf":[{"properties":{"d":{}},"required":["d"]},{}])",
         R"("required":["a","b","d"],"properties":{"a":{},"b":{},"c":{},"d":{}})"},
        {"choices that are defined elsewhere",
         R"("$defs":{"a":{"properties":{"id":{}},"required":["id"]}},"allOf":[{"$ref":"#/$defs/a"},{"properties":{"b":{}}}])",
         R"("$defs":{"a":{"properties":{"id":{}},"required":["id"]}},"required":["id"],"properties":{"id":{},"b":{}})"},
        {"a list of anything", R"("properties":{"all":{"type":["array","null"]},"b":{"type":"string"}})",
         R"("properties":{"all":{"type":["array","null"],"items":{}},"b":{"type":"string"}})"},
        {"a schema for each place",
         R"("properties":{"point":{"type":"array","items":[{"type":"number"},{"type":"array"}],"maxItems":2}})",
         R"("properties":{"point":{"type":"array","items":{"anyOf":[{"type":"number"},{"type":"array","items":{}}]},)"
         R"("maxItems":2}})"},
        {"deep lists",
         R"("$defs":{"z":{"type":"array"}},"properties":{"rows":{"type":"array","items":{"type":"object",)"
         R"("properties":{"old":{"type":"string"},"new":{"type":"array","items":true},"a":{"oneOf":[{"type":"array"}]}}}}})",
         R"("$defs":{"z":{"type":"array","items":{}}},"properties":{"rows":{"type":"array","items":{"type":"object",)"
         R"("properties":{"old":{"type":"string"},"new":{"type":"array","items":{}},"a":{"oneOf":[{"type":"array",)"
         R"("items":{}}]}}}}})"},
    };
    for (const auto& c : cases) {
        auto one = tool("t");
        one.Function.Parameters =
            json::Read<sdk::ToolFunctionParameters>(fmt::format("{{{}}}", c.given)).value();
        repairToolSchema(one);
        EXPECT_EQ(json::Write(one.Function.Parameters), fmt::format(R"({{"type":"object",{}}})", c.want))
            << c.name;
    }
}

TEST(ToolNames, ReachTheModelSafeAndComeBackAsGiven) {
    sdk::ChatRequest request{
        .Model = "m",
        .Messages = {{.Role = "assistant", .ToolCalls = {{.Function = {.Name = "files.read"}}}},
                     {.Role = "tool", .ToolName = "files.read"}},
        .Tools = {tool("files.read")}};
    auto chat = openAIRequestFromChat(false, request, modelHabits());
    EXPECT_EQ(chat.body.messages[0].toolCalls[0].function.name, "files_read");
    EXPECT_EQ(chat.body.messages[1].toolCallID, "call_0_files_read");
    EXPECT_EQ(otherName(chat.names.given, "files_read"), "files.read");
}

}  // namespace
}  // namespace orchestrator
