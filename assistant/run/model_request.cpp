#include "assistant/run/model_request.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/run/context/pruning.h"
#include "base/log.h"
#include "humanize/humanize.h"
#include "sdk/chat_failure.h"
#include "sdk/error.h"

namespace assistant {
namespace {

using Clock = base::Context::Clock;

constexpr std::chrono::seconds longWork{20};  // gateways with a time limit wait for longer
constexpr std::chrono::hours mostUnattendedWaiting{1};

bool carriesImages(const sdk::ChatRequest& request) {
    return std::ranges::any_of(request.Messages, [](const auto& message) { return !message.Images.empty(); });
}

// Keeps the answer from running into the end of the window, and one that repeats itself from running on for
// ever.
ModelOptions withAnswerRoom(const RunState& run) {
    auto options = run.Options.Options;
    const auto window =
        run.Host.Compactor ? run.Host.Compactor->ResolvedContextWindow(options) : ContextWindow();
    // Of a guessed window all: the model may have a far larger one, and think at length.
    const auto room = window.Known ? OutputBudget(window.Tokens) : window.Tokens;
    if (room <= 0) return options;
    if (!options) options.emplace();
    options->emplace("num_predict", room);  // the caller's stays
    return options;
}

}  // namespace

// A request that was refused for its size.
struct ModelRequests::upload {
    std::int64_t Size = 0;
    std::optional<sdk::ChatRequest> Smaller;  // none: it has no picture to leave out
    std::int64_t RetrySize = 0;

    std::string_view LeftOut() const {
        return carriesImages(*Smaller) ? "older screenshots" : "its screenshots";
    }

    std::string RetryNotice() const {
        return fmt::format(
            "The request to the model did not get through whole ({}). Sending it again without {} (now {})",
            humanize::HumanBytes(Size), LeftOut(), humanize::HumanBytes(RetrySize));
    }

    base::Error TooLarge(const base::Error& refusal) const {
        const auto tried = Smaller
                               ? fmt::format("Palvo dropped {} and tried again ({}), but it was still refused.",
                                             LeftOut(), humanize::HumanBytes(RetrySize))
                               : "It had no screenshots to leave out, so Palvo could not make it smaller.";
        // The engine's words hold the cloud's: it may be a plan's limit, which no size tells.
        const auto said = refusal.As<sdk::StatusError>()->ErrorMessage;
        return refusal.WithText(fmt::format(
            "{} {}",
            said.empty()
                ? fmt::format("The request to the model was too large ({}).", humanize::HumanBytes(Size))
                : said,
            tried));
    }
};

ModelRequests::ModelRequests(RunState& run) : run(run) {}

Reply ModelRequests::Send() {
    auto& request = buildChatRequest();
    std::optional<sdk::ChatRequest> lighter;
    if (smallUploads && carriesImages(request)) PruneImages(lighter.emplace(request).Messages, SmallUploads);

    Reply reply;
    const auto sent = sendWithRetry(lighter ? *lighter : request, reply);
    reply.Canceled = !sent && sent.error().Is(base::ErrCancelled);
    if (!sent && !reply.Canceled) reply.Error = sent.error();
    return reply;
}

sdk::ChatRequest& ModelRequests::buildChatRequest() {
    auto& request = run.Transcript.Request();
    request.Model = run.Options.Model;
    request.Stream = std::exchange(unstreamed, false) ? std::optional(false) : std::nullopt;
    request.Format = {run.Options.Format == "json" ? R"("json")" : run.Options.Format};
    request.Tools = run.Host.DisableTools ? sdk::Tools() : run.Offered().Schemas();
    request.Options = withAnswerRoom(run);
    request.Think = run.Options.Think;
    return request;
}

base::Result<> ModelRequests::sendWithRetry(sdk::ChatRequest& whole, Reply& reply) {
    Clock::time_point latest;  // piece, or the request
    const sdk::ChatResponseFunc take = [&](const sdk::ChatResponse& frame) {
        if (!frame.Message.Content.empty() || !frame.Message.Thinking.empty()) latest = run.Host.Now();
        return takeFrame(frame, reply);
    };
    std::optional<upload> refused;
    std::int64_t connectionFailures = 0, otherFailures = 0;
    for (std::int64_t attempt = 1;; attempt++) {
        auto& request = refused && refused->Smaller ? *refused->Smaller : whole;
        latest = run.Host.Now();
        const auto sent = run.Host.Client->Chat(run.Ctx, request, take);
        if (sent) return sent;

        const auto& error = sent.error();
        reply.LostWork = AnswerLost(error) && run.Host.Now() - latest >= longWork;
        // What has been shown can't be taken back, and what was cut off or lost would take as long again: the
        // round decides what becomes of it.
        if (!reply.Empty() || reply.LostWork || error.Is(sdk::ErrCallCutOff)) return sent;
        if (UploadTooLarge(error)) {
            if (!refused && !run.Ctx.Cancelled()) {
                refused = shrink(request, attempt, error);
                if (refused->Smaller) continue;
            }
            if (!ConnectionFailure(error)) return refused ? refused->TooLarge(error) : error;
        }
        auto& failures = ConnectionFailure(error) ? connectionFailures : otherFailures;
        if (!waitToRetry(attempt, ++failures, error)) return error;
        request.Stream.reset();  // a gateway may not wait for a long answer in one piece
    }
}

base::Result<> ModelRequests::takeFrame(const sdk::ChatResponse& frame, Reply& reply) {
    const auto& piece = frame.Message;
    auto& answer = reply.Message;
    if (!piece.Role.empty()) answer.Role = piece.Role;
    if (!piece.Thinking.empty()) {
        answer.Thinking += piece.Thinking;
        TRY(run.Emit({.Type = event::ThinkingDelta, .Thinking = piece.Thinking}));
    }
    if (!piece.Content.empty()) {
        answer.Content += piece.Content;
        TRY(run.Emit({.Type = event::MessageDelta, .Content = piece.Content}));
    }
    if (!piece.ToolCalls.empty()) {
        answer.ToolCalls.insert(answer.ToolCalls.end(), piece.ToolCalls.begin(), piece.ToolCalls.end());
        TRY(run.Emit({.Type = event::ToolCallDetected, .ToolCalls = piece.ToolCalls}));
    }
    run.Latest = frame;
    reply.GotFrame = true;
    waitedInVain = {};
    return {};
}

// Without the older screenshots; when there are none, without the newest too.
ModelRequests::upload ModelRequests::shrink(const sdk::ChatRequest& request, std::int64_t attempt,
                                            const base::Error& error) {
    upload refused{.Size = std::ssize(json::Write(request))};
    if (!carriesImages(request)) {
        base::log::Warn("model request did not get through whole, and it carries no picture to leave out",
                        {{"bytes", refused.Size}, {"error", error}});
        return refused;
    }
    auto& smaller = refused.Smaller.emplace(request);
    auto dropped = PruneImages(smaller.Messages, SmallUploads);
    if (dropped.Carriers == 0) dropped = PruneImages(smaller.Messages, NoImages);
    refused.RetrySize = std::ssize(json::Write(smaller));
    smallUploads = true;
    base::log::Warn("model request did not get through whole; sending it again smaller",
                    {{"bytes", refused.Size},
                     {"retry_bytes", refused.RetrySize},
                     {"dropped_image_bytes", dropped.Bytes},
                     {"kept_newest_image", carriesImages(smaller)},
                     {"error", error}});
    run.Tell({.Type = event::Retry, .Attempt = attempt, .Error = refused.RetryNotice()});
    return refused;
}

// `failures`: of this error's kind. False: the request is given up.
bool ModelRequests::waitToRetry(std::int64_t attempt, std::int64_t failures, const base::Error& error) {
    if (!RetryableModelError(error) || failures > MaxRetriesFor(error, run.Host.MaxModelRetries) ||
        run.Ctx.Cancelled())
        return false;
    // A connection comes back by itself. For a quota or a sign-in page somebody has to be told.
    const bool mayPass = ConnectionFailure(error);
    if (run.Host.Unattended && !mayPass && waitedInVain >= mostUnattendedWaiting) return false;
    const auto wait = RetryDelay(failures, error);
    if (!mayPass) waitedInVain += wait;
    base::log::Warn(
        "retrying a failed model request",
        {{"attempt", attempt}, {"in", WaitText(wait)}, {"kind", RetryKind(error)}, {"error", error}});
    run.Tell({.Type = event::Retry, .Content = WaitText(wait), .Attempt = attempt, .Error = error.Text()});
    return run.Host.Wait(run.Ctx, wait);
}

std::string WaitText(std::chrono::nanoseconds wait) {
    return base::DurationText(std::chrono::round<std::chrono::milliseconds>(wait));
}

}  // namespace assistant
