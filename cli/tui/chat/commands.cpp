// What Enter does with the composer's text: a built-in command, a skill, or a prompt.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/diagnosis/diagnosis.h"
#include "base/text.h"
#include "cli/internal/filedata/filedata.h"
#include "cli/tui/chat/commands/reports.h"
#include "cli/tui/chat/commands/written_files.h"
#include "cli/tui/chat/state.h"

namespace cli::tui::chat {

// Tries a built-in command first, then a skill, then a prompt, and reports what is left as
// unknown. The text is copied before the draft is taken, since it is needed again after the
// composer is empty.
void Chat::submit(base::Context& ctx) {
    const std::string text(text::Trim(composer.Text()));
    if (text.empty()) return;
    const auto command = SlashCommandInvocation(text);
    // Returns before Take, so the draft stays in the composer for a later Enter.
    if (busy && !command) {
        status = "wait for current response";
        return;
    }
    // "canceling" tells of a run that is still ending, so it has to stay.
    if (status != "canceling") status.clear();  // it told of what was done before
    auto draft = composer.Take();
    // Expand puts pasted text back in place of its marks, so a command gets the real words. When
    // runCommand declines, as for "/new please", a skill may still take the text.
    if (command && runCommand(ctx, {command->Name, draft.Expand(command->Arguments)})) return;
    const auto skill = SkillSlashInvocation(options().Skills.get(), text);
    if (skill || !text.starts_with('/') || namesAttachment(text)) {
        // When there is no way to list models, the prompt is sent even without one, since a picker
        // could offer nothing.
        if (!options().Model.empty() || !options().ModelOptions) return send(std::move(draft), skill);
        // None was chosen at the start, or the cloud could not be reached then.
        composer.Restore(std::move(draft));
        return openModelPicker(ctx, "", false);
    }
    transcript.Add(Role::Error,
                   "Unknown command " + text::Quote(command ? command->Name : text::Words(text).front()));
}

// Whether it begins with a picture's path, which looks like a command.
bool Chat::namesAttachment(std::string_view text) const {
    // Without pictures a path means nothing special, and the text counts as an unknown command.
    if (!options().MultiModal) return false;
    const auto mentions = filedata::MentionsIn(text);
    return !mentions.empty() && mentions.front().Begin == 0;
}

// False when it takes no arguments and was given some.
bool Chat::runCommand(base::Context& ctx, const Invocation& command) {
    // True means that the name was dealt with, even if all that came of it was an error message.
    // "/think" is taken here only with a word; alone, it falls through to runPlainCommand and
    // opens the picker.
    const auto& [name, arguments] = command;
    if (name == "/bye")
        quitting = true;
    else if (name == "/help")
        transcript.Add(Role::Slash, HelpSummary());
    else if (name == "/model")
        openModelPicker(ctx, arguments, false);
    else if (name == "/think" && !arguments.empty())
        setThink(arguments);
    else if (name == "/tools")
        toggleTools(ctx, arguments);
    else if (name == "/system")
        systemCommand(arguments);
    else if (name == "/skills")
        skillsCommand(ctx, arguments);
    else if (name == "/prompt")
        inspect(arguments);
    else if (name == "/save")
        save(arguments);
    else if (name == "/init")
        tell(arguments.empty() ? WriteStarterAgentsFile(options().WorkingDir) : base::Error("usage: /init"));
    else if (name == "/export")
        tell(ExportConversation(transcript.Entries(), options().Model, options().WorkingDir, arguments));
    else
        return arguments.empty() && runPlainCommand(ctx, name);
    return true;
}

// Reached only without arguments. "/context" uses the token count that was last reported, and an
// estimate when that is 0, as it is after "/new".
bool Chat::runPlainCommand(base::Context& ctx, std::string_view name) {
    if (name == "/think")
        thinkPicker.emplace(options().Think);
    else if (name == "/new")
        resetChat();
    else if (name == "/compact")
        startCompaction(ctx);
    else if (name == "/vim")
        toggleVim();
    else if (name == "/doctor")
        tell(assistant::FormatDiagnostics(
            assistant::Diagnose(options().WorkingDir, assistant::Agent::Terminal)));
    else if (name == "/agents")
        tell(DescribeAgents(options().WorkingDir));
    else if (name == "/context")
        tell(DescribeContext(transcript.Entries(), setup.SystemPrompt(),
                             reportedTokens > 0 ? reportedTokens : estimatedTokens()));
    else
        return false;
    return true;
}

// Puts a success into the transcript as a report and a failure as an error, so commands can pass
// their result on as it is.
void Chat::tell(const base::Result<std::string>& outcome) {
    transcript.Add(outcome ? Role::Report : Role::Error, outcome ? *outcome : outcome.error().Text());
}

// A word that can't be parsed leaves the setting as it was.
void Chat::setThink(std::string_view word) {
    const auto think = ParseThinkValue(word);
    if (!think) return fail(think.error().Text());
    setup.SetThink(*think);
    status = "think " + ThinkValueLabel(*think);
}

void Chat::toggleTools(base::Context& ctx, std::string_view arguments) {
    if (!arguments.empty()) return fail("usage: /tools");
    setup.ToggleTools(ctx);
    // Read after the toggle, so it names the new state.
    status = options().ToolsDisabled ? "tools off" : "tools on";
}

void Chat::systemCommand(std::string_view arguments) {
    // Case doesn't matter: "OFF" is "off". Both words go on to the description below, which then
    // tells of the new state; with no word it tells of the present one.
    if (const auto word = text::Lower(arguments); word == "on" || word == "off") {
        setup.DisableSystemPrompt(word == "off");
        status = word == "off" ? "system prompt off" : "system prompt on";
    } else if (!word.empty()) {
        return fail("usage: /system [on|off]");
    }
    tell(DescribeSystemPrompt(options().SystemPrompt, setup.SystemPromptDisabled()));
}

void Chat::skillsCommand(base::Context& ctx, std::string_view arguments) {
    const auto words = text::Words(arguments);
    if (words.empty()) return transcript.Add(Role::Slash, DescribeSkills(options().Skills.get()));
    // Exactly two words, such as "import codex"; anything else that isn't empty gets the usage.
    if (words.size() == 2 && words[0] == "import") return importSkills(ctx, std::string(words[1]));
    transcript.Add(Role::Error, "usage: /skills [import codex|claude|pi]");
}

void Chat::importSkills(base::Context& ctx, const std::string& source) {
    // The options may bring their own importer, which then replaces the usual one.
    const auto result = options().ImportSkills ? options().ImportSkills(source)
                                               : assistant::ImportSelectedSkills(source, std::nullopt);
    if (!result) return fail(fmt::format("Could not import {} skills: {}", source, result.error().Text()));
    const auto summary = SkillsImportSummary(*result);
    // Skills that were there already are reason enough to reload. When none were found, the
    // catalog and the status stay as they are.
    if (!result->Imported.empty() || !result->Existing.empty()) {
        // The import has been done by now, so its summary is told along with the failure.
        if (const auto reloaded = setup.ReloadSkills(ctx); !reloaded)
            return fail(fmt::format("{}\n\nCould not reload skills: {}", summary, reloaded.error().Text()));
        status = "skills reloaded";
    }
    tell(summary);
}

void Chat::toggleVim() {
    vim.Toggle();
    tell(vim.Enabled() ? "vim mode on — Esc for normal mode" : "vim mode off");
}

// Without what the run loop adds by itself.
sdk::ChatRequest Chat::requestPreview() const {
    // The word json has to become a JSON string, quotes included; another format is passed on
    // unchanged.
    sdk::ChatRequest request{
        .Model = options().Model,
        .Messages = conversation.Messages(),
        .Format = {options().Format == "json" ? "\"json\"" : options().Format},
        .Tools = options().ToolsDisabled ? sdk::Tools() : setup.ToolSchemas(),
        .Options = options().Options,
        .Think = options().Think,
    };
    // Goes in front, as the conversation holds no system message. An empty prompt adds none.
    if (const auto prompt = setup.SystemPrompt(); !prompt.empty())
        request.Messages.insert(request.Messages.begin(), {.Role = "system", .Content = prompt});
    return request;
}

void Chat::inspect(std::string_view arguments) {
    if (!arguments.empty()) return fail("usage: /prompt");
    // Works on a copy of the request, so what is shown stays the same while the inspector is open.
    inspector.emplace(requestPreview(), PromptTokenText(estimatedTokens(), options().ContextWindowTokens));
    transcript.Reprint();
}

void Chat::save(std::string_view arguments) {
    // Writes the same request that "/prompt" shows.
    const auto saved = SaveRequest(requestPreview(), options().WorkingDir, arguments);
    tell(saved);
    status = saved ? "saved" : "error";
}

void Chat::resetChat() {
    // The exchange empties `busy` before the job is abandoned, so the chat already counts as idle
    // while the rest is reset.
    if (busy) std::exchange(busy, std::nullopt)->Job->Abandon();
    setup.Reset();
    conversation = Conversation();
    // Zero makes "/context" estimate until a count is reported for the new chat.
    reportedTokens = 0;
    transcript.Replace({});
    transcript.Reprint();
    composer.Reset();
    permissionNotice.clear();
    status = "new chat";
}

}  // namespace cli::tui::chat
