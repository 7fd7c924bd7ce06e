// What the phases of a running turn share, and their way to the Session. Only for the files of this folder.
#pragma once
#include <map>
#include <span>
#include <string>
#include <vector>

#include "assistant/run/context/transcript.h"
#include "assistant/run/seen_files.h"
#include "assistant/run/session.h"

namespace assistant {

// Belongs to the turn's thread.
class RunState {
public:
    // `options` are prepared: their Context is complete. The transcript begins empty.
    RunState(base::Context& ctx, Session& session, RunOptions options);

    base::Context& Ctx;
    const SessionOptions& Host;
    const RunOptions Options;
    const std::string ID;
    assistant::Transcript Transcript;
    sdk::ChatResponse Latest;  // the last frame of any round

    // Events get the run's id, chat and model, and lose the secrets of their calls. After a cancel, a failing
    // sink is no failure.
    Event Stamped(Event event) const;
    base::Result<> Emit(Event event) const;
    void Tell(Event event) const;               // the turn goes on whether or not it arrives
    base::Error Fail(base::Error error) const;  // tells it, and gives it back

    // The context, in tokens. Without a compactor the first two are 0.
    std::int64_t Window() const;
    std::int64_t CompactAt() const;
    std::int64_t EstimatePrompt();  // of the next request
    const std::string& StandingContext() const { return standingContext; }

    // The session's.
    bool IsSubagent() const { return session.isSubagent; }
    Session::offer Offered() const { return session.offered(); }
    void RevealTools(const std::vector<std::string>& names) const { session.RevealTools(names); }
    assistant::Gate& Gate() const { return session.gate; }
    SeenFiles& Seen() const { return *session.seen; }
    assistant::NestedRules& NestedRules() const { return *session.nestedRules; }
    ToolContext Place() const { return session.Place(); }
    void MoveTo(const ToolResult& result) const { session.moveTo(result); }
    base::Result<> WaitIfPaused() const { return session.pause->WaitForEnd(Ctx); }
    HookDecision RunHooks(std::string_view event, HookInput input = {}) const;
    void MarkModelRound() const { session.lastModelRound = Host.Now(); }
    std::chrono::nanoseconds SinceLastModelRound() const;  // 0 before the first

    // From now on, what is told of the call has none of these texts in it.
    void HideTyped(const sdk::ToolCall& call, const std::vector<std::string>& secrets) const;

private:
    void hideSecrets(Event& event) const;

    Session& session;
    const std::string standingContext;
    mutable std::map<std::string, Arguments> withoutSecrets;  // by the call's own words
};

// What the person wrote in these messages, without the blank ones.
std::vector<std::string> UserTexts(const Messages& messages);
std::string FirstUserText(const Messages& messages);  // empty: nothing
// Where these words stand in the conversation; null: nowhere. The program's remarks may follow them.
sdk::Message* FindWords(std::span<sdk::Message> conversation, const Messages& said);

}  // namespace assistant
