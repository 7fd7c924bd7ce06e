// What a Tab is made of. For this folder and the Host above it.
#pragma once
#include <set>

#include "assistant/browser/page/core.h"
#include "assistant/browser/tab/input.h"
#include "assistant/browser/tab/location.h"
#include "assistant/browser/tab/tab.h"

namespace browser {

// What a tab needs of its host. Called without a lock, also on the connection's thread.
struct TabHooks {
    std::function<void()> Changed;
    std::function<void(const std::string& chat)> Used;  // its cookies may have changed
    std::function<void(const std::string& chat, json::Object message)> Publish;
    std::function<bool(const std::string& chat)> TaskRunning;
    std::function<void(const ControlChange&)> Passed;
    std::function<base::Result<>(base::Context&, const std::string& chat)> GivePosition;  // to all its tabs
};

struct TabOrigin {
    std::shared_ptr<devtools::Connection> Connection;
    std::string Session, ID, Context, Opener;
    bool Sealed = false;
};

// A script world of one of the tab's frames.
struct ScriptPlace {
    std::string Session;
    int Context = 0;
    auto operator<=>(const ScriptPlace&) const = default;
};

struct TabCore : std::enable_shared_from_this<TabCore> {
    TabCore(TabOrigin origin, std::string owner, std::shared_ptr<Marks> marks, TabHooks hooks);

    // On the connection's thread.
    void SetUp(const std::string& scheme);
    void SetUpFrame(const std::string& session);  // one of another site
    void Take(const devtools::Event& event);
    void TakeTarget(const json::Value& info);
    void Close(const base::Error& why);

    base::Result<> AwaitReady(base::Context& ctx);
    std::string Owner() const;
    void PersonActs();
    bool PersonActedLately() const;
    void AllowOpened(const std::string& address);  // the person's own choice of a file
    bool HasFrame(const std::string& frame) const;

    // None of these waits.
    void SetPanel(const Viewport& panel);
    void ApplyViewport();
    void SetScheme(const std::string& scheme);
    void SetPosition(const Position& position);

    const TabOrigin Origin;
    const TabHooks Hooks;
    const std::shared_ptr<PageCore> Parts;
    browser::Page Page{Parts};
    browser::Control Control;
    const std::shared_ptr<InputQueue> Input;
    base::Queue<bool> Ready{1};  // closed once it is

    // Guarded by Mutex.
    mutable std::mutex Mutex;
    TabInfo Info;
    bool OpenedByPerson = false;
    std::vector<std::string> OpenedPaths;
    std::set<std::string> ForeignFrames;
    Viewport Panel;
    std::optional<Viewport> Applied;
    std::string Selection;
    Clock::time_point PersonActed{};
    double PressX = 0, PressY = 0;
    int LastPicker = 0;
    ScriptPlace PickerPlace;
    std::string ChooserSession;
    int ChooserNode = 0;
    std::map<ScriptPlace, std::string> Origins;   // of the pages' own worlds
    std::map<std::string, bool> LocationAnswers;  // by origin
    std::map<ScriptPlace, std::string> LocationAskers;

private:
    bool takePrompt(const devtools::Event& event);
    void takeNavigation(const devtools::Event& event);
    void takeReport(const ScriptPlace& from, const json::Value& report);
    void takePicker(const ScriptPlace& from, const json::Value& report);
    void takeLocationRequest(const ScriptPlace& from);
    void readHistory();
};

std::string ShortID(const std::string& tab);

}  // namespace browser
