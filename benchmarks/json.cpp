// How fast JSON is read and written, beside Boost.JSON's own parser and serializer doing the same.
// "Pooled" reads into memory that is given back all at once, which the product's own code does not do.
#include <fmt/format.h>

#include <boost/json.hpp>
#include <ctime>
#include <functional>

#include "benchmarks/shared/measure.h"
#include "sdk/chat.h"

namespace {

// Sets pairs of contestants against each other, ours and Boost, on the same JSON text: one short
// frame and one long conversation. For each text the values are read, read into pooled memory and
// written, and the frame is also handled as a record. Each contestant carries its own repetition
// count and best time through the rounds, and the first in a list is the one whose time the others
// are compared with.
constexpr int rounds = 40;
// A turn shorter than this makes the contestant do twice as much in its next one.
constexpr double roundSeconds = 0.004;

constexpr std::string_view frame =
    R"({"model":"large","created_at":"2026-01-02T15:04:05.123456789Z","message":{"role":"assistant",)"
    R"("content":"the last words\nof an \"answer\""},"done":true,"done_reason":"stop",)"
    R"("total_duration":2846511708,"load_duration":1234567,"prompt_eval_count":1512,)"
    R"("prompt_eval_duration":104871250,"eval_count":321,"eval_duration":2713456789})";

// A long conversation: texts with line ends, quotes and umlauts, tool calls, and some numbers.
std::string conversation(std::size_t size) {
    // The size is checked between messages, so the text ends with a whole message and is somewhat
    // longer than asked.
    std::string text = "[";
    for (int i = 0; text.size() < size; i++) {
        if (i > 0) text += ',';
        std::string content;
        // The escapes are doubled because this text goes straight into JSON: a quote arrives with
        // its backslash and the line end as a backslash and an n, which the parser then has to
        // decode. Message 0 has no lines, message 39 has 39, and message 40 starts again with
        // none.
        for (int line = 0; line < i % 40; line++)
            content += fmt::format("    if (parts[{}] == \\\"größe\\\") return {} + total;  // line {}\\n",
                                   line, i, line);
        text += fmt::format(
            R"({{"role":"assistant","content":"{}","tool_calls":[{{"id":"call_{}","function":{{"index":0,)"
            R"("name":"read_file","arguments":{{"path":"src/part{}/main.cpp","offset":{},"limit":200}}}}}}],)"
            R"("logprobs":[{},{},{}],"done":false,"stop":null}})",
            content, i, i % 17, i * 100, -0.001 * i, -1.0 / (i + 1), -i * 0.37);
    }
    return text += ']';
}

// Best starts far above any real time, so the first turn replaces it.
struct contestant {
    const char* Name;
    std::function<void()> Work;
    int Times = 1;      // in one round
    double Best = 1e9;  // seconds for one piece of work
};

// Work of 0.5 ms runs 1, 2, 4 and then 8 times in a turn; 8 times take 4 ms, which is enough, and
// the count stays. The fastest turn is kept, as disturbances can only make a turn slower.
void measure(contestant& who) {
    auto from = bench::ThreadSeconds();
    for (int i = 0; i < who.Times; i++) who.Work();
    auto took = bench::ThreadSeconds() - from;
    who.Best = std::min(who.Best, took / who.Times);
    if (took < roundSeconds) who.Times *= 2;
}

// In turns, so that whatever else the machine does meets all of them.
void compare(const std::string& what, std::size_t bytes, std::vector<contestant> all) {
    for (int i = 0; i < rounds; i++)
        for (auto& each : all) measure(each);
    fmt::print("{:26}", what);
    // Bytes by seconds by 1e6 gives MB/s: 8,388,608 bytes in 0.01 s are 839. The loop must go by
    // reference, since the first contestant is recognised by its address.
    for (const auto& each : all)
        fmt::print(
            "  {} {:7.0f} MB/s{}", each.Name, static_cast<double>(bytes) / each.Best / 1e6,
            &each == &all[0] ? "" : fmt::format(" (ours takes {:.2f} of its time)", all[0].Best / each.Best));
    fmt::print("\n");
}

// The lambdas hold only a view of the text, so its owner must live until this returns. A temporary
// string as the argument does, because it lasts until the end of the call's statement.
void compareAll(const char* name, std::string_view text) {
    compare(fmt::format("read {} as a value", name), text.size(),
            {{"ours", [text] { json::Parse(text).value(); }}, {"Boost", [text] { boost::json::parse(text); }}});
    auto ours = [text] {
        // The memory is declared before the value so that it is destroyed after it; the value must
        // not outlive the memory it lies in.
        boost::json::monotonic_resource memory;
        json::Value value(&memory);
        json::ReadInto(text, value).value();
    };
    auto theirs = [text] {
        boost::json::monotonic_resource memory;
        boost::json::parse(text, &memory);
    };
    compare(fmt::format("read {} pooled", name), text.size(), {{"ours", ours}, {"Boost", theirs}});
    // Both serializers write this one value, so they differ only in the writing.
    auto value = json::Parse(text).value();
    compare(fmt::format("write {} as a value", name), text.size(),
            {{"ours", [&] { json::Write(value); }}, {"Boost", [&] { boost::json::serialize(value); }}});
}

}  // namespace

int main() {
    compareAll("a frame", frame);
    auto record = json::Read<sdk::ChatResponse>(frame).value();
    auto value = boost::json::parse(frame);
    // Boost's side has no record type here: it reads the frame into a general value, and below it
    // writes such a value.
    compare("read a frame as a record", frame.size(),
            {{"ours", [] { json::Read<sdk::ChatResponse>(frame).value(); }},
             {"Boost", [] { boost::json::parse(frame); }}});
    compare("write a frame as a record", frame.size(),
            {{"ours", [&] { json::Write(record); }}, {"Boost", [&] { boost::json::serialize(value); }}});
    compareAll("8 MB", conversation(8 << 20));
}
