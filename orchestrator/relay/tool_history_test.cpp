#include "orchestrator/relay/tool_history.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace orchestrator {
namespace {

// "u:text", "a:text[id id -]" (an assistant's calls; "-" has no id), "t:id" or "t:-" (a result).
std::vector<sdk::Message> conversation(std::string_view text) {
    std::vector<sdk::Message> messages;
    for (auto word : text::Words(text)) {
        auto [kind, rest] = *text::Cut(word, ":");
        if (kind == "t") {
            messages.push_back(
                {.Role = "tool", .Content = "result", .ToolCallID = std::string(rest == "-" ? "" : rest)});
            continue;
        }
        auto calls = text::Cut(rest, "[");
        sdk::Message message{.Role = kind == "a" ? "assistant" : "user",
                             .Content = std::string(calls ? calls->first : rest)};
        if (calls)
            for (auto id : text::Split(calls->second.substr(0, calls->second.size() - 1), "+"))
                message.ToolCalls.push_back({.ID = std::string(id == "-" ? "" : id)});
        messages.push_back(std::move(message));
    }
    return messages;
}

std::string shown(const std::vector<sdk::Message>& messages) {
    std::string out;
    for (auto& message : messages) {
        if (!out.empty()) out += ' ';
        if (message.Role == "tool") {
            out += "t:" + (message.ToolCallID.empty() ? "-" : message.ToolCallID);
            continue;
        }
        out += message.Role.substr(0, 1) + ":" + message.Content;
        for (std::size_t i = 0; i < message.ToolCalls.size(); i++) {
            auto& id = message.ToolCalls[i].ID;
            out += (i == 0 ? "[" : "+") + (id.empty() ? "-" : id);
        }
        if (!message.ToolCalls.empty()) out += "]";
    }
    return out;
}

TEST(ToolHistory, KeepsCallsWithTheirFirstResult) {
    const struct {
        const char *given, *want;
        int dropped;
    } cases[] = {
        {"", "", 0},
        {"u:hi a:hello u:more", "u:hi a:hello u:more", 0},
        {"u:hi a:[1] t:1 a:done", "u:hi a:[1] t:1 a:done", 0},
        {"u:hi a:[1]", "u:hi", 1},
        {"u:hi a:look[1]", "u:hi a:look", 1},
        {"u:hi a:look[1+2] t:2", "u:hi a:look[2] t:2", 1},
        {"u:hi t:9 a:x", "u:hi a:x", 1},
        {"a:[1] t:1 a:again[1] t:1", "a:[1] t:1 a:again[1] t:1", 0},
        {"a:[1+2] t:2 t:1 a:[1+2] t:2 u:hi t:1", "a:[1+2] t:2 t:1 a:[1+2] t:2 u:hi t:1", 0},
        {"a:[1] a:again[1] t:1", "a:again[1] t:1", 1},
        {"a:[1+1] t:1 t:1", "a:[1+1] t:1 t:1", 0},
        {"a:[1] t:1 t:1", "a:[1] t:1", 1},
        {"t:1 a:[1] u:hi", "u:hi", 2},
        {"a:[-+-+-] t:- t:-", "a:[-+-] t:- t:-", 1},
        {"a:[-] t:- t:-", "a:[-] t:-", 1},
        {"a:[1+-] t:1 t:-", "a:[1+-] t:1 t:-", 0},
        {"u:hi t:- t:-", "u:hi", 2},
        {"a:[1] t:-", "", 2},
        {"a:[-] u:hi t:-", "u:hi", 2},
    };
    for (const auto& c : cases) {
        auto repaired = repairToolCallHistory(conversation(c.given));
        EXPECT_EQ(shown(repaired.messages), c.want) << c.given;
        EXPECT_EQ(repaired.dropped, c.dropped) << c.given;
    }
}

}  // namespace
}  // namespace orchestrator
