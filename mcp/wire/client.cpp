#include "mcp/wire/client.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/text.h"
#include "config/version.h"

namespace mcp {
namespace {

constexpr std::chrono::seconds timeToInitialize{30};
constexpr int mostPages = 100;  // of a server that never stops giving cursors

struct listParams {
    std::string Cursor;
};
constexpr auto JsonFields(const listParams&) {
    return json::Fields{json::Field("cursor", &listParams::Cursor, json::WhenSet)};
}

struct readResourceParams {
    std::string Uri;
};
constexpr auto JsonFields(const readResourceParams&) {
    return json::Fields{json::Field("uri", &readResourceParams::Uri)};
}

struct readResourceResult {
    std::vector<ResourceContent> Contents;
};
constexpr auto JsonFields(const readResourceResult&) {
    return json::Fields{json::Field("contents", &readResourceResult::Contents)};
}

struct getPromptParams {
    std::string Name;
    std::map<std::string, std::string> Arguments;
};
constexpr auto JsonFields(const getPromptParams&) {
    return json::Fields{
        json::Field("name", &getPromptParams::Name),
        json::Field("arguments", &getPromptParams::Arguments),
    };
}

struct listRootsResult {
    std::vector<Root> Roots;
};
constexpr auto JsonFields(const listRootsResult&) {
    return json::Fields{json::Field("roots", &listRootsResult::Roots)};
}

struct progressParams {
    json::Value Token;
    double Progress = 0, Total = 0;
    std::string Message;
};
constexpr auto JsonFields(const progressParams&) {
    return json::Fields{
        json::Field("progressToken", &progressParams::Token),
        json::Field("progress", &progressParams::Progress),
        json::Field("total", &progressParams::Total),
        json::Field("message", &progressParams::Message),
    };
}

struct logParams {
    std::string Level;
    json::Value Data;
};
constexpr auto JsonFields(const logParams&) {
    return json::Fields{
        json::Field("level", &logParams::Level),
        json::Field("data", &logParams::Data),
    };
}

template <typename Hook>
std::optional<Empty> offeredIf(const Hook& hook) {
    return hook ? std::optional(Empty{}) : std::nullopt;
}

// Ends a call when the server has shown no progress for too long.
class patience {
    using Clock = base::Context::Clock;

public:
    patience(base::Context& call, Clock::duration limit, std::function<Clock::time_point()> lastProgress)
        : watching([this, &call, limit, lastProgress = std::move(lastProgress)] {
              auto since = Clock::now();
              while (over.Sleep(since + limit - Clock::now())) {
                  if (lastProgress() <= since) return call.Cancel(base::ErrDeadline);
                  since = lastProgress();
              }
          }) {}
    ~patience() { over.Cancel(); }

private:
    base::Context over;
    std::jthread watching;  // last: it uses the Context
};

bool isMethodNotFound(const base::Error& error) {
    const auto* refusal = error.As<RPCError>();
    return refusal && refusal->Code == CodeMethodNotFound;
}

base::Result<json::Raw> sample(base::Context& ctx, const ClientHooks& hooks, const Message& request) {
    if (!hooks.SamplingHandler) return Refusal(CodeMethodNotFound, "sampling is not enabled for this server");
    const auto params = TRY(DecodeParams<CreateMessageParams>(request, "sampling"));
    const auto result = hooks.SamplingHandler(ctx, params);
    if (!result) return Refusal(CodeInternal, result.error().Text());
    return Encode(*result);
}

base::Result<json::Raw> elicit(base::Context& ctx, const ClientHooks& hooks, const Message& request) {
    if (!hooks.ElicitationHandler) return Refusal(CodeMethodNotFound, "elicitation is not available");
    const auto params = TRY(DecodeParams<ElicitParams>(request, "elicitation"));
    return Encode(hooks.ElicitationHandler(ctx, params).value_or(ElicitResult{.Action = "cancel"}));
}

}  // namespace

Client::Client(std::string name, std::unique_ptr<Transport> transport, ClientHooks hooks)
    : name(name),
      hooks(std::move(hooks)),
      connection(std::move(name), std::move(transport),
                 {.Request = std::bind_front(&Client::answer, this),
                  .Notification = std::bind_front(&Client::notice, this)}) {}

template <typename Answer, typename Params>
base::Result<Answer> Client::call(base::Context& ctx, std::string_view method, const Params& params,
                                  Clock::duration limit) {
    const auto result = TRY(connection.Call(ctx, method, Encode(params), limit));
    return json::Read<Answer>(result.Text);
}

template <typename Item>
base::Result<std::vector<Item>> Client::list(base::Context& ctx, std::string_view method,
                                             std::vector<Item> Listing::*items, int pages) {
    std::vector<Item> all;
    for (listParams params; pages > 0; pages--) {
        auto page = call<Listing>(ctx, method, params);
        if (!page && isMethodNotFound(page.error())) return std::vector<Item>();
        if (!page) return page.error();
        std::ranges::move((*page).*items, std::back_inserter(all));
        if (page->NextCursor.empty() || page->NextCursor == params.Cursor) break;
        params.Cursor = page->NextCursor;
    }
    return all;
}

base::Result<InitializeResult> Client::Initialize(base::Context& ctx) {
    const InitializeParams params{
        .ProtocolVersion = std::string(NewestVersion),
        .Capabilities = {.Roots = offeredIf(hooks.RootsProvider),
                         .Sampling = offeredIf(hooks.SamplingHandler),
                         .Elicitation = offeredIf(hooks.ElicitationHandler)},
        .ClientInfo = {std::string(OwnName), config::Version()},
    };
    auto result = TRY(call<InitializeResult>(ctx, "initialize", params, timeToInitialize));
    if (const auto& version = result.ProtocolVersion; !version.empty()) {
        if (!text::IsOneOf(version, ProtocolVersions))
            return base::Error(
                fmt::format("mcp: {} speaks protocol {}, which this client does not support (supported: {})",
                            name, version, fmt::join(ProtocolVersions, ", ")));
        connection.AgreeOn(version);
    }
    {
        std::lock_guard lock(mutex);
        server = result;
    }
    TRY(connection.Notify(ctx, "notifications/initialized"));
    connection.Listen();
    return result;
}

ServerCapabilities Client::Capabilities() const {
    std::lock_guard lock(mutex);
    return server.Capabilities;
}

PeerInfo Client::ServerInfo() const {
    std::lock_guard lock(mutex);
    return server.ServerInfo;
}

std::string Client::Instructions() const {
    std::lock_guard lock(mutex);
    return server.Instructions;
}

base::Result<> Client::Ping(base::Context& ctx) {
    TRY(call<Empty>(ctx, "ping", Empty{}));
    return {};
}

base::Result<std::vector<Tool>> Client::ListTools(base::Context& ctx) {
    if (!Capabilities().Tools) return std::vector<Tool>();
    if (std::lock_guard lock(mutex); !watchingTools) toolsChanged.TryPop();  // this list holds that change
    return list(ctx, "tools/list", &Listing::Tools, mostPages);
}

base::Result<std::vector<Resource>> Client::ListResources(base::Context& ctx) {
    if (!Capabilities().Resources) return std::vector<Resource>();
    return list(ctx, "resources/list", &Listing::Resources, mostPages);
}

base::Result<std::vector<Prompt>> Client::ListPrompts(base::Context& ctx) {
    if (!Capabilities().Prompts) return std::vector<Prompt>();
    return list(ctx, "prompts/list", &Listing::Prompts, 1);
}

base::Result<CallToolResult> Client::CallTool(base::Context& ctx, const std::string& tool,
                                              const json::Object& arguments) {
    base::Context work(ctx);
    const patience waiting(work, hooks.Patience,
                           [this] { return connection.IsAsking() ? Clock::now() : lastProgress.load(); });
    const CallToolParams params{tool, arguments, {{"progressToken", ++lastToken}}};
    return call<CallToolResult>(work, "tools/call", params, Clock::duration::max());
}

base::Result<std::vector<ResourceContent>> Client::ReadResource(base::Context& ctx, const std::string& uri) {
    return TRY(call<readResourceResult>(ctx, "resources/read", readResourceParams{uri})).Contents;
}

base::Result<GetPromptResult> Client::GetPrompt(base::Context& ctx, const std::string& prompt,
                                                const std::map<std::string, std::string>& arguments) {
    return call<GetPromptResult>(ctx, "prompts/get", getPromptParams{prompt, arguments});
}

void Client::OnToolsChanged(std::function<void(base::Context&)> changed) {
    {
        std::lock_guard lock(mutex);
        watchingTools = true;
    }
    connection.Start([this, changed = std::move(changed)](base::Context& ctx) {
        while (toolsChanged.Pop(ctx)) changed(ctx);
    });
}

base::Result<json::Raw> Client::answer(base::Context& ctx, const Message& request) const {
    if (request.Method == "ping") return Encode(Empty{});
    if (request.Method == "sampling/createMessage") return sample(ctx, hooks, request);
    if (request.Method == "elicitation/create") return elicit(ctx, hooks, request);
    if (request.Method != "roots/list")
        return Refusal(CodeMethodNotFound, "unsupported request: " + request.Method);
    if (!hooks.RootsProvider) return Refusal(CodeMethodNotFound, "roots are not available");
    return Encode(listRootsResult{hooks.RootsProvider()});
}

void Client::notice(const Message& notification) {
    if (notification.Method == "notifications/tools/list_changed") {
        toolsChanged.TryPush(true);
    } else if (notification.Method == "notifications/progress") {
        lastProgress = Clock::now();
        if (!hooks.OnProgress) return;
        const auto params = json::Read<progressParams>(notification.Params.Text);
        if (!params) return;
        connection.Start([this, step = *params](base::Context&) {
            hooks.OnProgress(PlainText(step.Token), step.Progress, step.Total, step.Message);
        });
    } else if (notification.Method == "notifications/message") {
        if (const auto params = json::Read<logParams>(notification.Params.Text))
            base::log::Debug("mcp server message",
                             {{"server", name}, {"level", params->Level}, {"data", PlainText(params->Data)}});
    }
}

}  // namespace mcp
