#include "orchestrator/cloud/model_list.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"
#include "internal/cloudgate/cloudgate.h"
#include "internal/wenloconfig/wenloconfig.h"
#include "orchestrator/cloud/model_document.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;
using modelStatus = sdk::ServerlessStatusResponse;

constexpr auto fetchLimit = 12s, retryWait = 1s;
constexpr auto freshFor = 60s, retryAfter = 5s, forcedFor = 1s;
constexpr auto staleFor = 30min;
constexpr auto runGap = 120s;  // looks further apart don't show that the cloud was away all the time between
constexpr std::size_t largestList = 16u << 20;  // of some hundred models, each with a page of description

// Other failures are the cloud's trouble, through which its last good list is served.
constexpr base::ErrorKind errNoList{"the cloud has no list for us"};
constexpr base::ErrorKind errOtherPage{"something else came in place of a list"};
constexpr base::ErrorKind errKeyRefused{"the cloud refused the key in KOVOWENLO_API_KEY"};

constexpr std::string_view addressMissing =
    "KOVOWENLO_API_KEY is set, but not the address that the key belongs to. Set KOVOWENLO_CLOUD_BASE_URL too: "
    "to https://api.openai.com/v1 for OpenAI, to https://api.anthropic.com/v1 for Anthropic.";

// What an answer other than 200 means, in words that tell the person what to change.
base::Error refusal(const cloudAccess& cloud, int status) {
    const auto line = fmt::format("{} {}", status, net::StatusText(status));
    if (status >= 500 || status == 429) return base::Error("the platform answered " + line);
    if (status != 401 && status != 403)
        return {errNoList, fmt::format("{}/models answered {}{}", cloud.apiURL, line,
                                       cloud.overridden ? "; check KOVOWENLO_CLOUD_BASE_URL" : "")};
    if (!config::APIKey().empty()) {
        const base::Error refused(errNoList, fmt::format("{} ({})", errKeyRefused.Text, line));
        return status == 401 ? refused.WithKind(errKeyRefused) : refused;  // a key may be good for chats only
    }
    if (!cloud.overridden) return {errNoList, ""};  // signed out: the account's route tells where to sign in
    return {errNoList, fmt::format("{} answered {}; set its key in KOVOWENLO_API_KEY", cloud.baseURL, line)};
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
    if (cloudgate::Status().Blocked)
        return base::Error(errNoList, "Kovo Wenlo cloud is disabled: KOVOWENLO_NO_CLOUD is set for the engine")
            .WithKind(errKeyRefused);
    if (!cloud.Fault.empty()) return base::Error(errNoList, cloud.Fault).WithKind(errKeyRefused);
    base::Context ctx(parent, fetchLimit);
    const auto address = cloud.apiURL + "/models";
    net::ClientRequest request{.Url = address, .Headers = {{"Accept", "application/json"}}};
    if (auto signing = signCloudProxyRequest(ctx, cloud, request); !signing)
        return base::Error(errNoList,
                           fmt::format("this device's key {} cannot be used ({}); 'kovowenlo signout' "
                                       "makes a new one",
                                       config::PrivateKeyFile.Path().value_or(""), signing.error().Text()));
    auto response =
        TRY(cloud.client.Do(ctx, std::move(request)), "could not reach the cloud at " + cloud.baseURL);
    if (response->Status == 401 && cloud.own && !config::APIKey().empty()) {
        // Anthropic takes a key as all do for its chats, but for its list only in this form.
        net::ClientRequest request{.Url = address,
                                   .Headers = {{"Accept", "application/json"},
                                               {"x-api-key", config::APIKey()},
                                               {"anthropic-version", "2023-06-01"}}};
        auto answer =
            TRY(cloud.client.Do(ctx, std::move(request)), "could not reach the cloud at " + cloud.baseURL);
        if (answer->Status == 200 || !refusal(cloud, answer->Status).Is(errNoList))
            response = std::move(answer);
    }
    if (response->Status != 200) return refusal(cloud, response->Status);
    const auto body = TRY(net::ReadAll(ctx, *response, largestList), "reading the model list");
    auto read = readModelDocument(body);
    if (!read) return read.error().Wrap("reading the model list at " + address).WithKind(errOtherPage);
    auto list = *std::move(read);
    for (auto& model : list.ModelDetails)
        if (model.ContextLength == 0) model.ContextLength = cloud.usualContext();
    if (list.Models.empty() && cloud.own) return base::Error(errNoList, address + " lists no models");
    applyAdminDefaultModel(list, remoteConfig.Get().DefaultModel);
    return list;
}

bool serverlessStatusCache::Lists(std::string_view model) {
    std::lock_guard lock(mutex);
    return std::ranges::find(status.Models, model) != status.Models.end();
}

bool serverlessStatusCache::MayHaveUnlisted() {
    std::lock_guard lock(mutex);
    return cloud.own && !shutOut;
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
    const bool troubled = !fetched && !fetched.error().Is(errNoList);
    if (troubled && !ctx.Cancelled() && !failingSince && lastGood && time.Sleep(ctx, retryWait))
        fetched = probe(ctx);
    if (!fetched && ctx.Cancelled()) return status;  // says nothing about the cloud
    if (!fetched && !cloud.overridden && !config::APIKey().empty())
        fetched = fetched.error().WithText(fmt::format("{} ({})", addressMissing, fetched.error().Text()));

    const bool refused = !fetched && (fetched.error().Is(errKeyRefused) || fetched.error().Is(net::ErrNetwork));
    auto now = judge(std::move(fetched));
    std::lock_guard lock(mutex);
    shutOut = refused;
    return status = std::move(now);
}

// What to serve after a look at the cloud.
modelStatus serverlessStatusCache::judge(base::Result<modelStatus> fetched) {
    auto now = time.Now();
    auto lastLook = std::exchange(checkedAt, now);
    auto failing = std::exchange(failingSince, std::nullopt);
    if (fetched) {
        if (failing)
            base::log::Info("cloud pool reachable again",
                            {{"unreachable_for",
                              base::DurationText(std::chrono::round<std::chrono::seconds>(now - *failing))}});
        fetched->CheckedAt = base::Time::Unix(now.UnixSeconds());
        lastGood = *fetched;
        return *std::move(fetched);
    }
    if (fetched.error().Is(errNoList)) {
        lastGood.reset();
        return {.Reason = fetched.error().Text(), .Unlisted = cloud.own && !fetched.error().Is(errKeyRefused)};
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
    // Some answer any address with their start page.
    return {.Reason = fetched.error().Text(), .Unlisted = cloud.own && fetched.error().Is(errOtherPage)};
}

}  // namespace orchestrator
