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

struct refusedUpload {
    int status;
    std::string text;
};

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

// None: the refusal has nothing to do with how the request went up.
std::optional<refusedUpload> uploadRefusal(int status, std::string_view message, bool worded,
                                           std::size_t bodyBytes, std::string_view cloud) {
    auto size = humanize::HumanBytes(static_cast<std::int64_t>(bodyBytes));
    if (status == 413)
        return refusedUpload{
            413, fmt::format("The request to the model was too large for {} to accept ({}).{}", cloud, size,
                             worded ? fmt::format(" Its words were: {}.", text::Quote(message)) : "")};
    if (lostRequest(status, message))
        return refusedUpload{
            408,
            fmt::format("{}{} did not receive the whole request in time ({}): the connection was too slow or "
                        "dropped.",
                        text::Upper(cloud.substr(0, 1)), cloud.substr(1), size)};
    return std::nullopt;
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
bool isFalseToolCapabilityClaim(serverlessStatusCache& models, std::string_view message,
                                std::string_view model) {
    return text::Lower(message).find("does not support tool") != std::string::npos &&
           modelAdvertisesTools(models, model);
}

}  // namespace

cloudRefusal readRefusal(base::Context& ctx, net::Response& answer, const sentChat& sent) {
    std::string body;
    while (body.size() < longestMessage) {
        auto piece = answer.Read(ctx);
        if (!piece || piece->empty()) break;  // what has arrived must do
        body.append(piece->substr(0, longestMessage - body.size()));
    }
    cloudRefusal refusal{.status = answer.Status, .message = pageWords(body), .body = body};
    if (const auto told = json::Parse(body)) {
        if (auto words = errorWords(*told); !words.empty()) {
            refusal.worded = !text::EqualFold(words, net::StatusText(answer.Status));  // else a missing page's
            refusal.message = std::move(words);
        }
    }
    if (refusal.message.empty())
        refusal.message = fmt::format("{} {}", answer.Status, net::StatusText(answer.Status));
    refusal.exceedsPlan = refusal.status == 429 && exceedsPlan(refusal.message, sent);
    if (refusal.exceedsPlan) refusal.status = 413;
    if (answer.Headers.Has("Retry-After")) refusal.retryAfter = answer.Headers.Get("Retry-After");
    return refusal;
}

void writeCloudChatError(const chatRelay& relay, net::ResponseWriter& writer, const cloudRefusal& refusal,
                         const sentChat& sent) {
    auto message = refusal.message;
    auto status = refusal.status;
    const bool keyless = config::APIKey().empty();
    const bool signedOut = status == 401 && keyless && !relay.cloud.own;
    if (status == 401 && !signedOut) {
        status = 403;  // a 401 of ours asks the person to sign in, which does not mend a key
        message = (keyless ? "The cloud wants a key; set it in KOVOWENLO_API_KEY: "
                           : "The cloud refused the key in KOVOWENLO_API_KEY: ") +
                  message;
    }
    if ((status == 404 || status == 405) && relay.cloud.own && !refusal.worded)
        message = fmt::format("{} answered {}; check KOVOWENLO_CLOUD_BASE_URL and the model's name: {}",
                              sent.url, status, text::CutRunes(message, longestExcerpt));
    if (auto upload =
            uploadRefusal(refusal.status, message, refusal.worded, sent.bodyBytes, relay.cloud.Name())) {
        base::log::Warn("cloud chat request did not get in for its size or its upload",
                        {{"status", upload->status},
                         {"model", sent.model},
                         {"body_bytes", sent.bodyBytes},
                         {"images", sent.images},
                         {"image_bytes", sent.imageBytes},
                         {"error", message}});
        auto why = withKindsOfWords(base::Error(message), refusal.status).WithText(upload->text);
        if (refusal.exceedsPlan) why = why.WithKind(sdk::ErrContextLength);
        return answerFailure(writer, upload->status,
                             upload->status == 408 ? why.WithKind(sdk::ErrConnection) : why);
    }
    if (!relay.cloud.own && isFalseToolCapabilityClaim(relay.models, message, sent.model)) {
        base::log::Warn("upstream reported a capability the model advertises; reporting it as a platform fault",
                        {{"model", sent.model}, {"status", refusal.status}, {"upstream_message", message}});
        message = fmt::format(
            "The platform refused this request for {0}, reporting that the model does not support tool "
            "calling. {0} does advertise tool support, so this is a fault upstream — most likely capacity or "
            "routing — "
            "not a limit of the model. Retrying usually clears it. The platform's own words were: {1}",
            sent.model, text::Quote(message));
    }
    base::log::Warn("cloud chat request failed upstream", {{"status", refusal.status},
                                                           {"model", sent.model},
                                                           {"retry_after", refusal.retryAfter.value_or("")},
                                                           {"body_bytes", sent.bodyBytes},
                                                           {"image_bytes", sent.imageBytes},
                                                           {"error", message}});
    if (signedOut) return writeCloudUnauthorized(writer);
    // The model's slip: after a 500 the agent would ask again for as long as it takes.
    if (isAboutWrittenCall(message))
        return answerFailure(writer, 400, base::Error(message).WithKind(sdk::ErrAnswerCutOff));
    if (refusal.retryAfter) writer.Headers().Set("Retry-After", *refusal.retryAfter);
    answerFailure(writer, status, withKindsOfWords(base::Error(message), refusal.status));
}

}  // namespace orchestrator
