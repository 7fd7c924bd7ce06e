#include "orchestrator/relay/tool_history.h"

#include <fmt/format.h>

#include <deque>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "base/log.h"

namespace orchestrator {
namespace {

using place = std::pair<std::size_t, std::size_t>;  // a message, and a call in it

// Decides for one conversation which calls and results stay.
class historyRepair {
public:
    // Some clouds number their calls anew in each answer, so an id means the latest calls that have it.
    explicit historyRepair(const std::vector<sdk::Message>& messages) : messages(messages) {
        std::unordered_map<std::string_view, std::deque<place>> open;
        for (std::size_t at = 0; at < messages.size(); at++) {
            const auto& message = messages[at];
            if (isResult(message)) {
                auto& calls = open[message.ToolCallID];
                if (message.ToolCallID.empty() || calls.empty()) continue;
                answered.insert(calls.front());
                results.insert(at);
                calls.pop_front();
                continue;
            }
            for (const auto& call : message.ToolCalls) open[call.ID].clear();
            for (std::size_t i = 0; i < message.ToolCalls.size(); i++)
                open[message.ToolCalls[i].ID].emplace_back(at, i);
        }
    }

    bool keepCall(const sdk::ToolCall& call, place at) {
        if (!call.ID.empty()) return answered.contains(at);
        if (unclaimed == 0) return false;
        unclaimed--;
        awaitedWithoutID++;
        return true;
    }

    bool keepResult(const sdk::Message& result, std::size_t at) {
        if (!result.ToolCallID.empty()) return results.contains(at);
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
    std::set<place> answered;
    std::set<std::size_t> results;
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
            if (repair.keepResult(message, at))
                out.messages.push_back(std::move(message));
            else
                out.dropped++;
            continue;
        }
        repair.beginMessage(at);
        if (message.Role == "assistant" && !message.ToolCalls.empty()) {
            std::size_t index = 0;
            auto gone = std::erase_if(message.ToolCalls, [&](auto& call) {
                return !repair.keepCall(call, {at, index++});
            });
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

void giveDistinctIDs(std::vector<oaiMessage>& messages) {
    std::unordered_set<std::string> used;
    std::unordered_map<std::string, int> times;
    std::unordered_map<std::string, std::deque<std::string>> given;  // of the latest calls with that id
    for (auto& message : messages) {
        if (const auto calls = given.find(message.toolCallID); calls != given.end() && !calls->second.empty()) {
            message.toolCallID = std::move(calls->second.front());
            calls->second.pop_front();
        }
        for (const auto& call : message.toolCalls) given[call.id].clear();
        for (auto& call : message.toolCalls) {
            auto own = call.id;
            while (!used.insert(own).second) own = fmt::format("{}_{}", call.id, ++times[call.id] + 1);
            given[call.id].push_back(own);
            call.id = std::move(own);
        }
    }
}

}  // namespace orchestrator
