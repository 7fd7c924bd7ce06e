// What a page asks of the person: a dialog, a file, a picker, their position.
#include <fmt/format.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/tab/tab_core.h"
#include "base/files/files.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;

// Limits a dialog's message and its default prompt, each on its own.
constexpr std::size_t longestMessage = 2000;

// Wakes the script that waits in the asker's context. The event carries no verdict: AnswerLocation
// sets the browser's permission before it sends this.
void letLocationRequestGo(Connection& connection, const ScriptPlace& asker) {
    connection.Send(
        asker.Session, "Runtime.evaluate",
        {{"expression", "dispatchEvent(new Event('kovo-location-answered'))"}, {"contextId", asker.Context}});
}

// Shows the first asker that still waits, or clears the question when none is left. The caller
// holds Mutex.
void showNextAsker(TabCore& tab) {
    tab.Info.LocationAsk.reset();
    if (!tab.LocationAskers.empty()) tab.Info.LocationAsk = {tab.LocationAskers.begin()->second};
}

}  // namespace

// Whether the tab shows something else now.
bool TabCore::takePrompt(const Event& event) {
    const auto& params = event.Params;
    // PersonActedLately locks Mutex itself, so it has to be asked before the lock below. A chooser
    // that opens without a recent act of the person falls through to the last branch and changes
    // nothing.
    const bool forPerson = event.Method == "Page.fileChooserOpened" && PersonActedLately();
    std::lock_guard lock(Mutex);
    if (event.Method == "Page.javascriptDialogOpening") {
        const auto said = [&](auto key) {
            return std::string(text::CutRunes(TextAt(params, key), longestMessage));
        };
        Info.Dialog = {TextAt(params, "type"), said("message"), said("defaultPrompt")};
    } else if (event.Method == "Page.javascriptDialogClosed") {
        // Also covers a dialog that closed without AnswerDialog.
        Info.Dialog.reset();
    } else if (forPerson) {
        Info.FileChooser = {TextAt(params, "mode") == "selectMultiple"};
        ChooserSession = event.Session;
        ChooserNode = IntAt(params, "backendNodeId");  // the input may be in no document
    } else if (event.Method == "Runtime.executionContextCreated") {
        const auto& world = At(params, "context");
        // Only a frame's default world is noted. A location request from any other context finds
        // no origin and is let go without a question.
        if (FlagAt(At(world, "auxData"), "isDefault"))
            Origins[{event.Session, IntAt(world, "id")}] = TextAt(world, "origin");
        return false;
    } else if (event.Method == "Runtime.executionContextDestroyed" ||
               event.Method == "Runtime.executionContextsCleared") {
        // The cleared event names no context, and 0 then matches all contexts of its session.
        const int context = IntAt(params, "executionContextId");
        const auto went = [&](const auto& each) {
            return each.first.Session == event.Session && (context == 0 || each.first.Context == context);
        };
        std::erase_if(Origins, went);
        // The panel needs news only if one of those gone was waiting for a location answer.
        if (std::erase_if(LocationAskers, went) == 0) return false;
        showNextAsker(*this);
    } else {
        return false;
    }
    return true;
}

// Shows a picker that a page script reports. The report is dropped if it does not read as a Picker
// or if the person has not acted lately, so a page cannot raise one by itself.
void TabCore::takePicker(const ScriptPlace& from, const json::Value& report) {
    auto picker = json::Read<Picker>(json::Write(report));
    if (!picker || !PersonActedLately()) return;
    {
        std::lock_guard lock(Mutex);
        // A fresh number for each picker lets Pick recognise an answer meant for an earlier one.
        picker->ID = ++LastPicker;
        // With this flag the place is relative to the last mouse press: a press at 200,150 and a
        // reported 5,10 put the picker at 205,160.
        if (FlagAt(report, "pointer")) {
            picker->X += PressX;
            picker->Y += PressY;
        }
        Info.Picker = std::move(*picker);
        // Pick must later call back into the very context that reported the picker.
        PickerPlace = from;
    }
    Hooks.Changed();
}

// Queues a page's request for the position and shows it if no other question is up. Nothing is
// returned to the page here; it hears through letLocationRequestGo.
void TabCore::takeLocationRequest(const ScriptPlace& from) {
    std::unique_lock lock(Mutex);
    // The browser's word on who asks, not the page's.
    const auto origin = Origins.find(from);
    // Unknown contexts, origins that are neither http nor https, and origins already answered are
    // released at once. Whether that answer was yes or no does not matter here, as the browser
    // holds the permission.
    if (origin == Origins.end() || !origin->second.starts_with("http") ||
        LocationAnswers.contains(origin->second))
        return letLocationRequestGo(*Origin.Connection, from);
    LocationAskers[from] = origin->second;
    // Further askers wait in LocationAskers until AnswerLocation or the end of a context brings
    // them forward.
    if (!Info.LocationAsk) showNextAsker(*this);
    lock.unlock();
    Hooks.Changed();
}

void TabCore::SetPosition(const Position& position) {
    const json::Object where{
        {"latitude", position.Latitude}, {"longitude", position.Longitude}, {"accuracy", position.Accuracy}};
    Parts->Session.Tell("Emulation.setGeolocationOverride", where);
}

std::optional<Dialog> Tab::PendingDialog() const {
    std::lock_guard lock(core->Mutex);
    return core->Info.Dialog;
}

base::Result<> Tab::AnswerDialog(base::Context& ctx, bool accept, const std::string& promptText) {
    json::Object answer{{"accept", accept}};
    // An empty text is left out of the command rather than sent as an empty answer.
    if (!promptText.empty()) answer["promptText"] = promptText;
    {
        // Before the answer: the page may show the next one at once.
        std::lock_guard lock(core->Mutex);
        core->Info.Dialog.reset();
    }
    core->Control.Log(accept ? "accepted a dialog" : "dismissed a dialog");
    core->Hooks.Changed();
    const auto answered =
        core->Parts->Session.CallAnyway(ctx, "Page.handleJavaScriptDialog", std::move(answer));
    // ErrDialog is no failure here, since the answer may let the page raise its next dialog.
    if (!answered && !answered.error().Is(ErrDialog)) return answered.error();
    return {};
}

// Applies the person's choice to the picker with this id. The picker is taken out of Info first,
// so a second answer with the same id does nothing, even if the first was cancelled or refused.
base::Result<> Tab::Pick(base::Context& ctx, int id, int index, const std::string& value, bool cancel) {
    std::unique_lock lock(core->Mutex);
    if (!core->Info.Picker || core->Info.Picker->ID != id) return {};  // the page has gone on
    const auto picker = *std::exchange(core->Info.Picker, std::nullopt);
    const auto place = core->PickerPlace;
    lock.unlock();
    core->Hooks.Changed();
    if (cancel) return {};

    const base::Error refused("that option cannot be chosen");
    const bool isList = picker.Kind == "select";
    // Only a select has options to check against: with three of them, -1 and 3 are refused. For
    // other kinds the index is passed on unchecked and the value counts.
    if (isList && (index < 0 || index >= std::ssize(picker.Options) || picker.Options[index].Disabled))
        return refused;
    core->PersonActs();
    json::Object call{{"functionDeclaration", "(index, value) => kovoPick({index, value})"},
                      {"executionContextId", place.Context},
                      {"returnByValue", true}};
    // The value travels as an argument and not as part of the script's text, so quotes in it need
    // no escaping.
    call["arguments"] = json::Array{json::Object{{"value", index}}, json::Object{{"value", value}}};
    const auto picked =
        TRY(Session(core->Origin.Connection, place.Session).Call(ctx, "Runtime.callFunctionOn", call));
    // kovoPick has the last word, as the page may have changed since the picker was shown.
    if (!FlagAt(At(picked, "result"), "value")) return refused;
    core->Control.Log(isList ? "chose an option" : "set a " + picker.Kind + " field");
    return {};
}

base::Result<> Tab::ChooseFiles(base::Context& ctx, const std::vector<std::string>& paths) {
    std::unique_lock lock(core->Mutex);
    // Taken out at once, so a second call for the same chooser gets the error below.
    const auto chooser = std::exchange(core->Info.FileChooser, std::nullopt);
    if (!chooser) return base::Error("the page is not asking for a file");
    // Session and node are copied under the lock, because the next chooser event overwrites both.
    Session session(core->Origin.Connection, core->ChooserSession);
    json::Object call{{"backendNodeId", core->ChooserNode}};
    lock.unlock();
    core->Hooks.Changed();
    // No paths means that the person cancelled.
    if (paths.empty()) return {};

    json::Array chosen;
    for (const auto& path : paths) {
        TRY(files::Stat(path));  // the browser takes a missing path for an empty file
        chosen.emplace_back(path);
        // Given two paths for a field that takes one, only the first is checked and sent.
        if (!chooser->Multiple) break;
    }
    core->Control.Log(fmt::format("chose {} file(s)", chosen.size()));
    call["files"] = std::move(chosen);
    TRY(session.Call(ctx, "DOM.setFileInputFiles", std::move(call)));
    return {};
}

// Answers for a whole origin, not for a single request: the position is fetched if allowed, then
// the permission is set, and only then are the waiting scripts woken, so that they meet the new
// permission.
base::Result<> Tab::AnswerLocation(base::Context& ctx, bool allow) {
    std::unique_lock lock(core->Mutex);
    if (!core->Info.LocationAsk) return {};
    const auto origin = core->Info.LocationAsk->Origin;
    // Owner locks Mutex again below, so it must be released here.
    lock.unlock();

    const auto located = allow ? core->Hooks.GivePosition(ctx, Owner()) : base::Result<>();
    // A yes without a position becomes "denied".
    json::Object permission{{"setting", allow && located ? "granted" : "denied"},
                            {"origin", origin},
                            {"browserContextId", core->Origin.Context}};
    permission["permission"] = json::Object{{"name", "geolocation"}};
    const auto set =
        Session(core->Origin.Connection, "").Call(ctx, "Browser.setPermission", std::move(permission));

    lock.lock();
    // Remembered only if every step worked; otherwise the origin's next request brings the
    // question up again.
    if (located && set) core->LocationAnswers[origin] = allow;
    // Includes askers of this origin that arrived while the lock was open.
    std::erase_if(core->LocationAskers, [&](const auto& asker) {
        if (asker.second == origin) letLocationRequestGo(*core->Origin.Connection, asker.first);
        return asker.second == origin;
    });
    showNextAsker(*core);
    lock.unlock();
    core->Control.Log(allow ? "shared their location" : "did not share their location");
    core->Hooks.Changed();
    // A failure to set the permission is reported ahead of a failure to find the position.
    return set ? located : set.error();
}

// Cuts at the comma and trims both halves, so "52.52, 13.40" gives latitude 52.52 and longitude
// 13.4. The text has no accuracy, so 50 metres is filled in. A missing comma or a half that is no
// number is an error.
base::Result<Position> ParsePosition(std::string_view said) {
    const auto parts = text::Cut(said, ",");
    const auto latitude = parts ? text::Parse<double>(text::Trim(parts->first)) : std::nullopt;
    const auto longitude = parts ? text::Parse<double>(text::Trim(parts->second)) : std::nullopt;
    if (!latitude || !longitude) return base::Error(text::Quote(said) + " is not latitude,longitude");
    return Position{*latitude, *longitude, 50};
}

}  // namespace browser
