// The whole way of a chat, from the window to a cloud that refuses something, in words that nobody foresaw.
#include "base/files/files.h"
#include "base/text.h"
#include "desktop/ui/agent/test_window.h"
#include "orchestrator/test_engine.h"
#include "picture/picture.h"
#include "testing/tool_server.h"

namespace {

using namespace testing;

// What a cloud may object to. Each is a piece of the request that each task here leads to; any other will do.
constexpr std::string_view aSetting = R"("stream_options")", aTool = R"("exclusiveMinimum":true)",
                           aToolName = R"("name":"multi_tool_use.parallel")", aFile = "the tides of 1931",
                           aPicture = "data:image/png;base64,", aPastedText = "my uncle's novel",
                           theModelsOwnWords = "Let me see", theAccount = "";
// The number is that of the chat requests so far, so an engine that knows a refusal by its exact
// text would take each one for new.
constexpr std::string_view aNumber = "NUMBER";  // in an answer: another one for each request

// To add one: what the cloud objects to, the status, and its whole answer.
const struct refusal {
    // Looked for in the body exactly as sent, so the quotes and the missing spaces of the JSON
    // matter.
    std::string_view Fault;
    int Status;
    std::string_view Answer;

    // GoogleTest finds this by the argument's type and names a failed case by its answer instead
    // of the bytes of the struct.
    friend void PrintTo(const refusal& printed, std::ostream* out) { *out << printed.Answer; }
} refusals[] = {
    {aSetting, 400, R"({"error":{"message":"Unknown field in body.","code":"bad_request"}})"},
    {aSetting, 422, R"({"detail":[{"loc":["body","stream_options"],"msg":"Extra inputs are not permitted"}]})"},
    {aTool, 400, R"({"error":{"message":"tools.12.custom.input_schema: JSON schema is invalid"}})"},
    {aTool, 400, R"({"error":{"message":"Grammar could not be compiled","request_id":"req_011CSHoEeqs5"}})"},
    {aTool, 400, R"({"error":{"message":"The input of measure is not valid JSON Schema"}})"},
    {aTool, 422, R"({"message":"Bad Request"})"},
    {aToolName, 400, R"({"error":{"message":"Invalid 'messages[2].tool_calls[0].function.name'"}})"},
    {R"("name":"")", 400, R"({"error":{"message":"empty string"}})"},
    {aFile, 400, R"({"error":{"message":"Content Exists Risk","type":"invalid_request_error"}})"},
    {aFile, 400,
     R"({"error":{"message":"Provider returned error","metadata":{"raw":"{\"message\":\"E1301\"}"}}})"},
    {aFile, 422, "<html><body>This request looks like an attack.</body></html>"},
    {aPicture, 400, R"({"error":{"message":"Could not process image"}})"},
    {aPicture, 400, R"({"error":{"message":"The request was rejected by our safety system: image_0"}})"},
    {aPastedText, 400, R"({"error":{"message":"The prompt triggered our content management policy."}})"},
    {theModelsOwnWords, 400, R"({"error":{"message":"messages.2: unexpected value"}})"},
    {theModelsOwnWords, 400, R"({"error":{"message":"assistant text violates our policies"}})"},
    {"Done.", 400, R"({"error":{"message":"Content Exists Risk"}})"},
    {"Done.", 422, R"({"error":{"message":"unacceptable"}})"},
    {R"("id":"odd")", 400, R"({"error":{"message":"call reference malformed"}})"},
    {R"("max_tokens")", 400, R"({"error":{"message":"a parameter is not recognised"}})"},
    {aFile, 400, R"({"error":{"message":"Request body is not valid JSON"}})"},
    {aFile, 422, R"({"detail":"请求参数错误"})"},
    {aFile, 400, R"({"error":{"message":"Invalid content in tool message"}})"},
    {aPastedText, 422, R"({"error":{"message":"input rejected: we think this is harmful"}})"},
    {R"("anyOf")", 422,
     R"({"detail":[{"loc":["body","tools",3,"function","parameters"],"msg":"Extra inputs are not permitted"}]})"},
    {aSetting, 400, "Bad Request: upstream validator returned code 7"},
    {aPicture, 400, R"({"error":"picture decode: arithmetic coding is not implemented"})"},
    {aFile, 400, R"({"fault":{"faultstring":"Body rejected","detail":{"errorcode":"ExecutionFailed"}}})"},
    {R"("arguments":"{}")", 400, R"({"error":{"message":"messages.7: arguments must be a non-empty object"}})"},
};

// The window, an engine behind it and a scripted cloud behind that. A test sets `refused`, speaks
// with Say, then reads `last` for what the window was sent and Requests for what reached the
// cloud. `answer` plays the cloud: it refuses each body that contains the fault, and otherwise
// calls tools until their results are back and says "Done."
class Refusals : public test::AgentSocket {
protected:
    Refusals() {
        Write("notes.txt", aFile);
        // A real picture of one pixel, which takes four bytes, so that encoding it yields a valid
        // file.
        Write(
            "photo.png",
            picture::EncodePng({.Width = 1, .Height = 1, .Pixels = std::vector<std::uint8_t>(4, 255)}).value());
        // None of the faults is in this text, so the chat that reads only this file shows what a
        // refusal elsewhere does to it.
        Write("beside.txt", "high water at noon");
        // The schema carries what `aTool` and the "anyOf" case object to. A boolean
        // `exclusiveMinimum` belongs to older drafts of JSON Schema; later ones want a number
        // there.
        tools.Answer("tools/list", R"({"tools":[{"name":"measure","inputSchema":{"type":"object","properties":)"
                                   R"({"depth":{"type":"number","minimum":0,"exclusiveMinimum":true},)"
                                   R"("place":{"anyOf":[{"type":"string"},{"type":"integer"}]}}}}]})");
        // The server's name here and the tool's name above make up the `mcp__mine__measure` that
        // EachRefusal looks for.
        Write("../.kovowenlo/mcp.json", R"({"mcpServers":{"mine":{"url":")" + tools.Url() + R"("}}})");
        StartClouds();
    }

    // Another engine knows nothing of what this one has learnt.
    void StartClouds() {
        // Undone in the reverse order of its making: the variable goes before the engine whose
        // address it holds.
        host.reset();
        clouds.reset();
        clouds.emplace();
        host.emplace("KOVOWENLO_HOST", clouds->Url(""));
        // Takes the place of the greeting that a new Cloud answers with. It has to be set each
        // time, as the new server knows nothing of the old handler, and Requests starts again from
        // zero.
        clouds->Cloud.Server.On("POST", "/v1/chat/completions", std::bind_front(&Refusals::answer, this));
    }

    // Gives the number of requests that the message took. The answer is "Done.", or the last event the refusal.
    std::size_t Say(std::string_view words, const std::string& chat = "chat") {
        // Tries that were refused count as well as the rounds of tool calls, so the difference
        // shows how long the engine kept trying.
        const auto before = Requests().size();
        last = Converse(
                   {.Prompt = std::string(words), .Mode = "bypassPermissions", .ChatID = chat, .Vision = true})
                   .Seen;
        return Requests().size() - before;
    }
    // "Done." is said only when a task ends, so the words before the tool calls do not pass for an
    // answer.
    bool Answered() const {
        return std::ranges::any_of(last, [](const auto& each) {
            return each.Event && each.Event->Type == "message_delta" && each.Event->Content.contains("Done.");
        });
    }
    std::vector<test::SeenRequest> Requests() { return clouds->Cloud.Server.Requests("/v1/chat/completions"); }

    // Unset, the cloud accepts everything. StartClouds leaves it alone, so a new cloud goes on
    // objecting to the same thing.
    std::optional<refusal> refused;
    std::vector<ui::AgentChatServerMsg> last;

private:
    // Looks at the files that the person names, then is done.
    void answer(net::Request& request, net::ResponseWriter& writer) {
        // Checked before anything else, on the whole body including the earlier turns. With
        // `aPicture`, each request is refused as long as the picture is in it, and the first one
        // without it is answered.
        if (refused && request.Body.contains(refused->Fault)) {
            writer.Status(refused->Status);
            return writer.Write(text::ReplaceAll(refused->Answer, aNumber, std::to_string(Requests().size())));
        }
        const auto body = json::Parse(request.Body).value();
        const auto& messages = json::Find(body, "messages")->as_array();
        const auto message = json::Write(messages.back());
        // Only what follows the last "Look at" of the newest message counts. Without those words
        // rfind gives npos, which min turns into the size, so "Well?" leaves `said` empty and is
        // answered at once.
        const auto said = message.substr(std::min(message.rfind("Look at"), message.size()));
        if (said.empty() || json::Text(json::Find(messages.back(), "role")) == "tool") {
            writer.Write(test::TextEvent("Done.") + test::FinishEvent("stop"));
        } else {
            // "Let me see" is itself one of the faults. It is said only where notes.txt is named,
            // so the chat about beside.txt never contains it.
            writer.Write(test::TextEvent(said.contains("notes.txt") ? "Let me see." : "I look."));
            int calls = 0;
            // The file's name doubles as the call's id, and only files that were named take an
            // index: notes.txt and photo.png get 0 and 1, which leaves 2 and 3 for the calls
            // below.
            for (const std::string name : {"notes.txt", "photo.png", "beside.txt"})
                if (said.contains(name))
                    writer.Write(test::CallEvent(calls++, name, "read", R"({"path":")" + name + R"("})"));
            // Two calls that fit no tool. Once they are part of the chat, the next request
            // contains what the cases about the odd name, the empty name, the id "odd" and the
            // empty arguments object to.
            writer.Write(test::CallEvent(calls, "odd", "multi_tool_use.parallel", "{}"));
            writer.Write(test::CallEvent(calls + 1, "nameless", "", "{}"));
            writer.Write(test::FinishEvent("tool_calls"));
        }
        writer.Write(test::DoneEvent);
    }

    // Declared before `clouds`, so it outlives the engine that was given its URL.
    test::ToolServer tools;
    std::optional<orchestrator::engine> clouds;
    // Declared last, so it goes before the engine, as in StartClouds.
    std::optional<test::Variable> host;
};

// Adds the parameter here alone, so that tests without one can use Refusals directly.
class EachRefusal : public Refusals, public WithParamInterface<refusal> {};

TEST_P(EachRefusal, ShutsNoChat) {
    // Set before the first message, so a fault that every request carries, such as the setting or
    // the tool's schema, already meets the chat about beside.txt.
    refused = GetParam();
    Say("Look at beside.txt", "beside");

    std::size_t requests = Say("Look at notes.txt and photo.png, and at my uncle's novel");
    EXPECT_LE(requests, 5 + 1) << "one more than five, for the answer that called the tools";
    // The first message may fail for good, but then the next one has to get through within five
    // requests: no chat may stay shut.
    if (!Answered()) {
        EXPECT_LE(Say("Well?"), 5);
    }
    EXPECT_TRUE(Answered()) << json::Write(last);

    // What the engine left out for one chat must not be missing in another. The file's text has to
    // be there still, and the tool's name too, even where its schema was refused.
    Say("And now?", "beside");
    EXPECT_TRUE(Answered()) << json::Write(last);
    EXPECT_THAT(Requests().back().Body,
                AllOf(HasSubstr("high water at noon"), HasSubstr("mcp__mine__measure")));

    // The window starts anew and so does the engine, while the cloud still objects. The engine has
    // to find the fault again in a chat that already contains it, within the same five requests.
    desktop.Restart();
    StartClouds();
    EXPECT_LE(Say("Still there?"), 5);
    EXPECT_TRUE(Answered()) << json::Write(last);
}

// One test for each entry, named by its position: the first ends in /0.
INSTANTIATE_TEST_SUITE_P(, EachRefusal, ValuesIn(refusals));

// Some say so with the status for a faulty request.
TEST_F(Refusals, OfAnAccountLeaveNothingOut) {
    for (const std::string_view words : {"Your credit balance is too low to access the API.",
                                         "API key not valid. Please pass a valid API key.",
                                         "Your grant has lapsed; top up to go on. Entry NUMBER"}) {
        // A new engine for each text, so that nothing learnt from the one before helps.
        StartClouds();
        refused = {theAccount, 400, words};
        // Leaving parts of the chat out cannot help here, so each message has to end soon and show
        // the person the cloud's own words.
        for (const auto* message : {"Look at notes.txt, photo.png and my uncle's novel", "Well?", "Hello?"}) {
            EXPECT_LE(Say(message), 5);
            // Compares up to NUMBER, since the cloud puts a figure there; a text without it is
            // compared whole, as find then gives npos.
            EXPECT_THAT(json::Write(last), HasSubstr(words.substr(0, words.find(aNumber))));
        }
        // The account is in order again, and the same chat goes on.
        refused.reset();
        Say("Look at notes.txt and photo.png");
        EXPECT_TRUE(Answered());
        // The novel was named only in messages that were refused, so finding it here shows that
        // they stayed in the chat uncut. The schema, the file, the picture and the model's words
        // have to be there as well.
        for (const auto part : {aTool, aFile, aPicture, aPastedText, theModelsOwnWords})
            EXPECT_THAT(Requests().back().Body, HasSubstr(part));
    }
}

}  // namespace
