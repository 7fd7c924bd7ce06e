/*
 * Carries out what a viewer of the browser asks, and packs the pictures sent to it. A message's
 * type is looked up in one table, which gives its lane, whether it needs a tab and the function to
 * run. LaneOf only tells the lane; keeping to it is up to the caller. BrowserCommand finds the
 * tab, runs the function under a time limit and gives back the reply to send, if there is one. The
 * functions share one record, made for that single call, and leave a reply there.
 */
#include "desktop/ui/computer/browser_commands.h"

#include <algorithm>

namespace ui {
namespace {

using enum CommandLane;

constexpr std::chrono::seconds commandLimit{30};

// Holds references, so it must not outlive the call of BrowserCommand that made it. Tab may be
// null for a command that needs none; the others use it unchecked, as BrowserCommand turns them
// away first when there is no tab.
struct asked {
    base::Context& Ctx;
    browser::Host& Host;
    browser::Subscriber& Viewer;
    const BrowserClientMsg& Message;
    browser::TabPtr Tab;
    std::optional<std::string> Reply{};
};

base::Result<> follow(asked& it) {
    if (it.Message.Follow) it.Viewer.Follow(*it.Message.Follow);
    return {};
}

// Goes on to follow, so one message can set both.
base::Result<> setPanel(asked& it) {
    if (it.Message.Panel) it.Viewer.SetPanel(*it.Message.Panel);
    return follow(it);
}

base::Result<> watch(asked& it) {
    it.Viewer.Watch(it.Tab->ID());
    return {};
}

base::Result<> setScheme(asked& it) {
    it.Host.SetColorScheme(it.Message.Mode);
    return {};
}

// The same Mode field carries the color scheme in one command and the device in this one.
base::Result<> setDevice(asked& it) { return it.Tab->SetDevice(it.Ctx, it.Message.Mode); }

base::Result<> openNew(asked& it, const std::string& address) {
    const auto tab = TRY(it.Host.NewTabFor(it.Ctx, address, it.Viewer.Session()));
    // A tab opened in the background leaves the viewer watching the one it had.
    if (!it.Message.Background) it.Viewer.Watch(tab->ID());
    return {};
}

base::Result<> newTab(asked& it) { return openNew(it, browser::Destinations(it.Message.URL).front().URL); }

base::Result<> closeTab(asked& it) { return it.Host.CloseTab(it.Ctx, it.Tab->ID()); }

// Steering a tab takes it from the agent, as a click in it does.
browser::Tab& steered(asked& it) {
    it.Tab->Control().UserInput();
    return *it.Tab;
}

base::Result<> navigate(asked& it) {
    // Where the agent only looks at a file, no site can be reached.
    const auto address = browser::Destinations(it.Message.Input).front().URL;
    // Checked before steered, so that a sealed tab is neither taken from the agent nor moved when
    // a site is asked for: the site opens in a new tab, and only a file opens in this one.
    if (it.Tab->Sealed() && !browser::FilePath(address)) return openNew(it, address);
    steered(it).StartNavigate(it.Message.Input);
    return {};
}

base::Result<> reload(asked& it) { return steered(it).Reload(it.Ctx); }
base::Result<> back(asked& it) { return steered(it).History(it.Ctx, -1); }
base::Result<> forward(asked& it) { return steered(it).History(it.Ctx, 1); }

base::Result<> stopLoading(asked& it) {
    TRY(steered(it).Page().Call(it.Ctx, "Page.stopLoading"));
    return {};
}

base::Result<> key(asked& it) {
    if (it.Message.Key) it.Tab->Key(*it.Message.Key);
    return {};
}

base::Result<> insertText(asked& it) {
    it.Tab->InsertText(it.Message.Text);
    return {};
}

base::Result<> mouse(asked& it) {
    if (it.Message.Mouse) it.Tab->Mouse(*it.Message.Mouse);
    return {};
}

base::Result<> take(asked& it) {
    it.Tab->Control().Take();
    return {};
}

base::Result<> handBack(asked& it) {
    it.Tab->Control().Release("handed the tab back");
    return {};
}

base::Result<> copy(asked& it) {
    it.Reply = json::Write(BrowserClipboardReply{it.Tab->ID(), it.Tab->Selection()});
    return {};
}

base::Result<> pick(asked& it) {
    return it.Tab->Pick(it.Ctx, it.Message.Picker, it.Message.Index, it.Message.Text, it.Message.Cancel);
}

base::Result<> chooseFiles(asked& it) { return it.Tab->ChooseFiles(it.Ctx, it.Message.Paths); }
base::Result<> answerLocation(asked& it) { return it.Tab->AnswerLocation(it.Ctx, it.Message.Accept); }

base::Result<> answerDialog(asked& it) {
    return it.Tab->AnswerDialog(it.Ctx, it.Message.Accept, it.Message.Text);
}

base::Result<> suggest(asked& it) {
    std::vector<std::string> folders;
    if (!it.Message.Folder.empty()) folders.push_back(it.Message.Folder);
    it.Reply = json::Write(
        BrowserSuggestionsReply{it.Message.Input, browser::Destinations(it.Message.Input, folders)});
    return {};
}

base::Result<> start(asked& it) {
    (void)it.Host.Ensure(it.Ctx);  // the start goes on when nobody waits, and the state tells how it went
    return {};
}

enum needs { nothing, aTab };

// A new command is one row here. Types must be unique, as the search takes the first match, and a
// function that uses Tab must be marked aTab, or it could run with a null one.
const struct command {
    std::string_view Type;
    CommandLane Lane;
    needs Needs;
    base::Result<> (*Run)(asked&);
} commands[] = {
    // clang-format off
    {"key",      AtOnce,     aTab,    key},
    {"text",     AtOnce,     aTab,    insertText},
    {"mouse",    AtOnce,     aTab,    mouse},

    {"hello",    Ordered,    nothing, setPanel},
    {"panel",    Ordered,    nothing, setPanel},
    {"follow",   Ordered,    nothing, follow},
    {"watch",    Ordered,    aTab,    watch},
    {"scheme",   Ordered,    nothing, setScheme},
    {"device",   Ordered,    aTab,    setDevice},
    {"newTab",   Ordered,    nothing, newTab},
    {"closeTab", Ordered,    aTab,    closeTab},
    {"navigate", Ordered,    aTab,    navigate},
    {"reload",   Ordered,    aTab,    reload},
    {"back",     Ordered,    aTab,    back},
    {"forward",  Ordered,    aTab,    forward},

    {"stop",     SideBySide, aTab,    stopLoading},
    {"take",     SideBySide, aTab,    take},
    {"handBack", SideBySide, aTab,    handBack},
    {"copy",     SideBySide, aTab,    copy},
    {"pick",     SideBySide, aTab,    pick},
    {"files",    SideBySide, aTab,    chooseFiles},
    {"dialog",   SideBySide, aTab,    answerDialog},
    {"location", SideBySide, aTab,    answerLocation},
    {"suggest",  SideBySide, nothing, suggest},
    {"start",    SideBySide, nothing, start},
    // clang-format on
};

const command* commandOf(const BrowserClientMsg& message) {
    const auto found = std::ranges::find(commands, message.Type, &command::Type);
    return found == std::end(commands) ? nullptr : found;
}

// A tab of another chat counts as none.
browser::TabPtr tabOf(const browser::Host& host, const browser::Subscriber& viewer, const std::string& id) {
    // Without an id the watched tab is meant. The owner is checked in both cases.
    const auto tab = id.empty() ? viewer.Watching() : host.Tab(id);
    return tab && tab->Owner() == viewer.Session() ? tab : nullptr;
}

}  // namespace

CommandLane LaneOf(const BrowserClientMsg& message) {
    const auto* found = commandOf(message);
    // An unknown type gets a lane too; BrowserCommand then does nothing with it.
    return found ? found->Lane : SideBySide;
}

// Nothing is returned for an unknown type, for a missing tab and for a command that succeeds
// without a reply, so the caller cannot tell these apart. Text comes only from copy, suggest and
// failures.
std::optional<std::string> BrowserCommand(base::Context& ctx, browser::Host& host, browser::Subscriber& viewer,
                                          const BrowserClientMsg& message) {
    const auto* found = commandOf(message);
    // Must outlive the run below, since the record made next holds only a reference to it.
    base::Context limited(ctx, commandLimit);
    asked it{limited, host, viewer, message, tabOf(host, viewer, message.Tab)};
    if (!found || (found->Needs == aTab && !it.Tab)) return std::nullopt;
    if (const auto done = found->Run(it); !done) return json::Write(BrowserErrorReply{done.error().Text()});
    return it.Reply;
}

std::string EncodeBrowserFrame(const browser::ViewFrame& frame) {
    const auto header =
        json::Write(BrowserFrameHeader{frame.Height, frame.ScrollX, frame.ScrollY, frame.TabID, frame.Width});
    std::string message;
    message.reserve(4 + header.size() + frame.JPEG.size());
    // The header's length goes first in four bytes, the highest first: 300 gives 0, 0, 1 and 44.
    // The reader then knows where the JSON ends, and all that follows is the picture.
    for (const int shift : {24, 16, 8, 0}) message += static_cast<char>(header.size() >> shift);
    message += header;
    message += frame.JPEG;
    return message;
}

}  // namespace ui
