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
          "client connection lost",
          "use of closed network connection",
          "dropped while sending",
          "did not receive the whole request"}},
        {sdk::ErrContextLength,
         {200, 400, 413, 422},
         {"context_length_exceeded",
          "context length",
          "context window",
          "context size",
          "context limit",
          "maximum context",
          "prompt is too long",
          "input is too long",
          "too many tokens",
          "reduce the length",
          "exceeds the model's maximum",
          "token limit",
          "maximum number of tokens",
          "maximum prompt length",
          "maximum model length",
          "request too large for",
          "prompt exceeds max length",
          "range of input length",
          "max_seq_len",
          "`inputs` tokens",
          "`inputs` must have less"}},
        // Of a refusal, these are about an earlier answer that the conversation holds.
        {sdk::ErrAnswerCutOff,
         {200, 400, 422, 500, 502, 503, 504},
         {"cut off", "stream ended early", "invalid tool call arguments", "arguments are not valid json",
          "unexpected eof"}},
        // With the status 200 already sent, a cloud can say so only in the answer.
        {sdk::ErrMayPass,
         {200},
         {"overload", "rate limit", "rate_limit", "too many requests", "temporarily unavailable", "at capacity",
          "system_resource"}},
        {sdk::ErrToolsRefused,
         {400, 404, 422},
         {"does not support tool", "doesn't support tool", "not support function call",
          "that support tool use"}},
        {sdk::ErrContentForbidden,
         {400, 403, 422},
         {"policy", "policies", "safety", "moderation", "flagged", "harmful", "inappropriate",
          "sensitive content", "sensitive words", "content filter", "content exists risk", "敏感"}},
        {sdk::ErrThinkingRefused, {200, 400}, {"think"}},
        {sdk::ErrThinkValue, {200, 400, 422}, {"does not support thinking", "invalid think value"}},
    };
    return all;
}

bool says(const wording& meaning, std::string_view said) {
    // Only as the last word: "EOF while parsing" is said of a text that the model wrote.
    if (&meaning.kind == &sdk::ErrConnection && (said == "eof" || said.ends_with(": eof"))) return true;
    return std::ranges::any_of(meaning.words, [&](std::string_view word) { return said.contains(word); });
}

}  // namespace

base::Error withKindsOfWords(base::Error error, int status) {
    const auto said = text::Lower(error.Text());
    for (const auto& meaning : wordings())
        if (std::ranges::count(meaning.statuses, status) > 0 && says(meaning, said))
            error = error.WithKind(meaning.kind);
    // In capitals, or "typeof" would do.
    if (status == 200 && error.Text().contains("EOF")) error = error.WithKind(sdk::ErrMayPass);
    return error;
}

bool isAboutWrittenCall(std::string_view refusal) {
    constexpr std::string_view words[] = {"parsing tool call", "parse tool call", "parse input at pos",
                                          "failed to call a function"};
    const auto said = text::Lower(refusal);
    return std::ranges::any_of(words, [&](std::string_view word) { return said.contains(word); });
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
