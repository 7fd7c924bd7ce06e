#include "orchestrator/relay/failure.h"

#include <algorithm>

#include "base/text.h"
#include "net/client.h"
#include "orchestrator/cloud/answer.h"
#include "sdk/chat_failure.h"

namespace orchestrator {
namespace {

struct wording {
    const base::ErrorKind& kind;
    std::vector<int> statuses;  // those of a refusal that can mean it; 200 for an answer that had begun
    std::vector<std::string_view> words;
};

const std::vector<wording>& wordings() {
    static const std::vector<wording> all{
        {sdk::ErrConnection,
         {200, 408, 502, 504},
         {"dial tcp",
          "dial udp",
          "no such host",
          "server misbehaving",
          "connection refused",
          "actively refused",
          "connection reset",
          "forcibly closed",
          "network is unreachable",
          "network is down",
          "no route to host",
          "host is down",
          "can't assign requested address",
          "cannot assign requested address",
          "connection timed out",
          "i/o timeout",
          "tls handshake timeout",
          "timeout awaiting response headers",
          "client.timeout exceeded",
          "broken pipe",
          "unexpected eof",
          ": eof",
          "client connection lost",
          "use of closed network connection",
          "dropped while sending",
          "did not receive the whole request"}},
        {sdk::ErrContextLength,
         {200, 400, 413, 422},
         {"context_length_exceeded", "context length", "maximum context", "context window",
          "prompt is too long", "input is too long", "too many tokens", "reduce the length",
          "exceeds the model's maximum", "token limit", "context size", "maximum number of tokens",
          "maximum prompt length"}},
        {sdk::ErrToolsRefused, {400}, {"does not support tool calling"}},
        {sdk::ErrThinkingRefused, {200, 400}, {"think"}},
    };
    return all;
}

}  // namespace

base::Error withKindsOfWords(base::Error error, int status) {
    const auto said = text::Lower(error.Text());
    for (const auto& [kind, statuses, words] : wordings())
        if (std::ranges::count(statuses, status) > 0 &&
            std::ranges::any_of(words, [&](std::string_view word) { return said.contains(word); }))
            error = error.WithKind(kind);
    return error;
}

chatFailure::chatFailure(const base::Error& why) : error(why.Text()) {
    for (const auto* kind : sdk::ChatFailures)
        if (why.Is(*kind) || (kind == &sdk::ErrConnection && why.Is(net::ErrNetwork)))
            kinds.push_back(kind->Text);
}

void answerFailure(net::ResponseWriter& writer, int status, const base::Error& why) {
    answerJson(writer, status, chatFailure(why));
}

}  // namespace orchestrator
