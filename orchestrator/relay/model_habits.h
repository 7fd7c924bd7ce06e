// What the engine has learnt of each model from its answers. Some providers refuse a tool round unless what
// they said comes back, and others refuse any key they don't know: so each gets back only what it has sent
// itself.
#pragma once
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>

#include "base/json/json.h"

namespace orchestrator {

enum class habit {
    reasoningContent,     // sends its thinking under that key
    maxCompletionTokens,  // takes its limit under that key, and refuses "max_tokens"
};

// Lasts as long as the engine. Safe to use from several threads.
class modelHabits {
public:
    void Note(const std::string& model, habit seen);
    bool Has(const std::string& model, habit asked) const;

    // A tool call's "extra_content". The oldest are forgotten: providers ask for those of the running turn.
    void KeepExtraContent(const std::string& model, const std::string& callID, json::Raw extra);
    json::Raw ExtraContent(const std::string& model, const std::string& callID) const;  // empty: none

private:
    using callKey = std::pair<std::string, std::string>;  // the model, the call's id

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::set<std::pair<std::string, habit>> habits;
    std::map<callKey, json::Raw> extras;
    std::deque<callKey> oldestFirst;  // the keys of `extras`
    std::size_t extraBytes = 0;
};

}  // namespace orchestrator
