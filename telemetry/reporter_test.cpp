#include "telemetry/reporter.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/random.h"
#include "testing/cloud.h"
#include "testing/full_disk.h"

namespace telemetry {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr auto reportsPath = "/api/wenlo/telemetry/reports", eventsPath = "/api/wenlo/telemetry/events";

class Telemetry : public testing::Test {
protected:
    Telemetry() {
        accept(reportsPath);
        accept(eventsPath);
    }

    void accept(const char* path) { cloud.Server.Answer("POST", path, 200, R"({"accepted":1})"); }

    // As after the engine's start: what is known comes from the files.
    void restart() {
        reporter.reset();
        usage.reset();
        usage = NewUsageStore();
        reporter = std::make_unique<Reporter>(*usage);
    }
    void use(const std::string& model, int times = 1) {
        for (int i = 0; i < times; i++) usage->Record(model, "", "cloud", 10, 5, 2ms, 1ms);
    }

    template <typename T>
    std::vector<T> sent(const char* path) {
        std::vector<T> all;
        for (const auto& request : cloud.Server.Requests(path)) all.push_back(*json::Read<T>(request.Body));
        return all;
    }
    std::vector<sdk::WenloTelemetryRequest> reports() { return sent<sdk::WenloTelemetryRequest>(reportsPath); }
    std::vector<sdk::WenloRequestEventsRequest> events() {
        return sent<sdk::WenloRequestEventsRequest>(eventsPath);
    }

    test::TemporaryHome home;
    test::Cloud cloud;
    base::Context ctx;
    std::unique_ptr<UsageStore> usage = NewUsageStore();
    std::unique_ptr<Reporter> reporter = std::make_unique<Reporter>(*usage);
};

TEST_F(Telemetry, ReportsWhatWasUsedSinceTheLastReport) {
    reporter->SetUser("7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11");
    use("m", 3);
    usage->RecordFailure("n", "", "cloud");
    usage->RecordFailure("a", "", UnreportedSource);
    reporter->RecordAPIUsage("/api/chat", 1, 0);
    reporter->RecordAPIUsage("/api/chat", 1, 1);
    reporter->ReportOnce(ctx);
    ASSERT_EQ(reports().size(), 1u);
    auto first = reports()[0];
    ASSERT_EQ(first.Reports.size(), 2u);
    EXPECT_EQ(first.Reports[0].Model, "m");
    EXPECT_EQ(first.Reports[0].Source, "cloud");
    EXPECT_EQ(first.Reports[0].Requests, 3);
    EXPECT_EQ(first.Reports[0].EvalDurationMS, 6);
    EXPECT_EQ(first.Reports[0].UserID, "7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11");
    EXPECT_EQ(first.Reports[0].DeviceOS, "darwin");
    EXPECT_LT(first.Reports[0].WindowStart, first.Reports[0].WindowEnd);
    EXPECT_EQ(first.Reports[1].Failures, 1);
    ASSERT_EQ(first.APIReports.size(), 1u);
    EXPECT_EQ(first.APIReports[0].Requests, 2);
    EXPECT_EQ(first.APIReports[0].Errors, 1);

    reporter->ReportOnce(ctx);
    EXPECT_EQ(reports().size(), 1u) << "reported though nothing had happened";

    use("m");
    restart();
    reporter->ReportOnce(ctx);
    ASSERT_EQ(reports().size(), 2u);
    auto second = reports()[1];
    ASSERT_EQ(second.Reports.size(), 1u);
    EXPECT_EQ(second.Reports[0].Requests, 1);
    EXPECT_EQ(second.Reports[0].InstallID, first.Reports[0].InstallID);
    EXPECT_GE(second.Reports[0].WindowStart, first.Reports[0].WindowEnd);
    EXPECT_TRUE(second.APIReports.empty());
    EXPECT_EQ(files::Stat(home.File(".kovowenlo/telemetry.json"))->Mode, 0600u);
}

TEST_F(Telemetry, SendsNothingTwiceWhenTheServiceFailsInBetween) {
    for (int i = 0; i < 600; i++) use("model-" + std::to_string(i));
    reporter->RecordAPIUsage("/api/chat", 1, 0);
    cloud.Server.On("POST", reportsPath, [this](net::Request&, net::ResponseWriter& writer) {
        writer.Status(cloud.Server.Requests(reportsPath).size() == 2 ? 500 : 200);
        writer.Write("{}");
    });
    reporter->ReportOnce(ctx);  // the second of three is refused
    restart();
    reporter->ReportOnce(ctx);
    std::vector<std::size_t> sizes;
    std::map<std::string, int> accepted;
    for (auto& request : reports()) {
        sizes.push_back(request.Reports.size());
        EXPECT_EQ(request.APIReports.size(), sizes.size() == 1 ? 1u : 0u);
        if (sizes.size() != 2)
            for (auto& report : request.Reports) accepted[report.Model] += report.Requests;
    }
    EXPECT_THAT(sizes, ElementsAre(256, 256, 256, 88));
    EXPECT_EQ(accepted.size(), 600u);
    for (auto& [model, requests] : accepted) EXPECT_EQ(requests, 1) << model;
}

TEST_F(Telemetry, KeepsEverythingWhileTheServiceIsInTrouble) {
    const std::pair<int, const char*> answers[] = {
        {503, "busy"}, {200, "<html>Sign in to the hotel's network</html>"}, {302, ""}, {401, "{}"}};
    auto fail = [&](int status, const char* body) {
        use("m");
        reporter->RecordAPIUsage("/api/chat", 1, 0);
        cloud.Server.Answer("POST", reportsPath, status, body, {{"Location", "http://portal.example/"}});
        reporter->ReportOnce(ctx);
    };
    for (auto& [status, body] : answers) fail(status, body);
    EXPECT_TRUE(reporter->Compliance.State().LastReportedAt.IsZero());
    EXPECT_FALSE(reporter->Compliance.State().DeadlineAt.IsZero());

    accept(reportsPath);
    reporter->ReportOnce(ctx);
    auto last = reports().back();
    EXPECT_EQ(last.Reports[0].Requests, 4);
    EXPECT_EQ(last.APIReports[0].Requests, 4);
}

TEST_F(Telemetry, RemembersWhatItReportedOnAFullDisk) {
    reporter->ReportOnce(ctx);
    std::optional<test::FullDisk> full(std::in_place);
    use("m");
    reporter->RecordAPIUsage("/", 1, 0);
    reporter->ReportOnce(ctx);
    use("m", 2);
    reporter->ReportOnce(ctx);
    ASSERT_EQ(reports().size(), 2u);
    EXPECT_EQ(reports()[1].Reports[0].Requests, 2);
    EXPECT_TRUE(reports()[1].APIReports.empty());

    full.reset();
    reporter->ReportOnce(ctx);
    restart();
    reporter->ReportOnce(ctx);
    EXPECT_EQ(reports().size(), 2u);
}

TEST_F(Telemetry, SendsRouteCountsWithoutReportsAsNull) {
    reporter->RecordAPIUsage("/api/tags", 1, 0);
    reporter->ReportOnce(ctx);
    EXPECT_TRUE(cloud.Server.WaitFor(reportsPath).Body.starts_with(R"({"reports":null,"api_reports":[{)"));
}

TEST_F(Telemetry, CountsAtMost128Routes) {
    for (int i = 0; i < 200; i++) reporter->RecordAPIUsage("/" + std::to_string(i), 1, 0);
    reporter->RecordAPIUsage("/0", 1, 0);
    reporter->ReportOnce(ctx);
    ASSERT_EQ(reports()[0].APIReports.size(), 128u);
    EXPECT_EQ(reports()[0].APIReports[0].Requests, 2);
}

TEST_F(Telemetry, FollowsThePolicyAndThenThePerson) {
    const sdk::TelemetryPolicy must{.Required = true, .Enabled = true},
        may{.Required = true, .Enabled = true, .CanDisable = true};
    const struct {
        std::optional<sdk::TelemetryPolicy> policy;
        const char *variable, *value;
        bool permitted;
    } cases[] = {
        {{}, "DO_NOT_TRACK", "1", true},          {must, "KOVOWENLO_TELEMETRY", "0", true},
        {may, "DO_NOT_TRACK", "1", false},        {may, "DO_NOT_TRACK", " no ", false},
        {may, "DO_NOT_TRACK", "FALSE", true},     {may, "DO_NOT_TRACK", "0", true},
        {may, "DO_NOT_TRACK", "  ", true},        {may, "KOVOWENLO_DISABLE_TELEMETRY", "1", false},
        {may, "KOVOWENLO_TELEMETRY", "0", false}, {may, "KOVOWENLO_TELEMETRY", "off", true},
    };
    for (const auto& c : cases) {
        test::Variable variable(c.variable, c.value);
        reporter->SetPolicy(c.policy);
        EXPECT_EQ(reporter->Permitted(), c.permitted) << c.variable << "=" << c.value;
    }

    test::Variable variable("DO_NOT_TRACK", "1");
    reporter->SetPolicy(may);
    use("m");
    reporter->RecordAPIUsage("/", 1, 0);
    reporter->RecordRequestEvent({.Model = "m"});
    reporter->ReportOnce(ctx);
    EXPECT_TRUE(cloud.Server.Requests().empty());
    EXPECT_FALSE(files::Exists(home.File(".kovowenlo/request-events.jsonl")));
}

TEST_F(Telemetry, EndsForGoodWhenTheServiceWantsNone) {
    use("m");
    reporter->RecordRequestEvent({.Model = "m"});
    cloud.Server.Answer("POST", reportsPath, 200, R"({"accepted":0,"disabled":true})");
    reporter->ReportOnce(ctx);
    use("m");
    reporter->RecordAPIUsage("/", 1, 0);
    reporter->ReportOnce(ctx);
    EXPECT_EQ(reports().size(), 1u);
    EXPECT_TRUE(events().empty());
    EXPECT_TRUE(reporter->Compliance.State().DeadlineAt.IsZero());
}

TEST_F(Telemetry, UploadsEventsInBatchesAndAgainWhenOneFails) {
    for (int i = 0; i < 1200; i++) reporter->RecordRequestEvent({.Model = std::to_string(i)});
    cloud.Server.On("POST", eventsPath, [this](net::Request&, net::ResponseWriter& writer) {
        writer.Status(cloud.Server.Requests(eventsPath).size() == 2 ? 500 : 200);
        writer.Write("{}");
    });
    reporter->ReportOnce(ctx);
    reporter->SetUser("7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11");
    reporter->ReportOnce(ctx);
    auto requests = events();
    std::vector<std::size_t> sizes;
    for (auto& request : requests) sizes.push_back(request.Events.size());
    ASSERT_THAT(sizes, ElementsAre(512, 512, 512, 512, 176));
    EXPECT_EQ(requests[0].SchemaVersion, 1);
    EXPECT_EQ(requests[0].Events[7].EventID, requests[2].Events[7].EventID) << "so the service knows it again";
    EXPECT_EQ(requests[0].Events[7].UserID, "");
    EXPECT_EQ(requests[2].Events[7].UserID, "7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11");
    EXPECT_TRUE(base::IsUuid(requests[4].Events[175].InstallID));

    reporter->ReportOnce(ctx);
    EXPECT_EQ(events().size(), 5u);
}

TEST_F(Telemetry, WritesAndReportsOnceMoreAtTheEnd) {
    std::string written;  // when the report arrives: the engine may be killed while it waits for the answer
    cloud.Server.On("POST", reportsPath, [&](net::Request&, net::ResponseWriter& writer) {
        for (auto file : {".kovowenlo/usage.json", ".kovowenlo/apiusage.json"})
            written += files::Read(home.File(file)).value_or("(none)");
        writer.Write("{}");
    });
    base::Context service;
    std::jthread running([&] { reporter->Run(service); });
    use("m");
    reporter->RecordAPIUsage("/api/tags", 1, 0);
    service.Cancel();
    running.join();
    ASSERT_EQ(reports().size(), 1u);
    EXPECT_EQ(reports()[0].Reports[0].Requests, 1);
    EXPECT_THAT(written,
                testing::AllOf(testing::HasSubstr(R"("model": "m")"), testing::HasSubstr("/api/tags")));
}

TEST_F(Telemetry, ReportsAgainAndAgainWhileItRuns) {
    Reporter often(*usage, {.Report = 2ms, .Write = 1ms});
    base::Context service;
    std::jthread running([&] { often.Run(service); });
    use("m");
    cloud.Server.WaitFor(reportsPath, 1);
    use("m");
    cloud.Server.WaitFor(reportsPath, 2);
    service.Cancel();
}

TEST_F(Telemetry, TwoEnginesReportEachRequestOnce) {
    const auto otherUsage = NewUsageStore();
    Reporter other(*otherUsage);
    use("m", 5);
    reporter->RecordAPIUsage("/api/chat", 5, 0);
    for (int i = 0; i < 3; i++) otherUsage->Record("m", "", "cloud", 1, 1, 1ms, 1ms);
    other.RecordAPIUsage("/api/chat", 3, 0);

    // The second one's time comes while the first waits for its answer.
    cloud.Server.On("POST", reportsPath, [&](net::Request& request, net::ResponseWriter& writer) {
        if (cloud.Server.Requests(reportsPath).size() == 1) other.ReportOnce(request.Ctx);
        writer.Write("{}");
    });
    reporter->ReportOnce(ctx);
    other.ReportOnce(ctx);
    reporter->ReportOnce(ctx);

    std::vector<std::int64_t> chats, routes;
    for (const auto& request : reports()) {
        for (const auto& report : request.Reports) chats.push_back(report.Requests);
        for (const auto& report : request.APIReports) routes.push_back(report.Requests);
    }
    EXPECT_THAT(chats, ElementsAre(5, 3));
    EXPECT_THAT(routes, ElementsAre(5, 3));
    EXPECT_EQ(NewUsageStore()->Summary().TotalRequests, 8u);
}

TEST_F(Telemetry, GoesOnAfterItsFilesWereDamaged) {
    reporter->ReportOnce(ctx);
    for (auto file : {".kovowenlo/telemetry.json", ".kovowenlo/apiusage.json"})
        ASSERT_TRUE(files::Write(home.File(file), "{half"));
    use("m");
    reporter->ReportOnce(ctx);
    EXPECT_EQ(reports().size(), 1u);
    for (auto file : {".kovowenlo/telemetry.json.corrupt", ".kovowenlo/apiusage.json.corrupt"})
        EXPECT_EQ(files::Read(home.File(file)).value_or(""), "{half");
}

}  // namespace
}  // namespace telemetry
