#include "desktop/ui/computer/computer_tools.h"

#include "assistant/browser/host.h"
#include "assistant/screen/capture.h"
#include "assistant/screen/controller.h"
#include "assistant/tools/browser/browsing.h"
#include "assistant/tools/registry.h"
#include "base/random.h"
#include "internal/refname/refname.h"

namespace ui {
namespace {

void tell(const WatchedRun& run, std::string action, std::string content, std::string screenshot = "") {
    assistant::Event event{.Type = assistant::event::ComputerUse};
    event.ChatID = run.ChatID;
    event.Model = run.Model;
    event.Action = std::move(action);
    event.Content = std::move(content);
    event.Screenshot = std::move(screenshot);
    run.Emit(event);
}

screen::EmbeddedBrowsing embeddedBrowser(browser::Host& host, const WatchedRun& run) {
    screen::EmbeddedBrowsing embedded;
    embedded.ShowURL = [run](const std::string& url) {
        tell(run, "browse", url);
        return true;
    };
    if (run.ChatID.empty()) return embedded;
    embedded.Navigate = [&host, chatID = run.ChatID](base::Context& ctx,
                                                     const std::string& url) -> base::Result<> {
        TRY(host.AgentTabFor(ctx, chatID, false));
        const auto view = TRY(host.AgentTab(ctx, chatID));
        return view.Tab->Navigate(ctx, url);
    };
    return embedded;
}

tools::ScreenCaptureOptions screenOptions(const ComputerTools& room, const WatchedRun& run) {
    const auto controller = room.Scopes.EnsureController(run.ChatID);
    controller->SetOnAction([run](const screen::Action& action) { tell(run, action.Kind, action.Detail); });
    controller->SetEmbeddedBrowsing(embeddedBrowser(room.Browser, run));
    const auto onShot = [run](const std::string& png) {
        tell(run, "screenshot", "captured the screen", base::ToBase64(png));
    };
    return {
        .VisionModel = true,
        .CloudModel = refname::RunsInCloud(run.Model),
        .ModelName = run.Model,
        .OnShot = onShot,
        .Control = controller,
    };
}

}  // namespace

void ComputerTools::Offer(base::Context& ctx, const WatchedRun& run, tools::RegistryOptions& options) const {
    if (Scopes.BrowsingFor(run.ChatID)) options.Browser = Browsing.For(run.ChatID);
    if (!Models.ModelAcceptsImages(ctx, run.Model, run.Vision)) return;
    if (!run.ChatID.empty()) options.Permissions = Requests.AskerFor(run.ChatID, run.RebuildTools);
    if (Scopes.ScopeFor(run.ChatID) == screen::ScopeNone) return;
    const bool captures = screen::Available(Computer).has_value();
    if (!captures && !Computer.Probes.ControlsOnly()) return;
    options.Screen = screenOptions(*this, run);
    options.Screen->Captures = captures;
}

}  // namespace ui
