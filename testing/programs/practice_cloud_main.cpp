// A cloud to try the programs with, on this computer: it streams an answer to anything, but no model thinks
// behind it. Offered the agent's tools, it shows them at work. It also plays the account service.
// Usage: practice_cloud [--port N]
#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "base/json/json.h"
#include "base/text.h"
#include "net/server/server.h"
#include "testing/cloud.h"

namespace {

using namespace std::chrono_literals;

constexpr auto perWord = 60ms;  // a little faster than people read

// What the last message that came from the person says.
std::string questionIn(const json::Value& chat) {
    auto* messages = json::Find(chat, "messages");
    if (!messages || !messages->is_array()) return "";
    auto& list = messages->get_array();
    // Goes from the newest message back, so answers and tool results after the question are passed
    // over and earlier questions do not count.
    for (auto message = list.rbegin(); message != list.rend(); ++message) {
        if (json::Text(json::Find(*message, "role")) != "user") continue;
        auto* content = json::Find(*message, "content");
        // Content may be a list of parts instead of one string. The first part with a text that is
        // not empty wins, so a part without text before it does no harm.
        if (content && content->is_array())
            for (auto& part : content->get_array())
                if (auto text = json::Text(json::Find(part, "text")); !text.empty()) return std::string(text);
        return std::string(json::Text(content));
    }
    return "";
}

std::string answerTo(std::string_view question) {
    question = text::Trim(question);
    if (question.empty()) return "This is a practice answer: no model thinks behind it. You sent no text.";
    // The ellipsis below depends on whether something was cut: of 600 ASCII letters 500 are shown,
    // and 500 < 600 adds it. A question of 500 or fewer is shown whole, without it.
    auto shown = text::CutRunes(question, 500);
    return fmt::format(
        "This is a practice answer: no model thinks behind it. You asked: “{}{}” With a real cloud, the answer "
        "would stand here.",
        shown, shown.size() < question.size() ? "…" : "");
}

// What is said next, and the tool that is called then.
struct step {
    std::string Text;
    // Empty: nothing is called, and the answer ends with "stop" instead of "tool_calls".
    std::string Tool{};
    json::Object Arguments{};
};

bool offers(const json::Value& chat, std::string_view tool) {
    auto* tools = json::Find(chat, "tools");
    return tools && tools->is_array() && std::ranges::any_of(tools->get_array(), [&](const auto& offered) {
               auto* function = json::Find(offered, "function");
               return function && json::Text(json::Find(*function, "name")) == tool;
           });
}

// What the tools have answered since the person spoke.
std::vector<std::string_view> resultsIn(const json::Value& chat) {
    // These are views, not copies, so the chat that they come from has to outlive them.
    std::vector<std::string_view> results;
    auto* messages = json::Find(chat, "messages");
    if (!messages || !messages->is_array()) return results;
    for (auto& message : messages->get_array()) {
        auto role = json::Text(json::Find(message, "role"));
        // A new question drops the results of earlier ones, so the demonstration starts again from
        // its first step.
        if (role == "user") results.clear();
        if (role == "tool") results.push_back(json::Text(json::Find(message, "content")));
    }
    return results;
}

// The file of a listing that is likeliest to be worth reading; empty when none looks like text.
std::string_view fileToRead(const std::vector<std::string_view>& names) {
    // A README is preferred wherever it stands in the listing; within each pass the first match
    // wins. `ls -p` ends a folder's name with a slash, which is why the first pass checks for it,
    // while in the second "notes.md/" fails to match anyway.
    for (auto name : names)
        if (name.starts_with("README") && !name.ends_with('/')) return name;
    for (auto name : names)
        if (name.ends_with(".md") || name.ends_with(".txt")) return name;
    return {};
}

// Lists the folder, reads a file, and reports.
step demonstration(const json::Value& chat) {
    // Nothing is remembered between requests: the number of results tells how far the
    // demonstration has come. None asks for the listing, one asks for the file, and two bring the
    // report.
    const auto results = resultsIn(chat);
    if (results.empty())
        return {"This is **practice**: no model thinks behind it. Let me show you how the agent works.",
                "bash",
                {{"command", "ls -p"}}};
    // The listing is the first result in every later request, so the same file is found again for
    // the report.
    const auto names = text::Split(text::Trim(results.front()), "\n");
    const auto file = fileToRead(names);
    // When the listing offers no file to read, the report follows at once, without its second
    // point.
    if (results.size() == 1 && !file.empty())
        return {fmt::format("Now I'll read the beginning of `{}`.", file),
                "read",
                {{"path", std::string(file)}, {"start", 1}, {"end", 5}}};

    auto report = std::string("## What I did\n\n1. Listed this folder with `ls -p`\n");
    // The file's beginning is cut to 400 characters, and its own code fences are replaced, since
    // one of them would close the fence around it too early.
    if (results.size() > 1)
        report += fmt::format("2. Read `{}`, which begins:\n\n```\n{}\n```\n", file,
                              text::ReplaceAll(text::Trim(text::CutRunes(results[1], 400)), "```", "'''"));
    report +=
        "\nThat was **practice**: I do the same whatever you ask. With a real cloud, a model decides what to "
        "do. ";
    const bool inWindow = offers(chat, "write");  // the terminal has no such tool
    return {report + (inWindow ? "Click a step above to see what its tool answered."
                               : "Press `ctrl+o` to see what the tools answered, or type `/help`.")};
}

// Answers a chat request whole or as a stream of events. Only a streamed request that offers both
// bash and read gets the demonstration; anything else gets its question repeated.
void chat(net::Request& request, net::ResponseWriter& writer) {
    auto body = json::Parse(request.Body);
    if (!body) {
        writer.Status(400);
        writer.Write(R"({"error":{"message":"the request is not JSON"}})");
        return;
    }
    auto* stream = json::Find(*body, "stream");
    // A missing "stream", or one that is not a boolean, counts as false.
    const bool streamed = stream && stream->is_bool() && stream->get_bool();
    const auto next = streamed && offers(*body, "bash") && offers(*body, "read")
                          ? demonstration(*body)
                          : step{answerTo(questionIn(*body))};
    auto& answer = next.Text;
    auto words = text::Split(answer, " ");
    // Rough counts, not real tokens: four bytes of the request make one, so a body of 4000 bytes
    // counts as 1000, and each word of the answer is one.
    auto asked = static_cast<int>(request.Body.size() / 4), answered = static_cast<int>(words.size());
    if (!streamed) {
        json::Value whole{
            {"choices", json::Array{{{"message", {{"role", "assistant"}, {"content", answer}}},
                                     {"finish_reason", "stop"}}}},
            {"usage",
             {{"prompt_tokens", asked}, {"completion_tokens", answered}, {"total_tokens", asked + answered}}}};
        writer.Headers().Set("Content-Type", "application/json");
        writer.Write(json::Write(whole));
        return;
    }
    writer.Headers().Set("Content-Type", "text/event-stream");
    // The space that Split took away goes in front of every word but the first, so "a b c" is sent
    // as "a", " b", " c" and the pieces join into the answer again.
    for (bool first = true; auto word : words) {
        writer.Write(test::TextEvent((first ? "" : " ") + std::string(word)));
        // Each word is flushed by itself, or the pace would not be seen. When the flush fails or
        // the request's context ends during the pause, the stream stops without its closing
        // events.
        if (!writer.Flush() || !request.Ctx.Sleep(perWord)) return;
        first = false;
    }
    const bool calls = !next.Tool.empty();
    // The call comes after the words, whole in a single event, with its arguments written as JSON
    // text. Its ID carries the estimated prompt size: a body of 2000 bytes gives "call-500".
    if (calls)
        writer.Write(test::CallEvent(0, fmt::format("call-{}", asked), next.Tool, json::Write(next.Arguments)));
    // The reason tells the client whether to run the tool and ask again or to stop there. The
    // usage follows it, and the done event closes the stream.
    writer.Write(test::FinishEvent(calls ? "tool_calls" : "stop") + test::UsageEvent(asked, answered) +
                 std::string(test::DoneEvent));
}

// Every other request, with an answer that keeps its caller content.
std::string_view otherAnswer(const net::Request& request) {
    if (request.Path == "/v1/models")
        return R"({"data":[{"id":"practice","default":true,"supports_tools":true,"supports_vision":true,)"
               R"("context_length":131072},{"id":"practice-small","supports_tools":true,"context_length":32768}]})";
    if (request.Path == "/api/me")
        return R"({"id":"7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11","name":"Practice account","plan":"practice"})";
    if (request.Path.starts_with("/api/user/keys/")) return "{}";
    if (request.Path.starts_with("/api/wenlo/telemetry/")) return R"({"accepted":0})";
    if (request.Path == "/api/wenlo/wallet") return R"({"balance_dollars":"0.00","currency":"USD"})";
    if (request.Path == "/api/wenlo/billing") return R"({"signed_in":true,"currency":"USD"})";
    if (request.Path == "/api/wenlo/workspaces" && request.Method == "GET") return R"({"workspaces":[]})";
    if (request.Path == "/api/wenlo/usage/models") return R"({"rows":[]})";
    // Empty means that there is no such page, and answer() turns it into a 404. Methods other than
    // GET on the workspaces end here too.
    return {};
}

void answer(net::Request& request, net::ResponseWriter& writer) {
    // Before the content type is set, because chat() chooses its own: JSON for a whole answer, an
    // event stream otherwise.
    if (request.Path == "/v1/chat/completions") return chat(request, writer);
    writer.Headers().Set("Content-Type", "application/json");
    if (request.Path == "/connect") {
        writer.Headers().Set("Content-Type", "text/html; charset=utf-8");
        writer.Write(
            "<!doctype html><title>Practice account</title><p>This device is signed in to the practice "
            "account. You can close this page.");
    } else if (auto body = otherAnswer(request); !body.empty()) {
        writer.Write(body);
    } else {
        writer.Status(404);
        writer.Write(R"({"error":{"message":"the practice cloud has no such page"}})");
    }
}

}  // namespace

int main(int argc, char** argv) {
    int port = 0;
    // Other arguments are ignored, and a port that cannot be read becomes 0, which lets the system
    // choose a free one.
    if (argc == 3 && std::string_view(argv[1]) == "--port")
        port = text::Parse<std::uint16_t>(argv[2]).value_or(0);
    auto listener = net::Listener::Open(fmt::format("127.0.0.1:{}", port));
    if (!listener) {
        fmt::print(stderr, "{}\n", listener.error().Text());
        return 1;
    }
    auto server = net::Server::Serve(*std::move(listener), answer);
    if (!server) {
        fmt::print(stderr, "{}\n", server.error().Text());
        return 1;
    }
    // The server's own address is printed, not the requested port, since that may have been 0. The
    // flush matters because the loop below never returns, so nothing would empty the buffer at
    // exit.
    fmt::print("http://{}\n", (*server)->Address());
    std::fflush(stdout);
    for (;;) std::this_thread::sleep_for(24h);  // until a signal ends it
}
