#include "orchestrator/relay/generate_relay.h"

#include "base/text.h"
#include "orchestrator/cloud/answer.h"

namespace orchestrator {
namespace {

constexpr base::ErrorKind notAChatFrameError{"not a chat frame"};

base::Result<std::string> generateFrameFromChat(std::string_view line) {
    auto object = TRY(json::Read<json::Object>(line));
    if (object.contains("error")) return notAChatFrameError;
    auto chat = TRY(json::Read<sdk::ChatResponse>(line));
    sdk::GenerateResponse frame{
        .Model = std::move(chat.Model),
        .RemoteModel = std::move(chat.RemoteModel),
        .RemoteHost = std::move(chat.RemoteHost),
        .CreatedAt = chat.CreatedAt,
        .Response = std::move(chat.Message.Content),
        .Thinking = std::move(chat.Message.Thinking),
        .Done = chat.Done,
        .DoneReason = std::move(chat.DoneReason),
        .Metrics = chat.Metrics,
        .ToolCalls = std::move(chat.Message.ToolCalls),
        .Logprobs = std::move(chat.Logprobs),
    };
    return json::Write(frame, {.EscapeHtml = true});
}

// Stands before the client's writer and turns each chat frame into a generate frame. Refusals pass as they are.
class generateFromChatWriter : public net::ResponseWriter {
public:
    explicit generateFromChatWriter(net::ResponseWriter& client) : client(client) {}

    net::Headers& Headers() override { return client.Headers(); }
    void Status(int code) override { client.Status(code); }
    int Status() const override { return client.Status(); }
    base::Result<> Flush() override { return client.Flush(); }
    bool Flushed() const override { return client.Flushed(); }
    base::Result<std::unique_ptr<net::WebSocket>> Upgrade(net::WebSocketOptions options) override {
        return client.Upgrade(std::move(options));
    }

    void Write(std::string_view data) override {
        if (client.Status() != 200) return client.Write(data);
        pending += data;
        std::string_view rest = pending;
        while (auto line = text::Cut(rest, "\n")) {
            writeConverted(line->first, "\n");
            rest = line->second;
        }
        pending.erase(0, pending.size() - rest.size());
    }
    // A single answer ends without a line feed.
    void Finish() { writeConverted(std::exchange(pending, ""), ""); }

private:
    void writeConverted(std::string_view line, std::string_view end) {
        if (text::Trim(line).empty()) return;
        auto frame = generateFrameFromChat(line);
        client.Write(frame ? *frame : line);
        client.Write(end);
    }

    net::ResponseWriter& client;
    std::string pending;  // the beginning of a line
};

}  // namespace

void proxyCloudGenerateViaOpenAI(const chatRelay& relay, net::Request& request, net::ResponseWriter& writer,
                                 const onMetrics& done, sdk::GenerateRequest generate) {
    if (asksForNothing(generate))
        return answerJson(writer, 200,
                          sdk::GenerateResponse{.Model = std::move(generate.Model),
                                                .CreatedAt = base::Time::Now(),
                                                .Done = true,
                                                .DoneReason = "load"});
    if (!generate.Suffix.empty()) return answerError(writer, 400, "suffix is not supported for cloud models");

    sdk::ChatRequest chat{
        .Model = std::move(generate.Model),
        .Stream = generate.Stream,
        .Format = std::move(generate.Format),
        .Options = std::move(generate.Options),
        .Think = std::move(generate.Think),
    };
    if (!generate.System.empty())
        chat.Messages.push_back({.Role = "system", .Content = std::move(generate.System)});
    chat.Messages.push_back(
        {.Role = "user", .Content = std::move(generate.Prompt), .Images = std::move(generate.Images)});

    generateFromChatWriter converting(writer);
    proxyCloudChatViaOpenAI(relay, request, converting, done, std::move(chat));
    converting.Finish();
}

}  // namespace orchestrator
