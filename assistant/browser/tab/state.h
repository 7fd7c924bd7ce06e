// The browser as its panel gets to see it, and what the person sends back.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "assistant/browser/install/progress.h"
#include "base/json/json.h"

namespace browser {

// The size a page is laid out for. TabCore::ApplyViewport compares whole values, so a new field
// here also takes part in deciding whether the browser is told again.
struct Viewport {
    int Width = 1280, Height = 800;
    // Device pixels for each CSS pixel: a width of 390 at scale 2 is drawn 780 pixels wide.
    double Scale = 1;
    bool Mobile = false;
    // Zero means not given: ApplyViewport raises each to at least the viewport's own width or
    // height.
    int ScreenWidth = 0, ScreenHeight = 0;
    bool operator==(const Viewport&) const = default;
};
// Ties each JSON name to a member. The argument only selects the overload and is never read. A
// member that is not listed does not cross to the panel, and the names must match what the panel
// uses.
constexpr auto JsonFields(const Viewport&) {
    return json::Fields{
        json::Field("width", &Viewport::Width),
        json::Field("height", &Viewport::Height),
        json::Field("scale", &Viewport::Scale),
        json::Field("mobile", &Viewport::Mobile),
        json::Field("screenWidth", &Viewport::ScreenWidth),
        json::Field("screenHeight", &Viewport::ScreenHeight),
    };
}

// A JavaScript dialog that the page has open. TabCore::takePrompt fills it and Tab::AnswerDialog
// removes it.
struct Dialog {
    std::string Type;  // "alert", "confirm", "prompt" or "beforeunload"
    // Both are cut to a fixed length before they get here, so they may be shorter than what the
    // page said.
    std::string Message, DefaultPrompt;
};
constexpr auto JsonFields(const Dialog&) {
    return json::Fields{
        json::Field("type", &Dialog::Type),
        json::Field("message", &Dialog::Message),
        json::Field("defaultPrompt", &Dialog::DefaultPrompt),
    };
}

// Tells the panel only that a file is wanted. The session and node that the files go to stay in
// TabCore for Tab::ChooseFiles.
struct FileChooser {
    // When false, ChooseFiles uses the first path and ignores the rest.
    bool Multiple = false;
};
constexpr auto JsonFields(const FileChooser&) {
    return json::Fields{json::Field("multiple", &FileChooser::Multiple)};
}

struct PickerOption {
    std::string Label;
    // Tab::Pick refuses such an option even if the panel sends its index.
    bool Disabled = false;
    std::string Group;
};
constexpr auto JsonFields(const PickerOption&) {
    return json::Fields{
        json::Field("label", &PickerOption::Label),
        json::Field("disabled", &PickerOption::Disabled),
        json::Field("group", &PickerOption::Group),
    };
}

// The list of a select, or the picker of a date, time or colour field: the panel draws them.
struct Picker {
    // Given by TabCore::takePicker, which overwrites anything the page put here. The panel sends
    // it back so that a late answer cannot hit a newer picker.
    int ID = 0;
    std::string Kind;  // "select", or the field's type
    // Where the panel draws it. takePicker has already added the point of the last mouse press if
    // the report asked for that.
    double X = 0, Y = 0, W = 0, H = 0;
    std::string Value, Min, Max, Step;
    // Indexes sent to Tab::Pick count from 0 in this order, disabled options included.
    std::vector<PickerOption> Options;
    // An index into Options; -1 points at none.
    int Selected = -1;
};
constexpr auto JsonFields(const Picker&) {
    return json::Fields{
        json::Field("id", &Picker::ID),
        json::Field("kind", &Picker::Kind),
        json::Field("x", &Picker::X),
        json::Field("y", &Picker::Y),
        json::Field("w", &Picker::W),
        json::Field("h", &Picker::H),
        json::Field("value", &Picker::Value),
        json::Field("min", &Picker::Min),
        json::Field("max", &Picker::Max),
        json::Field("step", &Picker::Step),
        json::Field("options", &Picker::Options),
        json::Field("selected", &Picker::Selected),
    };
}

// A question whether a site may know the position. One is shown at a time, while others wait in
// TabCore.
struct LocationAsk {
    // As the browser reported it for the asking context; the answer then holds for all askers of
    // this origin.
    std::string Origin;
};
constexpr auto JsonFields(const LocationAsk&) {
    return json::Fields{json::Field("origin", &LocationAsk::Origin)};
}

// Who has the tab at the moment. Tab::Info fetches it anew from Control for each copy it hands
// out.
struct ControlInfo {
    std::string Holder;  // "user" while the person holds the tab, else "agent"
    bool Explicit = false;
    std::string Title, Reason;
    // Written to JSON only when set, so the panel must cope without it.
    std::optional<base::Time> Since;
    bool AgentUsing = false, AgentWaiting = false;
};
constexpr auto JsonFields(const ControlInfo&) {
    return json::Fields{
        json::Field("holder", &ControlInfo::Holder),
        json::Field("explicit", &ControlInfo::Explicit),
        json::Field("title", &ControlInfo::Title),
        json::Field("reason", &ControlInfo::Reason),
        json::Field("since", &ControlInfo::Since, json::WhenSet),
        json::Field("agentUsing", &ControlInfo::AgentUsing),
        json::Field("agentWaiting", &ControlInfo::AgentWaiting),
    };
}

// What the panel knows of one tab. TabCore keeps the live one under its Mutex, and Tab::Info
// returns a copy that no longer changes.
struct TabInfo {
    std::string ID, Short, URL, Title, Favicon;
    bool Loading = false, CanBack = false, CanForward = false;
    std::string Owner, Opener;
    bool Crashed = false;
    // Empty while the page asks for nothing, and then left out of the JSON. The type is spelled
    // with its namespace because the member of the same name hides it inside this struct.
    std::optional<browser::Dialog> Dialog;
    std::optional<browser::FileChooser> FileChooser;
    std::optional<browser::Picker> Picker;
    // "fit" follows the panel's size. Tab::SetDevice also falls back to it for a name it does not
    // know.
    std::string Device = "fit";
    // The size chosen by ApplyViewport, from the device or the panel; a value set elsewhere is
    // overwritten there.
    browser::Viewport Viewport;
    ControlInfo Control;
    std::string Cursor;
    bool Editing = false;
    // Holds the first of the waiting askers and is replaced by the next once that one is answered
    // or its context ends.
    std::optional<browser::LocationAsk> LocationAsk;
};
constexpr auto JsonFields(const TabInfo&) {
    return json::Fields{
        json::Field("id", &TabInfo::ID),
        json::Field("short", &TabInfo::Short),
        json::Field("url", &TabInfo::URL),
        json::Field("title", &TabInfo::Title),
        json::Field("favicon", &TabInfo::Favicon),
        json::Field("loading", &TabInfo::Loading),
        json::Field("canBack", &TabInfo::CanBack),
        json::Field("canForward", &TabInfo::CanForward),
        json::Field("owner", &TabInfo::Owner),
        json::Field("opener", &TabInfo::Opener),
        json::Field("crashed", &TabInfo::Crashed),
        json::Field("dialog", &TabInfo::Dialog, json::WhenSet),
        json::Field("fileChooser", &TabInfo::FileChooser, json::WhenSet),
        json::Field("picker", &TabInfo::Picker, json::WhenSet),
        json::Field("device", &TabInfo::Device),
        json::Field("viewport", &TabInfo::Viewport),
        json::Field("control", &TabInfo::Control),
        json::Field("cursor", &TabInfo::Cursor),
        json::Field("editing", &TabInfo::Editing),
        json::Field("locationAsk", &TabInfo::LocationAsk, json::WhenSet),
    };
}

// One download as the panel lists it, matched to its tab by ID text and not by pointer, so it can
// outlast the tab.
struct Download {
    std::string GUID, URL, Name, Path;
    std::string State;  // "inProgress", "completed" or "canceled"
    // Bytes in 64 bits, since an int would overflow just above 2 GB, at 2,147,483,647.
    std::int64_t Received = 0, Total = 0;
    std::string Tab;
    base::Time Started;
    std::string Context{};  // the browser's, of the chat that is told of its end: the tab may have closed
};
// Context is not listed, so it never reaches the panel.
constexpr auto JsonFields(const Download&) {
    return json::Fields{
        json::Field("guid", &Download::GUID),       json::Field("url", &Download::URL),
        json::Field("name", &Download::Name),       json::Field("path", &Download::Path),
        json::Field("state", &Download::State),     json::Field("received", &Download::Received),
        json::Field("total", &Download::Total),     json::Field("tab", &Download::Tab),
        json::Field("started", &Download::Started),
    };
}

// The whole picture for the panel in one message, rather than a change to an earlier one.
struct State {
    // Goes out with the other fields and marks the message's kind.
    std::string Type = "state";
    std::string Status;  // "stopped", "starting", "ready", "restarting" or "failed"
    std::string Error;
    EngineState Engine;
    std::vector<TabInfo> Tabs;
    std::vector<Download> Downloads;
    std::string Watching, Follow;
    std::map<std::string, std::string> AgentTabs;  // by chat
};
constexpr auto JsonFields(const State&) {
    return json::Fields{
        json::Field("type", &State::Type),           json::Field("status", &State::Status),
        json::Field("error", &State::Error),         json::Field("engine", &State::Engine),
        json::Field("tabs", &State::Tabs),           json::Field("downloads", &State::Downloads),
        json::Field("watching", &State::Watching),   json::Field("follow", &State::Follow),
        json::Field("agentTabs", &State::AgentTabs),
    };
}

// A mouse event from the panel. Tab::Mouse forwards it nearly unchanged, and a press also counts
// as an act of the person.
struct MouseInput {
    std::string Type;  // "mousePressed", "mouseReleased", "mouseMoved" or "mouseWheel"
    double X = 0, Y = 0;
    // May be empty, as for a move: Tab::Mouse then works it out from Buttons, so that 2 becomes
    // "right".
    std::string Button;
    // Buttons is a mask of those held: 1 left, 2 right, 4 middle.
    int Buttons = 0, ClickCount = 0, Modifiers = 0;
    // Summed when wheel turns wait behind a slow page. They must stay doubles, because the merge
    // reads them as such.
    double DeltaX = 0, DeltaY = 0;
};
constexpr auto JsonFields(const MouseInput&) {
    return json::Fields{
        json::Field("type", &MouseInput::Type),
        json::Field("x", &MouseInput::X),
        json::Field("y", &MouseInput::Y),
        json::Field("button", &MouseInput::Button),
        json::Field("buttons", &MouseInput::Buttons),
        json::Field("clickCount", &MouseInput::ClickCount),
        json::Field("modifiers", &MouseInput::Modifiers),
        json::Field("deltaX", &MouseInput::DeltaX),
        json::Field("deltaY", &MouseInput::DeltaY),
    };
}

// A key event from the panel. Every type but "keyUp" counts as an act of the person.
struct KeyInput {
    std::string Type;  // "keyDown", "rawKeyDown" or "keyUp"
    std::string Key, Code;
    // Sent to the browser as the Windows virtual key code, whatever the platform.
    int KeyCode = 0;
    std::string Text;
    int Modifiers = 0, Location = 0;
    bool Repeat = false;
    // Editing commands that the browser carries out along with the key.
    std::vector<std::string> Commands;
};
constexpr auto JsonFields(const KeyInput&) {
    return json::Fields{
        json::Field("type", &KeyInput::Type),         json::Field("key", &KeyInput::Key),
        json::Field("code", &KeyInput::Code),         json::Field("keyCode", &KeyInput::KeyCode),
        json::Field("text", &KeyInput::Text),         json::Field("modifiers", &KeyInput::Modifiers),
        json::Field("location", &KeyInput::Location), json::Field("repeat", &KeyInput::Repeat),
        json::Field("commands", &KeyInput::Commands),
    };
}

}  // namespace browser
