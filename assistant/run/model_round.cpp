/*
 * Carries a turn from one model answer to the next and decides what each is worth. NextAnswer puts
 * waiting news into the transcript, has the request sent and lets faultOf sort the reply. An
 * incomplete one goes to retryIncomplete, which waits, mends the conversation and lets the loop
 * ask again; other errors go to recover. What passes is taken into the transcript by accept, and a
 * model that stops with open tasks is sent back to work. The counters live in the class between
 * rounds: retryIncomplete, recover and the nudges use them up, and accept renews them.
 */
#include "assistant/run/model_round.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/prompt/project_rules.h"
#include "assistant/run/dispatch.h"
#include "assistant/run/unusable.h"
#include "base/log.h"
#include "base/text.h"
#include "sdk/chat_failure.h"
#include "sdk/error.h"

namespace assistant {
namespace {

// Retries, not answers: with 2, the third bad answer is final. The first limit covers cut off,
// empty and written calls together.
constexpr int mostRoundRetries = 2, mostTooLong = 2;
// The sixth cut is final, and so is the twentieth loss. mostInVain also limits how often good
// answers renew the tries for the others. Up to byChance losses pass as bad luck; the next one
// brings the advice to make smaller calls.
constexpr int mostCuts = 5, mostInVain = 19, byChance = 2;
constexpr int soundRow = 10;            // whole answers, after which the earlier losses were chance
constexpr std::size_t longCall = 1000;  // bytes of arguments
constexpr std::size_t fewWords = 1000;  // characters: too few for what the whole conversation costs again
// A sum over several retries, not a limit for each: after 8s of waiting, a further delay of 3s
// ends the tries.
constexpr std::chrono::seconds mostRoundWaiting{10};
constexpr int mostInterruptions = 2;
// The first is renewed by a tool call, the second when fewer tasks are open than at the last
// nudge.
constexpr int mostNudgesInARow = 3, mostNudges = 12;

constexpr std::string_view emptyResponse = "the model returned an empty response";
constexpr std::string_view validJsonAdvice =
    "Send each tool call's arguments as complete, valid JSON: quote every string, escape tabs and newlines "
    "inside strings, and keep large content to one call at a time.";

// Each phrase completes "the response was ..." in the log and in the Retry event.
std::string_view wordsFor(Fault fault) {
    switch (fault) {
    case Fault::None:
        return "";
    case Fault::CutByConnection:
        return "cut off by the connection";
    case Fault::CutWork:
        return "cut off by the connection in the midst of its work";
    case Fault::Lost:
        return "lost on the way";
    case Fault::CutOff:
        return "cut off";
    case Fault::TooLong:
        return "too long";
    case Fault::Empty:
        return "empty";
    case Fault::WrittenCall:
        return "a tool call written as text";
    }
    // Reached only with a value outside the enum. As the switch has no default, a compiler can
    // point out a Fault that is missing above.
    return "";
}

// Whether asking again may help.
Fault faultOf(const Reply& reply, const std::vector<std::string>& offered) {
    // Thoughts or blanks alone count as empty. A cancelled reply may land here too, so whoever
    // acts on the fault has to look at Canceled first.
    if (!reply.Error && reply.SaysNothing()) return Fault::Empty;
    // Text that comes along with real calls is not searched.
    if (!reply.Error)
        return reply.Message.ToolCalls.empty() && !CallWrittenAsText(reply.Message.Content, offered).empty()
                   ? Fault::WrittenCall
                   : Fault::None;
    const auto& error = *reply.Error;
    const bool mangled = error.Is(sdk::ErrAnswerCutOff);
    // Asked first, because such an error may be of the kinds below as well. As CutOff it would
    // share the tries of the others and bring advice about JSON instead of smaller calls.
    if (error.Is(sdk::ErrAnswerTooLong)) return Fault::TooLong;
    // Holds even if nothing arrived: the error itself tells that a call was under way.
    if (ConnectionFailure(error) && error.Is(sdk::ErrCallCutOff)) return Fault::CutWork;
    if (reply.Empty() && reply.LostWork) return Fault::Lost;
    // An error with no answer and no sign of mangling is not the answer's fault, so None leaves it
    // to recover.
    if (reply.Empty()) return mangled ? Fault::CutOff : Fault::None;
    if (ConnectionFailure(error))
        return reply.SaysNothing() || reply.LostWork ? Fault::CutWork : Fault::CutByConnection;
    // A server's error in mid-answer is None too, since recover has a message and a limit of its
    // own for it.
    return mangled || !ServerError(error) ? Fault::CutOff : Fault::None;
}

// Measured as written JSON, names and quotes included, so a content of 1000 letters is always long
// enough.
bool hasLongCall(const Reply& reply) {
    return std::ranges::any_of(reply.Message.ToolCalls, [](const auto& call) {
        return json::Write(call.Function.Arguments).size() >= longCall;
    });
}

// A run before this one may have found it.
bool isKnown(const Messages& conversation, const std::string& text) {
    // A part of a message is enough, because deliverNews joins several rules under one heading.
    return std::ranges::any_of(conversation, [&](const auto& message) {
        return message.Role == "user" && message.Content.contains(text);
    });
}

}  // namespace

base::Result<Reply> ModelRounds::NextAnswer() {
    for (;;) {
        TRY(run.WaitIfPaused());
        // Has to come before the request, which carries the transcript as it then is. After a
        // retry it also picks up what came in during the wait.
        deliverNews();
        auto reply = askModel();
        const auto fault = faultOf(reply, run.Offered().Names());
        // Goes before the count below, so that calls of an answer that is asked for again are left
        // out of the usage.
        if (retryIncomplete(reply, fault)) continue;
        usage.ToolCalls += std::ssize(reply.Message.ToolCalls);
        // An error gets this far without a fault, or with the tries for its fault used up.
        if (reply.Error) {
            if (recover(reply)) continue;
            return run.Fail(reply.Error->Is(sdk::ErrContextLength) ? compaction.WhyStillTooLong(*reply.Error)
                                                                   : *reply.Error);
        }

        // Only Empty and WrittenCall are left here. The Result is still a success: the caller
        // finds the error in the reply, or Canceled in its place.
        if (fault != Fault::None) {
            if (run.Ctx.Cancelled()) reply.Canceled = true;  // while waiting to ask again
            if (!reply.Canceled) reply.Error = whyUnusable(fault);
            return reply;
        }
        accept(reply);
        if (reply.Canceled || !reply.Message.ToolCalls.empty()) return reply;
        // The order matters: nudgeOutstandingWork has already written to the transcript when it
        // says yes, and a question has to reach the person without that.
        if (AsksSomething(reply.Message.Content) || !nudgeOutstandingWork()) return reply;
    }
}

// What has come in since the last round: from background tasks, from the folders touched, from the person.
void ModelRounds::deliverNews() {
    if (const auto news = run.Host.Tasks ? text::Join(run.Host.Tasks->DrainNotifications(), "\n\n") : "";
        !news.empty()) {
        // Not Say, since the event below tells the host of it.
        pass(news);
        run.Tell({.Type = event::TaskNotification, .Content = news});
        run.RunHooks(hook_event::Notification, {.Message = news});
    }
    auto rules = run.NestedRules().Drain();
    std::erase_if(rules, [&](const auto& text) { return isKnown(run.Transcript.All(), text); });
    if (!rules.empty())
        Say("Additional project rules discovered for the directories you are working in:\n\n" +
            text::Join(rules, "\n\n"));
    if (!run.Host.MessageSource) return;
    // Blank notes are dropped; the others go on untrimmed.
    for (auto& note : run.Host.MessageSource())
        if (!text::Trim(note).empty()) pass(std::move(note));
}

// A request that fails still counts as a round, one that is cancelled before it is sent does not.
Reply ModelRounds::askModel() {
    if (run.Ctx.Cancelled()) return {.Canceled = true};  // nor is the model's window known then
    auto reply = requests.Send();
    run.MarkModelRound();
    usage.Rounds++;
    // Without a frame, Latest belongs to an earlier reply, whose tokens would be added a second
    // time.
    if (reply.GotFrame) {
        const auto& cost = run.Latest.Metrics;
        usage.OutputTokens += cost.EvalCount;
        usage.InputTokens += cost.PromptEvalCount;
        usage.CachedTokens += cost.CachedPromptTokens;
        // The size is taken before the reply is appended, so the reply and the results that follow
        // it fall into the part that is estimated later.
        if (cost.PromptEvalCount > 0) anchor = {cost.PromptEvalCount, run.Transcript.All().size()};
        if (run.Host.Compactor)
            run.Host.Compactor->Observed().RecordAcceptedPrompt(run.Options.Model, cost.PromptEvalCount);
    }
    tellContextUsage();
    return reply;
}

void ModelRounds::tellContextUsage() {
    const auto window = run.Window();
    if (window < 1) return;
    MessageSpan since = run.Transcript.All();
    // An offset beyond the end would be undefined behaviour in subspan, should the transcript be
    // shorter than when it was measured.
    if (since.size() >= anchor.MessageCount) since = since.subspan(anchor.MessageCount);
    run.Tell({.Type = event::ContextUsage,
              .Tokens = anchor.PromptTokens > 0 ? anchor.PromptTokens + EstimateSentTokens(since)
                                                : run.EstimatePrompt(),
              .ContextWindow = window,
              .CompactAt = run.CompactAt(),
              .AnswerRoom = OutputBudget(window),
              .CachedTokens = run.Latest.Metrics.CachedPromptTokens});
}

struct ModelRounds::tries {
    // Refers to one of the counters in the class, so retryIncomplete can raise it without knowing
    // which.
    std::int64_t& Count;
    std::int64_t Most;
    bool MayWaitLong = true;  // else no longer than mostRoundWaiting, with the others that may not
};

// A connection may fail for as long as it likes, while enough words arrive: the model goes on behind them.
// Thoughts and calls it begins anew each time, and each time is paid for. Where nothing at all arrives, the
// cloud may also be overloaded, which takes some patience.
ModelRounds::tries ModelRounds::triesAfter(const Reply& reply, Fault fault) {
    // Characters, not bytes. A cut after 999 uses one of the nineteen tries, a cut after 1000 does
    // not.
    if (fault == Fault::CutByConnection && text::CountRunes(reply.Message.Content) < fewWords)
        return {incomplete.EarlyCuts, mostInVain};
    if (fault == Fault::CutByConnection) return {incomplete.ConnectionCuts, EndlessRetries};
    if (fault == Fault::CutWork) return {inVain.Cut, mostCuts};
    if (fault == Fault::Lost) return {inVain.Lost, mostInVain};
    if (fault == Fault::TooLong) return {inVain.TooLong, mostTooLong, false};
    // CutOff, Empty and WrittenCall draw on one counter, so one of each in a row ends the tries.
    return {incomplete.Others, mostRoundRetries, false};
}

// True once the conversation is ready for the next request. False leaves the reply to NextAnswer:
// it has no fault, no tries are left, the waiting would be too long, the run was cancelled or a
// sink failed.
bool ModelRounds::retryIncomplete(const Reply& reply, Fault fault) {
    if (fault == Fault::None || reply.Canceled || run.Ctx.Cancelled()) return false;
    const auto error = reply.Error.value_or(whyUnusable(fault));
    // Although the binding is const, count is the counter itself and can be raised: it is a
    // reference in tries.
    const auto [count, most, mayWaitLong] = triesAfter(reply, fault);
    const auto wait = RetryDelay(count + 1, error);
    if (count >= most) return false;
    if (!mayWaitLong) {
        if (incomplete.Waited + wait > mostRoundWaiting) return false;
        incomplete.Waited += wait;
    }
    count++;
    // Breaks the row of whole answers, which has to reach soundRow without a gap.
    inVain.SoundSince = 0;

    base::log::Warn(fmt::format("asking the model again: its response was {}", wordsFor(fault)),
                    {{"attempt", count},
                     {"in", WaitText(wait)},
                     {"done_reason", run.Latest.DoneReason},
                     {"eval_count", run.Latest.Metrics.EvalCount},
                     {"model", run.Options.Model},
                     {"error", error}});
    run.Tell({.Type = event::Retry,
              .Content = WaitText(wait),
              .Attempt = count,
              .Error = fmt::format("the response was {}: {}", wordsFor(fault), error.Text())});
    // The repair follows the wait, so a wait that is broken off leaves the transcript as it was.
    return run.Host.Wait(run.Ctx, wait) && repairConversation(reply, fault, error.Text());
}

// Tells the model what became of its answer. False: a sink has failed.
bool ModelRounds::repairConversation(const Reply& reply, Fault fault, const std::string& why) {
    // The answer itself is not appended here. After a first empty one nothing is said. Others has
    // been raised already, so the remark about it comes just before the last try.
    if (!reply.Error) {
        if (!reply.SaysNothing())
            Say("Your last answer was a tool call written as text, so nothing ran. Call the tool itself. "
                "If the user only asked to see such a call, give the same answer with a sentence before it.");
        else if (incomplete.Others == mostRoundRetries)
            Say("Your last response was empty. Continue the task, or if it is finished, give your answer.");
        return true;
    }
    // The advice is given once, at the third loss; before and after that the conversation is sent
    // again unchanged.
    if (fault == Fault::Lost && inVain.Lost != byChance + 1) return true;
    const bool asksTooMuch =
        fault == Fault::TooLong || fault == Fault::Lost || (fault == Fault::CutWork && inVain.Cut > byChance);
    const bool mangled = reply.Error->Is(sdk::ErrAnswerCutOff);
    // An answer that was too long or cut by the connection may be mangled too, but does not get
    // this.
    if (fault == Fault::CutOff && mangled) requests.AskNextInOnePiece();
    if (!reply.Empty()) {
        // The part that arrived stays, and its calls get a result saying that they did not run, so
        // none is left open when the model reads on.
        run.Transcript.Append(reply.Message);
        if (!SkipToolCalls(run, reply.Message.ToolCalls,
                           "Not run: the response that asked for this was cut off before it was complete."))
            return false;
        std::string advice("Continue from where it stopped: make the calls again if they are still needed.");
        if (mangled) advice += fmt::format(" {}", validJsonAdvice);
        Say(fmt::format(
            "Your previous response was cut off before it was complete ({}). None of its tool calls ran. "
            "{}",
            why, asksTooMuch ? smallerCallsAdvice() : advice));
    } else if (asksTooMuch) {
        Say(fmt::format("Your last response could not be used ({}), so none of it ran. {}", why,
                        smallerCallsAdvice()));
    } else if (mangled) {
        Say(fmt::format("Your last response could not be used ({}), so none of it ran. Send it again. {}", why,
                        validJsonAdvice));
    }
    return true;
}

std::string ModelRounds::smallerCallsAdvice() const {
    // The hint about bash would be useless to a model that was not offered it.
    const bool shell = std::ranges::count(run.Offered().Names(), "bash") > 0;
    return fmt::format(
        "It seems to be too long for one answer. Do the same in several smaller calls, one in each "
        "answer: of a long file write the first part, then add each further part at its end with edit{}.",
        shell ? " (above 200,000 bytes with bash: cat >> FILE <<'EOF')" : "");
}

// Whether the round is worth another try after its error.
bool ModelRounds::recover(const Reply& reply) {
    const auto& error = *reply.Error;
    if (reply.Empty() && news.LeaveOut(error)) return true;
    if (error.Is(sdk::ErrContextLength)) return compaction.AfterOverflow(errors.Overflows);
    // Only a server error that broke into an answer gets past this line. The part that had arrived
    // is not appended; the message below takes its place.
    if (reply.Empty() || !ServerError(error) || errors.Interrupted == mostInterruptions) return false;
    errors.Interrupted++;
    // Following the pointer from As relies on the check above: ServerError must hold only for
    // errors with a StatusError inside.
    Say(fmt::format(
        "Your previous response was interrupted by an error: {}\n\nPlease try again with a valid response.",
        error.As<sdk::StatusError>()->ErrorMessage));
    return true;
}

void ModelRounds::accept(const Reply& reply) {
    errors = {};
    if (reply.SaysNothing()) return news.PutBack();  // it was cancelled
    // Renewals rises only if one of those tries was used. Eighteen times a good answer gives them
    // back; from the nineteenth on, what is used stays used until inVain is cleared.
    if (incomplete.Others == 0 || ++inVain.Renewals < mostInVain) incomplete = {};
    // A long call clears the counts at once, other whole answers do so when the tenth in a row
    // arrives. Renewals is cleared with them.
    if (hasLongCall(reply) || ++inVain.SoundSince == soundRow) inVain = {};
    if (!reply.Message.ToolCalls.empty()) nudges.InARow = 0;
    run.Transcript.Append(reply.Message);
    news.Answered();
}

// Of an answer that came without an error.
base::Error ModelRounds::whyUnusable(Fault fault) const {
    // WrittenCall is the only other fault that comes without an error.
    if (fault != Fault::Empty) return base::Error("the model wrote its tool call as text, which can't be run");
    auto reason = text::Trim(run.Latest.DoneReason);
    return base::Error(
        fmt::format("{} (stop reason: {})", emptyResponse, reason.empty() ? "none given" : reason));
}

// Sends a model that has stopped back to the tasks that are still open. False: it may stop.
bool ModelRounds::nudgeOutstandingWork() {
    if (!run.Host.OutstandingWork || nudges.InARow >= mostNudgesInARow) return false;
    std::vector<std::string> items;
    for (const auto& item : run.Host.OutstandingWork())
        if (const auto trimmed = text::Trim(item); !trimmed.empty()) items.emplace_back(trimmed);
    // Fewer open tasks than at the last nudge count as progress and give all twelve back. Only the
    // number is compared, so one task in place of another changes nothing.
    if (items.size() < nudges.Outstanding) nudges.Total = 0;
    if (items.empty() || nudges.Total >= mostNudges) return false;

    nudges = {nudges.InARow + 1, nudges.Total + 1, items.size()};
    Say(fmt::format(
        "You ended your turn with these tasks still incomplete:\n\n- {}\n\nContinue working on them now. Use "
        "your tools to actually carry the work out rather than describing what you would do. If a task cannot "
        "be completed, mark it and say concretely what blocked it. This is an automatic reminder: the user has "
        "not seen your answer yet, and approves nothing by it. If you need their decision, ask for it and "
        "stop.",
        text::Join(items, "\n- ")));
    run.Tell({.Type = event::Continuing,
              .Content = fmt::format("{} task(s) still outstanding — continuing.", items.size())});
    return true;
}

// OnRemark has to come first, since the text is moved away afterwards.
void ModelRounds::Say(std::string text) {
    if (run.Options.OnRemark) run.Options.OnRemark(text);
    pass(std::move(text));
}

// Goes in under the role of the user, which is also where isKnown looks for rules.
void ModelRounds::pass(std::string text) {
    run.Transcript.Append({.Role = "user", .Content = std::move(text)});
}

}  // namespace assistant
