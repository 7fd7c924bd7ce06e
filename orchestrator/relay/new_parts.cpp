#include "orchestrator/relay/new_parts.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <functional>
#include <span>

#include "base/text.h"
#include "orchestrator/relay/tool_schema.h"
#include "sdk/chat_failure.h"

namespace orchestrator {
namespace {

using request = outboundChatRequest;

struct setting {
    std::string_view Key;
    std::string (*Value)(const request& body);  // empty: it is not set
    void (*LeaveOut)(request& body);
};
template <auto Member>
constexpr setting settingOf(std::string_view key) {
    return {key,
            [](const request& body) { return body.*Member ? json::Write(*(body.*Member)) : std::string(); },
            [](request& body) { (body.*Member).reset(); }};
}

// A model that can't be told not to think needs room for it: a few words would all go into its thoughts.
void leaveOutEffort(request& body) {
    const bool wasNone = std::exchange(body.reasoningEffort, std::nullopt) == noThinking;
    for (auto* limit : {&body.maxTokens, &body.maxCompletionTokens})
        if (wasNone && *limit && **limit < roomForThoughts) limit->reset();
}

// Those that only shape the answer stand first.
constexpr setting settings[] = {
    settingOf<&request::temperature>("temperature"),
    settingOf<&request::topP>("top_p"),
    settingOf<&request::seed>("seed"),
    {"reasoning_effort", settingOf<&request::reasoningEffort>("").Value, leaveOutEffort},
    settingOf<&request::streamOptions>("stream_options"),
    settingOf<&request::maxTokens>("max_tokens"),
    settingOf<&request::maxCompletionTokens>("max_completion_tokens"),
};

constexpr std::size_t allSettings = std::size(settings), shapingSettings = 4;

std::size_t keyOf(std::string_view text) { return std::hash<std::string_view>()(text); }
std::size_t keyOf(const sdk::Tool& tool) { return keyOf(json::Write(tool)); }
// None: it is not set.
std::optional<std::size_t> keyOf(const setting& each, const request& body) {
    const auto value = each.Value(body);
    return value.empty() ? std::nullopt : std::optional(keyOf(fmt::format("{}={}", each.Key, value)));
}

// Settings and tools. The messages have megabytes, and are not for us.
request formOf(request& body) {
    auto messages = std::exchange(body.messages, {});
    auto form = body;
    body.messages = std::move(messages);
    return form;
}

// By its place among them, or by its name in quotes: many are called as everyday words.
bool namesTool(const cloudRefusal& refusal, std::string_view name, std::size_t index) {
    return RE2::PartialMatch(refusal.body,
                             fmt::format(R"(\btools(\.|\[){}\b|['"`]{}['"`])", index, RE2::QuoteMeta(name)));
}

// Many add the request's number, the time or a place in it, which are others each time.
std::string wordsOf(const cloudRefusal& refusal) {
    static const RE2 numbers(R"([\w:.-]*\d[\w:.-]*)");
    auto said = refusal.why.Text();
    RE2::GlobalReplace(&said, numbers, "");
    return said;
}

}  // namespace

void leaveOutRefusedParts(request& body, const modelHabits& habits) {
    for (const auto& each : settings)
        if (const auto key = keyOf(each, body); key && habits.Takes(body.model, *key) == false)
            each.LeaveOut(body);
    for (auto& tool : body.tools)
        if (habits.Takes(body.model, keyOf(tool)) == false) tool = plainTool(tool);
}

void newPartTries::Judge(request& body, const cloudRefusal& refusal) {
    if (!before) return;
    if (wordsOf(refusal) == said) {
        before->messages = std::move(body.messages);
        body = *std::move(before);
    } else {
        refused.insert(refused.end(), tried.begin(), tried.end());
        next = 0;
    }
    before.reset();
    tried.clear();
}

bool newPartTries::Suit(request& body, const cloudRefusal& refusal) {
    if (!refusal.why.Is(sdk::ErrUnexplained)) return false;
    auto form = formOf(body);
    said = wordsOf(refusal);
    const auto vain = keyOf(json::Write(form) + said);
    if (habits.WasVain(body.model, vain)) return false;
    if (!tryNext(body, refusal)) {
        habits.NoteVain(body.model, vain);
        return false;
    }
    before = std::move(form);
    return true;
}

// What the refusal names comes first, else all that is new.
bool newPartTries::tryNext(request& body, const cloudRefusal& refusal) {
    for (;;) {
        switch (next++) {
        case 0:
            if (leaveOutSettings(body, allSettings, &refusal)) return true;
            break;
        case 1:
            if (!toolWasNamed && (toolWasNamed = simplifyTools(body, &refusal))) return true;
            break;
        case 2:
            if (leaveOutSettings(body, shapingSettings)) return true;
            break;
        case 3:
            if (leaveOutSettings(body, allSettings)) return true;
            break;
        case 4:
            if (simplifyTools(body)) return true;
            break;
        default:
            return false;
        }
    }
}

bool newPartTries::leaveOutSettings(request& body, std::size_t count, const cloudRefusal* named) {
    for (const auto& each : std::span(settings).first(count)) {
        const auto key = keyOf(each, body);
        if (!key || (named ? !named->Names(each.Key) : habits.Takes(body.model, *key) == true)) continue;
        each.LeaveOut(body);
        tried.push_back(*key);
    }
    return !tried.empty();
}

bool newPartTries::simplifyTools(request& body, const cloudRefusal* named) {
    for (std::size_t i = 0; i < body.tools.size(); i++) {
        auto& tool = body.tools[i];
        const auto key = keyOf(tool);
        if (habits.Takes(body.model, key) == true || (named && !namesTool(*named, tool.Function.Name, i)))
            continue;
        auto plain = plainTool(tool);
        if (keyOf(plain) == key) continue;
        tool = std::move(plain);
        tried.push_back(key);
    }
    return !tried.empty();
}

bool newPartTries::LeaveOutLimit(request& body) {
    bool any = false;
    for (const auto& each : settings)
        if (const auto key = keyOf(each, body); key && each.Key.ends_with("_tokens")) {
            each.LeaveOut(body);
            refused.push_back(*key);
            any = true;
        }
    return any;
}

void newPartTries::Remember(const request& body) {
    refused.insert(refused.end(), tried.begin(), tried.end());
    for (const auto key : refused) habits.NotePart(body.model, key, false);
    for (const auto& each : settings)
        if (const auto key = keyOf(each, body)) habits.NotePart(body.model, *key, true);
    for (const auto& tool : body.tools) habits.NotePart(body.model, keyOf(tool), true);
}

}  // namespace orchestrator
