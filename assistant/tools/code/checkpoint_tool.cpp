#include "assistant/tools/code/checkpoint_tool.h"

#include <fmt/format.h>

#include "assistant/run/checkpoints.h"
#include "assistant/run/run_work.h"
#include "assistant/tools/args/arguments.h"
#include "base/files/files.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace tools {
namespace {

constexpr std::size_t maxPromptLine = 80;

std::string actionOf(const Arguments& arguments) {
    return text::Lower(text::Trim(OptionalString(arguments, "action", "list")));
}

std::string checkpointPromptLine(std::string_view prompt) {
    prompt = text::Trim(prompt);
    return text::AbridgeBytes(prompt.substr(0, prompt.find('\n')), maxPromptLine, "...");
}

constexpr std::string_view beyond =
    "Files that a command has changed without naming them are in no checkpoint. \"Undo that\" means the newest "
    "turn: where it has nothing to restore, tell the user, and restore no older one in its place.";

std::string describe(const assistant::CheckpointStore& store) {
    const auto checkpoints = store.List();
    // "Undo that" would else undo an older turn.
    std::string out;
    if (const auto keeps = store.CheckKeeps(); !keeps)
        out = fmt::format(
            "No copies can be kept now ({}), so there is no undo for what was done last: tell the "
            "user, and undo nothing older in its place.\n",
            keeps.error().Text());
    if (checkpoints.empty() && !out.empty()) return out;
    if (checkpoints.empty())
        return fmt::format("No checkpoints yet: no file tool has changed anything in this workspace. {}",
                           beyond);
    out += "Checkpoints, newest first:";
    for (const auto& checkpoint : checkpoints) {
        const auto count = checkpoint.FilesChanged();
        out += fmt::format("\n- {} ({}, {})", checkpoint.ID, checkpoint.Created.Format("%b %-d %H:%M"),
                           count == 0   ? "nothing to restore: it worked by commands, or in another folder"
                           : count == 1 ? "1 file"
                                        : fmt::format("{} files", count));
        if (!checkpoint.Prompt.empty()) out += ": " + checkpointPromptLine(checkpoint.Prompt);
        if (store.IsOfAnotherChat(checkpoint)) out += " [another task's work, not yours]";
    }
    return fmt::format("{}\n{}", out, beyond);
}

std::string describe(std::string_view id, const assistant::RestoreResult& done) {
    auto out = fmt::format("Restored checkpoint {}.", id);
    if (!done.Restored.empty()) out += "\nReverted: " + text::Join(done.Restored, ", ");
    if (!done.Deleted.empty()) out += "\nRemoved (created during that turn): " + text::Join(done.Deleted, ", ");
    if (!done.Skipped.empty())
        out += fmt::format(
            "\nLeft alone, because somebody else or a command has changed them since that checkpoint: {}. "
            "Tell the user; only force this if they ask.",
            text::Join(done.Skipped, ", "));
    if (!done.NotKept.empty())
        out += fmt::format(
            "\nNot undone, because there is no other copy of them (they are over 8 MB, could not be copied, or "
            "are gone where they came from): {}. What was deleted of these is not back. Tell the user.",
            text::Join(done.NotKept, ", "));
    if (!done.Failed.empty())
        out += fmt::format(
            "\nCould not be put back: {} ({}). Tell the user, and restore again once that is mended.",
            text::Join(done.Failed, ", "), done.Failure);
    if (!done.Partly.empty())
        out += fmt::format(
            "\nTaken back only to what a command, or somebody at work meanwhile, had written there during that "
            "turn: {}. Tell the user; only force this if they ask.",
            text::Join(done.Partly, ", "));
    if (!done.Stayed.empty())
        out += fmt::format(
            "\nStill where that turn has put them, because something else is in their old place by now: {}. "
            "Tell the user.",
            text::Join(done.Stayed, ", "));
    if (!done.Copies.empty()) {
        out += "\nCopies of what a command, or somebody at work meanwhile, had written there:";
        for (const auto& [path, copy] : done.Copies) out += fmt::format("\n- {}: {}", path, copy);
        out += "\nTell the user where they are, unless it was the command's work alone.";
    }
    if (done.Restored.empty() && done.Deleted.empty() && done.Partly.empty()) out += "\nNothing was changed.";
    if (done.HadCommands)
        out +=
            "\nCommands of that turn may have changed other files too, and those are not undone: look, and "
            "tell the "
            "user.";
    return out;
}

class checkpointTool : public Described, public Classifier, public assistant::ApprovalRequired {
public:
    explicit checkpointTool(std::shared_ptr<assistant::CheckpointStore> store)
        : Described("checkpoint",
                    "List the checkpoints of your own file changes, or restore one to undo a turn's edits. Use "
                    "this when a change went wrong and the user wants it reverted: it restores the files as "
                    "they were before that turn, without touching their git state. Files someone else edited "
                    "since are left alone unless the user explicitly asks to force it.",
                    {"action"},
                    {{"action", schema::OneOf(R"("list" to see the checkpoints, "restore" to undo one.)",
                                              {"list", "restore"})},
                     {"id", schema::String("Which checkpoint to restore, from the list.")},
                     {"force",
                      schema::Boolean("Restore even files changed since the checkpoint by someone other than "
                                      "you. Only when the user has said so: it discards their work.")}}),
          store(std::move(store)) {}

    bool RequiresApproval(const Arguments& arguments) const override {
        return actionOf(arguments) == "restore";
    }

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        if (actionOf(arguments) != "restore") return {.Summary = "list the checkpoints"};
        const auto id = OptionalString(arguments, "id");
        return {
            .Risk = Risk::Destructive,
            .Summary = summaryOf(text::Trim(id)),
            .Warning =
                OptionalBool(arguments, "force")
                    ? "FORCED: files edited outside the agent since that checkpoint will also be overwritten, "
                      "discarding that work."
                    : "Files are rewritten to their state before that turn; changes made since are lost.",
            .Paths = store ? store->Targets(text::Trim(id)) : std::vector<std::string>{},
            .Scope = id,
            .Change = Classification::Change::TakenBack,
        };
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext& at,
                                     const Arguments& arguments) override {
        if (!store) return base::Error("checkpoints are unavailable in this session");
        // "Undo that" would undo an older turn's work, where the person may be at work.
        if (!files::IsSame(at.WorkingDir, store->Workspace()))
            return base::Error(
                fmt::format("the checkpoints are of {}; what this turn changes in {} is in none: "
                            "undo that by hand, and nothing else",
                            store->Workspace(), at.WorkingDir));
        const auto action = actionOf(arguments);
        if (action == "list") return ToolResult{.Content = describe(*store)};
        if (action != "restore") return base::Error(R"(action must be "list" or "restore")");
        const auto id = TRY(RequiredTrimmed(arguments, "id"));
        const auto done = TRY(store->Restore(id, OptionalBool(arguments, "force")));
        std::vector<std::string> back;
        for (const auto* list : {&done.Restored, &done.Partly})
            for (const auto& path : *list) back.push_back(files::Join(store->Workspace(), path));
        assistant::NotePutBack(back);
        return ToolResult{.Content = describe(id, done)};
    }

private:
    // The person knows what they had asked for, and no ids.
    std::string summaryOf(std::string_view id) const {
        const auto checkpoint = store ? store->Find(id) : std::nullopt;
        if (!checkpoint || checkpoint->Prompt.empty()) return fmt::format("restore checkpoint {}", id);
        return fmt::format("undo \"{}\"{}", checkpointPromptLine(checkpoint->Prompt),
                           store->IsOfAnotherChat(*checkpoint) ? ", which another task has done" : "");
    }

    const std::shared_ptr<assistant::CheckpointStore> store;
};

}  // namespace

std::shared_ptr<Tool> NewCheckpointTool(std::shared_ptr<assistant::CheckpointStore> store) {
    return std::make_shared<checkpointTool>(std::move(store));
}

}  // namespace tools
