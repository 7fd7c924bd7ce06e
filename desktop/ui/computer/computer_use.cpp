#include "desktop/ui/computer/computer_use.h"

#include "assistant/screen/capture.h"
#include "assistant/screen/controller.h"
#include "base/text.h"
#include "desktop/ui/computer/computer_records.h"
#include "desktop/ui/http/asked.h"

namespace ui {
namespace {

using screen::ScopeFull, screen::ScopeNone, screen::ScopeScreen;

constexpr std::size_t largestBody = 4096;

// Empty when the body can't be read.
std::string chatOf(const Call& call) {
    const auto asked = call.Body<ComputerUseRequest>({.Limit = largestBody});
    return asked ? std::string(text::Trim(asked->ChatID)) : "";
}

std::optional<bool> visionOf(std::string_view query) {
    if (query.empty()) return std::nullopt;
    return query == "true" || query == "1";
}

std::string withoutVision(const std::string& model) {
    if (model.empty()) return "Choose a model first.";
    return model +
           " cannot accept images. Browsing still works — it drives its own browser and"
           " reads pages, forms and PDFs as text — but anything whose answer is in a picture does"
           " not: charts and graphs, diagrams, scanned documents, images on a page, and"
           " screenshots of your screen. For those, switch to a model that accepts images.";
}

}  // namespace

bool ComputerUse::Interrupt(const std::string& chatID) const {
    const auto controller = Scopes.ExistingController(chatID);
    if (controller) controller->Stop();
    Views.StopBrowserView(chatID);
    return controller != nullptr;
}

bool ComputerUse::Stop(const std::string& chatID) const {
    Scopes.SetScope(chatID, ScopeNone);  // first: with any other scope, a run that begins ends the stop
    return Interrupt(chatID);
}

base::Result<> ComputerUse::ComputerUseStateRoute(Call& call) const {
    const auto chatID = call.TrimmedQuery("chatId");
    const auto model = call.TrimmedQuery("model");
    const auto capture = screen::Available(Computer);
    const auto inputObstacle = Computer.Ports.Permissions->Obstacle(screen::Ability::PostInput);
    const bool sees = Models.ModelAcceptsImages(call.Ctx, model, visionOf(call.TrimmedQuery("vision")));
    const auto report = Computer.Probes.Preflight(call.Ctx, ScopeFull);
    return call.Answer(ComputerUseState{
        .Scope = Scopes.ScopeFor(chatID),
        .Browsing = Scopes.BrowsingFor(chatID),
        .Held = Scopes.HeldScreen(chatID),
        .Platform = report.Platform,
        .Permissions = report,
        .CanWatch = report.OKFor(ScopeScreen),
        .CanControl = report.OKFor(ScopeFull),
        .MissingForWatch = report.Missing(ScopeScreen),
        .MissingForFull = report.Missing(ScopeFull),
        .CaptureSupported = capture.has_value(),
        .CaptureReason = capture ? "" : capture.error().Text(),
        .InputSupported = inputObstacle.empty(),
        .InputReason = inputObstacle,
        .VisionModel = sees,
        .NeedsVision = !sees,
        .VisionReason = sees ? "" : withoutVision(model),
    });
}

base::Result<> ComputerUse::ComputerUseScopeRoute(Call& call) const {
    const auto asked = TRY(Asked<ComputerUseRequest>(call, largestBody));
    const std::string scope(text::Trim(asked.Scope));
    const bool seesScreen = scope == ScopeScreen || scope == ScopeFull;
    if (!seesScreen && scope != "browser" && scope != ScopeNone)
        return PlainRefusal(400, R"(scope must be "none", "browser", "screen" or "full")");
    if (seesScreen) {
        const auto report = Computer.Probes.Preflight(call.Ctx, scope);
        const PermissionRequiredResponse refusal{.Missing = report.Missing(scope),
                                                 .Platform = report.Platform,
                                                 .Scope = Scopes.ScopeFor(asked.ChatID)};
        if (!report.OKFor(scope) && !Computer.Probes.ControlsOnly()) return call.Answer(refusal, 428);
    }
    const bool browsing = scope != ScopeNone;
    Scopes.SetBrowsing(asked.ChatID, browsing);
    Scopes.SetScope(asked.ChatID, seesScreen ? scope : ScopeNone);
    return call.Answer(ScopeResponse{browsing, scope});
}

base::Result<> ComputerUse::ComputerUseStopRoute(Call& call) const {
    const auto chatID = chatOf(call);
    const bool stopped = Stop(chatID);
    Scopes.SetBrowsing(chatID, false);
    return call.Answer(ScopeResponse{false, std::string(ScopeNone), stopped});
}

base::Result<> ComputerUse::ComputerUseTakeRoute(Call& call) const {
    const auto chatID = chatOf(call);
    if (chatID.empty()) return call.Answer(HeldResponse{false});
    const auto controller = Scopes.EnsureController(chatID);
    controller->TakeByPerson();
    return call.Answer(HeldResponse{controller->HeldByPerson()});
}

base::Result<> ComputerUse::ComputerUseKeepRoute(Call& call) const {
    const auto controller = Scopes.ExistingController(chatOf(call));
    const bool held = controller && controller->HeldByPerson();
    if (held) controller->TakeByPerson();
    return call.Answer(HeldResponse{held});
}

}  // namespace ui
