#include "orchestrator/relay/suiting.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/random.h"
#include "base/text.h"
#include "sdk/chat_failure.h"

namespace orchestrator {
namespace {

constexpr std::size_t longestDescription = 1024;  // of a tool, in characters
constexpr std::string_view reasoningContentKey = "reasoning_content", reasoningKey = "reasoning";

bool isAboutForm(const cloudRefusal& refusal) { return refusal.status == 400 || refusal.status == 422; }

bool thinksBeforeCalls(const outboundChatRequest& body, std::string_view key) {
    return std::ranges::any_of(body.messages, [&](const oaiMessage& message) {
        return !message.toolCalls.empty() && message.thinkingKey == key;
    });
}

void giveThinkingBack(outboundChatRequest& body, std::string_view key) {
    for (auto& message : body.messages)
        if (!message.toolCalls.empty()) message.thinkingKey = key;
}

bool isSilent(const oaiMessage& message) { return std::holds_alternative<noText>(message.content); }

bool followsResult(const oaiMessage& before, const oaiMessage& message) {
    return before.role == "tool" && message.role == "user";
}

// Between a tool's result and what the person says, these templates want the model to have spoken.
void speakBetween(outboundChatRequest& body) {
    std::vector<oaiMessage> spaced;
    for (auto& message : body.messages) {
        if (!spaced.empty() && followsResult(spaced.back(), message))
            spaced.push_back({.role = "assistant", .content = "Noted."});
        spaced.push_back(std::move(message));
    }
    body.messages = std::move(spaced);
}

// Nine letters and digits, the strictest form that is known. One id always becomes the same.
void givePlainIDs(outboundChatRequest& body) {
    const auto plain = [](std::string& id) {
        if (!id.empty()) id = base::Hex(base::Sha256(id)).substr(0, 9);
    };
    for (auto& message : body.messages) {
        plain(message.toolCallID);
        for (auto& call : message.toolCalls) plain(call.id);
    }
}

bool refusesCallID(std::string_view refusal) {
    constexpr std::string_view words[] = {"tool call id", "tool_call_id", "tool_use.id", "tool_use_id"};
    const auto said = text::Lower(refusal);
    return std::ranges::any_of(words, [&](std::string_view word) { return said.contains(word); }) ||
           (said.contains("tool_calls[") && said.contains("].id"));
}

// What is cut stands whole in the system prompt: often the end says when a tool is not to be used.
void shortenDescriptions(outboundChatRequest& body) {
    std::string whole;
    for (auto& tool : body.tools) {
        auto& words = tool.Function.Description;
        const auto fitting = text::CutRunes(words, longestDescription).size();
        if (fitting == words.size()) continue;
        whole += fmt::format("\n\n# The whole description of the tool {}\n\n{}", tool.Function.Name, words);
        words.resize(fitting);
    }
    const auto system = std::ranges::find(body.messages, "system", &oaiMessage::role);
    if (system == body.messages.end()) return;
    if (auto* prompt = std::get_if<std::string>(&system->content)) *prompt += whole;
}

struct suiting {
    habit Learnt;
    // Whether the refusal is about this, and the request has it.
    bool (*Concerns)(const outboundChatRequest& body, const cloudRefusal& refusal);
    void (*Apply)(outboundChatRequest& body);
};

// The particular stand before the general: one refusal may hold the words of several. They are applied in this
// order too, so that a key which a model refuses is left out although it sends that key itself.
constexpr suiting suitings[] = {
    {habit::reasoning, [](const outboundChatRequest&, const cloudRefusal&) { return false; },
     [](outboundChatRequest& body) { giveThinkingBack(body, reasoningKey); }},
    {habit::reasoningContent,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return isAboutForm(refusal) && refusal.Names(reasoningContentKey) &&
                (thinksBeforeCalls(body, "") || thinksBeforeCalls(body, reasoningKey));
     },
     [](outboundChatRequest& body) { giveThinkingBack(body, reasoningContentKey); }},
    {habit::noThinkingBack,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return isAboutForm(refusal) && std::ranges::any_of(body.messages, [&](const oaiMessage& message) {
                    return !message.thinkingKey.empty() && refusal.Names(message.thinkingKey);
                });
     },
     [](outboundChatRequest& body) { giveThinkingBack(body, ""); }},
    {habit::maxCompletionTokens,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         const auto said = text::Lower(refusal.why.Text());
         return body.maxTokens && said.contains("max_tokens") &&
                (said.contains("unsupported") || said.contains("not support"));
     },
     [](outboundChatRequest& body) {
         if (body.maxTokens) std::swap(body.maxTokens, body.maxCompletionTokens);
     }},
    {habit::toolsOrThinking,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return !body.tools.empty() && body.reasoningEffort != noThinking && isAboutForm(refusal) &&
                text::Lower(refusal.why.Text()).contains("tools with reasoning_effort");
     },
     [](outboundChatRequest& body) {
         if (!body.tools.empty()) body.reasoningEffort = noThinking;
     }},
    {habit::shortDescriptions,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         const auto said = text::Lower(refusal.why.Text());
         return !body.tools.empty() && isAboutForm(refusal) && said.contains("function.description") &&
                said.contains("too long");
     },
     shortenDescriptions},
    {habit::strictTurns,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         const auto said = text::Lower(refusal.why.Text());
         // Servers that run a model's template themselves answer 500 when it throws.
         return (isAboutForm(refusal) || refusal.status == 500) &&
                (said.contains("alternate") || said.contains("after role")) &&
                std::ranges::adjacent_find(body.messages, followsResult) != body.messages.end();
     },
     speakBetween},
    {habit::plainCallIDs,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return (isAboutForm(refusal) || refusal.status == 500) && refusesCallID(refusal.why.Text()) &&
                std::ranges::any_of(body.messages, [](const auto& each) { return !each.toolCalls.empty(); });
     },
     givePlainIDs},
    {habit::noPictures, refusesAllPictures, leaveOutPictures},
    {habit::textBesideCalls,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return isAboutForm(refusal) && refusal.Names("content") &&
                std::ranges::any_of(body.messages, isSilent);
     },
     [](outboundChatRequest& body) {
         for (auto& message : body.messages)
             if (isSilent(message)) message.content = "";
     }},
};

// Together with what it reads, the answer is longer than the model's window, or than what the person's plan
// allows in a minute: providers count all that it may have.
bool countsLimit(const cloudRefusal& refusal) {
    return refusal.why.Is(sdk::ErrContextLength) ||
           (refusal.status == 413 && text::Lower(refusal.why.Text()).contains("tokens per min"));
}

}  // namespace

suitingTries::suitingTries(outboundChatRequest& body, modelHabits& habits) : body(body), habits(habits) {
    for (const auto& each : suitings)
        if (habits.Has(body.model, each.Learnt)) each.Apply(body);
    leaveOutRefusedParts(body, habits);
    leaveOutRefusedPictures(body, habits);
}

bool suitingTries::Suit(const cloudRefusal& refusal) {
    parts.Judge(body, refusal);
    if (pictures.Suit(body, refusal)) return true;
    for (const auto& each : suitings) {
        if (std::ranges::count(learnt, each.Learnt) > 0 || !each.Concerns(body, refusal)) continue;
        each.Apply(body);
        learnt.push_back(each.Learnt);
        return true;
    }
    return countsLimit(refusal) ? parts.LeaveOutLimit(body) : parts.Suit(body, refusal);
}

void suitingTries::Remember() {
    for (const auto each : learnt) habits.Note(body.model, each);
    pictures.Remember(body.model, habits);
    parts.Remember(body);
}

}  // namespace orchestrator
