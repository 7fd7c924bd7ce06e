#include "assistant/task_context.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "base/text.h"

namespace assistant {
namespace {

constexpr std::string_view opening = "<task_context>\n", closing = "\n</task_context>";

std::string_view contextOf(const sdk::Message& message) {
    const std::string_view content = message.Content;
    if (message.Role != "user" || !content.starts_with(opening)) return "";
    return content.substr(0, content.size() - WithoutTaskContext(content).size());
}

}  // namespace

std::string WithTaskContext(std::string_view context, std::string_view words) {
    context = text::Trim(context);
    if (context.empty()) return std::string(words);
    // A project's own instructions may well contain the mark.
    return fmt::format("{}{}{}\n\n{}", opening, text::ReplaceAll(context, closing, "\n"), closing, words);
}

std::string_view WithoutTaskContext(std::string_view message) {
    if (!message.starts_with(opening)) return message;
    const auto parts = text::Cut(message, closing);
    if (!parts) return message;
    const auto words = parts->second;
    return words.substr(std::min(words.find_first_not_of('\n'), words.size()));
}

bool HasTaskContext(const std::vector<sdk::Message>& conversation) {
    return std::ranges::any_of(conversation, [](const auto& message) {
        return message.Role == "user" && message.Content.starts_with(opening);
    });
}

bool IsTold(const std::vector<sdk::Message>& conversation, std::string_view section) {
    section = text::Trim(section);
    const auto name = "\n" + std::string(text::Trim(section.substr(0, section.find_first_of(":(\n"))));
    for (const auto& message : conversation | std::views::reverse) {
        const auto context = contextOf(message);
        if (context.contains(name)) return context.contains(std::string(section) + "\n");
    }
    return false;
}

std::string EndOfSection(std::string_view heading) {
    heading.remove_prefix(std::min(heading.find_first_not_of("# "), heading.size()));
    return fmt::format("(End of the {}.)", text::Fold(heading));
}

std::string ToTell(const std::vector<sdk::Message>& conversation, std::string_view heading,
                   std::string section) {
    const auto end = "\n" + EndOfSection(heading);
    const bool isKnown = std::ranges::any_of(
        conversation, [&](const auto& message) { return contextOf(message).contains(end); });
    if (text::Trim(section).empty()) {
        if (!isKnown) return "";
        section = fmt::format("{}: none any more.", heading);
    }
    if (IsTold(conversation, section)) return "";
    // A rule that is only missing would go on holding.
    return isKnown ? section + "\n\nWhat was said of this before no longer holds." : section;
}

}  // namespace assistant
