// What the page and a run say to each other over the agent socket: one of these in each text frame.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "assistant/event.h"
#include "assistant/tools/plan/person.h"
#include "assistant/tools/plan/todo_list.h"
#include "desktop/store/chat_state.h"

namespace ui {

// From the page. By Type:
//   start                   Model … KeepUserTurns; only the first one counts
//   mode                    Mode
//   note                    Note
//   pause, resume, cancel
//   approval                RequestID, Decision, Remember, Feedback
//   answer                  RequestID, Answers (or Selected and Skipped, for the first question)
//   plan                    RequestID, Decision, Feedback
struct AgentChatClientMsg {
    std::string Type;
    std::string Model;
    std::string Prompt;
    bool Resume = false;  // go on without a new turn of the person's
    bool Known = false;   // the page shows answers of this chat
    std::string Workspace;
    std::string Mode;
    std::string SessionID;  // for the hooks
    std::string ChatID;
    std::vector<std::string> Images;  // base64, or the name of one that is kept (step_media.h)
    std::optional<bool> Vision;       // whether the model takes pictures; none: find out
    json::Value Think;                // true, false, or an effort word
    std::string SkillName;
    bool Compact = false;  // summarise the stored conversation instead of running
    std::optional<int> KeepUserTurns;
    std::string RequestID;
    std::string Decision;
    std::optional<std::int64_t> Remember;  // with "always": which of the first call's suggestions
    std::string Feedback;
    std::vector<tools::Answer> Answers;
    std::string Selected;
    bool Skipped = false;
    std::string Note;
};
constexpr auto JsonFields(const AgentChatClientMsg&) {
    using json::Field, json::WhenSet;
    using Msg = AgentChatClientMsg;
    return json::Fields{
        Field("type", &Msg::Type),
        Field("model", &Msg::Model, WhenSet),
        Field("prompt", &Msg::Prompt, WhenSet),
        Field("resume", &Msg::Resume, WhenSet),
        Field("known", &Msg::Known, WhenSet),
        Field("workspace", &Msg::Workspace, WhenSet),
        Field("mode", &Msg::Mode, WhenSet),
        Field("sessionId", &Msg::SessionID, WhenSet),
        Field("chatId", &Msg::ChatID, WhenSet),
        Field("images", &Msg::Images, WhenSet),
        Field("vision", &Msg::Vision, WhenSet),
        Field("think", &Msg::Think, WhenSet),
        Field("skillName", &Msg::SkillName, WhenSet),
        Field("compact", &Msg::Compact, WhenSet),
        Field("keepUserTurns", &Msg::KeepUserTurns, WhenSet),
        Field("requestId", &Msg::RequestID, WhenSet),
        Field("decision", &Msg::Decision, WhenSet),
        Field("remember", &Msg::Remember, WhenSet),
        Field("feedback", &Msg::Feedback, WhenSet),
        Field("answers", &Msg::Answers, WhenSet),
        Field("selected", &Msg::Selected, WhenSet),
        Field("skipped", &Msg::Skipped, WhenSet),
        Field("note", &Msg::Note, WhenSet),
    };
}

struct SuggestionView {
    std::string Label;  // the rule
    std::string Scope;  // of the settings that it would be written to
};
constexpr auto JsonFields(const SuggestionView&) {
    return json::Fields{
        json::Field("label", &SuggestionView::Label),
        json::Field("scope", &SuggestionView::Scope),
    };
}

struct ApprovalCallView {
    std::string ToolCallID;
    std::string ToolName;
    std::string Risk;  // "read-only", "write", "destructive"
    std::string Summary;
    std::string Warning;
    std::string Message;
    std::vector<std::string> Paths;
    bool Network = false;
    json::Object Args;
    std::vector<SuggestionView> Suggestions;
};
constexpr auto JsonFields(const ApprovalCallView&) {
    return json::Fields{
        json::Field("toolCallId", &ApprovalCallView::ToolCallID),
        json::Field("toolName", &ApprovalCallView::ToolName),
        json::Field("risk", &ApprovalCallView::Risk),
        json::Field("summary", &ApprovalCallView::Summary),
        json::Field("warning", &ApprovalCallView::Warning, json::WhenSet),
        json::Field("message", &ApprovalCallView::Message, json::WhenSet),
        json::Field("paths", &ApprovalCallView::Paths, json::WhenSet),
        json::Field("network", &ApprovalCallView::Network, json::WhenSet),
        json::Field("args", &ApprovalCallView::Args, json::WhenSet),
        json::Field("suggestions", &ApprovalCallView::Suggestions, json::WhenSet),
    };
}

// One of the run's tool servers.
struct ServerView {
    std::string Name;
    std::string State;  // "connected", "failed", "disabled", "needs-approval"
    std::string Transport;
    std::string Scope;
    std::int64_t Tools = 0;
    std::string Error;
};
constexpr auto JsonFields(const ServerView&) {
    return json::Fields{
        json::Field("name", &ServerView::Name),
        json::Field("state", &ServerView::State),
        json::Field("transport", &ServerView::Transport, json::WhenSet),
        json::Field("scope", &ServerView::Scope, json::WhenSet),
        json::Field("tools", &ServerView::Tools, json::WhenSet),
        json::Field("error", &ServerView::Error, json::WhenSet),
    };
}

// To the page. By Type:
//   ready                   Message, Mode, Modes, Diagnostics, Servers, Workspace; or Error, and no run
//   stored                  Message, Text: what the person has said meanwhile
//   event                   Event
//   task_usage              Usage
//   approval_request        RequestID, Calls
//   question                RequestID, Questions, and the first of them as Question
//   plan                    RequestID, Plan
//   answered                RequestID: from another page
//   view                    Paths, Caption, Workspace
//   todos, plan_archived    Todos
//   mode                    Mode
//   paused                  Paused, HeldBy, ResumeAfterIdle
//   servers                 Servers, Workspace
struct AgentChatServerMsg {
    std::string Type;
    std::int64_t Message = 0;  // the number of the person's in the store; 0: it is not there
    std::string Text;
    bool Paused = false;
    std::string HeldBy;                // who has the run's screen and browser
    std::int64_t ResumeAfterIdle = 0;  // seconds
    std::optional<assistant::Event> Event;
    std::string RequestID;  // for the reply
    std::vector<ApprovalCallView> Calls;
    std::optional<tools::Question> Question;
    std::vector<tools::Question> Questions;
    std::string Plan;
    std::vector<tools::TodoItem> Todos;
    std::string Mode;
    std::vector<std::string> Modes;
    std::optional<store::ChatUsage> Usage;
    std::string Workspace;
    std::vector<std::string> Diagnostics;
    std::string Error;
    std::vector<ServerView> Servers;
    std::vector<std::string> Paths;
    std::string Caption;
};
constexpr auto JsonFields(const AgentChatServerMsg&) {
    using json::Field, json::WhenSet;
    using Msg = AgentChatServerMsg;
    return json::Fields{
        Field("type", &Msg::Type),
        Field("message", &Msg::Message, WhenSet),
        Field("text", &Msg::Text, WhenSet),
        Field("paused", &Msg::Paused, WhenSet),
        Field("heldBy", &Msg::HeldBy, WhenSet),
        Field("resumeAfterIdle", &Msg::ResumeAfterIdle, WhenSet),
        Field("event", &Msg::Event, WhenSet),
        Field("requestId", &Msg::RequestID, WhenSet),
        Field("calls", &Msg::Calls, WhenSet),
        Field("question", &Msg::Question, WhenSet),
        Field("questions", &Msg::Questions, WhenSet),
        Field("plan", &Msg::Plan, WhenSet),
        Field("todos", &Msg::Todos, WhenSet),
        Field("mode", &Msg::Mode, WhenSet),
        Field("modes", &Msg::Modes, WhenSet),
        Field("usage", &Msg::Usage, WhenSet),
        Field("workspace", &Msg::Workspace, WhenSet),
        Field("diagnostics", &Msg::Diagnostics, WhenSet),
        Field("error", &Msg::Error, WhenSet),
        Field("servers", &Msg::Servers, WhenSet),
        Field("paths", &Msg::Paths, WhenSet),
        Field("caption", &Msg::Caption, WhenSet),
    };
}

}  // namespace ui
