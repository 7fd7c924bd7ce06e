/*
 * Answers three requests about one chat: a new id, the stored chat with its folder, plan and
 * usage, and a cut that drops a message and all after it. What a read fills in, clears or marks is
 * changed in the copy that is sent. Cutting goes through the run registry, so it happens only
 * while the chat has no run.
 */
#include "desktop/ui/chats/chats.h"

#include "desktop/store/ids.h"
#include "desktop/ui/engine/engine.h"
#include "desktop/ui/runs/chat_state.h"
#include "desktop/ui/runs/conversation.h"

namespace ui {
namespace {

// The store keeps no name with a tool's result.
void fillToolNames(std::vector<store::Message>& messages) {
    // The last of several calls gives the name: after a message that calls list and then read, a
    // nameless result becomes read.
    std::string lastCalled;
    for (auto& message : messages) {
        if (message.Role == "assistant" && !message.ToolCalls.empty())
            lastCalled = message.ToolCalls.back().Function.Name;
        if (message.Role == "tool" && message.ToolName.empty() && !message.ToolResult.Text.empty())
            message.ToolName = lastCalled;
    }
}

// Gives the number of messages that are kept.
base::Result<std::size_t> cutBefore(const Chats& room, const std::string& id, std::int64_t number) {
    auto& store = room.Store;
    const auto chat = store.ChatWithOptions(id, store::Attachments::NamesOnly);
    if (!chat)
        return chat.error().Wrap(chat.error().Is(store::ErrNotFound) ? "chat not found"
                                                                     : "failed to read chat");
    const auto& messages = chat->Messages;
    const auto first = std::ranges::find(messages, number, &store::Message::ID);
    if (first == messages.end() || !IsUserTurn(*first))
        return Refusal(409, "That message is no longer part of this task.");
    TRY(store.CutChat(id, number), "failed to update chat");
    // The plan and the work go only once the cut has succeeded. The message is still at hand,
    // since it is in the copy read before.
    SaveChatPlan(store, id, {});
    room.ForgetWork(id, first->CreatedAt);
    return static_cast<std::size_t>(first - messages.begin());
}

}  // namespace

base::Result<> Chats::CreateChat(Call& call) const {
    TRY(WaitForServer(call.Ctx));
    const auto id = store::NewOrderedUuid();
    // A body that cannot be read is no failure: the chat gets its id, and only the browsing is not
    // taken over.
    const auto asked = call.Body<CreateChatRequest>({.Limit = 4096});
    if (asked && !asked->BrowserSession.empty()) AdoptBrowsing(asked->BrowserSession, id);
    return call.Answer(CreateChatResponse{id});
}

base::Result<> Chats::GetChat(Call& call) const {
    const auto& id = call.PathValue;
    auto chat = Store.ChatWithOptions(id, store::Attachments::NamesOnly);
    if (!chat && chat.error().Is(store::ErrNotFound)) return call.Answer(ChatResponse{});
    if (!chat) return chat.error().Wrap("failed to read chat");
    fillToolNames(chat->Messages);
    for (auto& message : chat->Messages)
        if (message.Role == SummaryRole) message.Content.clear();  // for the model, and long

    auto state = SavedChatState(Store, id);
    // Without a run, a step still in progress was broken off, and is shown as pending and
    // interrupted.
    if (!Runs.Running(id)) MarkInterrupted(state.Plan);
    auto [folder, missing] = ResolveTaskFolder(state.Workspace);
    return call.Answer(ChatResponse{*std::move(chat), folder, missing, state.Plan, SavedChatUsage(Store, id)});
}

base::Result<> Chats::TruncateChat(Call& call) const {
    const auto asked = TRY(call.Body<TruncateRequest>(), "invalid request body");
    // Refusals from cutBefore pass through unchanged; only a run in progress gets its own words
    // below.
    const auto done = Runs.WhileIdle(call.PathValue, [&]() -> base::Result<> {
        return call.Answer(TruncateResponse{TRY(cutBefore(*this, call.PathValue, asked.Message))});
    });
    if (!done && done.error().Is(ErrChatRunning))
        return Refusal(409, "This task is still running. Stop it before changing its messages.");
    return done;
}

}  // namespace ui
