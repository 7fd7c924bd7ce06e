#include "desktop/ui/computer/permission_routes.h"

#include "assistant/screen/computer.h"
#include "base/text.h"

namespace ui {
namespace {

constexpr std::chrono::milliseconds relaunchDelay{300};  // for the answer to arrive: the new copy ends this one

PermissionsResponse permissionsBody(base::Context& ctx, const PermissionRoutes& room) {
    PermissionsResponse body{
        .CanRelaunch = room.Relaunch != nullptr,
        .Platform = room.Computer.Ports.System == screen::System::Mac ? "macOS" : "Linux",
    };
    for (const auto& access : room.Computer.Permissions.List(ctx)) {
        const auto waiting = room.Requests.Waiting(access.ID);
        body.Permissions.push_back({access, !waiting.empty(), waiting});
        body.AllGranted &= access.Granted();
    }
    return body;
}

// Trimmed; all empty when the body can't be read.
PermissionChoice choiceOf(const Call& call, std::size_t limit) {
    const auto sent = call.Body<PermissionChoice>({.Limit = limit}).value_or(PermissionChoice());
    return {std::string(text::Trim(sent.ID)), std::string(text::Trim(sent.ChatID)), sent.Message};
}

}  // namespace

base::Result<> PermissionRoutes::PermissionsRoute(Call& call) const {
    call.Writer.Headers().Set("Cache-Control", "no-store");
    return call.Answer(permissionsBody(call.Ctx, *this));
}

base::Result<> PermissionRoutes::PermissionOpenRoute(Call& call) const {
    const auto choice = choiceOf(call, 4096);
    if (choice.ID.empty()) return Refusal(400, "a permission id is required");
    const auto opened = Computer.Permissions.Open(call.Ctx, choice.ID);
    auto body = permissionsBody(call.Ctx, *this);
    if (!opened) body.Error = opened.error().Text();
    return call.Answer(body);
}

base::Result<> PermissionRoutes::PermissionDeclineRoute(Call& call) const {
    const auto choice = choiceOf(call, 65536);
    if (choice.ChatID.empty() || choice.ID.empty())
        return Refusal(400, "a chat id and a permission id are required");
    const bool replied = Holds.Reply(choice.ChatID, choice.Message);  // first: the refusal lets the run go on
    return call.Answer(DeclineResponse{Requests.Decline(choice.ChatID, choice.ID, replied), replied});
}

base::Result<> PermissionRoutes::PermissionRelaunchRoute(Call& call) {
    if (!Relaunch) return Refusal(501, "quit Kovo Wenlo and open it again");
    TRY(call.Answer(RelaunchResponse{}));
    if (!call.Writer.Flush()) return {};  // whoever asked has gone
    (void)Relaunching.Start([this] {      // fails while another is on its way
        std::this_thread::sleep_for(relaunchDelay);
        Relaunch();
    });
    return {};
}

}  // namespace ui
