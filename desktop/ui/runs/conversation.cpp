#include "desktop/ui/runs/conversation.h"

#include <algorithm>
#include <deque>
#include <map>

#include "assistant/tools/plan/plan.h"
#include "base/log.h"

namespace ui {
namespace {

constexpr auto todoWrite = "todo_write";

// A plan as it comes about when calls are made again.
class replayedPlan {
public:
    bool Execute(const assistant::Arguments& arguments) {
        base::Context ctx;
        return tool->Execute(ctx, {}, arguments).has_value();
    }

    // Either the last call has ended the plan, or a later run found it finished and put it away.
    void PassPlanMessage() {
        if (!std::exchange(archived, false)) List->ShelveFinished();
    }

    const std::shared_ptr<tools::TodoList> List = std::make_shared<tools::TodoList>();

private:
    bool archived = false;
    const std::shared_ptr<assistant::Tool> tool =
        tools::NewTodoWriteTool(List, {}, [this](const auto&) { archived = true; });
};

struct storedPlans {
    std::map<const store::ToolCall*, std::int64_t> Generations;  // of the plan that each call wrote to
    std::int64_t Latest = 0;
    std::vector<tools::TodoItem> Shelved;

    bool Outdates(const store::ToolCall& call) const {
        const auto found = Generations.find(&call);
        return found != Generations.end() && found->second < Latest;
    }
};

storedPlans replayStoredPlans(const std::vector<store::Message>& stored) {
    replayedPlan plan;
    storedPlans out;
    for (const auto& message : stored) {
        if (message.Role == "plan") plan.PassPlanMessage();
        if (message.Role != "assistant") continue;
        for (const auto& call : message.ToolCalls) {
            if (call.Function.Name != todoWrite) continue;
            plan.Execute(json::Read<json::Object>(call.Function.Arguments).value_or(json::Object()));
            out.Generations[&call] = plan.List->Generation();
        }
    }
    out.Latest = plan.List->Generation();
    out.Shelved = plan.List->Shelved();
    return out;
}

// The calls of the latest answer, as their results arrive. The store knows neither ids nor a result's tool.
class awaitedResults {
public:
    void Expect(const std::string& name, bool dropped) {
        names.push_back(name);
        pending.push_back({name, dropped});
    }

    // Names the result's tool. False: its call was left out.
    bool Claim(sdk::Message& result) {
        if (result.ToolName.empty() && !names.empty()) {
            result.ToolName = names.front();
            names.pop_front();
        }
        const auto found = std::ranges::find_if(
            pending, [&](const auto& call) { return result.ToolName.empty() || call.Name == result.ToolName; });
        if (found == pending.end()) return true;
        const bool dropped = found->Dropped;
        pending.erase(found);
        return !dropped;
    }

private:
    struct pendingResult {
        std::string Name;
        bool Dropped;
    };
    std::deque<std::string> names;
    std::deque<pendingResult> pending;
};

sdk::ToolCall loadedToolCall(const store::ToolFunction& stored) {
    sdk::ToolCall call{.Function = {.Name = stored.Name}};
    if (stored.Arguments.empty()) return call;
    if (auto arguments = json::Read<sdk::ToolCallFunctionArguments>(stored.Arguments))
        call.Function.Arguments = *std::move(arguments);
    else
        base::log::Debug("skipping unparseable stored tool arguments",
                         {{"tool", stored.Name}, {"error", arguments.error()}});
    return call;
}

}  // namespace

Conversation ConversationOf(const std::vector<store::Message>& stored) {
    const auto plans = replayStoredPlans(stored);
    Conversation out{.Shelved = plans.Shelved};
    awaitedResults awaited;
    for (const auto& from : stored) {
        if (from.Role != "user" && from.Role != "assistant" && from.Role != "tool") continue;
        sdk::Message message{
            .Role = from.Role, .Content = from.Content, .Thinking = from.Thinking, .ToolName = from.ToolName};
        if (from.Role == "tool" && !awaited.Claim(message)) continue;
        if (from.Role == "assistant") awaited = {};
        for (const auto& call : from.ToolCalls) {
            const bool dropped = plans.Outdates(call);
            if (from.Role == "assistant") awaited.Expect(call.Function.Name, dropped);
            if (!dropped) message.ToolCalls.push_back(loadedToolCall(call.Function));
        }
        const bool onlyThought = !message.Thinking.empty() && from.ToolCalls.empty();
        if (!message.Content.empty() || !message.ToolCalls.empty() || onlyThought)
            out.Messages.push_back(std::move(message));
    }
    return out;
}

store::ToolCall StoredToolCall(const sdk::ToolCall& call) {
    return {"function", {.Name = call.Function.Name, .Arguments = call.Function.Arguments.String()}};
}

store::Message StoreMessageFromSDK(const std::string& model, const sdk::Message& message) {
    auto stored = store::NewMessage(message.Role, message.Content);
    // Of a user message too, or a background task's notice would become a turn of the person's.
    if (message.Role == "tool" || message.Role == "user") stored.ToolName = message.ToolName;
    if (message.Role != "assistant") return stored;
    stored.Model = model;
    stored.Thinking = message.Thinking;
    for (const auto& call : message.ToolCalls) stored.ToolCalls.push_back(StoredToolCall(call));
    return stored;
}

std::optional<std::vector<tools::TodoItem>> LastTodoWrite(const std::vector<sdk::Message>& messages) {
    replayedPlan plan;
    bool written = false;
    for (const auto& message : messages)
        for (const auto& call : message.ToolCalls)
            if (call.Function.Name == todoWrite && plan.Execute(assistant::ArgumentsOf(call))) written = true;
    if (!written) return std::nullopt;
    return plan.List->Items();
}

}  // namespace ui
