/*
 * Builds the page's summary of cloud use from two service reads that run at the same time, one of
 * usage per model and one of savings. The usage read decides the outcome: its failure fails the
 * call, and a signed-out answer gives a summary of defaults. Trouble with the savings read ends as
 * a status beside the figures. summaryOf joins the two, and drops the savings when they cover
 * another scope than the usage.
 */
#include "desktop/ui/account/cloud_usage.h"

#include <algorithm>
#include <future>

#include "base/log.h"

namespace ui {
namespace {

namespace log = base::log;

struct wenloUsageModels {
    std::string Window, Scope, From, To;
    std::vector<CloudUsageModel> Rows;
};
constexpr auto JsonFields(const wenloUsageModels&) {
    return json::Fields{
        json::Field("window", &wenloUsageModels::Window), json::Field("scope", &wenloUsageModels::Scope),
        json::Field("from", &wenloUsageModels::From),     json::Field("to", &wenloUsageModels::To),
        json::Field("rows", &wenloUsageModels::Rows),
    };
}

struct savings {
    std::string Status = "unavailable";
    std::optional<CloudSavingsReport> Report;
};

AccountRequest forAllTime(std::string path) {
    return {.Path = std::move(path), .Query = net::Query::Parse("window=all")};
}

// Folds whatever is not "kovo-wenlo" into "workspace", so "team" and an empty scope compare equal
// in summaryOf.
std::string scopeOf(const std::string& given) { return given == "kovo-wenlo" ? given : "workspace"; }

// None: signed out.
base::Result<std::optional<wenloUsageModels>> readUsageModels(base::Context& ctx,
                                                              const AccountService& service) {
    const auto answer = TRY(service.Send(ctx, forAllTime("/api/wenlo/usage/models")));
    if (answer.SignedOut()) return std::nullopt;
    if (answer.Status != 200) return answer.Unexpected();
    return TRY(json::Read<wenloUsageModels>(answer.Body), "failed to parse " + answer.Asked);
}

// Has no error to return: what goes wrong is logged and becomes "unavailable", the default Status.
// A 404 has its own status and is not logged.
savings readTotalSavings(base::Context& ctx, const AccountService& service) {
    const auto answer = service.Send(ctx, forAllTime("/api/wenlo/usage/total-savings"));
    if (!answer) {
        log::Warn("savings read failed", {{"error", answer.error()}});
        return {};
    }
    if (answer->Status == 404) return {"not_shared"};
    if (answer->Status != 200) {
        log::Warn("savings read refused", {{"status", net::StatusLine(answer->Status)}});
        return {};
    }
    auto report = json::Read<CloudSavingsReport>(answer->Body);
    if (!report) {
        log::Warn("savings read unparseable", {{"error", report.error()}});
        return {};
    }
    report->Scope = scopeOf(report->Scope);
    return {"ok", *std::move(report)};
}

CloudUsageSummary summaryOf(const wenloUsageModels& usage, savings saved) {
    const auto scope = scopeOf(usage.Scope);
    if (saved.Report && saved.Report->Scope != scope) {
        log::Warn("usage and savings came back for different scopes",
                  {{"usage", scope}, {"savings", saved.Report->Scope}});
        // Puts the status back to "unavailable" along with dropping the report, so "ok" never
        // stands without figures.
        saved = {};
    }
    CloudUsageSummary summary{
        .SignedIn = true,
        .Scope = scope,
        .Period = usage.Window,
        .From = usage.From,
        .To = usage.To,
        .Models = usage.Rows,
        .Savings = std::move(saved.Report),
        .SavingsStatus = saved.Status,
    };
    // The swapped a and b put spend and requests in descending order and the slug in ascending
    // order. With equal spend, a model with 2 requests precedes one with 1, and "c" precedes "d"
    // when the requests are equal too.
    std::ranges::stable_sort(summary.Models, [](const CloudUsageModel& a, const CloudUsageModel& b) {
        return std::tie(b.SpendMicrocents, b.Requests, a.ModelSlug) <
               std::tie(a.SpendMicrocents, a.Requests, b.ModelSlug);
    });
    for (const auto& model : summary.Models) {
        summary.SpendMicrocents += model.SpendMicrocents;
        summary.Requests += model.Requests;
    }
    return summary;
}

}  // namespace

base::Result<> CloudUsage::GetCloudUsageSummary(Call& call) const {
    // The lambda borrows call and this. That holds on the early returns below as well, because the
    // destructor of a future from std::async waits for its task; a detached thread could outlive
    // both.
    auto saved = std::async(std::launch::async, [&] { return readTotalSavings(call.Ctx, Service); });
    const auto usage = TRY(readUsageModels(call.Ctx, Service));
    return call.Answer(usage ? summaryOf(*usage, saved.get()) : CloudUsageSummary());
}

base::Result<> CloudUsage::GetCloudBilling(Call& call) const {
    return Service.ProxySignedIn(call, "/api/wenlo/billing");
}

}  // namespace ui
