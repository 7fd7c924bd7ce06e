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

bool leaveOutResults(news all, const std::string& note) {
    bool any = false;
    for (auto& message : all) {
        if (message.Role == "tool")
            message.Content = note;
        else if (!message.Images.empty())
            message.Content += "\n\n" + note;
        else
            continue;
        message.Images.clear();
        any = true;
    }
    return any;
}

bool leaveOutWords(news earlier, const std::string& note) {
    bool any = false;
    for (auto& message : earlier) {
        if (message.Role != "user") continue;
        const auto words = WithoutTaskContext(message.Content).size();
        message.Content.resize(message.Content.size() - words);
        message.Content += note;
        any = true;
    }
    return any;
}

// Its calls may be at fault by their form, so their results are told in words.
bool leaveOutAnswer(Messages& messages, const std::string& note) {
    const auto all = sinceLastAnswer(messages);
    if (all.size() == messages.size()) return false;
    auto& answer = messages[messages.size() - all.size() - 1];
    if (answer.Role != "assistant") return false;  // a summary: all that is left of the conversation
    if (!answer.Content.empty()) answer.Content = note;
    answer.Thinking.clear();
    if (std::exchange(answer.ToolCalls, {}).empty()) return true;
    for (auto& message : all)
        if (message.Role == "tool")
            message = {.Role = "user",
                       .Content = fmt::format("[What the tool {} has returned]\n{}", message.ToolName,
                                              message.Content),
                       .Images = std::move(message.Images)};
    return true;
}

}  // namespace

bool NewContent::LeaveOut(const base::Error& refusal) {
    const bool isForbidden = refusal.Is(sdk::ErrContentForbidden);
    if (!whole) tried = 0;
    PutBack();
    if (helped == mostHelped || !(isForbidden || refusal.Is(sdk::ErrUnexplained))) return false;

    auto messages = run.Transcript.All();
    const auto all = sinceLastAnswer(messages);
    // What the person's words of this turn found unanswered.
    const auto* words = hasAnswered ? nullptr : FindWords(all, run.Options.NewMessages);
    const auto earlier = words ? all.first(static_cast<std::size_t>(words - all.data())) : news();
    const auto note = noteFor(refusal, all);
    bool any = false;
    if (tried < 1) any = leaveOutResults(all, note);
    if (tried < 2 && (!any || isForbidden)) {
        tried = 1;
        // Results alone were in vain, if the person goes on after them.
        any = leaveOutWords(earlier, note) || (any && earlier.empty());
    }
    if (tried < 3 && !any) {
        tried = 2;
        any = leaveOutAnswer(messages, note);
    }
    if (!any) return false;
    // Some providers charge for each forbidden request, or close the account.
    tried = isForbidden ? 3 : tried + 1;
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
