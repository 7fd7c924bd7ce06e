/*
 * Puts a skill's text into a conversation in the form of a tool call by the model: an assistant
 * message with the call, then a tool message with the text. The event sinks are told of it as of a
 * tool run. When older messages are replaced by a summary, the skill texts among them are picked
 * out again and rebuilt in the same form, as far as a token budget allows. Whether a skill is
 * already present is decided by comparing whole texts, so a changed skill counts as a new one.
 */
#include "assistant/skills/activation.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "assistant/truncate.h"
#include "base/random.h"
#include "base/text.h"

namespace assistant {
namespace {

bool holdsResult(std::span<const sdk::Message> messages, std::string_view content) {
    return std::ranges::any_of(messages, [&](const sdk::Message& message) {
        return message.Role == "tool" && message.Content == content;
    });
}

// Empty when the message is no skill's text.
std::string_view loadedSkill(const sdk::Message& message) {
    constexpr std::string_view opening = "<skill name=\"";
    if (message.Role != "tool" || !message.Content.starts_with(opening)) return {};
    const auto tag = text::Cut(std::string_view(message.Content).substr(opening.size()), "\">");
    return tag && IsSkillName(tag->first) ? tag->first : std::string_view();
}

// The same ID in both messages ties the result to its call.
std::vector<sdk::Message> exchange(const std::string& id, std::string_view name, std::string content) {
    const sdk::ToolCall call{.ID = id,
                             .Function = {.Name = "skill", .Arguments = {{"name", json::Value(name)}}}};
    return {
        {.Role = "assistant", .ToolCalls = {call}},
        {.Role = "tool", .Content = std::move(content), .ToolName = "skill", .ToolCallID = id},
    };
}

base::Result<> report(base::Context& ctx, const EventSinks& sinks, const Event& run, const sdk::ToolCall& call,
                      const std::string& content) {
    TRY(Emit(sinks, {.Type = event::ToolCallDetected,
                     .RunID = run.RunID,
                     .ChatID = run.ChatID,
                     .Model = run.Model,
                     .ToolCalls = {call}}));
    // One event is reused for start and finish, so both carry the run's own fields and the same
    // call ID.
    auto told = run;
    told.Type = event::ToolStarted;
    told.ToolCallID = call.ID;
    told.ToolName = call.Function.Name;
    told.Args = ArgumentsOf(call);
    TRY(Emit(sinks, told));

    told.Type = event::ToolFinished;
    told.ToolStatus = tool_status::Done;
    told.Content = content;
    return EmitIgnoringCancelled(ctx, sinks, told);
}

}  // namespace

std::string SkillLoadResult(const base::Context& ctx, const Skill& skill) {
    auto content = skill.Content();
    const auto* conversation = ctx.Get<Conversation>();
    // Without a known conversation the full text is returned, since nothing shows that the model
    // has seen it.
    if (!conversation || !conversation->Messages || !holdsResult(*conversation->Messages, content))
        return content;
    return fmt::format(
        "The {} skill is already loaded earlier in this conversation, unchanged. Its instructions there still "
        "apply; follow them.",
        skill.Name);
}

base::Result<std::vector<sdk::Message>> ActivateSkill(base::Context& ctx, const SkillCatalog* catalog,
                                                      std::string_view name, const EventSinks& sinks,
                                                      const Event& run) {
    // A blank name means that no skill was asked for; this comes before the catalog check, so it
    // is no error even without one.
    if (text::Trim(name).empty()) return {};
    TRY(ctx.Check());
    if (!catalog) return ErrNoSkills;
    const auto skill = TRY(catalog->Load(name));
    const auto content = SkillLoadResult(ctx, skill);
    auto messages = exchange("call_skill_" + base::NewUuid(), skill.Name, content);
    // If a sink fails, the error is returned instead of the messages.
    TRY(report(ctx, sinks, run, messages.front().ToolCalls.front(), content));
    return messages;
}

CarriedSkills CarrySkills(std::span<const sdk::Message> summarised, std::span<const sdk::Message> kept,
                          std::int64_t budget) {
    CarriedSkills out;
    // Views into `summarised`, which isn't changed here.
    std::set<std::string_view> seen;
    // From newest to oldest, so the latest text of a skill wins and recent skills get the budget
    // first.
    for (auto message = summarised.rbegin(); message != summarised.rend(); ++message) {
        const auto name = loadedSkill(*message);
        // The name is noted before `kept` is searched: if the newest text is still there, an older
        // one of the same skill isn't carried either.
        if (name.empty() || !seen.insert(name).second || holdsResult(kept, message->Content)) continue;
        const std::int64_t cost = EstimateTokens(message->Content);
        if (cost > budget) {
            out.Dropped.emplace_back(name);
            // Smaller ones may still fit. With a budget of 100 and costs of 60, 50 and 30, the
            // first and third are carried and the second is dropped.
            continue;
        }
        budget -= cost;
        const auto load = exchange(fmt::format("call_skill_carried_{}", name), name, message->Content);
        // Each pair goes to the front, which turns the backward walk into the original order
        // again.
        out.Messages.insert(out.Messages.begin(), load.begin(), load.end());
    }
    return out;
}

}  // namespace assistant
