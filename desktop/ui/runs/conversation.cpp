/*
 * Turns the stored messages of a chat back into the conversation that a model is sent.
 * ConversationOf first replays every stored plan call through the real tool, to learn which of
 * them wrote to a plan that has since been replaced. It then starts from the latest readable
 * summary and walks through what came after, leaving out outdated plans and pairing tool results
 * with their calls. A call whose result never came is given one that says so. LastTodoWrite uses
 * the same replay on a conversation that is already loaded.
 */
#include "desktop/ui/runs/conversation.h"

#include <algorithm>
#include <deque>
#include <map>
#include <span>

#include "assistant/tools/plan/plan.h"
#include "base/log.h"
#include "base/text.h"
#include "desktop/ui/runs/step_media.h"

namespace ui {
namespace {

constexpr auto todoWrite = "todo_write";

// A plan as it comes about when calls are made again.
class replayedPlan {
public:
    // Runs the real tool, so the list changes just as it did in the run. False means that the tool
    // refused the arguments.
    bool Execute(const assistant::Arguments& arguments) {
        base::Context ctx;
        return tool->Execute(ctx, {}, arguments).has_value();
    }

    // Either the last call has ended the plan, or a later run found it finished and put it away.
    void PassPlanMessage() {
        // The exchange also clears the flag, so one ended plan accounts for one plan message. The
        // next one shelves what is finished.
        if (!std::exchange(archived, false)) List->ShelveFinished();
    }

    // Must stay declared above the tool, whose initializer passes this list on: members are
    // initialized in the order of their declaration.
    const std::shared_ptr<tools::TodoList> List = std::make_shared<tools::TodoList>();

private:
    bool archived = false;
    // The callback holds this, so a replayedPlan must not be copied or moved.
    const std::shared_ptr<assistant::Tool> tool =
        tools::NewTodoWriteTool(List, {}, [this](const auto&) { archived = true; });
};

// The maps are keyed by the addresses of the stored messages and calls, so they hold only while
// that vector stays as it is.
struct storedPlans {
    std::map<const store::ToolCall*, std::int64_t> Generations;  // of the plan that each call wrote to
    std::map<const store::Message*, std::int64_t> Told;          // of the plan when the person said this
    std::int64_t AtSummary = 0;                                  // of the plan when the latest one was made
    std::int64_t Latest = 0;
    std::vector<tools::TodoItem> Shelved;

    // Calls of other tools are not in the map and so are never outdated.
    bool Outdates(const store::ToolCall& call) const {
        const auto found = Generations.find(&call);
        return found != Generations.end() && found->second < Latest;
    }
};

// Goes through the whole history, even what a summary has replaced, because generations are
// counted from the first plan on.
storedPlans replayStoredPlans(const std::vector<store::Message>& stored) {
    replayedPlan plan;
    storedPlans out;
    for (const auto& message : stored) {
        if (message.Role == "plan") plan.PassPlanMessage();
        if (message.Role == "user") out.Told[&message] = plan.List->Generation();
        if (message.Role == SummaryRole) out.AtSummary = plan.List->Generation();
        if (message.Role != "assistant") continue;
        for (const auto& call : message.ToolCalls) {
            if (call.Function.Name != todoWrite) continue;
            // Arguments that can't be read are run as an empty object. A refused call is still
            // given a generation below, so Outdates can judge it.
            plan.Execute(json::Read<json::Object>(call.Function.Arguments).value_or(json::Object()));
            out.Generations[&call] = plan.List->Generation();
        }
    }
    out.Latest = plan.List->Generation();
    out.Shelved = plan.List->Shelved();
    return out;
}

constexpr auto unanswered =
    "Error: nobody knows how this ended, since the program stopped while it ran. It may have done its work, "
    "wholly or in part: look before you do it again.";

// The calls of the latest answer, as their results arrive. Earlier versions stored no ids.
class awaitedResults {
public:
    // Dropped calls are expected too. Otherwise their results would look unknown to Claim, which
    // lets those through.
    void Expect(const store::ToolCall& call, bool dropped) {
        names.push_back(call.Function.Name);
        pending.push_back({call.Function.Name, call.ID, dropped});
    }

    // Names the result's tool. False: its call was left out.
    bool Claim(sdk::Message& result) {
        // A result with neither name nor id is matched by position: after calls to a and b, the
        // first such result is a's and the second b's.
        if (result.ToolName.empty() && result.ToolCallID.empty() && !names.empty()) {
            result.ToolName = names.front();
            names.pop_front();
        }
        // The id decides where there is one, then the name. Of several calls to one tool without
        // ids, the earliest that still waits is taken.
        const auto found = std::ranges::find_if(pending, [&](const auto& call) {
            if (!result.ToolCallID.empty()) return call.ID == result.ToolCallID;
            return result.ToolName.empty() || call.Name == result.ToolName;
        });
        // A result that no call waits for is kept as it is.
        if (found == pending.end()) return true;
        result.ToolName = found->Name;
        const bool dropped = found->Dropped;
        pending.erase(found);
        return !dropped;
    }

    // For the calls that never got a result.
    std::vector<sdk::Message> Missing() {
        // Empties both queues at the end, so asking twice doesn't answer a call twice. Calls
        // without an id are passed over, as a result could not refer to them.
        std::vector<sdk::Message> results;
        for (const auto& call : pending)
            if (!call.Dropped && !call.ID.empty())
                results.push_back(
                    {.Role = "tool", .Content = unanswered, .ToolName = call.Name, .ToolCallID = call.ID});
        *this = {};
        return results;
    }

private:
    struct pendingResult {
        std::string Name, ID;
        bool Dropped;
    };
    std::deque<std::string> names;
    std::deque<pendingResult> pending;
};

// Arguments that are empty or unreadable leave a call without any. The call itself stays, so that
// its result still has something to answer.
sdk::ToolCall loadedToolCall(const store::ToolCall& stored) {
    const auto& function = stored.Function;
    sdk::ToolCall call{.ID = stored.ID, .Function = {.Name = function.Name}};
    if (function.Arguments.empty()) return call;
    if (auto arguments = json::Read<sdk::ToolCallFunctionArguments>(function.Arguments))
        call.Function.Arguments = *std::move(arguments);
    else
        base::log::Debug("skipping unparseable stored tool arguments",
                         {{"tool", function.Name}, {"error", arguments.error()}});
    return call;
}

// Cuts out the last saved plan, markers included, and keeps the text on both sides. If a marker is
// missing or they stand in the wrong order, the text is returned unchanged.
std::string withoutSavedPlan(const std::string& text) {
    const auto from = text.rfind(SavedPlanOpening), to = text.rfind(SavedPlanClosing);
    if (from == text.npos || to == text.npos || to < from) return text;
    return std::string(text::Trim(text.substr(0, from))) + text.substr(to + SavedPlanClosing.size());
}

// Removes plan calls and their results together, so neither is left without the other. A message
// goes only if losing its plan calls leaves it with no call and no text.
void dropPlans(std::vector<sdk::Message>& messages) {
    std::erase_if(messages, [](sdk::Message& message) {
        const auto dropped =
            std::erase_if(message.ToolCalls, [](const auto& call) { return call.Function.Name == todoWrite; });
        return message.ToolName == todoWrite ||
               (dropped > 0 && message.ToolCalls.empty() && message.Content.empty());
    });
}

// Takes the latest summary that can be read, and gives what was stored after it.
std::span<const store::Message> takeSummary(const std::vector<store::Message>& stored, Conversation& out) {
    // Searches from the end, so a summary that can't be read gives way to an older one. With ten
    // messages and the summary at index 6, after is 7 and the span holds 7 to 9. Without a summary
    // everything is returned.
    for (auto after = stored.size(); after > 0; after--) {
        const auto& last = stored[after - 1];
        if (last.Role != SummaryRole) continue;
        auto shortened = json::Read<std::vector<sdk::Message>>(last.Content);
        if (!shortened) continue;
        out.Messages = *std::move(shortened);
        return std::span(stored).subspan(after);
    }
    return stored;
}

}  // namespace

Conversation ConversationOf(const std::vector<store::Message>& stored) {
    const auto plans = replayStoredPlans(stored);
    Conversation out{.Shelved = plans.Shelved};
    const auto since = takeSummary(stored, out);
    // The plan has been replaced since the summary was made, so each plan call inside it is out of
    // date.
    if (plans.AtSummary < plans.Latest) dropPlans(out.Messages);

    awaitedResults awaited;
    const auto passMissing = [&] { std::ranges::move(awaited.Missing(), std::back_inserter(out.Messages)); };
    for (const auto& from : since) {
        const auto role = from.Role == RemarkRole ? "user" : from.Role;
        if (role != "user" && role != "assistant" && role != "tool") continue;
        sdk::Message message{.Role = role,
                             .Content = from.Sent.empty() ? from.Content : from.Sent,
                             .Thinking = from.Thinking,
                             .ToolName = from.ToolName,
                             .ToolCallID = from.ToolCallID};
        // Asks for the stored role, not the mapped one: remarks become "user" as well but have no
        // entry in Told, and at() would throw for them.
        if (from.Role == "user" && plans.Told.at(&from) < plans.Latest)
            message.Content = withoutSavedPlan(message.Content);
        for (const auto& file : from.Attachments)
            if (file.Filename.starts_with(MediaPrefix)) message.Images.push_back({file.Filename});
        if (from.Role == "tool" && !awaited.Claim(message)) continue;
        // A message that isn't a result ends the wait. The missing results must go in before it,
        // to stand right behind the calls they answer.
        if (from.Role != "tool") passMissing();
        for (const auto& call : from.ToolCalls) {
            const bool dropped = plans.Outdates(call);
            if (from.Role == "assistant") awaited.Expect(call, dropped);
            if (!dropped) message.ToolCalls.push_back(loadedToolCall(call));
        }
        // Looks at the stored calls, not the kept ones: an answer that held only thoughts and
        // outdated plan calls is left out, one that held only thoughts stays.
        const bool onlyThought = !message.Thinking.empty() && from.ToolCalls.empty();
        if (!message.Content.empty() || !message.Images.empty() || !message.ToolCalls.empty() || onlyThought)
            out.Messages.push_back(std::move(message));
    }
    // The history may end with calls that were still running, with no later message to end the
    // wait.
    passMissing();
    return out;
}

store::ToolCall StoredToolCall(const sdk::ToolCall& call) {
    return {"function", {.Name = call.Function.Name, .Arguments = call.Function.Arguments.String()}, call.ID};
}

// Later calls build on earlier ones, so all are replayed in order. Nullopt means that no call was
// accepted, which differs from a plan that is now empty.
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
