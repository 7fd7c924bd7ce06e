// Opening and raising applications, and opening web addresses.
#include <fmt/format.h>

#include "assistant/screen/access/applications.h"
#include "assistant/screen/apps/apps.h"
#include "assistant/screen/apps/catalogue.h"
#include "assistant/screen/apps/read.h"
#include "assistant/screen/apps/ready.h"
#include "assistant/screen/apps/work.h"
#include "assistant/screen/front.h"
#include "base/text.h"
#include "net/url.h"

namespace screen {
namespace {

constexpr std::chrono::seconds openLimit{20};

// It may draw its own controls, or just be loading a large document.
constexpr auto silent =
    "It has not answered through Accessibility yet. If app_snapshot does not read it either, use screenshot "
    "and computer_click.";

constexpr std::string_view webBrowsers[] = {"Google Chrome",  "Safari",        "Firefox",
                                            "Microsoft Edge", "Brave Browser", "Arc"};

// Where nothing can tell that a window is ready, it gets some time to draw itself.
void letItDraw(base::Context& ctx) {
    (void)ctx.Sleep(std::chrono::milliseconds(1200));  // the work is done, however the wait ends
}

base::Result<std::string> trimmedName(std::string_view name) {
    if (text::Trim(name).empty()) return base::Error("no application named");
    return std::string(text::Trim(name));
}

bool canReadControls(Computer& computer) {
    if (!computer.Probes.AXAccess()) return false;
    const auto nobody = computer.Driver.Resolve("");
    return nobody || !nobody.error().Is(ErrAXUnavailable);
}

// Answers the name to look for among the running ones.
base::Result<std::string> launch(base::Context& ctx, ApplicationsPort& applications, const std::string& name,
                                 Opening how) {
    const auto catalogue = [&](std::string_view typed) -> base::Result<std::string> {
        return TRY(FindApplication(applications, typed)).Path;
    };
    const auto path = TRY(OpenApplicationByName(ctx, applications, name, how, catalogue));
    return path.empty() ? name : BundleName(path);
}

std::string listing(base::Context& ctx, Computer& computer, const base::Result<StartedApp>& started) {
    if (!started)
        return fmt::format("It is not answering yet ({}); app_snapshot reads it once it does.",
                           started.error().Text());
    if (!started->Answers) return silent;
    const auto snapshot = ReadApp(ctx, computer, started->App, {});
    if (!snapshot) return silent;
    return (started->HasWindow ? "" : "It has no window open yet.\n") + FormatSnapshot({}, *snapshot);
}

base::Result<std::string> webAddress(std::string_view address) {
    const auto url = net::Url::Parse(text::Trim(address));
    if (!url) return base::Error(text::Quote(address) + " is not a usable address");
    if (url->Scheme != "http" && url->Scheme != "https")
        return base::Error("only http and https addresses can be opened, not " + text::Quote(url->Scheme));
    if (url->Host.empty()) return base::Error(text::Quote(address) + " has no host");
    return url->Text();
}

// By whole words: "Arc" is no reason to raise the Archive Utility.
void raiseFrontBrowser(ApplicationsPort& applications) {
    const auto running = applications.Running();
    for (const auto browser : webBrowsers)
        for (const auto& other : running) {
            const bool named = text::Lower(other.App.Name + " ").starts_with(text::Lower(browser) + " ");
            if (named && other.Regular && applications.Raise(other.App.PID)) return;
        }
}

// Tells whether the chat's tab or the window's panel took it.
base::Result<bool> openInWindow(base::Context& ctx, Controller& control, const std::string& url) {
    const auto window = control.Embedded();
    const auto record = [&](std::string detail) { control.Record({.Kind = "browse", .Detail = detail}); };
    if (window.Navigate) {
        base::Context limited(ctx, openLimit);
        const auto navigated = window.Navigate(limited, url);
        if (navigated) {
            if (window.ShowURL) window.ShowURL(url);
            record(fmt::format("opened {} in the app's browser", url));
            return true;
        }
        TRY(control.StillAllowed(ctx));  // a task that was stopped tries no other browser
        record("using the system browser: " + navigated.error().Text());
    }
    if (!window.ShowURL || !window.ShowURL(url)) return false;
    record(fmt::format("opened {} in the app", url));
    return true;
}

}  // namespace

base::Result<OpenedApp> OpenApp(base::Context& ctx, Controller& control, std::string_view typed, Opening how) {
    const bool inFront = how == Opening::InFront;
    const auto stage = inFront ? Stage::Front : Stage::Background;
    TRY(AXGate(ctx, control, stage));
    const auto name = TRY(trimmedName(typed));

    auto& computer = control.Computer;
    base::Context limited(ctx, openLimit);
    const auto running = TRY(launch(limited, *computer.Ports.Applications, name, how));
    RecordAX(control, stage, "open", "opened " + name + (inFront ? "" : " in the background"));
    if (inFront) control.SetTarget(running);

    // A start can take long, and the person may have taken over since.
    const auto bringForward = [&](const AXApp& app) {
        if (!inFront) return false;
        control.SetTarget(app.Name, app.PID);
        return control.StillAllowed(limited) && BringForward(limited, computer, app.Name, app.PID);
    };
    if (!canReadControls(computer)) {
        letItDraw(limited);
        const bool came = bringForward({.Name = running});
        const auto access = computer.Probes.AXAccess();
        return OpenedApp{access ? "" : "Its controls cannot be listed: " + access.error().Text(), came};
    }
    // Only one that runs can be brought forward: the attempt would start a slow one a second time.
    const auto started = WaitReady(limited, computer.Driver, running);
    const bool came = started && bringForward(started->App);
    return OpenedApp{listing(limited, computer, started), came};
}

base::Result<> Raise(base::Context& ctx, Controller& control, std::string_view typed) {
    TRY(control.Allow(ctx));
    const auto name = TRY(trimmedName(typed));
    auto& computer = control.Computer;
    auto& applications = *computer.Ports.Applications;
    const auto app = TRY(FindRunning(applications, name));
    if (!applications.Raise(app.PID))
        return base::Error(fmt::format(
            "no window belonging to {} could be brought forward; use list_windows to see what is open",
            text::Quote(name)));

    control.SetTarget(app.Name, app.PID);
    if (!BringForward(ctx, computer, app.Name, app.PID))
        return base::Error(
            fmt::format("{} did not come to the front ({} is still in front)", name, FrontName(computer)));
    if (!canReadControls(computer)) letItDraw(ctx);
    control.Record({.Kind = "raise", .Detail = fmt::format("brought {} to the front", name)});
    return {};
}

base::Result<OpenedIn> OpenURL(base::Context& ctx, Controller& control, std::string_view address,
                               const Admission& admit) {
    TRY(AXGate(ctx, control, Stage::Background));
    const auto url = TRY(webAddress(address));
    TRY(admit(ctx, url));
    if (TRY(openInWindow(ctx, control, url))) return OpenedIn::BuiltInBrowser;

    auto& applications = *control.Computer.Ports.Applications;
    base::Context limited(ctx, openLimit);
    TRY(applications.OpenAddress(limited, url));
    raiseFrontBrowser(applications);
    letItDraw(limited);
    control.Record({.Kind = "open", .Detail = "opened " + url});
    return OpenedIn::SystemBrowser;
}

}  // namespace screen
