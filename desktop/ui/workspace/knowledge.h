// What a folder gives the composer and the memory panel.
#pragma once
#include "assistant/settings/prompt_commands.h"
#include "desktop/ui/http/call.h"

namespace ui {

struct CommandsResponse {
    std::vector<assistant::SlashCommand> Commands;
};
constexpr auto JsonFields(const CommandsResponse&) {
    return json::Fields{json::Field("commands", &CommandsResponse::Commands)};
}

struct AgentMemoryView {
    std::string Title;
    std::string Content;
    base::Time Saved;
};
constexpr auto JsonFields(const AgentMemoryView&) {
    return json::Fields{
        json::Field("title", &AgentMemoryView::Title),
        json::Field("content", &AgentMemoryView::Content),
        json::Field("saved", &AgentMemoryView::Saved),
    };
}

struct MemoriesResponse {
    std::vector<AgentMemoryView> Memories;
};
constexpr auto JsonFields(const MemoriesResponse&) {
    return json::Fields{json::Field("memories", &MemoriesResponse::Memories)};
}

base::Result<> AgentCommandsRoute(Call& call);
base::Result<> AgentMemoriesRoute(Call& call);

}  // namespace ui
