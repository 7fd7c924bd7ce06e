/*
 * Lists the account's workspaces and creates new ones, tying both to the selection kept on this
 * device. The list comes from the service and is completed with the stored selection. A new
 * workspace is checked, created at the service and then selected through the settings.
 */
#include "desktop/ui/account/workspaces.h"

#include "base/log.h"
#include "base/text.h"
#include "config/services.h"

namespace ui {
namespace {

constexpr auto workspacesPath = "/api/wenlo/workspaces";
constexpr std::size_t maxRequest = 64u << 10, maxRefusal = 64u << 10, maxCreated = 1u << 20;

}  // namespace

base::Result<> CloudWorkspaces::GetWorkspaces(Call& call) {
    const auto query = ForwardedQuery(call, {"page", "per_page"});
    const auto answer = TRY(service.Send(call.Ctx, {.Path = workspacesPath, .Query = query}));
    if (answer.SignedOut()) return call.Answer(SignedOutResponse{});
    if (answer.Status != 200) return answer.Unexpected();

    auto list = TRY(json::Read<WorkspacesResponse>(answer.Body), "failed to parse workspaces");
    // A store that can't be read leaves the selection empty and doesn't cost the page its list.
    const auto selected = store.Settings().value_or(store::Settings{});
    list.SelectedID = selected.CloudWorkspaceID;
    list.SelectedName = selected.CloudWorkspaceName;
    list.SignedIn = true;
    return call.Answer(list);
}

base::Result<> CloudWorkspaces::CreateWorkspace(Call& call) {
    auto asked = TRY(call.Body<WorkspaceRequest>({.Limit = maxRequest}), "invalid request body");
    // Trimmed before the check, so a name of blanks is refused and the service gets the trimmed
    // one.
    asked.Name = std::string(text::Trim(asked.Name));
    if (asked.Name.empty()) return PlainRefusal(400, "name is required");

    const auto answer =
        TRY(service.Send(call.Ctx, {.Method = "POST", .Path = workspacesPath, .Body = json::Write(asked)}));
    const std::string_view body = answer.Body;
    // These refusals reach the page with the service's own status and words, cut at 64 KiB; other
    // statuses become an error.
    if (answer.Status == 400 || answer.SignedOut())
        return call.AnswerBytes("application/json", body.substr(0, maxRefusal), answer.Status);
    if (answer.Status != 201) return answer.Unexpected();

    const auto created =
        TRY(json::Read<CreatedWorkspace>(body.substr(0, maxCreated)), "failed to parse created workspace");
    if (created.ID.empty())
        return base::Error(std::string(config::ServiceDomain) + " returned a workspace with no id");
    // The workspace exists at the service by now. Failing here would tell the page that nothing
    // was created, so the lost selection is only logged.
    if (const auto selected = settings.SelectWorkspace(created.ID, created.Name); !selected)
        base::log::Warn("created workspace could not be persisted as the selection",
                        {{"error", selected.error()}});
    return call.Answer(created, 201);
}

}  // namespace ui
