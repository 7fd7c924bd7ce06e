#include "orchestrator/cloud/model_list.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/text.h"
#include "internal/cloudgate/cloudgate.h"
#include "internal/wenloconfig/wenloconfig.h"
#include "orchestrator/cloud/cloud.h"
#include "orchestrator/cloud/remote_config.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;
using modelStatus = sdk::ServerlessStatusResponse;

constexpr auto fetchLimit = 12s, retryWait = 1s;
constexpr auto freshFor = 60s, retryAfter = 5s, forcedFor = 1s;
constexpr auto staleFor = 30min;
constexpr auto runGap = 120s;  // looks further apart don't show that the cloud was away all the time between
constexpr std::size_t largestList = 1u << 20, mostModels = 512;

// The cloud's document.
struct listedModel {
    std::string ID;
    bool Default = false;
    std::string ReasoningMode;
    std::vector<std::string> AvailableEfforts;
    std::string DefaultEffort;
    bool SupportsVision = false;
    bool SupportsVideo = false;
    bool SupportsTools = false;
    std::int64_t ContextLength = 0;
};
constexpr auto JsonFields(const listedModel&) {
    return std::tuple{
        json::Field("id", &listedModel::ID),
        json::Field("default", &listedModel::Default),
        json::Field("reasoning_mode", &listedModel::ReasoningMode),
        json::Field("available_efforts", &listedModel::AvailableEfforts),
        json::Field("default_effort", &listedModel::DefaultEffort),
        json::Field("supports_vision", &listedModel::SupportsVision),
        json::Field("supports_video", &listedModel::SupportsVideo),
        json::Field("supports_tools", &listedModel::SupportsTools),
        json::Field("context_length", &listedModel::ContextLength),
    };
}
struct listDocument {
    std::vector<listedModel> Data;
};
constexpr auto JsonFields(const listDocument&) { return std::tuple{json::Field("data", &listDocument::Data)}; }

std::vector<std::string> capabilitiesOf(const listedModel& model) {
    std::vector<std::string> capabilities{"completion"};
    if (model.SupportsVision) capabilities.emplace_back("vision");
    if (model.SupportsVideo) capabilities.emplace_back("video");
    if (model.SupportsTools) capabilities.emplace_back("tools");
    return capabilities;
}

modelStatus statusOf(listDocument document) {
    modelStatus list{.Available = true};
    for (auto& model : document.Data) {
        if (model.ID.empty()) continue;
        if (list.Models.size() == mostModels) break;
        if (model.Default && list.DefaultModel.empty()) list.DefaultModel = model.ID;
        list.Models.push_back(model.ID);
        list.ModelDetails.push_back({.Name = model.ID,
                                     .ReasoningMode = model.ReasoningMode,
                                     .AvailableEfforts = std::move(model.AvailableEfforts),
                                     .DefaultEffort = model.DefaultEffort,
                                     .ContextLength = model.ContextLength,
                                     .Capabilities = capabilitiesOf(model)});
    }
    if (list.DefaultModel.empty() && !list.Models.empty()) list.DefaultModel = list.Models.front();
    return list;
}

}  // namespace

void applyAdminDefaultModel(modelStatus& list, std::string_view model) {
    model = text::Trim(model);
    if (model.empty()) return;
    for (const auto& name : list.Models)
        if (name == model || name.starts_with(std::string(model) + ":")) {
            list.DefaultModel = name;
            return;
        }
}

base::Result<modelStatus> serverlessStatusCache::probe(base::Context& parent) {
    if (cloudgate::Status().Blocked) return modelStatus();
    base::Context ctx(parent, fetchLimit);
    net::ClientRequest request{.Url = cloudProxyBaseURL() + "/v1/models",
                               .Headers = {{"Accept", "application/json"}}};
    if (!signCloudProxyRequest(ctx, request)) return modelStatus();  // this device is not signed in
    auto response = TRY(cloudClient().Do(ctx, std::move(request)));
    if (response->Status >= 500 || response->Status == 429)
        return base::Error(
            fmt::format("the platform answered {} {}", response->Status, net::StatusText(response->Status)));
    if (response->Status != 200) return modelStatus();
    auto body = TRY(net::ReadAll(ctx, *response, largestList), "reading the model list");
    auto list = statusOf(TRY(json::Read<listDocument>(body), "reading the model list"));
    applyAdminDefaultModel(list, remoteConfig().Get().DefaultModel);
    return list;
}

modelStatus serverlessStatusCache::Snapshot() {
    std::lock_guard lock(mutex);
    return status;
}

modelStatus serverlessStatusCache::get(base::Context& ctx, bool force) {
    std::unique_lock one(fetching, std::defer_lock);
    if (ctx.Deadline() == base::Context::Clock::time_point::max())
        one.lock();
    else if (!one.try_lock_until(ctx.Deadline()))
        return Snapshot();

    auto maxAge = force ? forcedFor : status.Available && !status.Stale ? freshFor : retryAfter;
    if (checkedAt) {
        auto age = time.Now() - *checkedAt;
        if (age >= 0s && age < maxAge) return status;  // below 0: the clock was set back
    }
    auto fetched = probe(ctx);
    if (!fetched && !ctx.Cancelled() && !failingSince && lastGood && time.Sleep(ctx, retryWait))
        fetched = probe(ctx);
    if (!fetched && ctx.Cancelled()) return status;  // says nothing about the cloud

    auto now = judge(std::move(fetched));
    std::lock_guard lock(mutex);
    return status = std::move(now);
}

// What to serve after a look at the cloud.
modelStatus serverlessStatusCache::judge(base::Result<modelStatus> fetched) {
    auto now = time.Now();
    auto lastLook = std::exchange(checkedAt, now);
    auto failing = std::exchange(failingSince, std::nullopt);
    if (fetched && fetched->Available) {
        if (failing)
            base::log::Info("cloud pool reachable again",
                            {{"unreachable_for",
                              base::DurationText(std::chrono::round<std::chrono::seconds>(now - *failing))}});
        fetched->CheckedAt = base::Time::Unix(now.UnixSeconds());
        lastGood = *fetched;
        return *std::move(fetched);
    }
    if (fetched) {
        lastGood.reset();
        return *std::move(fetched);
    }
    failingSince = failing && now - *lastLook <= runGap ? failing : now;
    if (lastGood && now - *failingSince <= staleFor) {
        if (!status.Stale)
            base::log::Warn("cloud pool unreachable; serving the last good model list",
                            {{"last_good", lastGood->CheckedAt.Text()}, {"error", fetched.error()}});
        auto stale = *lastGood;
        stale.Stale = true;
        return stale;
    }
    if (*failingSince == now || status.Stale)
        base::log::Warn("cloud pool unreachable",
                        {{"since", failingSince->Text()}, {"error", fetched.error()}});
    return {};
}

serverlessStatusCache& modelList() {
    static serverlessStatusCache only;
    return only;
}

}  // namespace orchestrator
