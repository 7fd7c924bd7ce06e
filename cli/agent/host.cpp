/*
 * Puts together the Options the terminal chat starts with, and answers its later questions when
 * the person picks another model. StartOptions asks the engine about the model, then loads the
 * skills, and only then builds the tools and the prompt, which both read the skills. connect adds
 * functions that call back into the same host through a bare pointer, so the host must still be
 * there whenever the chat uses them. Warnings gather in the host along the way until the chat
 * takes them.
 */
#include "cli/agent/host.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/prompt/system_prompt.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/service/knowledge.h"
#include "assistant/tools/service/web.h"
#include "assistant/tools/shell/background_shells.h"
#include "assistant/tools/shell/tools.h"
#include "base/files/files.h"
#include "base/text.h"
#include "cli/agent/models.h"
#include "cli/agent/texts.h"
#include "cli/config/settings.h"
#include "cli/tui/chat/composer/slash_commands.h"
#include "config/terminal.h"
#include "internal/browser/browser.h"
#include "net/client.h"

namespace cli {
namespace {

// The chat asks on until the engine is back, which may need the person.
class patientClient : public assistant::ChatClient {
public:
    explicit patientClient(const sdk::Client& engine) : client(assistant::NewChatClient(engine)) {}

    base::Result<> Chat(base::Context& ctx, const sdk::ChatRequest& request,
                        const sdk::ChatResponseFunc& frame) override {
        // Only a refused connection gets another text, one that tells the person what to do; any
        // other outcome passes unchanged.
        auto done = client->Chat(ctx, request, frame);
        if (done || !done.error().Is(net::ErrRefused)) return done;
        return done.error().WithText("the engine has gone away; run 'kovowenlo serve' to start it again");
    }

private:
    const std::shared_ptr<assistant::ChatClient> client;
};

}  // namespace

using tui::chat::Options, tui::chat::SharedSkills, tui::chat::SharedTools;

// The folder is fixed here for the whole session. If it can't be found it stays empty, and the
// prompt then doesn't mention it.
agentHost::agentHost(sdk::Client client)
    : client(std::move(client)),
      workingDir(files::Absolute(".").value_or("")),
      shells(std::make_shared<tools::BackgroundShells>()) {}

// Closed by hand, because a registry that is still held elsewhere may share the shells and keep
// them alive.
agentHost::~agentHost() { shells->Close(); }

base::Result<Options> agentHost::StartOptions(base::Context& ctx, std::string model,
                                              std::string_view chosenAt) {
    // Without a model the engine isn't asked, and the empty description yields no tools, no
    // thinking and a window of 0.
    auto shown = model.empty() ? sdk::ShowResponse() : client.Show(ctx, {.Model = model});
    const auto* refused = shown ? nullptr : shown.error().As<sdk::StatusError>();
    if ((refused && refused->StatusCode == 404) ||
        (shown && !shown->RemoteHost.empty() && shown->RemoteModel.empty() &&
         shown->RemoteHost != chosenAt)) {  // the person may have changed clouds
        model.clear();
        shown = sdk::ShowResponse();
    }
    const auto described = TRY(std::move(shown));
    // Has to come before toolsFor and systemPrompt: skills is null until the first load, and both
    // read through it.
    TRY(loadSkills(), "error running agent: load agent skills");

    Options options{
        .WorkingDir = workingDir,
        .Model = model,
        .Options = json::Object(),
        .Think = hasCapability(described, "thinking") ? sdk::ThinkValue(true) : sdk::ThinkValue(),
        .Client = std::make_shared<patientClient>(client),
        .Tools = toolsFor(ctx, described),
        .Skills = skills,
        .MultiModal = isMultiModal(described),
        .ContextWindowTokens = showResponseContextWindow(described),
    };
    // Needs the finished tools, since the prompt speaks of skills only if their tool is
    // registered.
    options.SystemPrompt = systemPrompt(model, options.Tools, false);
    options.Compactor = std::make_shared<assistant::SimpleCompactor>(
        options.Client, assistant::CompactionOptions{.ContextWindowTokens = options.ContextWindowTokens});
    connect(options);
    return options;
}

void agentHost::connect(Options& options) {
    options.ModelOptions = [this](auto& ctx) { return agentModelOptions(ctx, client); };
    options.TakesUnlisted = [this](auto& ctx, auto& model) {
        return client.Show(ctx, {.Model = model}).has_value();
    };
    // Asks the engine anew for the model in question, so the result doesn't depend on the one the
    // chat began with.
    options.ToolRegistryForModel = [this](auto& ctx, auto& model) {
        return toolsFor(ctx, describe(ctx, model));
    };
    options.SystemPromptForModel = [this](auto&, auto& model, auto& tools, bool disabled) {
        return systemPrompt(model, tools, disabled);
    };
    options.MultiModalForModel = [this](auto& ctx, auto& model) { return isMultiModal(describe(ctx, model)); };
    options.ContextWindowTokensForModel = [this](auto& ctx, auto& model, std::int64_t fallback) {
        return agentContextWindowForModel(ctx, client, model, fallback);
    };
    options.OnModelSelected = [this](auto& ctx, auto& model) {
        // The address is saved beside the name because the next start compares the two. It is
        // empty for a model without a remote host, and also when the engine can't describe the
        // model.
        const auto shown = client.Show(ctx, {.Model = model});
        return config::SetLastModel(model, shown ? shown->RemoteHost : "");
    };
    options.ReloadSkills = [this] { return loadSkills(); };
    options.StandingInstructions = [this] { return assistant::ProjectInstructions(workingDir); };
    // Leaves the list empty, so that a warning is handed out once.
    options.TakeWarnings = [this] { return std::exchange(warnings, {}); };

    // These run in the background, and touch nothing but the client.
    options.CheckCloudModel = [this](auto& ctx, auto& model) {
        return ensureCloudModelAccess(ctx, client, model);
    };
    // A nameless user means not signed in yet, while a failed request is an error rather than a
    // no. Neither this nor the check above may go through describe or warn, since the list of
    // warnings has no lock.
    options.PollCloudAuth = [this](auto& ctx) -> base::Result<bool> {
        return !TRY(client.Whoami(ctx)).Name.empty();
    };
    options.OpenBrowser = [](auto& address) { (void)browser::Open(address); };  // the address is shown as well
}

// Drops a text that is still waiting. Once the warnings have been taken, the same one can come
// again.
void agentHost::warn(std::string text) {
    if (std::ranges::count(warnings, text) == 0) warnings.push_back(std::move(text));
}

// Puts the new catalog in place only after loading has succeeded, so a failed reload leaves the
// former skills in use.
base::Result<SharedSkills> agentHost::loadSkills() {
    auto catalog = TRY(assistant::LoadDefaultSkills(workingDir));
    // A skill named like a built-in command couldn't be told from it when typed.
    if (const auto removed = catalog.ExcludeNames(tui::chat::BuiltinSlashCommandNames()); !removed.empty())
        warn("warning: ignoring agent skill(s): " + text::Join(removed, ", "));
    for (const auto& error : catalog.Diagnostics())
        warn("warning: ignored invalid agent skill: " + error.Text());
    return skills = std::make_shared<assistant::SkillCatalog>(std::move(catalog));
}

// A model that the engine can't describe is taken to be able to do nothing but talk.
sdk::ShowResponse agentHost::describe(base::Context& ctx, const std::string& model) {
    const auto shown = client.Show(ctx, {.Model = model});
    if (!shown) warn("warning: could not check model capabilities: " + shown.error().Text());
    return shown.value_or(sdk::ShowResponse());
}

SharedTools agentHost::toolsFor(base::Context& ctx, const sdk::ShowResponse& model) {
    // Null stands for no tools at all, and systemPrompt reads it that way too.
    if (!hasCapability(model, "tools")) return nullptr;
    const auto registry = std::make_shared<assistant::Registry>();
    if (!::config::AgentWithoutShell()) {
        // The four tools share one set of shells, so that a command begun by one can be read, fed
        // or ended by the others.
        registry->Register(tools::NewBashTool({.Shells = shells}));
        registry->Register(tools::NewBashOutputTool(shells));
        registry->Register(tools::NewBashInputTool(shells));
        registry->Register(tools::NewBashKillTool(shells));
    }
    registry->Register(tools::NewReadTool());
    registry->Register(tools::NewEditTool());
    if (!skills->List().empty())
        registry->Register(tools::NewSkillTool(skills, assistant::SiteRecipes::DoNotRun));
    // Asked before the cloud's state, so a person who switched the web off causes no request and
    // gets no warning.
    if (::config::AgentWithoutWeb()) return registry;
    if (agentCloudStatusDisabled(ctx, client)) {
        warn("Kovo Wenlo cloud is disabled: web search is unavailable");
        return registry;
    }
    registry->Register(tools::NewWebSearchTool());
    registry->Register(tools::NewWebFetchTool());
    return registry;
}

std::string agentHost::systemPrompt(const std::string& model, const SharedTools& tools,
                                    bool toolsDisabled) const {
    // %e pads a day of one digit with a space; 'June  5' becomes 'June 5'.
    const auto today = text::ReplaceAll(base::Time::Now().Local().Format("%A, %B %e, %Y"), "  ", " ");
    auto prompt = fmt::format(texts::terminal_agent, fmt::arg("model", model), fmt::arg("date", today));
    if (!workingDir.empty()) prompt += "\nCurrent working directory: " + text::Quote(workingDir) + ".";
    // From here on the prompt grows only by what the tools allow: first the general text on tools,
    // then the skills if their tool is there and the listing isn't blank.
    if (toolsDisabled || !tools) return prompt;
    prompt += fmt::format("\n\n{}", texts::absent_tools);  // the tools' own texts are the window's
    if (!tools->Get("skill")) return prompt;
    const auto listing = skills->SystemContext(assistant::SiteRecipes::DoNotRun);
    return text::Trim(listing).empty() ? prompt : fmt::format("{}\n\n{}", prompt, text::Trim(listing));
}

}  // namespace cli
