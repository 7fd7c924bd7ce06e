#include "desktop/ui/engine/context_lengths.h"

#include "base/text.h"
#include "config/environment.h"
#include "config/gateway_token.h"
#include "net/client.h"
#include "sdk/models.h"

namespace ui {
namespace {

constexpr std::chrono::seconds patience{3};
constexpr std::size_t maxStatusBytes = 8u << 20;

base::Result<sdk::ServerlessStatusResponse> askEngine(base::Context& ctx) {
    base::Context limited(ctx, patience);
    net::ClientRequest request{
        .Url = config::ConnectableHost().Join("/api/experimental/serverless-status").Text()};
    config::AddGatewayToken(request);
    const auto answer = TRY(net::Client{.Redirects = net::Redirects::Refuse}.Do(limited, std::move(request)));
    return json::Read<sdk::ServerlessStatusResponse>(TRY(net::ReadAll(limited, *answer, maxStatusBytes)));
}

}  // namespace

ContextLengths::lengths ContextLengths::known(base::Context& ctx) {
    if (std::lock_guard lock(mutex); !snapshot.empty()) return snapshot;
    const auto status = askEngine(ctx);
    std::lock_guard lock(mutex);
    if (status && snapshot.empty())
        for (const auto& model : status->ModelDetails) snapshot.emplace_back(model.Name, model.ContextLength);
    return snapshot;
}

std::int64_t ContextLengths::ServerlessContextLength(base::Context& ctx, std::string_view model) {
    constexpr std::string_view tag = ":cloud";
    model = text::Trim(model);
    if (model.ends_with(tag)) model.remove_suffix(tag.size());
    if (model.empty()) return 0;
    for (const auto& [name, length] : known(ctx))
        if (text::EqualFold(name, model)) return length;
    return 0;
}

}  // namespace ui
