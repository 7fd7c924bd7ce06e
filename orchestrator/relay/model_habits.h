// What the engine has learnt of each model from its answers. Some providers refuse a tool round unless what
// they said comes back, and others refuse any key they don't know: so each gets back only what it has sent
// itself.
#pragma once
#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <tuple>
#include <utility>

#include "base/json/json.h"

namespace orchestrator {

enum class habit {
    reasoning,            // sends its thinking under that key, and may want it back
    reasoningContent,     // the same under this one
    thoughtTags,          // writes its thinking into the text (thought_tags.h)
    noThinkingBack,       // refuses the thinking that it sent
    maxCompletionTokens,  // takes its limit under that key, and refuses "max_tokens"
    toolsOrThinking,      // takes tools only when told not to think
    strictTurns,          // wants an answer between a tool's result and the person's words
    textBesideCalls,      // wants a text beside tool calls, if only an empty one
    shortDescriptions,    // refuses a tool with a long description
    plainCallIDs,         // refuses the ids that other models gave their calls
    noPictures,           // takes no pictures, which few lists tell
    addressAsGiven,       // is found at the address that the person gave, not with a version added
};

// What comes with a tool call and is passed back untouched. It is known again by the call.
enum class keepsake {
    extraContent,      // the call's "extra_content"
    reasoningDetails,  // the "reasoning_details" of the message, kept with its first call
};

// Lasts as long as the engine. Safe to use from several threads.
class modelHabits {
public:
    using Clock = std::chrono::steady_clock;
    explicit modelHabits(std::function<Clock::time_point()> now = Clock::now) : now(std::move(now)) {}

    void Note(const std::string& model, habit seen);
    // That a model takes no pictures holds for ten minutes: a server at home may only have been short of
    // memory, or is started anew with eyes.
    bool Has(const std::string& model, habit asked) const;
    // Whether it has answered nothing for a minute, as far as the engine knows: then all that a plan allows in
    // one is there again.
    bool HasRested(const std::string& model);
    void NoteAnswer(const std::string& model);
    // Of a setting with its value, a tool or a picture, by the hash of what is sent.
    void NotePart(const std::string& model, std::size_t part, bool taken);
    std::optional<bool> Takes(const std::string& model, std::size_t part) const;  // none: it is new
    // Tries that did not help are not made again for a minute. It may have been the account.
    void NoteVain(const std::string& model, std::size_t tries);
    bool WasVain(const std::string& model, std::size_t tries) const;

    // The oldest are forgotten: providers ask for those of the running turn.
    void Keep(const std::string& model, const std::string& call, keepsake what, json::Raw sent);
    json::Raw Kept(const std::string& model, const std::string& call, keepsake what) const;  // empty: none

private:
    using keepsakeKey = std::tuple<std::string, std::string, keepsake>;  // the model, the call (keptUnder)

    const std::function<Clock::time_point()> now;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::map<std::pair<std::string, habit>, Clock::time_point> habits;  // when each was seen last
    std::map<std::string, Clock::time_point> answers;  // the latest of each model, or when it was first asked
    std::map<std::pair<std::string, std::size_t>, bool> parts;  // whether it takes each
    std::map<std::pair<std::string, std::size_t>, Clock::time_point> vain;
    std::map<keepsakeKey, json::Raw> keepsakes;
    std::deque<keepsakeKey> oldestFirst;  // the keys of `keepsakes`
    std::size_t keptBytes = 0;
};

}  // namespace orchestrator
