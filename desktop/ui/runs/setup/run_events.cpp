#include "desktop/ui/runs/setup/run_events.h"

#include "assistant/skills/state.h"
#include "base/log.h"
#include "desktop/ui/runs/step_media.h"

namespace ui {
namespace {

using assistant::Event;

bool usesSkill(const Event& event) {
    if (event.Type != assistant::event::ToolFinished || event.ToolStatus != assistant::tool_status::Done)
        return false;
    if (event.ToolName != "browser_run_recipe") return event.ToolName == "skill";
    const auto* resume = event.Args.if_contains("resume");
    return !resume || *resume != json::Value(true);
}

void recordSkillUseFromEvent(const std::string& request, const Event& event) {
    if (!usesSkill(event)) return;
    const auto name = json::Text(event.Args.if_contains("name"));
    if (name.empty()) return;
    if (const auto recorded = assistant::RecordSkillUse(name, request); !recorded)
        base::log::Debug("could not record a skill use", {{"skill", name}, {"error", recorded.error()}});
}

}  // namespace

RunEvents::RunEvents(store::Store& store, const std::string& chatID, const std::string& model,
                     std::string request, RunWatcher watcher)
    : History(store, chatID, model),
      store(store),
      chatID(chatID),
      request(std::move(request)),
      watcher(std::move(watcher)) {}

base::Result<> RunEvents::Emit(const Event& event) {
    if (event.Type == assistant::event::ToolFinished && !event.Media.empty()) {
        auto kept = event;
        kept.Media = KeepStepMedia(event.Media);
        pass(kept);
    } else {
        pass(event);
    }
    return {};
}

void RunEvents::Close() {
    History.Close();
    TellLoss();
}

void RunEvents::pass(const Event& event) {
    History.Observe(event);
    TellLoss();
    recordSkillUseFromEvent(request, event);
    if (watcher.OnEvent) watcher.OnEvent(event);
    const auto usage = RecordChatUsage(store, chatID, event);
    if (usage && watcher.OnUsage) watcher.OnUsage(*usage);
}

// Else the person would find out about a full disk only when they open the chat again.
void RunEvents::TellLoss() {
    const auto failure = watcher.OnEvent ? History.TakeFailure() : std::nullopt;
    if (!failure) return;
    watcher.OnEvent({.Type = assistant::event::Error,
                     .ChatID = chatID,
                     .Error = "Part of this task could not be saved: " + failure->Text()});
}

}  // namespace ui
