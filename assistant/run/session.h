// The agent of one conversation. Begin with Session::Run, and read on in turn.cpp.
//
//   Session session({.Client = NewChatClient(engine), .EventSinks = {screen}, .Tools = tools});
//   auto outcome = session.Run(ctx, {.Model = "large:cloud", .NewMessages = {{"user", "What is in here?"}}});
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "assistant/chat_client.h"
#include "assistant/event.h"
#include "assistant/prompt/memories.h"
#include "assistant/registry.h"
#include "assistant/run/context/compactor.h"
#include "assistant/run/gate.h"
#include "assistant/run/pause.h"
#include "assistant/run/subagent.h"
#include "assistant/run/tasks.h"

namespace assistant {

class CheckpointStore;
class NestedRules;
class RunWork;
class SeenFiles;
class SkillCatalog;

// The step of the plan that is being worked on.
struct PlanStep {
    std::string Name;  // empty: there is none
    std::int64_t Index = 0;
    std::int64_t Total = 0;
};

// Everything but the Client may be missing. The pointers are shared because agents in the background go on
// using them when their parent's session has gone; so what a sink or a prompter refers to has to live as long
// as the TaskManager.
struct SessionOptions {
    std::shared_ptr<ChatClient> Client;
    assistant::EventSinks EventSinks;
    std::shared_ptr<const Registry> Tools;
    std::shared_ptr<const SkillCatalog> Skills;
    bool DisableTools = false;  // none is offered, and calls are refused

    // For the Gate.
    std::shared_ptr<assistant::Policy> Policy;
    std::shared_ptr<const HookRunner> Hooks;
    std::shared_ptr<assistant::ApprovalPrompter> ApprovalPrompter;
    std::shared_ptr<assistant::ApprovalState> ApprovalState;
    assistant::ShellClassifier ShellClassifier;
    bool Unattended = false;  // nobody watches: the model reads a refusal, and the turn goes on

    std::string WorkingDir;                           // empty: this process's
    std::string ShellDir;                             // where an earlier session left it; empty: WorkingDir
    std::shared_ptr<assistant::Compactor> Compactor;  // without one, no context window is known
    std::shared_ptr<TaskManager> Tasks;
    std::shared_ptr<CheckpointStore> Checkpoints;
    std::shared_ptr<RunWork> Work;     // for who wants to know what its calls did to files
    std::shared_ptr<SeenFiles> Seen;   // a chat's, for all its turns; without one, this session's
    std::int64_t MaxModelRetries = 0;  // 0: as long as it may help; negative: none

    // Asked on the turn's thread.
    std::function<std::vector<std::string>()> MessageSource;    // what the person has written meanwhile
    std::function<std::vector<std::string>()> OutstandingWork;  // what is still to do when the model stops
    std::function<PlanStep()> CurrentStep;
    assistant::MemorySelector MemorySelector;  // without one, the model chooses

    bool DisableMicroCompaction = false;        // old tool output is never cleared
    bool DisableToolResultPersistence = false;  // very large tool output is cut, not set aside in a file

    WaitFunction Wait = WaitForRetry;
    std::function<base::Context::Clock::time_point()> Now = base::Context::Clock::now;
};

// One turn.
struct RunOptions {
    std::string ChatID;
    std::string Model;  // required
    std::string SystemPrompt;
    std::string Context;  // stands before the conversation, as a user message
    // For a conversation that is stored and sent again. The Context then stands only at the head of a summary;
    // what of it the conversation lacks goes with what the person says now, and `OnSaid` is given that message
    // as it is sent.
    std::string ContextNow{};
    std::function<void(const std::string& message)> OnSaid{};
    std::function<void(const std::string& remark)> OnRemark{};  // what the program says to the model meanwhile
    std::optional<std::vector<std::string>> ToolGroups;         // none: those that the conversation calls for
    assistant::Messages Messages;                               // the conversation so far
    assistant::Messages NewMessages;                            // what the person says now
    std::string Format;                                         // "json", or a JSON schema
    ModelOptions Options;
    sdk::ThinkValue Think;
    std::string SkillName;           // loaded before the first round
    int KeepRecentToolResults = 0;   // when old tool output is cleared; 0: six
    std::int64_t MaxToolRounds = 0;  // 0: no limit for a cloud model, else 100; negative: no limit
    std::int64_t TokenBudget = 0;    // of output, which the model is asked to use up; 0: none
};

struct RunResult {
    assistant::Messages Messages;  // the whole conversation as it now stands
    sdk::ChatResponse Latest;      // the last frame of the last answer
    std::string WorkingDir;
};

// A turn that was answered, denied or cancelled has a result. One that failed has an error, and both when the
// conversation can go on from there: at the limit of tool rounds, and when it has become too long.
struct [[nodiscard]] RunOutcome {
    std::optional<RunResult> Result;
    std::optional<base::Error> Error;
};

// Keeps no transcript: it is handed the conversation for each turn, and hands it back. One turn runs at a time;
// everything else may be called from any thread.
class Session {
public:
    explicit Session(SessionOptions options);
    ~Session();

    // Asks the model and runs the tools it calls, until it has answered. What happens is told to the sinks.
    RunOutcome Run(base::Context& ctx, RunOptions run);

    // A paused turn waits before its next model round or tool call, and so do its agents. What has begun goes
    // on.
    void Pause() { pause->Begin(); }
    void Resume() { pause->End(); }
    bool Paused() const { return pause->IsOn(); }

    // For tools that need the session, and so can't be there before it. Holds from the next round on.
    void SetTools(std::shared_ptr<const Registry> tools);
    std::vector<std::string> SelectToolGroups(const Messages& messages) const;
    // Offers these tools, with their groups, for the rest of the session.
    void RevealTools(const std::vector<std::string>& names);

    // Has an agent of its own do a task, and waits for its report.
    base::Result<SubagentResult> Subagent(base::Context& ctx, const SubagentRequest& request);
    // The same as a background task, which takes messages and may outlive this session. Gives the task's id.
    base::Result<std::string> StartSubagent(base::Context& ctx, SubagentRequest request);
    // A background agent that answers each message sent to its task, until that is killed.
    base::Result<std::string> StartTeammate(base::Context& ctx, const TeammateRequest& request);

    TaskManager* Tasks() const { return options.Tasks.get(); }  // may be null
    std::string CurrentModel() const;                           // of the latest turn
    ToolContext Place() const;                                  // where the next tool call runs

private:
    friend class RunState;
    struct child;

    // The tools as the next request offers them.
    struct offer {
        std::shared_ptr<const Registry> Tools;  // may be null
        std::vector<std::string> Groups;
        std::set<std::string> Revealed;

        std::vector<std::string> Names() const;
        sdk::Tools Schemas() const;
    };
    offer offered() const;
    void useOutputsOf(const std::string& chat);
    void beginTurn(std::string model, std::vector<std::string> groups);
    base::Result<> completeContext(base::Context& ctx, RunOptions& run, const Messages& before);
    base::Result<std::string> promptHooks(base::Context& ctx, const Messages& said);
    void moveTo(const ToolResult& result);
    HookDecision runHooks(base::Context& ctx, std::string_view event, HookInput input = {}) const;
    base::Result<> mayDelegate(const SubagentRequest& request) const;
    base::Result<child> childSession(base::Context& ctx, const SubagentRequest& request) const;

    // Fixed before the first turn.
    const SessionOptions options;
    const std::shared_ptr<SeenFiles> seen;
    bool isSubagent = false;
    std::shared_ptr<assistant::Pause> pause = std::make_shared<assistant::Pause>();  // shared with its agents

    // The running turn's.
    Gate gate;
    std::unique_ptr<NestedRules> nestedRules;
    std::optional<std::string> sessionStartContext;  // none: that hook has not run yet
    std::optional<base::Context::Clock::time_point> lastModelRound;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::string currentModel;
    ToolContext place;
    std::shared_ptr<const Registry> tools;
    std::vector<std::string> runGroups;
    std::set<std::string> revealed;
    std::set<std::string> revealedGroups;
};

}  // namespace assistant
