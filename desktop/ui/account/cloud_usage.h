// What the person's use of the cloud has cost and saved. Being signed out is an answer here, not a failure.
#pragma once
#include "desktop/ui/account/service.h"

namespace ui {

// One row of the service's usage answer, handed on to the page in the same form. JsonFields serves
// both directions, so a changed key alters what is read as well as what is written. A number the
// service leaves out stays 0: a row without "requests" adds nothing to the total.
struct CloudUsageModel {
    // Also the last tie-break when the models are sorted.
    std::string ModelSlug;
    std::string DisplayName;
    std::int64_t Requests = 0;
    std::int64_t InputTokens = 0;
    std::int64_t OutputTokens = 0;
    std::int64_t SpendMicrocents = 0;
    std::int64_t CacheSavingsMicrocents = 0;
};
constexpr auto JsonFields(const CloudUsageModel&) {
    return json::Fields{
        json::Field("model_slug", &CloudUsageModel::ModelSlug),
        json::Field("display_name", &CloudUsageModel::DisplayName, json::WhenSet),
        json::Field("requests", &CloudUsageModel::Requests),
        json::Field("input_tokens", &CloudUsageModel::InputTokens),
        json::Field("output_tokens", &CloudUsageModel::OutputTokens),
        json::Field("spend_microcents", &CloudUsageModel::SpendMicrocents),
        json::Field("cache_savings_microcents", &CloudUsageModel::CacheSavingsMicrocents),
    };
}

// The service's own figures, taken over as sent. The total and the percentage are not worked out
// here from the other fields.
struct CloudSavingsFigures {
    std::int64_t PromoSavingsMicrocents = 0;
    std::int64_t CacheSavingsMicrocents = 0;
    std::int64_t TotalSavingsMicrocents = 0;
    std::int64_t SpendMicrocents = 0;
    double SavedPct = 0;
};
constexpr auto JsonFields(const CloudSavingsFigures&) {
    return json::Fields{
        json::Field("promo_savings_microcents", &CloudSavingsFigures::PromoSavingsMicrocents),
        json::Field("cache_savings_microcents", &CloudSavingsFigures::CacheSavingsMicrocents),
        json::Field("total_savings_microcents", &CloudSavingsFigures::TotalSavingsMicrocents),
        json::Field("spend_microcents", &CloudSavingsFigures::SpendMicrocents),
        json::Field("saved_pct", &CloudSavingsFigures::SavedPct),
    };
}

struct CloudSavingsDay {
    std::string Day;
    CloudSavingsFigures Figures;
};
constexpr auto JsonFields(const CloudSavingsDay&) {
    // The figures are embedded without a key of their own, unlike "totals" and "lifetime" in the
    // report, which are objects under their names.
    return json::Fields{json::Field("day", &CloudSavingsDay::Day), json::Embed(&CloudSavingsDay::Figures)};
}

struct CloudSavingsReport {
    std::optional<std::string> Since, From;
    // readTotalSavings replaces what the service sent with "kovo-wenlo" or "workspace", so that
    // summaryOf can compare it with the scope of the usage.
    std::string Scope;
    std::string To;
    CloudSavingsFigures Totals, Lifetime;
    std::vector<CloudSavingsDay> ByDay;
};
constexpr auto JsonFields(const CloudSavingsReport&) {
    return json::Fields{
        json::Field("since", &CloudSavingsReport::Since),
        json::Field("from", &CloudSavingsReport::From),
        json::Field("scope", &CloudSavingsReport::Scope, json::WhenSet),
        json::Field("to", &CloudSavingsReport::To),
        json::Field("totals", &CloudSavingsReport::Totals),
        json::Field("lifetime", &CloudSavingsReport::Lifetime),
        json::Field("by_day", &CloudSavingsReport::ByDay),
    };
}

// The defaults are themselves the signed-out answer: zero sums, no models, null savings, and the
// WhenSet strings left out of the JSON.
struct CloudUsageSummary {
    bool SignedIn = false;
    std::string Scope;  // "kovo-wenlo" or "workspace"
    // Period is what the service calls "window"; From and To are copied from the usage answer, not
    // from the savings report.
    std::string Period, From, To;
    // This sum and Requests are added up from Models by summaryOf, not read from the service.
    std::int64_t SpendMicrocents = 0;
    std::int64_t Requests = 0;
    std::vector<CloudUsageModel> Models;  // the dearest first
    // Set only when SavingsStatus is "ok". It has no WhenSet, so the page gets an explicit null
    // otherwise.
    std::optional<CloudSavingsReport> Savings;
    std::string SavingsStatus;  // "ok", "not_shared", "unavailable"
};
constexpr auto JsonFields(const CloudUsageSummary&) {
    return json::Fields{
        json::Field("signed_in", &CloudUsageSummary::SignedIn),
        json::Field("scope", &CloudUsageSummary::Scope, json::WhenSet),
        json::Field("period", &CloudUsageSummary::Period, json::WhenSet),
        json::Field("from", &CloudUsageSummary::From, json::WhenSet),
        json::Field("to", &CloudUsageSummary::To, json::WhenSet),
        json::Field("spend_microcents", &CloudUsageSummary::SpendMicrocents),
        json::Field("requests", &CloudUsageSummary::Requests),
        json::Field("models", &CloudUsageSummary::Models),
        json::Field("savings", &CloudUsageSummary::Savings),
        json::Field("savings_status", &CloudUsageSummary::SavingsStatus, json::WhenSet),
    };
}

// Holds a reference, so the service must outlive it. The summary uses that service from two
// threads at once, which AccountService allows.
struct CloudUsage {
    const AccountService& Service;

    // Fails only when the usage cannot be read or parsed, or the answer cannot be given; a failed
    // savings read shows in SavingsStatus.
    base::Result<> GetCloudUsageSummary(Call& call) const;
    base::Result<> GetCloudBilling(Call& call) const;
};

}  // namespace ui
