/*
 * Lets the model ask the person for a permission that the screen tools need, and words each
 * outcome as advice for its next step. Description and Schema ask the PermissionAsker for the
 * permissions on every call, so the text and the ids on offer follow their present state. Execute
 * checks the arguments, then whether the id is known, already granted and grantable at all, and
 * only then puts the question. The outcome of that question picks one of four replies.
 */
#include <fmt/format.h>

#include "assistant/screen/permissions.h"
#include "assistant/screen/words/lines.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/screen/core/tool.h"
#include "assistant/tools/screen/texts.h"
#include "assistant/tools/screen/tools.h"
#include "base/text.h"

namespace tools {
namespace {

// Empty for one that is not known here.
std::string_view toolsThatNeed(const screen::Access& permission) {
    // The phrases start in lower case because stateOf sets them in the middle of a sentence;
    // granted raises the first letter. Both must read well before "cannot work" and "work from
    // your next step".
    if (permission.ID == screen::ScreenRecordingID)
        return "screenshot, list_windows and the computer tools (open_app, computer_click, …)";
    if (permission.ID == screen::AccessibilityID)
        return "working other apps: app_snapshot, app_act, quit_app, app_click, and clicks and keys "
               "(computer_click, computer_type, computer_key, …)";
    return {};
}

// Words one permission for the description. One that is not allowed also names the tools it holds
// back, if any are known: accessibility gives "NOT allowed — working other apps: …", while an
// unknown id stops at "NOT allowed."
std::string stateOf(const screen::Access& permission) {
    if (permission.Granted()) return "allowed.";
    const std::string state = permission.Status == screen::StatusNeedsRestart
                                  ? "switched on, but Kovo Wenlo must be quit and reopened before it works"
                                  : "NOT allowed";
    const auto needing = toolsThatNeed(permission);
    return needing.empty() ? state + "." : fmt::format("{} — {} cannot work until it is.", state, needing);
}

// The list has to stay last, one line for each permission, because the text before it ends by
// leading into it.
std::string describe(const std::vector<screen::Access>& permissions) {
    auto description = WithSystemsPrograms(texts::request_permission);
    for (const auto& permission : permissions)
        description += fmt::format("\n- {} ({}): {}", permission.Name, permission.ID, stateOf(permission));
    return description;
}

// Serves both a permission that was allowed all along and one just granted. It does not look at
// Status: after a question the caller still holds the state read before it, which says not
// allowed.
std::string granted(const screen::Access& permission) {
    auto said = fmt::format("Granted: {} is allowed.", permission.Name);
    if (const auto needing = toolsThatNeed(permission); !needing.empty())
        said += fmt::format(" {} work from your next step.", screen::Capitalize(needing));
    return said;
}

std::string wordAnswer(const screen::Access& permission, const PermissionAnswer& answer) {
    if (answer.Outcome == screen::StatusGranted) return granted(permission);
    // Answered matters in this case alone: it adds that the person wrote a message in place of
    // using the card.
    if (answer.Outcome == "declined")
        return fmt::format(
            "Not now: the person chose not to allow {} now. Do the task another way if there is one, or finish "
            "and say what it would need. Do not ask for it again in this task unless they bring it up.{}",
            permission.Name,
            answer.Answered ? " They answered in the chat instead: their message follows." : "");
    if (answer.Outcome == screen::StatusNeedsRestart)
        return fmt::format(
            "Needs a restart: {} is switched on, but macOS applies it to Kovo Wenlo only after the app is quit "
            "and reopened; the card offers that. Tell the person in a sentence and stop here: once Kovo Wenlo "
            "is open again they can continue this task, and you will have it.",
            permission.Name);
    // Takes every other outcome, such as "timed-out" or an empty one. Waited fills in the time, as
    // in "after 5 minutes", and an empty Waited becomes "a few minutes".
    return fmt::format(
        "Not granted yet: {} was still not allowed after {}. Go on without it if you can, or say what it would "
        "need; ask once more later only if the task cannot be done without it.",
        permission.Name, answer.Waited.empty() ? "a few minutes" : answer.Waited);
}

// Not Described: it tells the permissions as they are at each step.
class requestPermissionTool : public Tool, public Classifier {
public:
    explicit requestPermissionTool(std::shared_ptr<PermissionAsker> asker) : asker(std::move(asker)) {}

    std::string Name() const override { return "request_permission"; }
    std::string Description() const override { return describe(permissionsNow()); }

    sdk::ToolFunction Schema() const override {
        // One reading feeds both the description and the list of ids, so within one schema the two
        // cannot disagree.
        const auto permissions = permissionsNow();
        std::vector<std::string> ids;
        for (const auto& permission : permissions) ids.push_back(permission.ID);
        return Function(
            Name(), describe(permissions), {"permission", "reason"},
            {
                {"permission",
                 schema::OneOf("The permission's id, from the list in this tool's description.", ids)},
                {"reason", schema::String("Why this task needs it, in one short sentence the person will "
                                          "read on the card.")},
            });
    }

    // Sets no Risk, where the tools that touch the screen set Write: this call only puts a
    // question to the person.
    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "ask the person for a permission"};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        // The id is kept as given, blanks included, so that the error below can quote exactly what
        // was sent; the reason is trimmed because the person reads it.
        const auto id = TRY(RequiredString(arguments, "permission"));
        const auto reason = TRY(RequiredTrimmed(arguments, "reason"));
        const auto permission = screen::FindPermission(asker->Permissions(ctx), id);
        if (!permission)
            return base::Error(fmt::format(
                "this computer has no permission {}; use an id from this tool's description", text::Quote(id)));
        // Already allowed counts as success, and the person is not bothered.
        if (permission->Granted()) return ToolResult{.Content = granted(*permission)};
        // Detail is set between two sentences, so it has to be a full sentence with its own stop,
        // such as "It needs an X11 session."
        if (!permission->Grantable)
            return base::Error(
                fmt::format("nobody can allow {} on this computer: {} Do the task another way, or "
                            "say what it would need",
                            permission->Name, permission->Detail));
        // Passes the ID of the permission found, not the id from the call, which may have blanks
        // around it. Declining or running out of time comes back as an answer; an error, such as a
        // cancelled call, leaves through TRY without wording.
        const auto answer = TRY(asker->AskPermission(ctx, permission->ID, reason));
        return ToolResult{.Content = wordAnswer(*permission, answer)};
    }

private:
    std::vector<screen::Access> permissionsNow() const {
        // Description and Schema are handed no context, so this query runs on a fresh one, apart
        // from the cancelling of any call.
        base::Context background;
        return asker->Permissions(background);
    }

    const std::shared_ptr<PermissionAsker> asker;
};

}  // namespace

std::shared_ptr<Tool> NewRequestPermissionTool(std::shared_ptr<PermissionAsker> asker) {
    return std::make_shared<requestPermissionTool>(std::move(asker));
}

}  // namespace tools
