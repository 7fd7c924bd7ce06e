/*
 * Opens an application or a web address on the user's computer and says in words where it came up.
 * Execute() takes exactly one of the two and sends it down one of two paths: applications go to
 * openApp(), which turns web browsers away, and addresses go to openAddress(), which hands over a
 * check for each address to be admitted. Both leave the opening itself to the screen package and
 * only word the result, with a hint at which tools to go on with.
 */
#include <algorithm>

#include "assistant/screen/apps/apps.h"
#include "assistant/tools/browser/core/admission.h"
#include "assistant/tools/screen/core/tool.h"
#include "assistant/tools/screen/texts.h"
#include "assistant/tools/screen/tools.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::string_view webBrowsers[] = {
    "safari", "google chrome", "chrome",  "chromium", "firefox",    "microsoft edge", "edge",        "brave",
    "arc",    "opera",         "vivaldi", "orion",    "duckduckgo", "tor browser",    "zen browser",
};

bool isWebBrowser(std::string_view app) {
    if (app.ends_with(".app")) app.remove_suffix(4);
    // The space added to both sides makes only whole words match: "Firefox Nightly" begins with
    // "firefox " and counts, while "Archiver" does not begin with "arc " and passes. The list
    // therefore has to stay in small letters.
    const auto name = text::Lower(text::Trim(app)) + " ";
    return std::ranges::any_of(
        webBrowsers, [&](std::string_view browser) { return name.starts_with(std::string(browser) + " "); });
}

// This only chooses the path for an address that was given as an app's name; whether it may be
// opened is decided in openAddress().
bool looksLikeURL(std::string_view name) {
    const auto lower = text::Lower(name);
    return lower.starts_with("http://") || lower.starts_with("https://");
}

class openAppTool : public ScreenTool {
public:
    explicit openAppTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(
              std::move(control), "open_app", WithSystemsPrograms(texts::open_app), {},
              {
                  {"app", schema::String(
                              WithSystemsPrograms(R"(The application's name, e.g. "TextEdit" or "Numbers"; )"
                                                  "list_apps gives exact names."))},
                  {"background", schema::Boolean("Open it behind the person's windows, to work it through "
                                                 "app_snapshot and app_act without taking their screen.")},
                  {"url", schema::String("An http or https address, opened in the built-in browser.")},
              }) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        // The app's name comes first and the address stands in when there is none. The same words
        // serve as the summary and as the scope.
        const auto what = OptionalString(arguments, "app", OptionalString(arguments, "url"));
        return {
            .Risk = Risk::Write,
            .Summary = "open " + what,
            .Warning = "Launches an application on the user's machine, or opens a page in their browser.",
            .Scope = what,
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto app = TrimmedString(arguments, "app");
        const auto url = TrimmedString(arguments, "url");
        if (app.empty() && url.empty()) return base::Error("give an app name or a url");
        if (!app.empty() && !url.empty()) return base::Error("give either app or url, not both");
        if (!url.empty()) return openAddress(ctx, url);
        // An address in the wrong argument is opened as an address all the same. It has to be
        // caught before openApp(), which would look for a program of that name.
        if (looksLikeURL(app)) return openAddress(ctx, app);
        // Matters for applications only; both address paths have returned by now.
        const bool behind = OptionalBool(arguments, "background");
        return openApp(ctx, app, behind ? screen::Opening::InBackground : screen::Opening::InFront);
    }

private:
    base::Result<ToolResult> openApp(base::Context& ctx, const std::string& app, screen::Opening how) {
        // Checked before anything is started. The error names the tools to use instead, so that
        // the model can go on without asking.
        if (isWebBrowser(app))
            return base::Error(app +
                               " is a web browser: the web is worked in the built-in browser, which the "
                               "person watches in Palvo — use browser_navigate and the other browser tools. "
                               "open_app is for the other applications on this computer");
        const auto opened = TRY(screen::OpenApp(ctx, *control, app, how));
        auto said = "Opened " + app + ".";
        if (how == screen::Opening::InBackground)
            said += " It is behind the person's windows; work it with app_act.";
        else
            said += opened.InFront
                        ? " It is in front."
                        : " It has not come to the front: raise_window does that once it has a window.";
        // The listing, when there is one, already shows what is in the window; only without it is
        // a screenshot suggested.
        said += opened.Listing.empty() ? " Screenshot to see it." : "\n" + opened.Listing;
        return ToolResult{.Content = said};
    }

    base::Result<ToolResult> openAddress(base::Context& ctx, const std::string& url) {
        // Passed along rather than called here, so that OpenURL() can put an address to it with a
        // context of its own.
        const auto admit = [](base::Context& checking, const std::string& address) {
            return CheckBrowsableURL(checking, address, "");
        };
        // The two answers must differ: the browser tools reach the built-in browser only, so a
        // page in the person's own has to be looked at by screenshot.
        if (TRY(screen::OpenURL(ctx, *control, url, admit)) == screen::OpenedIn::SystemBrowser)
            return ToolResult{.Content = "Opened " + url +
                                         " in the person's own browser, which the browser tools do not "
                                         "reach. Screenshot to see it."};
        return ToolResult{.Content = "Opened " + url +
                                     " in the built-in browser. Work in it with the browser tools: "
                                     "browser_snapshot or browser_read to see the page."};
    }
};

}  // namespace

std::shared_ptr<Tool> NewOpenAppTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<openAppTool>(std::move(control));
}

}  // namespace tools
