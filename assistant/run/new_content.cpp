#include "assistant/run/new_content.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <ranges>
#include <span>

#include "assistant/run/context/compactor.h"
#include "assistant/task_context.h"
#include "base/text.h"
#include "sdk/chat_failure.h"
#include "sdk/error.h"

namespace assistant {
namespace {

constexpr int mostHelped = 3;
constexpr std::size_t longestReason = 300;  // characters

using news = std::span<sdk::Message>;

// A summary stands for many answers.
news sinceLastAnswer(Messages& messages) {
    const auto answer = std::ranges::find_if(messages | std::views::reverse, [](const auto& message) {
        return message.Role == "assistant" || IsCompactionSummary(message);
    });
    return {answer.base(), messages.end()};
}

// What a refusal quotes would be refused once more.
bool repeats(std::string_view reason, const std::string& content) {
    static const RE2 quoted(R"re(["'`]([^"'`]{3,})["'`])re");
    std::string words;
    for (re2::StringPiece rest(reason.data(), reason.size()); RE2::FindAndConsume(&rest, quoted, &words);)
        if (content.contains(words)) return true;
    return false;
}

std::string noteFor(const base::Error& refusal, news all) {
    const auto* status = refusal.As<sdk::StatusError>();
    const auto reason =
        text::CutRunes(text::Trim(status ? status->ErrorMessage : refusal.Text()), longestReason);
    const bool tells =
        std::ranges::none_of(all, [&](const auto& each) { return repeats(reason, each.Content); });
    return fmt::format(
        "[Left out: the model's provider refused it{}. What has run has run. Tell the user, if it matters.]",
        tells ? fmt::format(" ({})", reason) : "");
}

void leaveOutWords(sdk::Message& message, const std::string& note) {
    const auto words = WithoutTaskContext(message.Content).size();
    message.Content.resize(message.Content.size() - words);
    message.Content += note;
}

// Its calls may be at fault by their form, so their results are told in words.
void leaveOutAnswer(sdk::Message& answer, news results, const std::string& note) {
    if (!answer.Content.empty()) answer.Content = note;
    answer.Thinking.clear();
    if (answer.ToolCalls.empty()) return;
    answer.ToolCalls.clear();
    for (auto& message : results)
        if (message.Role == "tool")
            message = {.Role = "user",
                       .Content = fmt::format("[What the tool {} has returned]\n{}", message.ToolName,
                                              message.Content),
                       .Images = std::move(message.Images)};
}

}  // namespace

bool NewContent::LeaveOut(const base::Error& refusal) {
    const bool isForbidden = refusal.Is(sdk::ErrContentForbidden), isFirst = !whole;
    PutBack();
    if (isFirst) triedAll = false;
    if (triedAll || helped == mostHelped || !(isForbidden || refusal.Is(sdk::ErrUnexplained))) return false;

    auto messages = run.Transcript.All();
    const auto all = sinceLastAnswer(messages);
    // What the person's words of this turn found unanswered.
    const auto* words = hasAnswered ? nullptr : FindWords(all, run.Options.NewMessages);
    const auto earlier = words ? all.first(static_cast<std::size_t>(words - all.data())) : news();
    const bool hasResults =
        std::ranges::any_of(all, [](const auto& each) { return each.Role == "tool" || !each.Images.empty(); });
    const bool onlyResults = isFirst && hasResults && !(isForbidden && !earlier.empty());
    if (!onlyResults && earlier.empty()) return false;
    // For forbidden content there is but one try: some providers charge for each, or close the account.
    triedAll = !onlyResults || isForbidden;

    const auto note = noteFor(refusal, all);
    for (auto& message : isFirst ? all : news()) {  // else they are not at fault
        if (message.Role == "tool")
            message.Content = note;
        else if (!message.Images.empty())
            message.Content += "\n\n" + note;
        message.Images.clear();
    }
    if (!onlyResults) {
        const auto refused = std::ranges::count(earlier, "user", &sdk::Message::Role);
        for (auto& message : earlier)
            if (message.Role == "user") leaveOutWords(message, note);
        // The answer before them is new to the provider too.
        if (refused != 1 && all.size() < messages.size())
            leaveOutAnswer(messages[messages.size() - all.size() - 1], earlier, note);
    }
    whole = run.Transcript.All();
    why = refusal.Text();
    run.Transcript.Replace(std::move(messages));
    return true;
}

void NewContent::Answered() {
    hasAnswered = true;
    if (!std::exchange(whole, std::nullopt)) return;
    helped++;
    run.Tell({.Type = event::Compacted,
              .CompactionTrigger = compaction_trigger::Error,
              .Messages = run.Transcript.All(),
              .Error = "The model's provider refused a part of this task, so it was left out: " + why});
}

// With what has come in since.
void NewContent::PutBack() {
    if (!whole) return;
    const auto& now = run.Transcript.All();
    whole->insert(whole->end(), now.begin() + std::min(std::ssize(*whole), std::ssize(now)), now.end());
    run.Transcript.Replace(*std::exchange(whole, std::nullopt));
}

}  // namespace assistant
