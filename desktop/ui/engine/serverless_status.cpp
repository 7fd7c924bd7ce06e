#include "desktop/ui/engine/serverless_status.h"

#include <fmt/format.h>

#include "config/environment.h"
#include "config/gateway_token.h"
#include "net/client.h"

namespace ui {

base::Result<sdk::ServerlessStatusResponse> FetchServerlessStatus(base::Context& ctx, std::string_view model,
                                                                  std::chrono::seconds limit,
                                                                  std::size_t mostBytes) {
    base::Context limited(ctx, limit);
    auto url = config::ConnectableHost().Join("/api/experimental/serverless-status");
    net::Query query;
    query.Set("model", model);
    url.Query = query.Text();
    net::ClientRequest request{.Url = url.Text()};
    config::AddGatewayToken(request);
    const auto answer = TRY(net::Client{.Redirects = net::Redirects::Refuse}.Do(limited, std::move(request)));
    if (answer->Status != 200) return base::Error(fmt::format("serverless status: {}", answer->Status));
    return json::Read<sdk::ServerlessStatusResponse>(TRY(net::ReadAll(limited, *answer, mostBytes)));
}

}  // namespace ui
