// How the Manager makes a connection, and makes it again when it is lost.
#include <fmt/format.h>

#include "base/log.h"
#include "base/text.h"
#include "mcp/auth/tokens.h"
#include "mcp/manager.h"
#include "mcp/wire/client.h"
#include "mcp/wire/endpoint.h"
#include "mcp/wire/http.h"
#include "mcp/wire/stdio.h"

namespace mcp {
namespace {

constexpr std::chrono::seconds timeToConnect{45};
constexpr std::string_view startedAgain =
    "the server's program had ended and was started again, so what it held in memory is gone";

// The configured ones, and the person's sign-in unless they hold another.
net::Headers headersFor(base::Context& ctx, Tokens& tokens, const ServerConfig& config) {
    net::Headers headers;
    for (const auto& [name, value] : config.Headers) headers.Set(name, value);
    if (headers.Has("Authorization")) return headers;
    const auto token = tokens.BearerToken(ctx, config.URL);
    if (!token)
        base::log::Info("mcp: stored oauth token unusable",
                        {{"server", config.Name}, {"error", token.error()}});
    else if (!token->empty())
        headers.Set("Authorization", "Bearer " + *token);
    return headers;
}

base::Result<std::unique_ptr<Transport>> dial(base::Context& ctx, Tokens& tokens, const ServerConfig& config) {
    const auto kind = config.Kind();
    if (kind == KindStdio) return NewStdioTransport(config.Command, config.Args, config.Env);
    if (kind == KindHTTP) return NewStreamableTransport(config.URL, headersFor(ctx, tokens, config));
    if (kind == KindSSE) return NewSSETransport(ctx, config.URL, headersFor(ctx, tokens, config));
    return base::Error("mcp: unsupported transport " + text::Quote(kind));
}

ClientHooks hooksFor(const ManagerHooks& all, const ServerConfig& config) {
    auto withName = [&](const auto& hook) {
        return [hook, name = config.Name](base::Context& ctx, const auto& params) {
            return hook(ctx, name, params);
        };
    };
    ClientHooks hooks{.RootsProvider = all.RootsProvider};
    if (all.SamplingHandler && config.AllowSampling) hooks.SamplingHandler = withName(all.SamplingHandler);
    if (all.ElicitationHandler) hooks.ElicitationHandler = withName(all.ElicitationHandler);
    return hooks;
}

// The sign-in that the connection was made with no longer holds. A new connection takes the refreshed one.
bool signInExpired(const base::Error& error) {
    const auto* refused = error.As<HTTPStatusError>();
    return refused && refused->StatusCode == 401;
}

std::string mayHaveRun(std::string_view what) {
    return fmt::format("; {}, so check before calling it again", what);
}

bool cannotHaveRun(const base::Error& error) {
    return error.Is(ErrConnectionClosed) || error.Is(ErrSessionExpired) || signInExpired(error);
}

}  // namespace

Server Manager::connectOne(const ServerConfig& config) {
    auto failed = [&](const base::log::Message& step, const base::Error& error) {
        base::log::Info(step, {{"server", config.Name}, {"error", error}});
        tokens.NoteRefusal(config.URL, error);
        return Server{config, State::Failed, error};
    };
    base::Context ctx(life, timeToConnect);
    auto transport = dial(ctx, tokens, config);
    if (!transport) return failed("mcp server unavailable", transport.error());

    auto client = std::make_shared<Client>(config.Name, *std::move(transport), hooksFor(hooks, config));
    // A program says on its standard error why it does not start.
    auto explained = [&](const base::Error& error) {
        client->Close();
        const auto complaint = client->LastWords();
        return complaint.empty() ? error
                                 : error.WithText(fmt::format("{}; it said: {}", error.Text(), complaint));
    };
    const auto greeting = client->Initialize(ctx);
    if (!greeting) return failed("mcp handshake failed", explained(greeting.error()));
    auto tools = client->ListTools(ctx);
    if (!tools) return failed("mcp tool listing failed", explained(tools.error()));

    base::log::Info("mcp server connected", {{"server", config.Name},
                                             {"transport", config.Kind()},
                                             {"tools", tools->size()},
                                             {"version", greeting->ServerInfo.Version}});
    return {
        .Config = config, .State = State::Connected, .Client = std::move(client), .Tools = *std::move(tools)};
}

base::Result<CallToolResult> Manager::CallTool(base::Context& ctx, const std::string& server,
                                               const std::string& tool, const json::Object& arguments) {
    const auto record = Find(server);
    if (!record || !record->Client) return base::Error(fmt::format("mcp: {} is not connected", server));
    auto result = record->Client->CallTool(ctx, tool, arguments);
    if (result || ctx.Cancelled()) return result;
    const auto& error = result.error();
    tokens.NoteRefusal(record->Config.URL, error);
    if (error.Is(base::ErrDeadline))
        return error.WithText(error.Text() + mayHaveRun("it may still be at work, or have run"));
    const bool replacedMeanwhile = error.Is(ErrClientClosed) && !life.Cancelled();
    if (!cannotHaveRun(error) && !error.Is(ErrDropped) && !replacedMeanwhile) return result;

    const auto fresh = reconnect(ctx, server, *record->Client);
    if (!fresh) {
        base::log::Info("mcp server connection lost and not yet back",
                        {{"server", server}, {"error", error}, {"reconnect_error", fresh.error()}});
        return error.WithText(fmt::format("{} (reconnecting failed: {})", error.Text(), fresh.error().Text()));
    }
    // Else what it says of its new, empty state would pass for the old one's.
    const bool forgets = record->Config.Kind() == KindStdio;
    if (!cannotHaveRun(error))
        return error.WithText(error.Text() +
                              mayHaveRun("the connection has been re-established, but this call was "
                                         "in flight when it dropped and may have run") +
                              (forgets ? fmt::format(" ({})", startedAgain) : ""));
    base::log::Info("mcp call sent again on a fresh connection",
                    {{"server", server}, {"tool", tool}, {"error", error}});
    auto answer = (*fresh)->CallTool(ctx, tool, arguments);
    if (answer && forgets)  // in front, as a long answer loses its end
        answer->Content = {
            {.Type = "text",
             .Text = fmt::format("[Before this call {}.]\n{}", startedAgain, TextContent(*answer))}};
    return answer;
}

base::Result<std::shared_ptr<Client>> Manager::reconnect(base::Context& ctx, const std::string& name,
                                                         const Client& lost) {
    auto& turn = [&]() -> base::Turn& {
        std::lock_guard lock(mutex);
        return reconnecting[name];
    }();
    auto held = TRY(turn.Take(ctx));
    TRY(life.Check());
    const auto known = Find(name);
    if (!known || !known->Client) return base::Error(fmt::format("mcp: {} is no longer connected", name));
    if (known->Client.get() != &lost) return known->Client;  // another call has seen to it

    const auto fresh = connectOne(known->Config);
    if (fresh.Err) return *fresh.Err;  // the old record stays, so that the next call tries again
    // It may have been configured anew meanwhile.
    if (const auto now = Find(name); now && now->Client && now->Client.get() != &lost) return now->Client;
    replace(fresh);
    held.reset();
    base::log::Info("mcp server reconnected", {{"server", name}, {"tools", fresh.Tools.size()}});
    if (fresh.Tools != known->Tools) announceChange();
    return fresh.Client;
}

}  // namespace mcp
