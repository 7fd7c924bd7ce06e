#include "orchestrator/relay/suiting.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <functional>
#include <ranges>

#include "base/random.h"
#include "base/text.h"
#include "orchestrator/relay/failure.h"
#include "orchestrator/relay/tool_schema.h"
#include "sdk/chat_failure.h"

namespace orchestrator {
namespace {

constexpr std::size_t longestDescription = 1024;  // of a tool, in characters
constexpr std::int64_t roomForThoughts = 1000;    // tokens of an answer: fewer would all go into them
constexpr std::string_view reasoningContentKey = "reasoning_content", reasoningKey = "reasoning";

bool isAboutForm(const cloudRefusal& refusal) { return refusal.status == 400 || refusal.status == 422; }

// As a word of its own: "reasoning" is not meant by "reasoning_effort".
bool names(std::string_view said, std::string_view key) {
    const auto isPart = [&](std::size_t at) {
        return at < said.size() && (said[at] == '_' || std::isalnum(static_cast<unsigned char>(said[at])));
    };
    for (auto at = said.find(key); at != said.npos; at = said.find(key, at + 1))
        if (!isPart(at - 1) && !isPart(at + key.size())) return true;
    return false;
}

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
    {habit::noStreamOptions,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return body.streamOptions && isAboutForm(refusal) && refusal.body.contains("stream_options");
     },
     [](outboundChatRequest& body) { body.streamOptions.reset(); }},
    {habit::reasoning, [](const outboundChatRequest&, const cloudRefusal&) { return false; },
     [](outboundChatRequest& body) { giveThinkingBack(body, reasoningKey); }},
    {habit::reasoningContent,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return isAboutForm(refusal) && names(refusal.body, reasoningContentKey) &&
                (thinksBeforeCalls(body, "") || thinksBeforeCalls(body, reasoningKey));
     },
     [](outboundChatRequest& body) { giveThinkingBack(body, reasoningContentKey); }},
    {habit::noThinkingBack,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return isAboutForm(refusal) && std::ranges::any_of(body.messages, [&](const oaiMessage& message) {
                    return !message.thinkingKey.empty() && names(refusal.body, message.thinkingKey);
                });
     },
     [](outboundChatRequest& body) { giveThinkingBack(body, ""); }},
    {habit::maxCompletionTokens,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         const auto said = text::Lower(refusal.message);
         return body.maxTokens && said.contains("max_tokens") &&
                (said.contains("unsupported") || said.contains("not support"));
     },
     [](outboundChatRequest& body) {
         if (body.maxTokens) std::swap(body.maxTokens, body.maxCompletionTokens);
     }},
    {habit::toolsOrThinking,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return !body.tools.empty() && body.reasoningEffort != noThinking && isAboutForm(refusal) &&
                text::Lower(refusal.message).contains("tools with reasoning_effort");
     },
     [](outboundChatRequest& body) {
         if (!body.tools.empty()) body.reasoningEffort = noThinking;
     }},
    {habit::shortDescriptions,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         const auto said = text::Lower(refusal.message);
         return !body.tools.empty() && isAboutForm(refusal) && said.contains("function.description") &&
                said.contains("too long");
     },
     shortenDescriptions},
    {habit::usualTemperature,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return body.temperature && isAboutForm(refusal) && names(text::Lower(refusal.body), "temperature");
     },
     [](outboundChatRequest& body) { body.temperature.reset(); }},
    {habit::ownEffort,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         const auto said = text::Lower(refusal.message);
         return body.reasoningEffort == noThinking && isAboutForm(refusal) &&
                (said.contains("reasoning") || said.contains("thinking"));
     },
     [](outboundChatRequest& body) {
         if (body.reasoningEffort != noThinking) return;
         body.reasoningEffort.reset();
         for (auto* limit : {&body.maxTokens, &body.maxCompletionTokens})
             if (*limit && **limit < roomForThoughts) limit->reset();
     }},
    {habit::strictTurns,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         const auto said = text::Lower(refusal.message);
         // Servers that run a model's template themselves answer 500 when it throws.
         return (isAboutForm(refusal) || refusal.status == 500) &&
                (said.contains("alternate") || said.contains("after role")) &&
                std::ranges::adjacent_find(body.messages, followsResult) != body.messages.end();
     },
     speakBetween},
    {habit::plainCallIDs,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return (isAboutForm(refusal) || refusal.status == 500) && refusesCallID(refusal.message) &&
                std::ranges::any_of(body.messages, [](const auto& each) { return !each.toolCalls.empty(); });
     },
     givePlainIDs},
    {habit::noPictures, refusesAllPictures, leaveOutPictures},
    {habit::simpleSchemas,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         constexpr std::string_view words[] = {"input_schema", "schema for function", "function_declarations"};
         const auto said = text::Lower(refusal.message);
         return !body.tools.empty() && isAboutForm(refusal) &&
                std::ranges::any_of(words, [&](std::string_view word) { return said.contains(word); });
     },
     [](outboundChatRequest& body) { std::ranges::for_each(body.tools, simplifyToolSchema); }},
    {habit::textBesideCalls,
     [](const outboundChatRequest& body, const cloudRefusal& refusal) {
         return isAboutForm(refusal) && names(refusal.body, "content") &&
                std::ranges::any_of(body.messages, isSilent);
     },
     [](outboundChatRequest& body) {
         for (auto& message : body.messages)
             if (isSilent(message)) message.content = "";
     }},
};

// The limit is above what the model can write, or leaves no room for what it reads; no list tells either. Or
// the provider counts all of it against what the person's plan allows in a minute.
bool refusesLimit(const cloudRefusal& refusal) {
    const auto said = text::Lower(refusal.message);
    if (refusal.status == 413) return said.contains("tokens per min");
    constexpr std::string_view words[] = {"max_tokens", "max_completion_tokens", "output tokens",
                                          "completion tokens"};
    return isAboutForm(refusal) &&
           (std::ranges::any_of(words, [&](std::string_view word) { return said.contains(word); }) ||
            withKindsOfWords(base::Error(refusal.message), refusal.status).Is(sdk::ErrContextLength));
}

constexpr std::string_view forbiddenResult =
    "[Left out: by its rules on content, the model's provider refuses a text of this chat, perhaps what this "
    "returned. Say so to the user.]";

bool forbidsContent(const cloudRefusal& refusal) {
    constexpr std::string_view words[] = {"content management policy", "content exists risk",
                                          "inappropriate content", "flagged"};
    const auto said = text::Lower(refusal.message);
    // Of a picture it is for forgoForbiddenPictures.
    return (isAboutForm(refusal) || refusal.status == 403) && !said.contains("image") &&
           std::ranges::any_of(words, [&](std::string_view word) { return said.contains(word); });
}

std::string* resultOf(oaiMessage& message) {
    auto* text = message.role == "tool" ? std::get_if<std::string>(&message.content) : nullptr;
    return text && *text != forbiddenResult ? text : nullptr;
}

// With its call: "done" may stand in many results.
std::size_t keyOf(const oaiMessage& message) {
    return std::hash<std::string>()(message.toolCallID + std::get<std::string>(message.content));
}

}  // namespace

void suitModel(outboundChatRequest& body, const modelHabits& habits) {
    for (const auto& each : suitings)
        if (habits.Has(body.model, each.Learnt)) each.Apply(body);
    leaveOutRefusedPictures(body, habits);
    for (auto& message : body.messages)
        if (auto* result = resultOf(message); result && !habits.TakesPicture(body.model, keyOf(message)))
            *result = forbiddenResult;
}

// Else every later message of the chat would be refused too. No provider says which it is: first the newest are
// left out, then all. More tries could cost the person their account.
bool suitingTries::leaveOutResults(outboundChatRequest& body) {
    if (resultTries++ > 1) return false;
    const auto before = forbidden.size();
    for (auto& message : std::views::reverse(body.messages)) {
        if (auto* result = resultOf(message)) {
            forbidden.push_back(keyOf(message));
            *result = forbiddenResult;
        } else if (resultTries == 1 && forbidden.size() > before) {
            break;
        }
    }
    return forbidden.size() > before;
}

bool suitingTries::Suit(outboundChatRequest& body, const cloudRefusal& refusal) {
    if (pictures.Suit(body, refusal)) return true;
    if (forbidsContent(refusal)) return leaveOutResults(body);
    for (const auto& each : suitings) {
        if (std::ranges::count(learnt, each.Learnt) > 0 || !each.Concerns(body, refusal)) continue;
        each.Apply(body);
        learnt.push_back(each.Learnt);
        return true;
    }
    const auto limit = body.maxTokens ? body.maxTokens : body.maxCompletionTokens;
    if (!limit || !refusesLimit(refusal)) return false;
    refusedLimit = limit;
    body.maxTokens = body.maxCompletionTokens = std::nullopt;
    return true;
}

bool suitingTries::MayThinkInVain(const outboundChatRequest& body) {
    const auto limit = body.maxTokens ? body.maxTokens : body.maxCompletionTokens;
    return body.reasoningEffort == noThinking && limit && *limit < roomForThoughts;
}

void suitingTries::LetThink(outboundChatRequest& body) {
    std::ranges::find(suitings, habit::ownEffort, &suiting::Learnt)->Apply(body);
    learnt.push_back(habit::ownEffort);
}

void suitingTries::Remember(const std::string& model, modelHabits& habits) const {
    for (const auto each : learnt) habits.Note(model, each);
    pictures.Remember(model, habits);
    for (const auto text : forbidden) habits.NoteRefusedPicture(model, text);
    if (refusedLimit) habits.NoteRefusedLimit(model, *refusedLimit);
}

}  // namespace orchestrator
