// Setting a tab up, and following what the browser says of it.
#include <fmt/format.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/tab/scripts.h"
#include "assistant/browser/tab/tab_core.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr std::string_view personWorld = "kovo-person";
constexpr std::size_t longestReport = 2u << 20, longestAddress = 8000, mostFrames = 2000;

// Without waiting: a target that is held at its start answers nothing until it runs.
void prepare(Session& session, bool sealed) {
    session.Tell("Page.enable");
    // A call between browsers looks up the names that the page gives it, past the proxy.
    if (sealed)
        session.Tell(
            "Page.addScriptToEvaluateOnNewDocument",
            {{"source", "delete globalThis.RTCPeerConnection; delete globalThis.webkitRTCPeerConnection"},
             {"runImmediately", true}});
    session.Tell("Runtime.enable");  // without it, a binding is missing in the next document
    session.Tell("Runtime.addBinding", {{"name", "kovoTell"}, {"executionContextName", personWorld}});
    session.Tell("Runtime.addBinding", {{"name", "kovoAskLocation"}});
    session.Tell("Page.addScriptToEvaluateOnNewDocument",
                 {{"source", scripts::person}, {"worldName", personWorld}, {"runImmediately", true}});
    session.Tell("Page.addScriptToEvaluateOnNewDocument", {{"source", scripts::location}});
    session.Tell("Page.setInterceptFileChooserDialog", {{"enabled", true}});
    session.Tell("Target.setAutoAttach",
                 {{"autoAttach", true}, {"waitForDebuggerOnStart", true}, {"flatten", true}});
}

std::string bounded(std::string_view said, std::size_t runes) {
    return std::string(text::CutRunes(said, runes));
}

}  // namespace

std::string ShortID(const std::string& tab) { return tab.substr(0, 8); }

TabCore::TabCore(TabOrigin origin, std::string owner, std::shared_ptr<Marks> marks, TabHooks hooks)
    : Origin(std::move(origin)),
      Hooks(std::move(hooks)),
      Parts(std::make_shared<PageCore>(Origin.Connection, Origin.Session, Origin.ID, std::move(marks))),
      Control({.TaskRunning = [this] { return Hooks.TaskRunning(Owner()); },
               .Showing =
                   [this] {
                       std::lock_guard lock(Mutex);
                       return fmt::format("{} ({})", text::Quote(Info.Title), Info.URL);
                   },
               .Passed =
                   [this](ControlChange change) {
                       change.Session = Owner();
                       change.Tab = Origin.ID;
                       Hooks.Passed(change);
                   },
               .Changed = Hooks.Changed},
              Parts->HeldByPerson),
      Input(std::make_shared<InputQueue>(Origin.Connection, Origin.Session)),
      Info{.ID = Origin.ID, .Short = ShortID(Origin.ID), .Owner = std::move(owner), .Opener = Origin.Opener} {}

void TabCore::SetUp(const std::string& scheme) {
    auto& session = Parts->Session;
    prepare(session, Origin.Sealed);
    session.Tell("Inspector.enable");
    // A tab behind another one draws nothing: frame callbacks and screenshots would hang.
    session.Tell("Emulation.setFocusEmulationEnabled", {{"enabled", true}});
    ApplyViewport();
    SetScheme(scheme);
    session.Tell("Runtime.runIfWaitingForDebugger", {},
                 [self = shared_from_this()](Answer) { self->Ready.Close(); });
}

void TabCore::SetUpFrame(const std::string& id) {
    Session session(Origin.Connection, id);
    prepare(session, Origin.Sealed);
    session.Tell("Runtime.runIfWaitingForDebugger");
}

void TabCore::Close(const base::Error& why) {
    Parts->Close(why);
    Ready.Close();
    Control.Release("the tab was closed");
}

base::Result<> TabCore::AwaitReady(base::Context& ctx) {
    base::Context limited(ctx, 30s);
    if (const auto ended = Ready.Pop(limited); !ended.error().Is(base::ErrClosed)) return ended.error();
    if (const auto why = Parts->Session.Obstacle(); why && IsGone(*why)) return *why;
    return {};
}

void TabCore::TakeTarget(const json::Value& info) {
    {
        std::lock_guard lock(Mutex);
        if (const auto url = TextAt(info, "url"); !url.empty()) Info.URL = bounded(url, longestAddress);
        Info.Title = bounded(TextAt(info, "title"), 300);
    }
    Hooks.Changed();
}

void TabCore::Take(const Event& event) {
    const bool isOwn = event.Session == Origin.Session;
    const ScriptPlace place{event.Session, IntAt(event.Params, "executionContextId")};
    if (event.Method == "Runtime.bindingCalled") {
        const auto payload = json::Text(json::Find(event.Params, "payload"));
        if (TextAt(event.Params, "name") == "kovoAskLocation") return takeLocationRequest(place);
        if (payload.size() <= longestReport) takeReport(place, json::Parse(payload).value_or(json::Value()));
        return;
    }
    if (event.Method == "Runtime.consoleAPICalled" || event.Method == "Runtime.exceptionThrown") return;
    if (event.Method == "Page.frameAttached" && !isOwn) {
        std::lock_guard lock(Mutex);
        if (ForeignFrames.size() < mostFrames) ForeignFrames.insert(TextAt(event.Params, "frameId"));
    }
    // The tab's own facts first: a caller whom the page wakes asks for them.
    if (takePrompt(event)) Hooks.Changed();
    if (!isOwn) return;
    takeNavigation(event);
    Parts->Take(event);
}

void TabCore::takeNavigation(const Event& event) {
    const auto& frame = At(event.Params, "frame");
    const bool committed = event.Method == "Page.frameNavigated" && TextAt(frame, "id") == Origin.ID;
    const bool isMain = TextAt(event.Params, "frameId") == Origin.ID;
    const bool moved = isMain && event.Method == "Page.navigatedWithinDocument";
    std::unique_lock lock(Mutex);
    if (committed) {
        const auto failed = TextAt(frame, "unreachableUrl");
        Info.URL = bounded(failed.empty() ? TextAt(frame, "url") + TextAt(frame, "urlFragment") : failed,
                           longestAddress);
        Info.Favicon = Selection = "";
        Info.Crashed = Info.Editing = false;
        Info.Picker.reset();
        Info.FileChooser.reset();
        ForeignFrames.clear();
    } else if (moved) {
        Info.URL = bounded(TextAt(event.Params, "url"), longestAddress);
    } else if (isMain &&
               (event.Method == "Page.frameStartedLoading" || event.Method == "Page.frameStoppedLoading")) {
        Info.Loading = event.Method == "Page.frameStartedLoading";
    } else if (event.Method == "Inspector.targetCrashed" ||
               event.Method == "Inspector.targetReloadedAfterCrash") {
        Info.Crashed = event.Method == "Inspector.targetCrashed";
        Info.Loading = false;
        Info.Dialog.reset();
    } else {
        return;
    }
    const auto [owner, url] = std::pair(Info.Owner, Info.URL);
    lock.unlock();
    if (committed || moved) Control.Log("went to " + bounded(url, 200));
    // Again at the end: while the page moves to another process, the browser may refuse to tell.
    if (committed || moved || event.Method == "Page.frameStoppedLoading") readHistory();
    Hooks.Used(owner);
    Hooks.Changed();
}

void TabCore::readHistory() {
    Parts->Session.Tell("Page.getNavigationHistory", {}, [self = shared_from_this()](Answer history) {
        if (!history) return;
        {
            std::lock_guard lock(self->Mutex);
            const int at = IntAt(*history, "currentIndex");
            self->Info.CanBack = at > 0;
            self->Info.CanForward = at + 1 < std::ssize(ListAt(*history, "entries"));
        }
        self->Hooks.Changed();
    });
}

// Of person.js.
void TabCore::takeReport(const ScriptPlace& from, const json::Value& report) {
    const auto type = TextAt(report, "type");
    const auto name = TextAt(report, "name");
    if (type == "pressed") return Control.Log("clicked " + text::Quote(name));
    if (type == "typed")
        return Control.Log(name.empty() ? "typed in a field" : "typed in " + text::Quote(name));
    if (type == "picker") return takePicker(from, report);
    if (!report.is_object() || (type == "context" && !PersonActedLately())) return;

    auto message = report.get_object();
    message["tab"] = Origin.ID;
    std::unique_lock lock(Mutex);
    if (type == "cursor") {
        const auto cursor = bounded(TextAt(report, "cursor"), 40);
        if (std::exchange(Info.Cursor, cursor) == cursor) return;
    } else if (type == "selection") {
        Selection = TextAt(report, "text");
    } else if (type == "context") {
        message["x"] = PressX;
        message["y"] = PressY;
    } else {
        if (type == "editing") Info.Editing = FlagAt(report, "editing");
        if (type == "head") Info.Favicon = TextAt(report, "icon");
        if (type == "head") Info.Title = TextAt(report, "title");
        lock.unlock();
        return Hooks.Changed();
    }
    lock.unlock();
    Hooks.Publish(Owner(), std::move(message));
}

}  // namespace browser
