/*
 * Runs the summary and billing routes of a whole desktop against a scripted account service. Each
 * test sets the service's answers by path, asks the desktop as the page would, and checks the
 * figures or the exact text that comes back. Between them they cover the order and sums of the
 * models, the different weight of usage and savings failures, and the mark added to billing.
 */
#include "desktop/ui/account/cloud_usage.h"

#include <gmock/gmock.h>

#include "identity/identity.h"
#include "testing/desktop/desktop.h"

namespace ui {
namespace {

using testing::HasSubstr;

constexpr auto usage = "/api/wenlo/usage/models", savings = "/api/wenlo/usage/total-savings";

class UsageSummary : public testing::Test {
protected:
    // Requests to the account service are signed, so the device's key must exist before the first
    // one.
    UsageSummary() { identity::EnsureKey().value(); }
    test::Reply Summary() const { return desktop.Get("/api/v1/usage/summary"); }

    // The order of these members matters: the variable needs the server's address, and it must be
    // set before the desktop is built, as AccountService fixes its host in its constructor.
    test::ScriptedServer service;
    const test::Variable host{"KOVOWENLO_ACCOUNT_HOST", service.Url()};
    test::Desktop desktop;
};

TEST_F(UsageSummary, AddsUpTheModelsWithTheDearestFirst) {
    service.Answer("GET", usage, 200, R"({"window":"all","scope":"team","rows":[
        {"model_slug":"d","requests":1,"spend_microcents":5}, {"model_slug":"c","requests":1,"spend_microcents":5},
        {"model_slug":"b","requests":2,"spend_microcents":5}, {"model_slug":"a","spend_microcents":9}]})");
    service.Answer("GET", savings, 200, R"({"totals":{"saved_pct":12.5},"by_day":null})");
    const auto summary = Summary().As<CloudUsageSummary>();
    std::string order;
    for (const auto& model : summary.Models) order += model.ModelSlug;
    // "a" leads with 9. The others tie at 5, where "b" wins by 2 requests to 1, and "c" and "d"
    // fall back to their slugs.
    EXPECT_EQ(order, "abcd");
    EXPECT_EQ(summary.SpendMicrocents, 24);
    EXPECT_EQ(summary.Requests, 4);
    // The savings name no scope and the usage says "team"; both become "workspace", so the report
    // is kept.
    EXPECT_EQ(summary.Savings.value().Scope, "workspace");
    EXPECT_EQ(summary.Savings.value().Totals.SavedPct, 12.5);
    EXPECT_THAT(service.WaitFor(savings).Query, HasSubstr("window=all"));
}

TEST_F(UsageSummary, OnlyTheUsageCanFailIt) {
    service.Answer("GET", usage, 200, R"({"scope":"kovo-wenlo"})");
    // The bare "{}" parses, but its missing scope becomes "workspace" while the usage is for
    // "kovo-wenlo", so it is dropped. The last case differs only in its scope.
    const std::tuple<int, std::string, std::string> cases[] = {
        {404, "", "not_shared"},
        {500, "", "unavailable"},
        {200, "<html>", "unavailable"},
        {200, "{}", "unavailable"},
        {200, R"({"scope":"kovo-wenlo"})", "ok"},
    };
    for (const auto& [status, body, want] : cases) {
        service.Answer("GET", savings, status, body);
        const auto summary = Summary().As<CloudUsageSummary>();
        EXPECT_EQ(summary.SavingsStatus, want) << status << body;
        EXPECT_EQ(summary.Savings.has_value(), want == "ok");
    }
    // The savings still answer "ok" from the last case, yet none of it may show once the usage
    // says signed out.
    service.Answer("GET", usage, 403, "");
    EXPECT_EQ(Summary().Text(),
              R"(200 {"signed_in":false,"spend_microcents":0,"requests":0,"models":[],"savings":null})");
    service.Answer("GET", usage, 502, "");
    EXPECT_EQ(Summary().Text(),
              R"(500 {"error":"orvanta.example/api/wenlo/usage/models returned 502 Bad Gateway"})");
}

TEST_F(UsageSummary, BillingIsPassedOn) {
    service.Answer("GET", "/api/wenlo/billing", 200, R"({"plan":"pro"})");
    EXPECT_EQ(desktop.Get("/api/v1/billing").Text(), R"(200 {"plan":"pro","signed_in":true})");
}

}  // namespace
}  // namespace ui
