#include "desktop/webview/webview.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "desktop/webview/scripts.h"
#include "net/conventions.h"
#include "net/url.h"

namespace webview {
namespace {

constexpr double leastZoom = 0.9, mostZoom = 1.2;

// A call, a link that was clicked, or an address for a new window.
struct message {
    std::int64_t ID = 0;
    std::string Name;
    std::vector<json::Raw> Values;
    std::string Link;
    std::string Opened;
};
constexpr auto JsonFields(const message&) {
    return json::Fields{
        json::Field("id", &message::ID),         json::Field("name", &message::Name),
        json::Field("values", &message::Values), json::Field("link", &message::Link),
        json::Field("opened", &message::Opened),
    };
}

// None for an address of another computer.
std::optional<std::string> localPath(const std::string& address) {
    const auto url = net::Url::Parse(address);
    if (!url || (!text::EqualFold(url->HostName(), "localhost") && url->HostName() != "127.0.0.1"))
        return std::nullopt;
    return url->Path.empty() ? "/" : net::Unescape(url->Path).value_or(url->Path);
}

// Also in spellings that only a browser takes for this computer ("a.localhost", "0.0.0.0"). What is shown here,
// the person's browser would show without the window's confinement.
bool isOnThisComputer(const std::string& address) {
    const auto url = net::Url::Parse(address);
    if (!url) return false;
    auto host = text::Lower(url->HostName());
    if (host.ends_with('.')) host.pop_back();
    return host == "0.0.0.0" || host == "::" || host.ends_with(".localhost") || net::IsLoopbackHost(host);
}

// Below /api/ our server also gives out other people's pages, the previews. In the top frame one of them would
// have the cookie and the bound functions.
bool isOwnPage(std::string_view address, const std::string& origin) {
    if (!address.starts_with(origin + "/")) return false;
    const auto path = address.substr(origin.size() + 1);
    return net::Unescape(path.substr(0, path.find('/'))).value_or("") != "api";
}

}  // namespace

WebView::WebView(base::Context& ctx, Options given) : options(std::move(given)) {
    surface = Surface::New({
        .Title = options.Title,
        .Debug = options.Debug,
        .Menus = options.Menus,
        .OnMessage = [this](const auto& text) { receive(text); },
        .MayShow = [this](const auto& address) { return isOwnPage(address, options.Origin); },
        .OnNewWindow = [this, &ctx](const auto& address) { askToOpen(ctx, address); },
        .Confirm =
            [&ctx](const auto& question) {
                return native::Ask(ctx, {question, "", "Confirm", "Cancel"}) == native::Answer::First;
            },
        .GivesUp =
            [&ctx](base::Context& silent) {
                const auto quitting = ctx.OnCancel([&silent] { silent.Cancel(); });
                const native::Question question{
                    .Message = "The window does not answer",
                    .Detail =
                        "It may be at work on something large. To load it again ends no task, but what is "
                        "typed and not yet sent is lost.",
                    .First = "Wait",
                    .Second = "Load it again",
                };
                return native::Ask(silent, question) == native::Answer::Second;
            },
        .ContextItems = [this] { return contextItems; },
        .OnContextItem =
            [this](const auto& label) {
                Eval(fmt::format("window.handleContextMenuResult?.({})", json::Write(label)));
            },
        .OnVisibility = options.OnVisibility,
    });
    surface->AddScript(World::Private, onlyHere(scripts::relay));
    Init(scripts::calls);
}

void WebView::Init(std::string_view script) { surface->AddScript(World::Page, onlyHere(script)); }

void WebView::Eval(std::string_view script) { surface->Eval(onlyHere(script)); }

void WebView::Navigate(const std::string& path, const Cookie& cookie) {
    surface->Navigate(options.Origin + path, cookie);
}

void WebView::SetZoom(double factor) { surface->SetZoom(std::clamp(factor, leastZoom, mostZoom)); }

void WebView::bind(const std::string& name, binding function) {
    bindings[name] = std::move(function);
    Init(fmt::format("window[{0}] = (...values) => __kovowenlo.call({0}, values);", json::Write(name)));
}

void WebView::receive(const std::string& text) {
    const auto sent = json::Read<message>(text);
    if (!sent) return;  // not from our scripts
    if (!sent->Link.empty()) return follow(sent->Link);
    if (!sent->Opened.empty()) return options.OnOutsideLink(sent->Opened);
    const auto bound = bindings.find(sent->Name);
    if (bound == bindings.end()) return;
    const auto result = bound->second(sent->Values);
    Eval(fmt::format("__kovowenlo.settle({}, '{}', {})", sent->ID, result ? "resolve" : "reject",
                     result ? json::Write(*result) : json::Write(result.error().Text())));
}

void WebView::follow(const std::string& address) {
    if (const auto path = localPath(address)) return options.OnLocalLink(*path);
    options.OnOutsideLink(address);
}

// A frame wants it, which may show a stranger's page: an address can carry all that this has read.
void WebView::askToOpen(base::Context& ctx, const std::string& address) {
    constexpr std::size_t mostShown = 1500;  // more would push the buttons off the screen
    if (isOnThisComputer(address) || std::exchange(asking, true)) return;
    auto shown = text::Visible(address.substr(0, mostShown));
    if (address.size() > mostShown)
        shown += fmt::format("… and {} more characters", address.size() - mostShown);
    const native::Question question{
        .Message = "Open this address in your browser?",
        .Detail = shown + "\n\nThe page that is shown here wants it. That site gets all that the address says.",
        .First = "Cancel",
        .Second = "Open",
    };
    // Not at once: until the page is told that it gets no window, it stands still.
    native::Dispatch([this, &ctx, question, address] {
        if (native::Ask(ctx, question) == native::Answer::Second) options.OnOutsideLink(address);
        asking = false;
    });
}

// A sandboxed document from our own server has our location, but not our origin.
std::string WebView::onlyHere(std::string_view script) const {
    return fmt::format("if (location.origin === {0} && window.origin === {0}) {{\n{1}\n}}",
                       json::Write(options.Origin), script);
}

}  // namespace webview
