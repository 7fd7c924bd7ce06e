#include "mcp/auth/callback.h"

#include <fmt/format.h>

#include "base/random.h"
#include "base/text.h"
#include "mcp/auth/texts.h"
#include "net/url.h"

namespace mcp {
namespace {

constexpr std::string_view callbackPath = "/callback";
constexpr std::string_view tryAgain = " Go back to Kovo Wenlo and click Sign in to try again.";

struct verdict {
    base::Result<std::string> Code;
    std::string Message;  // for the person
};

verdict refusal(std::string error, std::string message) {
    return {base::Error(std::move(error)), message.append(tryAgain)};
}

verdict judge(const net::Query& query, std::string_view state) {
    if (!base::ConstantTimeEqual(query.Get("state"), state))
        return refusal("the callback's state did not match; refusing the code",
                       "The sign-in response didn't match this attempt. Nothing was connected.");
    if (const auto error = query.Get("error"); !error.empty()) {
        const auto description = query.Get("error_description");
        const auto why = text::Trim(description);
        return refusal(fmt::format("authorization failed: {}: {}", error, description),
                       fmt::format("The service didn't approve the sign-in{}.",
                                   why.empty() ? "" : fmt::format(" ({})", why)));
    }
    if (query.Get("code").empty())
        return refusal("the callback carried no authorization code", "The service sent nothing back.");
    return {std::string(query.Get("code")),
            "Kovo Wenlo is finishing the connection and checking that everything works. You can close this tab "
            "and go back to the app."};
}

// Braces too: they mark the page's gaps.
std::string escaped(std::string_view text) {
    std::string out;
    for (const char c : text) {
        if (std::string_view("&<>\"'{").contains(c))
            out += fmt::format("&#{};", static_cast<int>(c));
        else
            out += c;
    }
    return out;
}

std::string pageFor(const verdict& answer, std::string_view host) {
    const bool good = answer.Code.has_value();
    const std::pair<std::string_view, std::string> gaps[] = {
        {"{{outcome}}", good ? "good" : "bad"},
        {"{{sign}}", good ? "m6 12.5 4 4 8-9" : "m7 7 10 10M17 7 7 17"},
        {"{{heading}}", escaped(good ? "You're signed in" : "This didn't work")},
        {"{{host}}", escaped(host)},
        {"{{message}}", escaped(answer.Message)},
        {"{{script}}", good ? "<script>setTimeout(() => window.close(), 2500)</script>" : ""},
    };
    std::string page(texts::callback_page);
    for (const auto& [gap, filling] : gaps) page = text::ReplaceAll(page, gap, filling);
    return page;
}

}  // namespace

base::Result<std::unique_ptr<Callback>> Callback::Listen(std::string state, std::string host) {
    std::unique_ptr<Callback> callback(new Callback(std::move(state), std::move(host)));
    auto listener = TRY(net::Listener::Open("127.0.0.1:0"));
    callback->server = TRY(net::Server::Serve(
        std::move(listener), std::bind_front(&Callback::handle, callback.get()), {.MaxBody = 64u << 10}));
    return callback;
}

std::string Callback::Address() const { return fmt::format("http://{}{}", server->Address(), callbackPath); }

base::Result<std::string> Callback::Wait(base::Context& ctx) { return TRY(outcome.Pop(ctx)); }

void Callback::handle(net::Request& request, net::ResponseWriter& writer) {
    if (request.Path != callbackPath) {
        writer.Status(404);
        writer.Headers().Set("Content-Type", "text/plain; charset=utf-8");
        return writer.Write("404 page not found");
    }
    auto answer = judge(net::Query::Parse(request.Query), state);
    const auto page = pageFor(answer, host);
    writer.Status(answer.Code ? 200 : 400);
    writer.Headers().Set("Content-Type", "text/html; charset=utf-8");
    writer.Headers().Set("Content-Length", std::to_string(page.size()));
    writer.Write(page);
    // Before the outcome, on which the port closes. A browser that has left changes nothing.
    (void)writer.Flush();
    outcome.TryPush(std::move(answer.Code));
}

}  // namespace mcp
