// The endpoints that show the cloud's models.
#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "internal/cloudgate/cloudgate.h"
#include "internal/refname/refname.h"
#include "net/url.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/cloud.h"
#include "orchestrator/cloud/model_list.h"
#include "orchestrator/cloud/model_ref.h"
#include "orchestrator/server.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;

constexpr auto showLimit = 3s;  // a person waits for the answer

sdk::ShowResponse describe(const cloudAccess& cloud, const sdk::ServerlessModel& model) {
    sdk::ShowResponse answer{.RemoteModel = model.Name,
                             .RemoteHost = cloud.baseURL,
                             .ModelInfo = json::Object(),
                             .Capabilities = model.Capabilities};
    if (model.ContextLength > 0) answer.ModelInfo->emplace("context_length", model.ContextLength);
    auto reasoning = text::Lower(text::Trim(model.ReasoningMode));
    if (!reasoning.empty() && reasoning != "none") answer.Capabilities.emplace_back("thinking");
    return answer;
}

// The list as it is, however old; only where there is none a fetch is waited for.
sdk::ServerlessStatusResponse listAtHand(base::Context& ctx, serverlessStatusCache& models) {
    if (auto list = models.Snapshot(); !list.ModelDetails.empty()) return list;
    base::Context limited(ctx, showLimit);
    return models.Get(limited);
}

std::vector<sdk::ModelRecommendation> serverlessRecommendations(const cloudAccess& cloud,
                                                                const sdk::ServerlessStatusResponse& list) {
    std::vector<sdk::ModelRecommendation> recommendations;
    if (!list.Available) return recommendations;
    for (std::size_t i = 0; i < list.Models.size(); i++) {
        const auto& name = list.Models[i];
        if (text::Trim(name).empty()) continue;
        const auto& details = list.ModelDetails[i];
        recommendations.push_back({.Model = refname::WithCloudSource(name),
                                   .Description = cloud.own ? "Your own cloud's model" : "Orvanta cloud model",
                                   .ContextLength = details.ContextLength,
                                   .Capabilities = details.Capabilities,
                                   .Default = name == list.DefaultModel});
    }
    return recommendations;
}

}  // namespace

void Server::ServerlessStatusEndpoint(net::Request& request, net::ResponseWriter& writer) {
    const auto query = net::Query::Parse(request.Query);
    auto list = query.Get("fresh").empty() ? Models.Get(request.Ctx) : Models.GetFresh(request.Ctx);
    if (cloud.own) list.Cloud = cloud.apiURL;
    // An own cloud has the model that the person names: some list none, and some not what they run (Azure).
    list.Unlisted = list.Unlisted || (cloud.own && list.Available);
    // The name may have been given to another cloud.
    const auto of = query.Get("cloud");
    const std::string named(of.empty() || of == list.Cloud ? text::Trim(query.Get("model")) : "");
    if (list.Unlisted && !named.empty()) list.Reason.clear();
    if (list.Unlisted && !named.empty() && std::ranges::find(list.Models, named) == list.Models.end()) {
        if (!std::exchange(list.Available, true)) list.DefaultModel = named;
        list.Models.push_back(named);
        list.ModelDetails.push_back(cloud.Unlisted(named));
    }
    answerJson(writer, 200, list);
}

void Server::ListEndpoint(net::Request& request, net::ResponseWriter& writer) {
    const auto list = Models.Get(request.Ctx);
    sdk::ListResponse answer{.Reason = list.Reason};
    for (const auto& model : list.ModelDetails)
        answer.Models.push_back({.Name = model.Name + ":cloud",
                                 .Model = model.Name + ":cloud",
                                 .RemoteModel = model.Name,
                                 .RemoteHost = cloud.baseURL});
    answerJson(writer, 200, answer);
}

void Server::ShowEndpoint(net::Request& request, net::ResponseWriter& writer) {
    auto body = readBody<sdk::ShowRequest>(request, writer);
    if (!body) return;
    const auto& model = body->Model.empty() ? body->Name : body->Model;
    if (model.empty()) return answerError(writer, 400, "model is required");
    const auto list = listAtHand(request.Ctx, Models);  // first: it decides how an own cloud's names are read
    auto name = modelName(model);
    if (!name) return writeModelRefParseError(writer, name.error(), 400, name.error().Text());
    if (cloudgate::Status().Blocked)
        return answerError(writer, 403, "Kovo Wenlo cloud is disabled: remote model details are unavailable");

    for (const auto& listed : list.ModelDetails)
        if (text::EqualFold(listed.Name, *name)) return answerJson(writer, 200, describe(cloud, listed));
    if (Models.MayHaveUnlisted()) {
        auto unlisted = describe(cloud, cloud.Unlisted(*name));
        // By this a client tells that the cloud lists others: only a chat can say whether it has this one.
        if (!list.ModelDetails.empty()) unlisted.RemoteModel.clear();
        return answerJson(writer, 200, unlisted);
    }
    answerError(writer, 404, fmt::format("model '{}' is not available on {}", model, cloud.Name()));
}

void Server::SuggestionsEndpoint(net::Request& request, net::ResponseWriter& writer) {
    answerJson(writer, 200,
               sdk::ModelRecommendationsResponse{serverlessRecommendations(cloud, Models.Get(request.Ctx))});
}

}  // namespace orchestrator
