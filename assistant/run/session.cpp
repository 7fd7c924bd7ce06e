#include "assistant/run/session.h"

#include <algorithm>

#include "assistant/prompt/project_rules.h"
#include "assistant/prompt/system_prompt.h"
#include "assistant/run/prompt_blocked.h"
#include "assistant/run/run_state.h"
#include "assistant/run/turn.h"
#include "assistant/saved_outputs.h"
#include "assistant/settings/output_styles.h"
#include "assistant/task_context.h"
#include "base/files/files.h"
#include "base/random.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::string_view agentsGroup = "agents";

// Empty for a folder that is blank, or relative when this process's own is gone.
std::string canonicalSessionPath(std::string_view folder) {
    folder = text::Trim(folder);
    const auto absolute = folder.empty() ? "" : files::Absolute(folder).value_or("");
    return absolute.empty() ? "" : files::Resolve(absolute).value_or(absolute);
}

// In front of what the person says now; when they only want the agent to go on, as a message of its own.
void sayWithContext(const RunOptions& run, Messages& said) {
    const auto words = std::ranges::find(said, "user", &sdk::Message::Role);
    if (words != said.end()) {
        words->Content = WithTaskContext(run.ContextNow, words->Content);
        run.OnSaid(words->Content);
    } else if (!run.ContextNow.empty()) {
        said.push_back({"user", WithTaskContext(run.ContextNow, "")});
    }
}

Gate gateOf(const SessionOptions& options) {
    Gate gate{.Policy = options.Policy,
              .Hooks = options.Hooks,
              .Prompter = options.ApprovalPrompter,
              .Classifier = options.ShellClassifier};
    if (options.ApprovalState) gate.Approvals = options.ApprovalState;
    return gate;
}

}  // namespace

Session::Session(SessionOptions given)
    : options(std::move(given)),
      seen(options.Seen ? options.Seen : std::make_shared<SeenFiles>()),
      gate(gateOf(options)),
      tools(options.Tools) {
    place.WorkingDir = options.WorkingDir.empty() ? files::Absolute(".").value_or("") : options.WorkingDir;
    place.ShellDir = options.ShellDir.empty() ? place.WorkingDir : options.ShellDir;
    nestedRules = std::make_unique<NestedRules>(place.WorkingDir);
}

// An agent in the background goes on without us.
Session::~Session() {
    if (!isSubagent) Resume();
}

RunOutcome Session::Run(base::Context& ctx, RunOptions run) {
    if (!options.Client) return {.Error = base::Error("agent session requires a chat client")};
    if (run.Model.empty()) return {.Error = base::Error("agent session requires a model")};

    auto conversation = std::exchange(run.Messages, {});
    const auto before = conversation.size();
    conversation.insert(conversation.end(), run.NewMessages.begin(), run.NewMessages.end());
    if (!isSubagent) useOutputsOf(run.ChatID);
    beginTurn(run.Model, run.ToolGroups ? *run.ToolGroups : SelectToolGroups(conversation));
    conversation.resize(before);
    if (auto prepared = completeContext(ctx, run, conversation); !prepared) return {.Error = prepared.error()};
    auto said = run.NewMessages;
    if (run.OnSaid) sayWithContext(run, said);
    std::ranges::move(said, std::back_inserter(conversation));

    RunState state(ctx, *this, std::move(run));
    state.Transcript.Append(std::move(conversation));
    return TakeTurn(state);
}

// A chat keeps its folder from one session to the next.
void Session::useOutputsOf(const std::string& chat) {
    std::lock_guard lock(mutex);
    if (place.Outputs.empty()) place.Outputs = SavedOutputsFolder(chat.empty() ? base::NewUuid() : chat);
    if (options.Policy) options.Policy->ShowOutputs(place.Outputs);
}

void Session::beginTurn(std::string model, std::vector<std::string> groups) {
    std::lock_guard lock(mutex);
    currentModel = std::move(model);
    runGroups = std::move(groups);
}

// What the person's hooks, memories and output style add. A sub-agent gets its task and nothing else.
base::Result<> Session::completeContext(base::Context& ctx, RunOptions& run, const Messages& before) {
    if (isSubagent) return {};
    const auto folder = Place().WorkingDir;
    const auto selector =
        options.MemorySelector ? options.MemorySelector : NewModelMemorySelector(*options.Client, run.Model);
    const auto hooks = TRY(promptHooks(ctx, run.NewMessages));
    const auto memories = RelevantMemories(ctx, folder, FirstUserText(run.NewMessages), selector);
    auto style = LoadOutputStyle(folder, ResolvedOutputStyle(folder));
    if (!style.empty()) style += "\n\n" + EndOfSection("Communication style");
    run.ContextNow = JoinSections({run.ContextNow, IsTold(before, hooks) ? "" : hooks,
                                   MemoriesPromptSection(folder, memories, before),
                                   ToTell(before, "Communication style", style)});
    run.Context = JoinSections({run.Context, hooks, MemoriesPromptSection(folder, memories), style});
    return {};
}

base::Result<std::string> Session::promptHooks(base::Context& ctx, const Messages& said) {
    if (!sessionStartContext) sessionStartContext = runHooks(ctx, hook_event::SessionStart).AdditionalContext;
    HookDecision decision;
    if (const auto texts = UserTexts(said); !texts.empty())
        decision = runHooks(ctx, hook_event::UserPromptSubmit, {.Prompt = text::Join(texts, "\n\n")});
    if (decision.Stop || decision.Behavior == Behavior::Deny) {
        const std::string reason(text::Trim(decision.Reason));
        return base::Error(ErrPromptBlocked, reason.empty() ? "a configured hook refused this prompt" : reason)
            .Wrap("the prompt was blocked");
    }
    const auto added = JoinSections({*sessionStartContext, decision.AdditionalContext});
    return added.empty() ? added : "Additional context from the user's configured hooks:\n" + added;
}

HookDecision Session::runHooks(base::Context& ctx, std::string_view event, HookInput input) const {
    if (!options.Hooks) return {};
    input.CWD = Place().WorkingDir;
    return options.Hooks->Run(ctx, event, std::move(input));
}

std::string Session::CurrentModel() const {
    std::lock_guard lock(mutex);
    return currentModel;
}

ToolContext Session::Place() const {
    std::lock_guard lock(mutex);
    auto out = place;
    out.Policy = options.Policy.get();
    return out;
}

void Session::moveTo(const ToolResult& result) {
    const auto workspace = canonicalSessionPath(result.Workspace);
    const auto shell = canonicalSessionPath(result.WorkingDir);
    const bool shellMoved = !shell.empty() && shell != canonicalSessionPath(Place().ShellDir);
    // A sub-agent has its parent's policy, and the parent stays where it is.
    if (!workspace.empty() && options.Policy) {
        if (isSubagent)
            options.Policy->AddWorkingDirectory(workspace);
        else
            options.Policy->SetWorkspace(workspace);
    }
    std::lock_guard lock(mutex);
    if (!workspace.empty()) place.WorkingDir = place.ShellDir = workspace;
    if (shellMoved) place.ShellDir = shell;
}

void Session::SetTools(std::shared_ptr<const Registry> others) {
    std::lock_guard lock(mutex);
    tools.swap(others);
}

std::vector<std::string> Session::SelectToolGroups(const Messages& messages) const {
    const auto registry = offered().Tools;
    if (!registry) return {};
    auto groups = registry->SelectGroups(messages);
    // Whoever has tasks needs the tools to look after them, whatever is being talked about.
    const bool hasTasks = options.Tasks && !options.Tasks->List().empty();
    if (hasTasks && std::ranges::count(registry->GroupNames(), agentsGroup) > 0 &&
        std::ranges::count(groups, agentsGroup) == 0) {
        groups.emplace_back(agentsGroup);
        std::ranges::sort(groups);
    }
    return groups;
}

void Session::RevealTools(const std::vector<std::string>& names) {
    std::lock_guard lock(mutex);
    for (const auto& given : names) {
        const auto name = text::Trim(given);
        if (const auto group = tools ? tools->GroupOf(name) : ""; !group.empty())
            revealedGroups.insert(group);
        else if (!name.empty())
            revealed.emplace(name);
    }
}

Session::offer Session::offered() const {
    std::lock_guard lock(mutex);
    auto groups = revealedGroups;
    groups.insert(runGroups.begin(), runGroups.end());
    return {tools, {groups.begin(), groups.end()}, revealed};
}

std::vector<std::string> Session::offer::Names() const {
    return Tools ? Tools->OfferedNames(Groups, Revealed) : std::vector<std::string>();
}

sdk::Tools Session::offer::Schemas() const { return Tools ? Tools->Offered(Groups, Revealed) : sdk::Tools(); }

}  // namespace assistant
