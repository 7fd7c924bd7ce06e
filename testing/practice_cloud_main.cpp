// A cloud to try the programs with, on this computer: it streams an answer to anything, but no model thinks
// behind it. It also plays the account service. Usage: practice_cloud [--port N]
#include <fmt/format.h>

#include <cstdio>
#include <cstdlib>
#include <thread>

#include "base/json.h"
#include "base/text.h"
#include "net/server.h"
#include "testing/cloud.h"

namespace {

using namespace std::chrono_literals;

constexpr auto perWord = 60ms;  // a little faster than people read

// What the last message that came from the person says.
std::string questionIn(const json::Value& chat) {
    auto* messages = json::Find(chat, "messages");
    if (!messages || !messages->is_array()) return "";
    auto& list = messages->get_array();
    for (auto message = list.rbegin(); message != list.rend(); ++message) {
        if (json::Text(json::Find(*message, "role")) != "user") continue;
        auto* content = json::Find(*message, "content");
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
    auto shown = text::CutRunes(question, 500);
    return fmt::format(
        "This is a practice answer: no model thinks behind it. You asked: “{}{}” With a real cloud, the answer "
        "would stand here.",
        shown, shown.size() < question.size() ? "…" : "");
}

void chat(net::Request& request, net::ResponseWriter& writer) {
    auto body = json::Parse(request.Body);
    if (!body) {
        writer.Status(400);
        writer.Write(R"({"error":{"message":"the request is not JSON"}})");
        return;
    }
    auto answer = answerTo(questionIn(*body));
    auto words = text::Split(answer, " ");
    auto asked = static_cast<int>(request.Body.size() / 4), answered = static_cast<int>(words.size());
    auto* stream = json::Find(*body, "stream");
    if (!stream || !stream->is_bool() || !stream->get_bool()) {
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
    for (bool first = true; auto word : words) {
        writer.Write(test::TextEvent((first ? "" : " ") + std::string(word)));
        if (!writer.Flush() || !request.Ctx.Sleep(perWord)) return;
        first = false;
    }
    writer.Write(test::FinishEvent("stop") + test::UsageEvent(asked, answered) + std::string(test::DoneEvent));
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
    return {};
}

void answer(net::Request& request, net::ResponseWriter& writer) {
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
    fmt::print("http://{}\n", (*server)->Address());
    std::fflush(stdout);
    for (;;) std::this_thread::sleep_for(24h);  // until a signal ends it
}
