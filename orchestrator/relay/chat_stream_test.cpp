#include "orchestrator/relay/chat_stream.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <deque>

#include "base/text.h"
#include "sdk/chat.h"
#include "testing/server.h"

namespace orchestrator {
namespace {

// The cloud's answer as it arrives, piece by piece; then it ends, or breaks off with `Failure`.
class recordedAnswer : public net::Response {
public:
    explicit recordedAnswer(std::deque<std::string> pieces) : pieces(std::move(pieces)) {}
    base::Result<std::string_view> Read(base::Context&) override {
        if (!pieces.empty()) {
            current = std::move(pieces.front());
            pieces.pop_front();
            return current;
        }
        if (Failure) return *Failure;
        return std::string_view();
    }
    std::optional<base::Error> Failure;

private:
    std::deque<std::string> pieces;
    std::string current;
};

struct streamed {
    std::string frames;  // without model and time
    std::size_t flushes;
    std::optional<sdk::Metrics> metrics;
};

std::string withoutTime(std::string line) {
    auto value = json::Parse(line);
    EXPECT_TRUE(value) << line;
    auto frame = json::Read<sdk::ChatResponse>(line);
    if (frame && !value->as_object().contains("error")) {
        EXPECT_EQ(frame->Model, "m<1>");
        EXPECT_FALSE(frame->CreatedAt.IsZero());
        // What is written by hand must look like what the record writes.
        EXPECT_EQ(json::Write(*frame, {.EscapeHtml = true}), line);
    }
    line = text::ReplaceAll(line, frame->CreatedAt.Text(), "");
    return text::ReplaceAll(line, R"("model":"m\u003c1\u003e","created_at":"","message":{"role":"assistant",)",
                            "");
}

streamed stream(std::deque<std::string> pieces, std::optional<base::Error> failure = {},
                std::size_t room = SIZE_MAX) {
    base::Context ctx;
    recordedAnswer answer(std::move(pieces));
    answer.Failure = std::move(failure);
    test::RecordingWriter writer;
    writer.Room = room;
    streamed out{};
    toolNames names{.given = {{"files_read", "files.read"}}};
    modelHabits habits;
    const std::string model = "m<1>";
    const onMetrics counted = [&](auto& metrics) { out.metrics = metrics; };
    streamCloudChat(ctx, writer, answer, {model, names, habits, "the cloud", counted});
    EXPECT_EQ(writer.Headers().Get("Content-Type"), "application/x-ndjson");
    const auto all = writer.Body();
    for (auto line : text::Split(all, "\n"))
        if (!line.empty()) out.frames += withoutTime(std::string(line)) + "\n";
    out.flushes = writer.Flushes.size();
    return out;
}

std::string word(std::string_view text) {
    return "data: {\"id\":\"x\",\"choices\":[{\"index\":0,\"delta\":{\"content\":" +
           json::Write(std::string(text)) + "},\"finish_reason\":null}]}\n\n";
}
std::string call(std::string_view call) {
    return "data: {\"choices\":[{\"delta\":{\"tool_calls\":[" + std::string(call) + "]}}]}\n\n";
}
std::string finish(std::string_view reason) {
    return "data: {\"choices\":[{\"delta\":{},\"finish_reason\":\"" + std::string(reason) + "\"}]}\n\n";
}
const std::string done = "data: [DONE]\n\n";
constexpr std::string_view lastFrame = "{\"content\":\"\"},\"done\":true,\"done_reason\":\"stop\"}\n";
constexpr std::string_view failedFrame = "{\"content\":\"\"},\"done\":false}\n";

std::string cutOff(std::string_view text) {
    const auto byConnection = text.ends_with("unexpected EOF") ? "\"connection\"," : "";
    const auto call = text.contains("call was cut off") ? ",\"call_cut_off\"" : "";
    const auto tooLong = text.contains("too long for one answer") ? ",\"answer_too_long\"" : "";
    return fmt::format("{}{{\"error\":{},\"kinds\":[{}\"answer_cut_off\"{}{}]}}\n", failedFrame,
                       json::Write(std::string(text)), byConnection, call, tooLong);
}

TEST(ChatStream, ForwardsAllThatArrivedTogetherAtOnce) {
    auto usage =
        std::string(
            R"(data:{"choices":[],"usage":{"prompt_tokens":7,"completion_tokens":2,"total_tokens":9,)") +
        R"("prompt_tokens_details":{"cached_tokens":3}}})" + "\r\n\r\n";
    auto out = stream(
        {": comment\nevent: x\n" + word("Hel<") + word("lo\n"), word("é"), finish("stop") + usage + done});
    EXPECT_EQ(out.frames,
              "{\"content\":\"Hel\\u003c\"},\"done\":false}\n"
              "{\"content\":\"lo\\n\"},\"done\":false}\n"
              "{\"content\":\"é\"},\"done\":false}\n"
              "{\"content\":\"\"},\"done\":true,\"done_reason\":\"stop\","
              "\"prompt_eval_count\":7,\"eval_count\":2,\"cached_prompt_tokens\":3}\n");
    EXPECT_EQ(out.flushes, 3u);
    ASSERT_TRUE(out.metrics);
    EXPECT_EQ(out.metrics->EvalCount, 2);
}

TEST(ChatStream, ReadsEventsWhereverTheyAreCut) {
    auto whole =
        word("one") + "data: {\"choices\":[{\"delta\":{\"reasoning_content\":\"hm\"}}]}\r\n\r\n" + done;
    auto want = stream({whole}).frames;
    EXPECT_NE(want.find("{\"content\":\"\",\"thinking\":\"hm\"},\"done\":false}"), want.npos) << want;
    for (std::size_t cut = 1; cut < whole.size(); cut++)
        EXPECT_EQ(stream({whole.substr(0, cut), whole.substr(cut)}).frames, want) << cut;
    std::deque<std::string> bytes;
    for (char c : whole) bytes.emplace_back(1, c);
    EXPECT_EQ(stream(bytes).frames, want);
}

TEST(ChatStream, EndsAsTheAnswerDid) {
    const struct {
        std::string name, events;
        std::string want;
    } cases[] = {
        {"only done", done, std::string(lastFrame)},
        {"no counts in the usage", "data: {\"usage\":{\"total_tokens\":0}}\n\n" + done, std::string(lastFrame)},
        {"finish reason and no done", finish("tool_calls"), std::string(lastFrame)},
        {"last line without its end", "data: [DONE]", std::string(lastFrame)},
        {"at the length limit", finish("length"), text::ReplaceAll(lastFrame, "stop", "length")},
        {"not JSON", "data: <html>\ndata: {\"choices\":3}\nDATA: {\"error\":{\"message\":\"x\"}}\n" + done,
         std::string(lastFrame)},
        {"nothing", "", cutOff("the model's response was cut off before it completed: unexpected EOF")},
        {"provider's error", "data: {\"error\":{\"message\":\"busy\"}}\n\n" + word("never"),
         cutOff("the model's response was cut off before it completed: the provider stopped the answer: busy")},
        {"an error that is only a text", "data: {\"error\":\"busy\"}\n\n",
         cutOff("the model's response was cut off before it completed: the provider stopped the answer: busy")},
        {"an error without words", "data: {\"error\":{\"code\":5}}\n\n",
         cutOff("the model's response was cut off before it completed: the provider stopped the answer: "
                "{\"code\":5}")},
        {"the form of an error, empty",
         "data: {\"choices\":[],\"error\":{\"code\":0,\"message\":\"\",\"type\":null}}\n" + done,
         std::string(lastFrame)},
        {"at another's length limit", finish("MAX_TOKENS"), text::ReplaceAll(lastFrame, "stop", "length")},
        {"a failure as finish reason", finish("overloaded_error") + done,
         text::ReplaceAll(
             cutOff("the model's response was cut off before it completed: the provider stopped the "
                    "answer: overloaded_error"),
             R"("answer_cut_off")", R"("answer_cut_off","may_pass")")},
        {"an error without data:", "error: {\"code\":504,\"message\":\"upstream timed out\"}\n\n",
         cutOff("the model's response was cut off before it completed: the provider stopped the answer: "
                "upstream timed out")},
        {"too long", "data: " + std::string(9 << 20, 'x'),
         cutOff("the model's response was cut off before it completed: an event is longer than 8388608 bytes")},
    };
    for (auto& c : cases) {
        auto out = stream({c.events});
        EXPECT_EQ(out.frames, c.want) << c.name;
        EXPECT_EQ(out.metrics.has_value(), c.want.find("\"done\":true") != std::string::npos) << c.name;
    }
    EXPECT_EQ(stream({finish("stop")}, base::Error("reset")).frames, lastFrame) << "complete all the same";
    EXPECT_EQ(stream({word("a")}, base::Error("reset")).frames,
              "{\"content\":\"a\"},\"done\":false}\n" +
                  cutOff("the model's response was cut off before it completed: reset"));
}

TEST(ChatStream, GathersToolCalls) {
    auto opened = call(R"({"index":4,"id":"c1","function":{"name":"files_read","arguments":""}})");
    auto frameWith = [](std::string_view calls) {
        return "{\"content\":\"\",\"tool_calls\":[" + std::string(calls) +
               "]},\"done\":true,\"done_reason\":\"stop\"}\n";
    };
    std::string readCall = R"({"id":"c1","function":{"index":0,"name":"files.read","arguments":{"p":"x"}}})";
    auto readPieces = opened + call(R"({"index":4,"function":{"name":"","arguments":"{\"p\":"}})") +
                      call(R"({"index":4,"function":{"arguments":"\"x\"}"}})");
    const struct {
        std::string name, events;
        std::string want;
    } cases[] = {
        {"in the order they began",
         readPieces + call(R"({"index":1,"function":{"name":"list"}})") + finish("tool_calls"),
         frameWith(readCall + R"(,{"function":{"index":0,"name":"list","arguments":{}}})")},
        {"complete before the stream broke off", readPieces, frameWith(readCall)},
        {"cut off after the name", opened,
         cutOff("the model's files.read call was cut off mid-response (the upstream stream ended early): "
                "unexpected EOF")},
        {"cut off by the length limit",
         opened + call(R"({"index":4,"function":{"arguments":"{\"p\":1"}})") + finish("length"),
         cutOff("the model's files.read call was cut off mid-response (it was too long for one answer)")},
        {"not JSON", opened + call(R"({"index":4,"function":{"arguments":"{p:1}"}})") + done,
         cutOff("the model's files.read call arrived with arguments that are not valid JSON")},
    };
    for (auto& c : cases) EXPECT_EQ(stream({c.events}).frames, c.want) << c.name;
}

TEST(ChatStream, TellsCallsApartByTheirIds) {
    for (const std::string index : {"", R"("index":0,)"}) {
        auto piece = [&](std::string_view rest) { return call("{" + index + std::string(rest) + "}"); };
        const auto answer = stream({piece(R"("id":"a","function":{"name":"read","arguments":"{\"n\":"})"),
                                    piece(R"("id":"b","function":{"name":"read","arguments":"{\"n\":"})"),
                                    piece(R"("function":{"arguments":"2}"})"),
                                    piece(R"("id":"a","function":{"name":"read","arguments":"1}"})"),
                                    piece(R"("id":"c","function":{"name":"now"})"), done});
        EXPECT_EQ(
            answer.frames,
            R"({"content":"","tool_calls":[{"id":"a","function":{"index":0,"name":"read","arguments":{"n":1}}},)"
            R"({"id":"b","function":{"index":0,"name":"read","arguments":{"n":2}}},)"
            R"({"id":"c","function":{"index":0,"name":"now","arguments":{}}}]},"done":true,"done_reason":"stop"})"
            "\n")
            << index;
    }
}

TEST(ChatStream, TellsCallsApartThatHaveNoIds) {
    const std::string whole = R"({"id":"","function":{"name":"read","arguments":{"n":1}}},)"
                              R"({"id":"","function":{"name":"read","arguments":"{\"n\":2}"}},)"
                              R"({"id":"","function":{"name":"now","arguments":""}},)"
                              R"({"id":"","function":{"name":"list","arguments":""}})";
    const auto answer = stream({call(whole) + done});
    EXPECT_EQ(answer.frames,
              R"({"content":"","tool_calls":[{"function":{"index":0,"name":"read","arguments":{"n":1}}},)"
              R"({"function":{"index":0,"name":"read","arguments":{"n":2}}},)"
              R"({"function":{"index":0,"name":"now","arguments":{}}},)"
              R"({"function":{"index":0,"name":"list","arguments":{}}}]},"done":true,"done_reason":"stop"})"
              "\n");
}

TEST(ChatStream, ReadsAWholeAnswerInPlaceOfAStream) {
    const std::string document =
        "\n{\n \"choices\": [ {\"message\": {\"content\": \"Hi\"}} ],\n"
        " \"usage\": {\"prompt_tokens\": 7}\n}\n";
    const auto answer = stream({document.substr(0, 20), document.substr(20)});
    EXPECT_EQ(answer.frames,
              "{\"content\":\"Hi\"},\"done\":false}\n"
              "{\"content\":\"\"},\"done\":true,\"done_reason\":\"stop\",\"prompt_eval_count\":7}\n");
    EXPECT_EQ(
        stream({R"({"error":{"message":"busy"}})"}).frames,
        cutOff("the model's response was cut off before it completed: the provider stopped the answer: busy"));
}

TEST(ChatStream, FindsNoWordsInADeepErrorAtOnce) {
    std::string error = "{}";
    for (int i = 0; i < 100; i++) error = "{\"error\":" + error + "}";
    EXPECT_EQ(stream({"data: " + error + "\n"}).frames,
              cutOff("the model's response was cut off before it completed: the provider stopped the answer: " +
                     error.substr(9, error.size() - 10)));
}

TEST(ChatStream, AWholeAnswerThatBrokeOffIsNoAnswer) {
    EXPECT_EQ(stream({R"({"choices":[{"message":{"content":"Hi"}}],"usage")"}).frames,
              cutOff("the model's response was cut off before it completed: unexpected EOF"));
}

TEST(ChatStream, TakesOnlyWhatIsNewWhereAllIsRepeated) {
    auto piece = [](std::string_view text, std::string_view all) {
        return "data: {\"choices\":[{\"delta\":{\"content\":\"" + std::string(text) +
               "\"},\"message\":{\"content\":\"" + std::string(all) + "\"}}]}\n\n";
    };
    EXPECT_EQ(
        stream({piece("a", "a"), piece("b", "ab"), piece("", "ab"), done}).frames,
        "{\"content\":\"a\"},\"done\":false}\n{\"content\":\"b\"},\"done\":false}\n" + std::string(lastFrame));
}

TEST(ChatStream, ShowsARefusalAsTheAnswer) {
    const auto refusal = "data: {\"choices\":[{\"delta\":{\"content\":null,\"refusal\":\"I can't.\"}}]}\n\n";
    EXPECT_EQ(stream({refusal + done}).frames,
              "{\"content\":\"I can't.\"},\"done\":false}\n" + std::string(lastFrame));
}

TEST(ChatStream, ReadsContentThatComesInParts) {
    const auto answer = stream(
        {R"(data: {"choices":[{"delta":{"content":[{"type":"thinking","thinking":[{"type":"text","text":"hm"}]},)"
         R"({"type":"reference","text":"no"},7,{"type":"text","text":"1"}]}}]})"
         "\n\n",
         word("44"), done});
    EXPECT_EQ(answer.frames,
              "{\"content\":\"1\",\"thinking\":\"hm\"},\"done\":false}\n"
              "{\"content\":\"44\"},\"done\":false}\n" +
                  std::string(lastFrame));
}

TEST(ChatStream, KeepsTheWordsBesideAStrangeCount) {
    const auto answer =
        stream({R"(data: {"choices":[{"delta":{"content":"Hi"},"finish_reason":"stop"}],)"
                R"("usage":{"prompt_tokens":3.5,"completion_tokens":null,"prompt_tokens_details":[]}})"
                "\n\n"});
    EXPECT_TRUE(answer.frames.starts_with("{\"content\":\"Hi\"},\"done\":false}\n")) << answer.frames;
    ASSERT_TRUE(answer.metrics);
    EXPECT_EQ(answer.metrics->PromptEvalCount, 3);
}

TEST(ChatStream, ShowsWhatStandsBetweenTagsAsThoughts) {
    const struct {
        std::string Answer, Thinking, Text;
    } cases[] = {
        {"<think>\nhm <b>\n</think>\n\nHello", "\nhm <b>\n", "Hello"},
        {"\n<think></think>Hello", "", "Hello"},
        {"<think>cut </thi", "cut </thi", ""},
        {"<thinker> & co.", "", "<thinker> & co."},
        {" <thi", "", " <thi"},
        {"Write <think>so</think>.", "", "Write <think>so</think>."},
    };
    const std::string model = "m";
    const toolNames names;
    modelHabits habits;
    const onMetrics done;
    for (const auto& c : cases)
        for (std::size_t size = 1; size <= c.Answer.size(); size++) {
            std::string events;
            for (std::size_t at = 0; at < c.Answer.size(); at += size)
                events += word(c.Answer.substr(at, size));
            const auto answer =
                wholeAnswer(events + finish("stop"), {model, names, habits, "the cloud", done}).value();
            EXPECT_EQ(answer.Message.Thinking, c.Thinking) << c.Answer << " by " << size;
            EXPECT_EQ(answer.Message.Content, c.Text) << c.Answer << " by " << size;
        }
}

TEST(ChatStream, StopsWhenTheClientIsGone) {
    auto out = stream({word("a"), word("b"), word("c") + done}, {}, 1);
    EXPECT_EQ(out.frames, "{\"content\":\"a\"},\"done\":false}\n");
    EXPECT_FALSE(out.metrics);
}

}  // namespace
}  // namespace orchestrator
