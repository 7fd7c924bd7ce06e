#include "orchestrator/relay/tool_history.h"

#include <set>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/log.h"

namespace orchestrator {
namespace {

// Decides for one conversation, from front to back, which calls and results stay.
class historyRepair {
public:
    explicit historyRepair(const std::vector<sdk::Message>& messages) : messages(messages) {
        for (std::size_t at = 0; at < messages.size(); at++)
            if (isResult(messages[at]) && !messages[at].ToolCallID.empty())
                lastResult[messages[at].ToolCallID] = at;
    }

    bool keepCall(const sdk::ToolCall& call, std::size_t at) {
        if (call.ID.empty()) {
            if (unclaimed == 0) return false;
            unclaimed--;
            awaitedWithoutID++;
            return true;
        }
        auto result = lastResult.find(call.ID);
        if (result == lastResult.end() || result->second < at || !kept.insert(call.ID).second) return false;
        awaited.insert(call.ID);
        return true;
    }

    bool keepResult(const sdk::Message& result) {
        if (!result.ToolCallID.empty()) return awaited.erase(result.ToolCallID) > 0;
        if (awaitedWithoutID == 0) return false;
        awaitedWithoutID--;
        return true;
    }

    // Results without an id can only belong to the message directly before their run.
    void beginMessage(std::size_t at) {
        awaitedWithoutID = unclaimed = 0;
        while (++at < messages.size() && isResult(messages[at])) unclaimed += messages[at].ToolCallID.empty();
    }

    static bool isResult(const sdk::Message& message) { return message.Role == "tool"; }

private:
    const std::vector<sdk::Message>& messages;
    std::unordered_map<std::string, std::size_t> lastResult;
    std::set<std::string, std::less<>> kept, awaited;
    int unclaimed = 0, awaitedWithoutID = 0;
};

}  // namespace

repairedHistory repairToolCallHistory(std::vector<sdk::Message> messages) {
    repairedHistory out;
    historyRepair repair(messages);
    out.messages.reserve(messages.size());
    for (std::size_t at = 0; at < messages.size(); at++) {
        auto& message = messages[at];
        if (historyRepair::isResult(message)) {
            if (repair.keepResult(message))
                out.messages.push_back(std::move(message));
            else
                out.dropped++;
            continue;
        }
        repair.beginMessage(at);
        if (message.Role == "assistant" && !message.ToolCalls.empty()) {
            auto gone =
                std::erase_if(message.ToolCalls, [&](auto& call) { return !repair.keepCall(call, at); });
            out.dropped += static_cast<int>(gone);
            if (message.ToolCalls.empty() && message.Content.empty() && message.Images.empty()) continue;
        }
        out.messages.push_back(std::move(message));
    }
    if (out.dropped > 0)
        base::log::Warn("repaired a tool-call history before sending it upstream",
                        {{"dropped", out.dropped},
                         {"messages_in", messages.size()},
                         {"messages_out", out.messages.size()}});
    return out;
}

}  // namespace orchestrator
