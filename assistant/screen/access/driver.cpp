#include "assistant/screen/access/driver.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/applications.h"
#include "assistant/screen/access/menus.h"
#include "assistant/screen/access/snapshot.h"
#include "assistant/screen/access/target.h"
#include "assistant/screen/words/lines.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::size_t watchedCharacters = 100, wholeText = 20'000;

}  // namespace

AXDriver::AXDriver(Ports ports) : ports(std::move(ports)), registry(std::make_unique<AXRegistry>()) {}
AXDriver::~AXDriver() = default;

base::Result<AXApp> AXDriver::Resolve(std::string_view name) {
    if (!ports.Accessibility->Available()) return ErrAXUnavailable;
    registry->ForgetDead([&](int pid) { return ports.Applications->Alive(pid); });
    return FindRunning(*ports.Applications, name);
}

base::Result<AXSnapshot> AXDriver::Snapshot(base::Context& ctx, const AXApp& app, const AXQuery& query) {
    return ReadSnapshot({ctx, *ports.Accessibility, *registry, ports.System}, app, query);
}

base::Result<std::string> AXDriver::Perform(base::Context& ctx, const AXApp& app, int id, const AXOp& op) {
    AXReader reader{ctx, *ports.Accessibility, *registry};
    const auto target = TRY(Live(reader, app, id));
    return PerformOn(reader, app, target, op);
}

base::Result<std::string> AXDriver::Menu(base::Context& ctx, const AXApp& app,
                                         const std::vector<std::string>& path) {
    return ChooseMenuItem({ctx, *ports.Accessibility, *registry}, app, path);
}

base::Result<std::string> AXDriver::WholeText(base::Context& ctx, const AXApp& app, int id) {
    AXReader reader{ctx, *ports.Accessibility, *registry};
    const auto target = TRY(Live(reader, app, id));
    if (target.Info.Secure())
        return base::Error(target.Description + " is a password field, which nobody reads");
    const auto value = reader.Value(target.Object, target.Info, wholeText);
    const auto* words = std::get_if<std::string>(&value);
    if (!words) return base::Error(target.Description + " holds no text");
    auto said = fmt::format("{}:\n{}", target.Description, *words);
    if (text::CountRunes(*words) == wholeText)
        said += fmt::format("\n({} characters, of a longer text.)", wholeText);
    return said;
}

base::Result<Element> AXDriver::ElementFor(base::Context& ctx, const AXApp& app, int id) {
    AXReader reader{ctx, *ports.Accessibility, *registry};
    const auto target = TRY(Live(reader, app, id));
    auto element = ElementOf(reader, target.Object, target.Info);
    if (!HasArea(target.Info)) return base::Error(fmt::format("element [{}] is not on screen", id));
    element.Value.clear();
    element.PID = app.PID;
    return element;
}

std::string AXDriver::Shown(int id) {
    const auto entry = registry->Get(id);
    if (!entry || entry->Role.empty()) return "";
    const auto role = RoleWord({.Role = entry->Role});
    return entry->Name.empty() ? role : role + " " + QuoteClipped(entry->Name, 80);
}

std::optional<bool> AXDriver::IsPassword(int id) {
    const auto entry = registry->Get(id);
    if (!entry) return std::nullopt;
    base::Context ctx;
    const auto info = AXReader{ctx, *ports.Accessibility, *registry}.Info(entry->Object);
    return info.Readable() ? std::optional(info.Secure()) : std::nullopt;
}

std::string AXDriver::State(base::Context& ctx, const AXApp& app, const std::vector<int>& ids) {
    AXReader reader{ctx, *ports.Accessibility, *registry};
    const auto root = ports.Accessibility->Application(app.PID);
    if (!root) return "gone";
    std::string state;
    reader.Each(root->List(ctx, AXList::Windows), [&](const AXRef& window, const AXInfo& info) {
        if (!info.Hidden) state += fmt::format("w{}:{};c{};", window->Hash(), info.Title, info.ChildCount);
        return true;
    });
    if (auto focused = root->Linked(ctx, AXLink::FocusedElement)) state += fmt::format("f{};", focused->Hash());
    for (int id : ids)
        if (auto entry = registry->Get(id))
            state += fmt::format("v{}={};", id, reader.ValueNow(entry->Object, watchedCharacters));
    return state;
}

Readiness AXDriver::Ready(base::Context& ctx, const AXApp& app) {
    AXReader reader{ctx, *ports.Accessibility, *registry};
    const auto root = ports.Accessibility->Application(app.PID);
    if (!root || reader.Info(root).Role.empty()) {
        const auto windows = ports.Display->Windows().value_or(std::vector<Window>{});
        return {.HasWindow = std::ranges::count(windows, app.PID, &Window::OwnerPID) > 0};
    }
    Readiness readiness{.Answers = true};
    reader.Each(root->List(ctx, AXList::Windows), [&](const AXRef&, const AXInfo& info) {
        readiness.HasWindow = info.Readable() && !info.Hidden && !info.Minimized;
        return !readiness.HasWindow;
    });
    return readiness;
}

base::Result<> AXDriver::Quit(const AXApp& app) {
    if (!ports.Applications->Quit(app.PID)) return base::Error(app.Name + " could not be asked to quit");
    return {};
}

bool AXDriver::Alive(const AXApp& app) { return ports.Applications->Alive(app.PID); }
int AXDriver::FrontPID() { return ports.Applications->FrontPID(); }

base::Result<> AXDriver::Activate(base::Context& ctx, int pid) {
    const auto root = ports.Accessibility->Application(pid);
    if (!root) return base::Error(fmt::format("no application {}", pid));
    const auto code = root->Set(ctx, AXFlag::Frontmost);
    if (code != AXCode::Done) return AXFailure("it could not be put in front", code);
    return {};
}

bool AXDriver::ActivateNamed(base::Context& ctx, std::string_view name) {
    const auto app = FindRunning(*ports.Applications, name);
    return app && Activate(ctx, app->PID);
}

}  // namespace screen
