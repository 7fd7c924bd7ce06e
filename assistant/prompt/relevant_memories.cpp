// Which memories a run starts with, and how the model reads them.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/chat_client.h"
#include "assistant/prompt/memories.h"
#include "assistant/task_context.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::size_t maxChosen = 8;

std::string humanAge(std::chrono::nanoseconds age) {
    using namespace std::chrono;
    if (age < hours(1)) return "just now";
    if (age < days(1)) return fmt::format("{}h ago", floor<hours>(age).count());
    if (age < weeks(2)) return fmt::format("{}d ago", floor<days>(age).count());
    return fmt::format("{}w ago", floor<weeks>(age).count());
}

// The last of that title; null when there is none.
const Memory* findTitled(const std::vector<Memory>& memories, std::string_view title) {
    const auto found = std::find_if(memories.rbegin(), memories.rend(),
                                    [&](const Memory& memory) { return text::EqualFold(memory.Title, title); });
    return found == memories.rend() ? nullptr : &*found;
}

// Whatever age it had then.
bool isTold(const std::vector<sdk::Message>& conversation, const Memory& memory) {
    const auto heading = "\n## " + memory.Title + " (";
    return std::ranges::any_of(conversation, [&](const auto& message) {
        const std::string_view said = message.Content;
        const auto at = message.Role == "user" ? said.rfind(heading) : said.npos;
        const auto line = at == said.npos ? said.npos : said.find('\n', at + 1);
        return line != said.npos && said.substr(line + 1).starts_with(memory.Content);
    });
}

sdk::ChatRequest question(const std::string& model, std::string_view request,
                          const std::vector<Memory>& memories) {
    const auto task = fmt::format(
        "You choose which saved notes are relevant to a request. Reply with ONLY the titles that could "
        "plausibly matter, one per line, at most {}. If none are relevant, reply with the single word NONE. "
        "Never explain.",
        maxChosen);
    auto notes = fmt::format("Request:\n{}\n\nSaved notes:\n", request);
    for (const auto& memory : memories)
        notes += fmt::format("- {}{}\n", memory.Title, memory.Type.empty() ? "" : " [" + memory.Type + "]");
    return {
        .Model = model,
        .Messages = {{.Role = "system", .Content = task}, {.Role = "user", .Content = notes}},
        .Options = json::Object{{"temperature", 0}},
    };
}

std::vector<std::string> titlesIn(std::string_view answer, const std::vector<Memory>& memories) {
    std::vector<std::string> titles;
    for (auto line : text::Split(answer, "\n")) {
        line = text::Trim(line);
        line = text::Trim(line.substr(std::min(line.find_first_not_of("-*# "), line.size())));
        // Models copy the line as they were shown it, with its type.
        if (const auto typed = text::CutLast(line, " ["); typed && !findTitled(memories, line))
            line = typed->first;
        if (line.empty() || text::EqualFold(line, "NONE") || !findTitled(memories, line)) continue;
        titles.emplace_back(line);
        if (titles.size() == maxChosen) break;
    }
    return titles;
}

}  // namespace

MemorySelector NewModelMemorySelector(ChatClient& client, std::string model) {
    return
        [&client, model = std::move(model)](base::Context& ctx, std::string_view request,
                                            const std::vector<Memory>& memories) -> std::vector<std::string> {
            if (text::Trim(model).empty() || memories.empty()) return {};
            const auto answer = AnswerText(ctx, client, question(model, request, memories));
            return answer ? titlesIn(*answer, memories) : std::vector<std::string>();
        };
}

std::vector<Memory> RelevantMemories(base::Context& ctx, const std::string& workspace, std::string_view request,
                                     const MemorySelector& selector) {
    auto all = LoadAllMemories(workspace);
    if (all.size() <= maxChosen) return all;

    std::vector<Memory> chosen;
    if (selector && !text::Trim(request).empty()) {
        for (const auto& title : selector(ctx, request, all))
            if (const auto* memory = findTitled(all, title); memory && !findTitled(chosen, title))
                chosen.push_back(*memory);
    }
    if (chosen.empty()) chosen.assign(all.begin(), all.begin() + maxChosen);
    return chosen;
}

std::string MemoriesPromptSection(const std::string& workspace, const std::vector<Memory>& memories,
                                  const std::vector<sdk::Message>& conversation) {
    std::string out;
    if (const auto index = LoadMemoryIndex(workspace); !index.empty()) {
        const auto section = fmt::format(
            "Your memory index for this project (MEMORY.md — keep it current as you learn):\n{}\n\n", index);
        if (!IsTold(conversation, section)) out += section;
    }

    std::string texts;
    for (const auto& memory : memories) {
        if (isTold(conversation, memory)) continue;
        auto about = humanAge(base::Time::Now() - memory.Saved);
        if (!memory.Type.empty()) about += ", " + memory.Type;
        if (memory.Team) about += ", from the team's shared memory";
        texts += fmt::format("\n## {} ({})\n{}\n", memory.Title, about, memory.Content);
    }
    if (!texts.empty())
        out +=
            "Memories from earlier sessions (your own saved lessons; recent ones are most likely to still "
            "hold):\n" +
            texts;
    return std::string(text::Trim(out));
}

}  // namespace assistant
