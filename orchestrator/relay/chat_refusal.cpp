#include "orchestrator/relay/chat_refusal.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "config/environment.h"
#include "humanize/humanize.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/model_list.h"
#include "orchestrator/cloud/proxy.h"
#include "orchestrator/relay/chat_wire.h"
#include "orchestrator/relay/failure.h"
#include "sdk/chat_failure.h"
#include "sdk/models.h"

namespace orchestrator {
namespace {

constexpr std::size_t longestMessage = 1u << 20;
constexpr std::size_t longestExcerpt = 200;  // of a page that is no error record
// Rather too few: else a chat that is just above its plan would wait for ever.
constexpr std::size_t bytesPerToken = 3;

// In the words of gateways, which have no status in common for it.
bool lostRequest(int status, std::string_view message) {
    const auto said = text::Lower(message);
    return status == 408 ||
           ((status == 400 || status >= 500) && (said.contains("could not read request body") ||
                                                 said.contains("did not receive the whole request")));
}

bool exceedsPlan(std::string_view message, const sentChat& sent) {
    const auto said = text::Lower(message);
    if (said.contains("too large") && said.contains("tokens per min")) return true;
    // Some say the same to a request that only has to wait for the next minute.
    if (!sent.rested) return false;
    static const RE2 limit(R"(([\d,]+) (?:input )?tokens per min)");
    std::string allowed;
    if (!RE2::PartialMatch(said, limit, &allowed)) return false;
    const auto tokens = text::Parse<std::size_t>(text::ReplaceAll(allowed, ",", ""));
    const auto words = sent.bodyBytes - std::min(sent.imageBytes, sent.bodyBytes);  // some were left out
    return tokens && *tokens < words / bytesPerToken;
}

// What is known of it, so that nobody after has to read the words.
base::Error whyRefused(const std::string& words, int status, const sentChat& sent) {
    const base::Error said(words);
    if (isAboutWrittenCall(words)) return said.WithKind(sdk::ErrAnswerCutOff);
    if (lostRequest(status, words)) return said.WithKind(sdk::ErrConnection);
    auto why = withKindsOfWords(said, status);
    if (status == 413) return why.WithKind(sdk::ErrTooLarge);
    if (status == 429 && exceedsPlan(words, sent))
        return why.WithKind(sdk::ErrTooLarge).WithKind(sdk::ErrContextLength);
    const auto tells = [&](const auto* kind) { return kind != &sdk::ErrThinkingRefused && why.Is(*kind); };
    const bool isAboutForm = status == 400 || status == 422;
    return isAboutForm && std::ranges::none_of(sdk::ChatFailures, tells) ? why.WithKind(sdk::ErrUnexplained)
                                                                         : why;
}

void logUpload(const cloudRefusal& refusal, int status, const sentChat& sent) {
    base::log::Warn("cloud chat request did not get in for its size or its upload",
                    {{"status", status},
                     {"model", sent.model},
                     {"body_bytes", sent.bodyBytes},
                     {"images", sent.images},
                     {"image_bytes", sent.imageBytes},
                     {"error", refusal.why}});
}

bool modelAdvertisesTools(serverlessStatusCache& models, std::string_view model) {
    model = text::Trim(model);
    if (model.ends_with(":cloud")) model.remove_suffix(6);
    if (model.empty()) return false;
    for (auto& known : models.Snapshot().ModelDetails) {
        if (!text::EqualFold(known.Name, model)) continue;
        return std::ranges::any_of(known.Capabilities, [](std::string_view capability) {
            return text::EqualFold(text::Trim(capability), "tools");
        });
    }
    return false;
}

// A cloud that is short of machines sometimes claims that a model can't use tools when it can.
bool isFalseToolCapabilityClaim(const chatRelay& relay, const cloudRefusal& refusal, std::string_view model) {
    return !relay.cloud.own && refusal.why.Is(sdk::ErrToolsRefused) &&
           modelAdvertisesTools(relay.models, model);
}

}  // namespace

bool cloudRefusal::Names(std::string_view key) const {
    return RE2::PartialMatch(body, fmt::format(R"((?i)\b{}\b)", key));
}

cloudRefusal readRefusal(base::Context& ctx, net::Response& answer, const sentChat& sent) {
    cloudRefusal refusal{.status = answer.Status};
    auto& body = refusal.body;
    while (body.size() < longestMessage) {
        auto piece = answer.Read(ctx);
        if (!piece || piece->empty()) break;  // what has arrived must do
        body.append(piece->substr(0, longestMessage - body.size()));
    }
    auto words = pageWords(body);
    if (const auto told = json::Parse(body)) {
        if (auto said = errorWords(*told); !said.empty()) {
            refusal.worded = !text::EqualFold(said, net::StatusText(answer.Status));  // else a missing page's
            words = std::move(said);
        }
    }
    if (words.empty()) words = fmt::format("{} {}", answer.Status, net::StatusText(answer.Status));
    refusal.why = whyRefused(words, answer.Status, sent);
    if (answer.Headers.Has("Retry-After")) refusal.retryAfter = answer.Headers.Get("Retry-After");
    return refusal;
}

void writeCloudChatError(const chatRelay& relay, net::ResponseWriter& writer, const cloudRefusal& refusal,
                         const sentChat& sent) {
    auto why = refusal.why;
    auto status = refusal.status;
    const auto words = why.Text();
    const auto size = humanize::HumanBytes(static_cast<std::int64_t>(sent.bodyBytes));
    const auto cloud = relay.cloud.Name();
    if (why.Is(sdk::ErrTooLarge)) {
        logUpload(refusal, status, sent);
        return answerFailure(
            writer, status,
            why.WithText(
                fmt::format("The request to the model was too large for {} to accept ({}).{}", cloud, size,
                            refusal.worded ? fmt::format(" Its words were: {}.", text::Quote(words)) : "")));
    }
    if (lostRequest(status, words)) {
        logUpload(refusal, 408, sent);
        return answerFailure(
            writer, 408,
            why.WithText(fmt::format("{}{} did not receive the whole request in time ({}): the "
                                     "connection was too slow or dropped.",
                                     text::Upper(cloud.substr(0, 1)), cloud.substr(1), size)));
    }
    const bool keyless = config::APIKey().empty();
    const bool signedOut = status == 401 && keyless && !relay.cloud.own;
    if (status == 401 && !signedOut) {
        status = 403;  // a 401 of ours asks the person to sign in, which does not mend a key
        why = why.Wrap(keyless ? "The cloud wants a key; set it in KOVOWENLO_API_KEY"
                               : "The cloud refused the key in KOVOWENLO_API_KEY");
    }
    if ((status == 404 || status == 405) && relay.cloud.own && !refusal.worded)
        why =
            why.WithText(fmt::format("{} answered {}; check KOVOWENLO_CLOUD_BASE_URL and the model's name: {}",
                                     sent.url, status, text::CutRunes(words, longestExcerpt)));
    if (isFalseToolCapabilityClaim(relay, refusal, sent.model)) {
        base::log::Warn("upstream reported a capability the model advertises; reporting it as a platform fault",
                        {{"model", sent.model}, {"status", status}, {"upstream_message", words}});
        why =
            why.WithKind(sdk::ErrMayPass)
                .WithText(fmt::format(
                    "The platform refused this request for {0}, reporting that the model does not support tool "
                    "calling. {0} does advertise tool support, so this is a fault upstream — most likely "
                    "capacity or routing — not a limit of the model. Retrying usually clears it. The "
                    "platform's own words were: {1}",
                    sent.model, text::Quote(words)));
    }
    base::log::Warn("cloud chat request failed upstream", {{"status", refusal.status},
                                                           {"model", sent.model},
                                                           {"retry_after", refusal.retryAfter.value_or("")},
                                                           {"body_bytes", sent.bodyBytes},
                                                           {"image_bytes", sent.imageBytes},
                                                           {"error", why}});
    if (signedOut) return writeCloudUnauthorized(writer);
    // The model's slip: after a 500 the agent would ask again for as long as it takes.
    if (isAboutWrittenCall(words)) return answerFailure(writer, 400, why);
    if (refusal.retryAfter) writer.Headers().Set("Retry-After", *refusal.retryAfter);
    answerFailure(writer, status, why);
}

}  // namespace orchestrator
