/*
 * Turns each method of the client into one HTTP request, and the answer into a value or an error.
 * Calls with a single answer go through `call`, which reads the whole body before it looks at the
 * status. Chat and Generate go through `stream`, which cuts the body into lines and hands each
 * frame to the caller's function as it arrives. Refusals by status become errors in
 * refusedDocument for the former and in refusedStream for the latter.
 */
#include "sdk/client.h"

#include <algorithm>

#include "base/lines.h"
#include "base/text.h"
#include "sdk/chat_failure.h"
#include "sdk/request.h"

namespace sdk {
namespace {

constexpr std::size_t longestLine = 8'000'000 - 1;  // with its line feed 8,000,000

// What any line of a stream may say in place of a frame.
struct refusal {
    std::string Error{};
    std::string SigninURL{};
    std::vector<std::string> Kinds{};

    // Goes through the known kinds and not through the words received, so a word that ChatFailures
    // lacks is passed over. When several match, each is added.
    base::Error WithKinds(base::Error error) const {
        for (const auto* kind : ChatFailures)
            if (std::ranges::count(Kinds, kind->Text) > 0) error = error.WithKind(*kind);
        return error;
    }
};
constexpr auto JsonFields(const refusal&) {
    return json::Fields{json::Field("error", &refusal::Error), json::Field("signin_url", &refusal::SigninURL),
                        json::Field("kinds", &refusal::Kinds)};
}

template <typename Frame>
struct streamLine {
    // Both members are filled from the same line in one reading, so a stream that began well can
    // still end with an error.
    Frame Answer{};
    refusal Refusal{};
};
template <typename Frame>
constexpr auto JsonFields(const streamLine<Frame>&) {
    return json::Fields{json::Embed(&streamLine<Frame>::Answer), json::Embed(&streamLine<Frame>::Refusal)};
}

struct versionAnswer {
    std::string Version{};
};
constexpr auto JsonFields(const versionAnswer&) {
    return json::Fields{json::Field("version", &versionAnswer::Version)};
}

base::Error refusedDocument(const net::Response& response, const std::string& body) {
    // A body that cannot be read still gives an AuthorizationError, with default members, so the
    // caller can tell this status from other refusals.
    if (response.Status == 401)
        return base::Error::Of(json::Read<AuthorizationError>(body).value_or(AuthorizationError()));
    // A body that is not the expected JSON becomes the message itself. Status and waiting time are
    // set after the reading, so they come from the response whatever the body says.
    auto error = json::Read<StatusError>(body).value_or(StatusError{.ErrorMessage = body});
    error.StatusCode = response.Status;
    error.RetryAfter = retryAfter(response.Headers);
    return base::Error::Of(std::move(error));
}

// `line` is empty when the answer said nothing.
base::Error refusedStream(const net::Response& response, std::string_view line) {
    auto status = net::StatusLine(response.Status);
    auto said = line.empty() ? refusal() : json::Read<refusal>(line);
    // Unlike in refusedDocument, a line that cannot be read does not become an AuthorizationError:
    // it goes as it stands into a StatusError with code 401.
    if (response.Status == 401 && said)
        return base::Error::Of(AuthorizationError{.Status = status, .SigninURL = said->SigninURL});
    const auto error = base::Error::Of(StatusError{.StatusCode = response.Status,
                                                   .Status = status,
                                                   .ErrorMessage = said ? said->Error : std::string(line),
                                                   .RetryAfter = retryAfter(response.Headers)});
    return said ? said->WithKinds(error) : error;
}

// One document asked, one answered.
template <typename Answer = void>
base::Result<Answer> call(base::Context& ctx, const Client& client, std::string_view method,
                          std::string_view path, std::string body = "") {
    auto response = TRY(send(ctx, client, method, path, "application/json", std::move(body)));
    auto text = TRY(net::ReadAll(ctx, *response));
    // Checked only after the body is read, because the body tells the reason.
    if (response->Status >= 400) return refusedDocument(*response, text);
    // Without an Answer type the body is not parsed. With one, an empty body gives default members
    // instead of a JSON error.
    if constexpr (std::is_void_v<Answer>)
        return {};
    else if (text.empty())
        return Answer();
    else
        return json::Read<Answer>(text);
}

template <typename Frame>
base::Result<> takeLine(std::string_view text, const std::function<base::Result<>(const Frame&)>& take) {
    streamLine<Frame> line;
    auto read = json::ReadInto(text, line);
    // A frame that we don't understand, or something else altogether, in its own words.
    if (!read) return json::Read<refusal>(text) ? read : base::Error(std::string(text));
    // Looked at before `take`, so a line that names an error does not reach the caller as a frame,
    // even when the status is 200.
    if (!line.Refusal.Error.empty()) return line.Refusal.WithKinds(base::Error(line.Refusal.Error));
    return take(line.Answer);
}

// One document asked, answered by a line for each frame.
template <typename Frame>
base::Result<> stream(base::Context& ctx, const Client& client, std::string_view path, std::string body,
                      const std::function<base::Result<>(const Frame&)>& take) {
    auto response = TRY(send(ctx, client, "POST", path, "application/x-ndjson", std::move(body)));
    base::Result<> result;
    auto onLine = [&](std::string_view line) {
        if (text::Trim(line).empty()) return true;
        // One piece may hold many lines, so the context is asked before each of them.
        result = ctx.Check();
        if (result) result = response->Status >= 400 ? refusedStream(*response, line) : takeLine(line, take);
        // The reason for a false is left in `result`, which the loop checks after each piece.
        return result.has_value();
    };
    base::Lines lines(longestLine);
    for (;;) {
        auto piece = TRY(response->Read(ctx));
        if (piece.empty()) break;
        if (!lines.Take(piece, onLine)) return base::Error("a line of the answer is too long");
        TRY(result);
    }
    // The last line may come without a line feed. It goes through onLine as well, so `result` has
    // to be checked once more.
    lines.Finish(onLine);
    TRY(result);
    // With such a status, any line that is not blank has already left an error in `result`, so
    // this is reached only when the answer said nothing. Without it, an empty answer with status
    // 500 would count as success.
    if (response->Status >= 400) return refusedStream(*response, "");
    return {};
}

}  // namespace

base::Result<> Client::Chat(base::Context& ctx, const ChatRequest& request,
                            const ChatResponseFunc& frame) const {
    return stream(ctx, *this, "/api/chat", json::Write(request), frame);
}
base::Result<> Client::Generate(base::Context& ctx, const GenerateRequest& request,
                                const GenerateResponseFunc& frame) const {
    return stream(ctx, *this, "/api/generate", json::Write(request), frame);
}

base::Result<ListResponse> Client::List(base::Context& ctx) const {
    return call<ListResponse>(ctx, *this, "GET", "/api/tags");
}
base::Result<ShowResponse> Client::Show(base::Context& ctx, const ShowRequest& request) const {
    return call<ShowResponse>(ctx, *this, "POST", "/api/show", json::Write(request));
}
base::Result<ModelRecommendationsResponse> Client::ModelRecommendationsExperimental(base::Context& ctx) const {
    return call<ModelRecommendationsResponse>(ctx, *this, "GET", "/api/experimental/model-recommendations");
}
// No Answer type is named, so any status below 400 is a success.
base::Result<> Client::Heartbeat(base::Context& ctx) const { return call(ctx, *this, "HEAD", "/"); }
base::Result<std::string> Client::Version(base::Context& ctx) const {
    return TRY(call<versionAnswer>(ctx, *this, "GET", "/api/version")).Version;
}
base::Result<StatusResponse> Client::CloudStatusExperimental(base::Context& ctx) const {
    return call<StatusResponse>(ctx, *this, "GET", "/api/status");
}
base::Result<WebSearchResponse> Client::WebSearchExperimental(base::Context& ctx,
                                                              const WebSearchRequest& request) const {
    return call<WebSearchResponse>(ctx, *this, "POST", "/api/experimental/web_search", json::Write(request));
}
base::Result<WebFetchResponse> Client::WebFetchExperimental(base::Context& ctx,
                                                            const WebFetchRequest& request) const {
    return call<WebFetchResponse>(ctx, *this, "POST", "/api/experimental/web_fetch", json::Write(request));
}
base::Result<> Client::Signout(base::Context& ctx) const { return call(ctx, *this, "POST", "/api/signout"); }

base::Result<UserResponse> Client::Whoami(base::Context& ctx) const {
    return call<UserResponse>(ctx, *this, "POST", "/api/me");
}

base::Result<> Client::Disconnect(base::Context& ctx, std::string_view encodedKey) const {
    // The key goes into the path as it is, so the caller must have encoded it: a slash or a
    // question mark in it would change the address.
    return call(ctx, *this, "DELETE", "/api/user/keys/" + std::string(encodedKey));
}
base::Result<WenloTelemetryResponse> Client::SendWenloTelemetryExperimental(
    base::Context& ctx, const WenloTelemetryRequest& request) const {
    return call<WenloTelemetryResponse>(ctx, *this, "POST", "/api/wenlo/telemetry/reports",
                                        json::Write(request));
}
base::Result<WenloRequestEventsResponse> Client::SendWenloRequestEventsExperimental(
    base::Context& ctx, const WenloRequestEventsRequest& request) const {
    return call<WenloRequestEventsResponse>(ctx, *this, "POST", "/api/wenlo/telemetry/events",
                                            json::Write(request));
}

}  // namespace sdk
