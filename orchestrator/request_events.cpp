// What the account service gets to know of each inference request, and whether this installation may be used.
#include "config/version.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/relay/attempt.h"
#include "orchestrator/server.h"
#include "sdk/metrics.h"
#include "telemetry/reporter.h"

namespace orchestrator {
namespace {

std::int64_t wholeMillis(std::chrono::nanoseconds duration) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(duration).count();
}

std::int64_t millisSince(const base::Time& start) {
    return start.IsZero() ? 0 : wholeMillis(base::Time::Now() - start);
}

sdk::WenloRequestEvent eventOf(const net::Request& request, const inferenceAttempt& attempt) {
    return {.DeviceOS = std::string(config::ShippedSystem),
            .AppVersion = config::Version(),
            .Model = attempt.model,
            .Source = attempt.source,
            .Endpoint = request.Pattern.empty() ? "unmatched" : request.Pattern,
            .Streaming = attempt.streaming,
            .StartedAt = attempt.started.Utc()};
}

}  // namespace

void Server::RecordRequestEvent(net::Request& request, const inferenceAttempt& attempt,
                                const sdk::Metrics& metrics) {
    if (auto own = attemptOf(request)) own->completed = true;
    if (attempt.model.empty()) return;
    auto event = eventOf(request, attempt);
    event.Success = true;
    event.PromptTokens = metrics.PromptEvalCount;
    event.EvalTokens = metrics.EvalCount;
    event.LoadDurationMS = wholeMillis(metrics.LoadDuration);
    event.PromptEvalDurationMS = wholeMillis(metrics.PromptEvalDuration);
    event.EvalDurationMS = wholeMillis(metrics.EvalDuration);
    event.TotalDurationMS = wholeMillis(metrics.TotalDuration);
    if (event.TotalDurationMS <= 0) event.TotalDurationMS = millisSince(attempt.started);
    if (attempt.streaming && metrics.PromptEvalDuration.count() > 0)
        event.TTFTMillis = event.PromptEvalDurationMS;
    UsageReporter.RecordRequestEvent(std::move(event));
}

void Server::RecordRequestFailure(net::Request& request, const inferenceAttempt& attempt,
                                  std::string_view errorKind) {
    if (attempt.model.empty()) return;
    auto event = eventOf(request, attempt);
    event.ErrorKind = errorKind;
    event.TotalDurationMS = millisSince(attempt.started);
    UsageReporter.RecordRequestEvent(std::move(event));
}

void Server::ComplianceEndpoint(net::Request&, net::ResponseWriter& writer) {
    answerJson(writer, 200, UsageReporter.Compliance.State());
}

}  // namespace orchestrator
