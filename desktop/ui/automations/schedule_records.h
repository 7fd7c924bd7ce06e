// What the page and the automations' routes say to each other.
#pragma once
#include "desktop/ui/automations/folder_watcher.h"
#include "desktop/ui/automations/webhooks.h"

namespace ui {

struct ScheduleCreateRequest {
    std::string Name;
    std::string Prompt;
    std::string Trigger;
    std::string Schedule;
    std::string Context;
    std::string ChatID;
    std::string Model;
    std::string Mode;
    std::string Workspace;
    std::string Watch;
    AccessList Connectors;
    AccessList Skills;
};
constexpr auto JsonFields(const ScheduleCreateRequest&) {
    return json::Fields{
        json::Field("name", &ScheduleCreateRequest::Name, json::WhenSet),
        json::Field("prompt", &ScheduleCreateRequest::Prompt, json::WhenSet),
        json::Field("trigger", &ScheduleCreateRequest::Trigger, json::WhenSet),
        json::Field("schedule", &ScheduleCreateRequest::Schedule, json::WhenSet),
        json::Field("context", &ScheduleCreateRequest::Context, json::WhenSet),
        json::Field("chatId", &ScheduleCreateRequest::ChatID, json::WhenSet),
        json::Field("model", &ScheduleCreateRequest::Model, json::WhenSet),
        json::Field("mode", &ScheduleCreateRequest::Mode, json::WhenSet),
        json::Field("workspace", &ScheduleCreateRequest::Workspace, json::WhenSet),
        json::Field("watch", &ScheduleCreateRequest::Watch, json::WhenSet),
        json::Field("connectors", &ScheduleCreateRequest::Connectors, json::WhenSet),
        json::Field("skills", &ScheduleCreateRequest::Skills, json::WhenSet),
    };
}

// An absent key changes nothing. Connectors and Skills are lists of names, or null for no limit.
struct ScheduleUpdateRequest {
    std::optional<std::string> Name;
    std::optional<std::string> Prompt;
    std::optional<std::string> Trigger;
    std::optional<std::string> Schedule;
    std::optional<std::string> Context;
    std::optional<std::string> Model;
    std::optional<std::string> Mode;
    std::optional<std::string> Workspace;
    std::optional<std::string> Watch;
    std::optional<bool> Paused;
    std::optional<std::string> ChatID;
    json::Raw Connectors;
    json::Raw Skills;
};
constexpr auto JsonFields(const ScheduleUpdateRequest&) {
    return json::Fields{
        json::Field("name", &ScheduleUpdateRequest::Name, json::WhenSet),
        json::Field("prompt", &ScheduleUpdateRequest::Prompt, json::WhenSet),
        json::Field("trigger", &ScheduleUpdateRequest::Trigger, json::WhenSet),
        json::Field("schedule", &ScheduleUpdateRequest::Schedule, json::WhenSet),
        json::Field("context", &ScheduleUpdateRequest::Context, json::WhenSet),
        json::Field("model", &ScheduleUpdateRequest::Model, json::WhenSet),
        json::Field("mode", &ScheduleUpdateRequest::Mode, json::WhenSet),
        json::Field("workspace", &ScheduleUpdateRequest::Workspace, json::WhenSet),
        json::Field("watch", &ScheduleUpdateRequest::Watch, json::WhenSet),
        json::Field("paused", &ScheduleUpdateRequest::Paused, json::WhenSet),
        json::Field("chatId", &ScheduleUpdateRequest::ChatID, json::WhenSet),
        json::Field("connectors", &ScheduleUpdateRequest::Connectors, json::WhenSet),
        json::Field("skills", &ScheduleUpdateRequest::Skills, json::WhenSet),
    };
}

struct WebhookView {
    std::string URL;
    std::string Secret;
    std::string SecretURL;
    std::string Curl;
};
constexpr auto JsonFields(const WebhookView&) {
    return json::Fields{
        json::Field("url", &WebhookView::URL),
        json::Field("secret", &WebhookView::Secret),
        json::Field("secretUrl", &WebhookView::SecretURL),
        json::Field("curl", &WebhookView::Curl),
    };
}

struct FolderView {
    std::string Path;
    FolderStatus Status;
};
constexpr auto JsonFields(const FolderView&) {
    return json::Fields{json::Field("path", &FolderView::Path), json::Embed(&FolderView::Status)};
}

struct AccessGapView {
    std::string Kind;
    std::string Name;
    std::string Reason;
    std::string Message;
};
constexpr auto JsonFields(const AccessGapView&) {
    return json::Fields{
        json::Field("kind", &AccessGapView::Kind),
        json::Field("name", &AccessGapView::Name),
        json::Field("reason", &AccessGapView::Reason),
        json::Field("message", &AccessGapView::Message),
    };
}

struct ScheduleView {
    std::string ID;
    std::string ChatID;
    std::string ChatTitle;
    std::string Name;
    std::string Prompt;
    std::string Trigger;
    std::string Schedule;
    std::string Context;
    std::string GroupID;
    std::string GroupName;
    bool Recurring = false;
    base::Time NextRun;
    base::Time LastRun;
    std::string LastNote;
    bool Paused = false;
    bool Done = false;
    bool Running = false;
    bool Queued = false;
    bool TaskBusy = false;
    std::string Model;
    std::string Mode;
    std::string Workspace;
    std::optional<WebhookView> Webhook;
    std::optional<FolderView> Folder;
    AccessList Connectors;
    AccessList Skills;
    std::vector<AccessGapView> Missing;
    std::vector<ScheduleRun> Runs;  // the newest first
};
constexpr auto JsonFields(const ScheduleView&) {
    return json::Fields{
        json::Field("id", &ScheduleView::ID),
        json::Field("chatId", &ScheduleView::ChatID),
        json::Field("chatTitle", &ScheduleView::ChatTitle, json::WhenSet),
        json::Field("name", &ScheduleView::Name, json::WhenSet),
        json::Field("prompt", &ScheduleView::Prompt),
        json::Field("trigger", &ScheduleView::Trigger),
        json::Field("schedule", &ScheduleView::Schedule),
        json::Field("context", &ScheduleView::Context),
        json::Field("groupId", &ScheduleView::GroupID, json::WhenSet),
        json::Field("groupName", &ScheduleView::GroupName, json::WhenSet),
        json::Field("recurring", &ScheduleView::Recurring),
        json::Field("nextRun", &ScheduleView::NextRun, json::WhenSet),
        json::Field("lastRun", &ScheduleView::LastRun, json::WhenSet),
        json::Field("lastNote", &ScheduleView::LastNote, json::WhenSet),
        json::Field("paused", &ScheduleView::Paused),
        json::Field("done", &ScheduleView::Done),
        json::Field("running", &ScheduleView::Running),
        json::Field("queued", &ScheduleView::Queued, json::WhenSet),
        json::Field("taskBusy", &ScheduleView::TaskBusy, json::WhenSet),
        json::Field("model", &ScheduleView::Model),
        json::Field("mode", &ScheduleView::Mode),
        json::Field("workspace", &ScheduleView::Workspace),
        json::Field("webhook", &ScheduleView::Webhook, json::WhenSet),
        json::Field("folder", &ScheduleView::Folder, json::WhenSet),
        json::Field("connectors", &ScheduleView::Connectors, json::WhenSet),
        json::Field("skills", &ScheduleView::Skills, json::WhenSet),
        json::Field("missing", &ScheduleView::Missing, json::WhenSet),
        json::Field("runs", &ScheduleView::Runs),
    };
}

struct ScheduleList {
    std::vector<ScheduleView> Schedules;
    std::int64_t MaxActive = 0;
    std::int64_t MaxRunning = 0;
    HooksStatus Hooks;
};
constexpr auto JsonFields(const ScheduleList&) {
    return json::Fields{
        json::Field("schedules", &ScheduleList::Schedules),
        json::Field("maxActive", &ScheduleList::MaxActive),
        json::Field("maxRunning", &ScheduleList::MaxRunning),
        json::Field("hooks", &ScheduleList::Hooks),
    };
}

struct TriggerRequest {
    std::string Prompt;
    std::string Workspace;
    std::string Model;
};
constexpr auto JsonFields(const TriggerRequest&) {
    return json::Fields{
        json::Field("prompt", &TriggerRequest::Prompt),
        json::Field("workspace", &TriggerRequest::Workspace, json::WhenSet),
        json::Field("model", &TriggerRequest::Model, json::WhenSet),
    };
}

struct TriggerResponse {
    std::string TaskID;
    std::string RunID;
};
constexpr auto JsonFields(const TriggerResponse&) {
    return json::Fields{
        json::Field("taskId", &TriggerResponse::TaskID),
        json::Field("runId", &TriggerResponse::RunID),
    };
}

}  // namespace ui
