/*
 * Pins down the JSON form of the client's records: messages, requests, answers, tool schemas and
 * account data. Many cases compare the whole written text, so the order of keys, the members left
 * out and the spacing all count. Others read a text and look at the members, or write it back to
 * see what survived. The last tests turn to plain decisions, such as what a telemetry policy
 * requires. No test relies on another's state.
 */
#include <gtest/gtest.h>

#include "base/text.h"
#include "sdk/account.h"
#include "sdk/chat.h"
#include "sdk/models.h"
#include "sdk/usage.h"

namespace sdk {
namespace {

TEST(Records, WriteTheirKeysInOrderAndLeaveOutWhatIsNotSet) {
    // Some values change form on the way: the image bytes ff 01 become the base64 text "/wE=", two
    // seconds become 2000000000 nanoseconds, and options given as top_k, seed come out sorted. A
    // Stream of false is written once it is set, while the empty ChatRequest has no "stream" key
    // at all. The same holds for a TTFTMillis of 0. A time that was not set is written as year 1.
    const std::pair<std::string, std::string> cases[] = {
        {json::Write(Message{.Role = "user"}), R"({"role":"user","content":""})"},
        {json::Write(ToolCall{.Function = {.Name = "read"}}),
         R"({"function":{"index":0,"name":"read","arguments":{}}})"},
        {json::Write(ChatRequest{}), R"({"model":"","messages":null,"options":null})"},
        {json::Write(ChatRequest{.Model = "m",
                                 .Messages = {{.Role = "user", .Content = "a", .Images = {{"\xff\x01"}}}},
                                 .Stream = false,
                                 .Format = {R"({"b" : 1, "a":[ ]})"},
                                 .Options = json::Object{{"top_k", 1}, {"seed", 2}},
                                 .Think = "high",
                                 .TopLogprobs = 2}),
         R"({"model":"m","messages":[{"role":"user","content":"a","images":["/wE="]}],"stream":false,)"
         R"("format":{"b" : 1, "a":[ ]},"options":{"seed":2,"top_k":1},"think":"high","top_logprobs":2})"},
        {json::Write(ChatResponse{.Model = "m",
                                  .Message = {.Role = "assistant"},
                                  .Done = true,
                                  .DoneReason = "stop",
                                  .Logprobs = {{.Chosen = {.Token = "a", .Logprob = -0.5}}},
                                  .Metrics = {.TotalDuration = std::chrono::seconds(2), .EvalCount = 12}}),
         R"({"model":"m","created_at":"0001-01-01T00:00:00Z","message":{"role":"assistant","content":""},)"
         R"("done":true,"done_reason":"stop","logprobs":[{"token":"a","logprob":-0.5}],)"
         R"("total_duration":2000000000,"eval_count":12})"},
        {json::Write(GenerateRequest{.Prompt = "p"}),
         R"({"model":"","prompt":"p","suffix":"","system":"","template":"","options":null})"},
        {json::Write(ListModelResponse{.Name = "m"}),
         R"({"name":"m","model":"","modified_at":"0001-01-01T00:00:00Z","size":0,"digest":"","details":)"
         R"({"parent_model":"","format":"","family":"","families":null,"parameter_size":"",)"
         R"("quantization_level":""}})"},
        {json::Write(ServerlessStatusResponse{}), R"({"available":false})"},
        {json::Write(WenloRequestEvent{.EventID = "e", .TTFTMillis = 0}),
         R"({"event_id":"e","model":"","streaming":false,"success":false,"prompt_tokens":0,"eval_tokens":0,)"
         R"("total_duration_ms":0,"ttft_ms":0,"started_at":"0001-01-01T00:00:00Z"})"},
    };
    // EXPECT rather than ASSERT, so one wrong record does not hide the others.
    for (const auto& [written, want] : cases) EXPECT_EQ(written, want);
}

// Reading is more lenient than writing: "Model" fills the member written as "model", the unknown
// key is passed over and the role is lowered to "assistant". The time keeps its own offset and
// fraction.
TEST(Records, ReadAFrame) {
    auto frame = json::Read<ChatResponse>(
        R"({"Model":"m","created_at":"2026-01-02T03:04:05.5+01:00","unknown":[{}],"message":{"role":"ASSISTANT",)"
        R"("content":"hé","tool_calls":[{"id":"1","function":{"name":"read","arguments":)"
        R"({"path":"a","limit":9007199254740993,"deep":{"z":1,"a":2}}}}]},"done":true,"eval_count":7})");
    ASSERT_TRUE(frame) << frame.error().Text();
    EXPECT_EQ(frame->Model, "m");
    EXPECT_EQ(frame->CreatedAt.Text(), "2026-01-02T03:04:05.5+01:00");
    EXPECT_EQ(frame->Message.Role, "assistant");
    EXPECT_EQ(frame->Metrics.EvalCount, 7);
    auto& arguments = frame->Message.ToolCalls.at(0).Function.Arguments;
    // The limit is 2^53 + 1, which a double would round to 9007199254740992, so this shows that
    // whole numbers don't pass through one. "z" before "a" shows that nested objects keep their
    // order too.
    EXPECT_EQ(arguments.String(), R"({"path":"a","limit":9007199254740993,"deep":{"z":1,"a":2}})");
    // Setting a name that is there changes the value in its old place; a new name goes to the end,
    // and nullptr is written as null.
    arguments.Set("path", "b");
    arguments.Set("new", nullptr);
    EXPECT_EQ(arguments.String(), R"({"path":"b","limit":9007199254740993,"deep":{"z":1,"a":2},"new":null})");
}

// The format is kept as text and not parsed into values, or the spaces would go and 1.0 and 1e2
// could come back in another form. Even null stays as its four letters.
TEST(Records, PassAFormatOnByteForByte) {
    for (std::string format : {R"("json")", R"({ "type" : "object", "n": 1.0 })", "null", "[1e2]"}) {
        auto request = json::Read<ChatRequest>(R"({"format": )" + format + "}");
        ASSERT_TRUE(request) << format;
        EXPECT_EQ(request->Format.Text, format);
        // The comma belongs to the "options" key that follows. With it, the search also notices
        // anything added after the format.
        EXPECT_NE(json::Write(*request).find("\"format\":" + format + ","), std::string::npos) << format;
    }
}

// The names where, kind, at are in neither rising nor falling order, so a sorted map would fail
// here. The text is compared once as written from the structs and once after being read back.
TEST(Tool, SchemaKeepsItsOrder) {
    Tool tool{
        .Type = "function",
        .Function = {.Name = "find",
                     .Parameters = {.Type = "object",
                                    .Required = {"where"},
                                    .Properties = {{"where", {.Type = "string", .Description = "A folder."}},
                                                   {"kind", {.Type = {"string", "null"}, .Enum = {"a", 1}}},
                                                   {"at", {.Properties = {{"x", {.Type = "integer"}}}}}}}}};
    auto text = R"({"type":"function","function":{"name":"find","parameters":{"type":"object",)"
                R"("required":["where"],"properties":{"where":{"type":"string","description":"A folder."},)"
                R"("kind":{"type":["string","null"],"enum":["a",1]},)"
                R"("at":{"properties":{"x":{"type":"integer"}}}}}}})";
    EXPECT_EQ(tool.String(), text);
    EXPECT_EQ(json::Read<Tool>(text).value().String(), text);
    // Properties that nobody set are written as null, not as {}, and the next line checks that
    // this null can be read again.
    EXPECT_EQ(ToolFunctionParameters{}.String(), R"({"type":"","properties":null})");
    EXPECT_TRUE(json::Read<ToolFunctionParameters>(R"({"type":"","properties":null})"));
    // A list of one name comes back as the plain name, so this form does not survive a round trip.
    // A number is neither a name nor a list and is refused.
    EXPECT_EQ(json::Write(json::Read<PropertyType>(R"(["string"])").value()), R"("string")");
    EXPECT_FALSE(json::Read<PropertyType>("1"));
}

// Covers the two sides of reading schemas: the order inside "items" is kept, and a member of a
// wrong type is dropped without harm to its neighbours.
TEST(Tool, SchemaIsReadMemberByMember) {
    const std::string entries =
        R"({"type":"array","items":{"properties":{"old_text":{},"new_text":{},"at":{}}}})";
    EXPECT_EQ(json::Write(json::Read<ToolProperty>(entries).value()), entries) << "its order is lost";

    std::string deep = R"({"type":"string"})";
    // Each round wraps the schema in one more object. Two reads per level would mean 2^40, about a
    // million million, reads of the innermost one.
    for (int level = 0; level < 40; level++)
        deep = R"({"type":"object","required":true,"properties":{"in":)" + deep + "}}";
    const auto read = json::Read<ToolProperty>(deep);  // never ends where each level is read twice
    ASSERT_TRUE(read);
    // Just the senseless "required":true is gone, on all forty levels; the types and the nesting
    // are intact.
    EXPECT_EQ(json::Write(*read), text::ReplaceAll(deep, R"("required":true,)", ""));
}

TEST(Tool, ShowsTypesAsPeopleWriteThem) {
    // The second case has both AnyOf and a Type, and the Type does not show. The last one proves
    // that names are matched by exact case: "String" is no known type and becomes any.
    const std::pair<ToolProperty, std::string_view> cases[] = {
        {{.Type = {"string", "null"}}, "string | null"},
        {{.AnyOf = {{.Type = "integer"}, {.Type = "array"}}, .Type = "string"}, "number | any[]"},
        {{}, "any"},
        {{.Type = "object"}, "Record<string, any>"},
        {{.Type = "String"}, "any"},
    };
    for (const auto& [property, want] : cases) EXPECT_EQ(property.ToTypeScriptType(), want);
}

// An empty id fails the whole record. A real one is written back in small letters, and the email
// and name that were not there are written as empty texts.
TEST(Account, ReadsOnlyRealIds) {
    EXPECT_FALSE(json::Read<UserResponse>(R"({"id":"","email":"a"})"));
    auto user = json::Read<UserResponse>(R"({"id":"01234567-89AB-cdef-0123-456789abcdef"})");
    ASSERT_TRUE(user) << user.error().Text();
    EXPECT_EQ(json::Write(*user), R"({"id":"01234567-89ab-cdef-0123-456789abcdef","email":"","name":""})");
}

TEST(Account, TelemetryPolicy) {
    // Without a policy, reporting is required and may not be disabled. With one, the cases fit
    // this rule: it is required if Required is set and the policy is either enabled or cannot be
    // disabled. So the last case is required although Enabled is false.
    const struct {
        std::optional<TelemetryPolicy> policy;
        bool required, mayDisable;
    } cases[] = {
        {{}, true, false},
        {{{.Required = false, .Enabled = true}}, false, false},
        {{{.Required = true, .Enabled = false, .CanDisable = true}}, false, true},
        {{{.Required = true, .Enabled = true, .CanDisable = true}}, true, true},
        {{{.Required = true, .Enabled = false, .CanDisable = false}}, true, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ReportingRequired(c.policy), c.required) << json::Write(c.policy);
        EXPECT_EQ(MayDisable(c.policy), c.mayDisable) << json::Write(c.policy);
    }
}

}  // namespace
}  // namespace sdk
