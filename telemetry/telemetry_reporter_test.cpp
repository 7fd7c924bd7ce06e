/*
 * Drives a telemetryReporter against a test cloud server and a temporary home folder, then reads
 * back the JSON that reached the two endpoints. The fixture wires a usage store to a reporter;
 * tests record usage through both, call reportOnce or run, and compare the request bodies in the
 * order they arrived. Much of it is about what survives between reports: restart rebuilds both
 * objects from their files, and refusing answers or a full disk interrupt the sequence. Counts
 * must then arrive once, neither lost nor repeated, while events may be repeated under the same
 * ID.
 */
#include "telemetry/telemetry_reporter.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "base/random.h"
#include "testing/cloud.h"
#include "testing/full_disk.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr auto reportsPath = "/api/wenlo/telemetry/reports", eventsPath = "/api/wenlo/telemetry/events";

class Telemetry : public testing::Test {
protected:
    // Both endpoints accept by default, so a test replaces only the answer it is about.
    Telemetry() {
        accept(reportsPath);
        accept(eventsPath);
    }

    void accept(const char* path) { cloud.Server.Answer("POST", path, 200, R"({"accepted":1})"); }

    // As after the engine's start: what is known comes from the files.
    void restart() {
        // The reporter refers to the store, so it goes first. The old store must also be gone
        // before the new one is made: its destructor writes the last counts, and a plain
        // assignment would construct the new store, which reads the file, before that.
        reporter.reset();
        usage.reset();
        usage = newUsageStore();
        reporter = std::make_unique<telemetryReporter>(*usage);
    }
    // Each use is one request with 10 prompt tokens, 5 generated ones, 2 ms of evaluation and 1 ms
    // to the first token, under an empty engine name.
    void use(const std::string& model, int times = 1) {
        for (int i = 0; i < times; i++) usage->record(model, "", "cloud", 10, 5, 2ms, 1ms);
    }

    template <typename T>
    std::vector<T> sent(const char* path) {
        // Holds refused requests as well as accepted ones, in order of arrival, so tests that care
        // tell them apart by position.
        std::vector<T> all;
        for (const auto& request : cloud.Server.Requests(path)) all.push_back(*json::Read<T>(request.Body));
        return all;
    }
    std::vector<sdk::WenloTelemetryRequest> reports() { return sent<sdk::WenloTelemetryRequest>(reportsPath); }
    std::vector<sdk::WenloRequestEventsRequest> events() {
        return sent<sdk::WenloRequestEventsRequest>(eventsPath);
    }

    // The order matters: the store and the reporter look for their files under this home when they
    // are constructed. Destruction runs backwards, so the reporter ends before the store it refers
    // to, and the home folder goes last.
    test::TemporaryHome home;
    test::Cloud cloud;
    base::Context ctx;
    std::unique_ptr<usageStore> usage = newUsageStore();
    std::unique_ptr<telemetryReporter> reporter = std::make_unique<telemetryReporter>(*usage);
};

TEST_F(Telemetry, ReportsWhatWasUsedSinceTheLastReport) {
    reporter->SetUser("7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11");
    use("m", 3);
    // A failure alone is enough for a model to be reported. It adds to Failures and not to
    // Requests.
    usage->recordFailure("n", "", "cloud");
    reporter->recordAPIUsage("/api/chat", 1, 0);
    reporter->recordAPIUsage("/api/chat", 1, 1);
    reporter->reportOnce(ctx);
    ASSERT_EQ(reports().size(), 1u);
    auto first = reports()[0];
    ASSERT_EQ(first.Reports.size(), 2u);
    EXPECT_EQ(first.Reports[0].Model, "m");
    EXPECT_EQ(first.Reports[0].Source, "cloud");
    EXPECT_EQ(first.Reports[0].Requests, 3);
    // Three uses of 2 ms each.
    EXPECT_EQ(first.Reports[0].EvalDurationMS, 6);
    EXPECT_EQ(first.Reports[0].UserID, "7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11");
    EXPECT_EQ(first.Reports[0].DeviceOS, "darwin");
    EXPECT_LT(first.Reports[0].WindowStart, first.Reports[0].WindowEnd);
    EXPECT_EQ(first.Reports[1].Failures, 1);
    ASSERT_EQ(first.APIReports.size(), 1u);
    // Both calls for the route are summed into one entry: 1 + 1 requests and 0 + 1 errors.
    EXPECT_EQ(first.APIReports[0].Requests, 2);
    EXPECT_EQ(first.APIReports[0].Errors, 1);

    reporter->reportOnce(ctx);
    EXPECT_EQ(reports().size(), 1u) << "reported though nothing had happened";

    // Used before the restart, so this count has to come back from the usage file, and the cursor
    // from telemetry.json. Only the difference is due: 4 requests in total less the 3 reported
    // makes 1.
    use("m");
    restart();
    reporter->reportOnce(ctx);
    ASSERT_EQ(reports().size(), 2u);
    auto second = reports()[1];
    ASSERT_EQ(second.Reports.size(), 1u);
    EXPECT_EQ(second.Reports[0].Requests, 1);
    EXPECT_EQ(second.Reports[0].InstallID, first.Reports[0].InstallID);
    EXPECT_GE(second.Reports[0].WindowStart, first.Reports[0].WindowEnd);
    EXPECT_TRUE(second.APIReports.empty());
    // Readable and writable by the owner alone.
    EXPECT_EQ(files::Stat(home.File(".kovowenlo/telemetry.json"))->Mode, 0600u);
}

TEST_F(Telemetry, SendsNothingTwiceWhenTheServiceFailsInBetween) {
    // One more than two full batches: 600 models make 256 + 256 + 88.
    for (int i = 0; i < 600; i++) use("model-" + std::to_string(i));
    reporter->recordAPIUsage("/api/chat", 1, 0);
    cloud.Server.On("POST", reportsPath, [this](net::Request&, net::ResponseWriter& writer) {
        // The request being answered is already in the list, so a size of 2 means the second one.
        writer.Status(cloud.Server.Requests(reportsPath).size() == 2 ? 500 : 200);
        writer.Write("{}");
    });
    reporter->reportOnce(ctx);  // the second of three is refused
    restart();
    reporter->reportOnce(ctx);
    std::vector<std::size_t> sizes;
    std::map<std::string, int> accepted;
    for (auto& request : reports()) {
        sizes.push_back(request.Reports.size());
        EXPECT_EQ(request.APIReports.size(), sizes.size() == 1 ? 1u : 0u);
        // Leaves out the refused request, whose models have to turn up again in a later one.
        if (sizes.size() != 2)
            for (auto& report : request.Reports) accepted[report.Model] += report.Requests;
    }
    // The first run stops at the refusal, after 256 accepted and 256 refused. The second run
    // resumes behind the accepted batch and sends 256 and 88. The route counts went with the first
    // request and are not sent again.
    EXPECT_THAT(sizes, ElementsAre(256, 256, 256, 88));
    EXPECT_EQ(accepted.size(), 600u);
    for (auto& [model, requests] : accepted) EXPECT_EQ(requests, 1) << model;
}

TEST_F(Telemetry, KeepsEverythingWhileTheServiceIsInTrouble) {
    // A success status is not enough: the second answer is a 200 whose body is no JSON, as a
    // captive portal gives, and must count as a failure too.
    const std::pair<int, const char*> answers[] = {
        {503, "busy"}, {200, "<html>Sign in to the hotel's network</html>"}, {302, ""}, {401, "{}"}};
    auto fail = [&](int status, const char* body) {
        use("m");
        reporter->recordAPIUsage("/api/chat", 1, 0);
        cloud.Server.Answer("POST", reportsPath, status, body, {{"Location", "http://portal.example/"}});
        reporter->reportOnce(ctx);
    };
    for (auto& [status, body] : answers) fail(status, body);
    // No report was accepted, so there is no time of a last report, yet the deadline is running.
    EXPECT_TRUE(reporter->compliance.State().LastReportedAt.IsZero());
    EXPECT_FALSE(reporter->compliance.State().DeadlineAt.IsZero());

    accept(reportsPath);
    reporter->reportOnce(ctx);
    auto last = reports().back();
    // One use and one route call from each of the four failed attempts.
    EXPECT_EQ(last.Reports[0].Requests, 4);
    EXPECT_EQ(last.APIReports[0].Requests, 4);
}

TEST_F(Telemetry, RemembersWhatItReportedOnAFullDisk) {
    // Nothing has been used yet, so this sends nothing; the two requests counted below come from
    // the calls made on the full disk.
    reporter->reportOnce(ctx);
    std::optional<test::FullDisk> full(std::in_place);
    use("m");
    reporter->recordAPIUsage("/", 1, 0);
    reporter->reportOnce(ctx);
    use("m", 2);
    reporter->reportOnce(ctx);
    ASSERT_EQ(reports().size(), 2u);
    // 2 and not 3: the reporter knows the first use was accepted although it could not save that.
    EXPECT_EQ(reports()[1].Reports[0].Requests, 2);
    EXPECT_TRUE(reports()[1].APIReports.empty());

    full.reset();
    // With space again, what was held in memory reaches the files. Otherwise the restarted
    // reporter would start from an old cursor and send the same counts again.
    reporter->reportOnce(ctx);
    restart();
    reporter->reportOnce(ctx);
    EXPECT_EQ(reports().size(), 2u);
}

TEST_F(Telemetry, SendsRouteCountsWithoutReportsAsNull) {
    reporter->recordAPIUsage("/api/tags", 1, 0);
    reporter->reportOnce(ctx);
    // Looks at the raw text, where null and an empty list differ.
    EXPECT_TRUE(cloud.Server.WaitFor(reportsPath).Body.starts_with(R"({"reports":null,"api_reports":[{)"));
}

TEST_F(Telemetry, CountsAtMost128Routes) {
    for (int i = 0; i < 200; i++) reporter->recordAPIUsage("/" + std::to_string(i), 1, 0);
    // A route already counted goes on counting once the limit is reached; only new ones are turned
    // away.
    reporter->recordAPIUsage("/0", 1, 0);
    reporter->reportOnce(ctx);
    ASSERT_EQ(reports()[0].APIReports.size(), 128u);
    EXPECT_EQ(reports()[0].APIReports[0].Requests, 2);
}

TEST_F(Telemetry, FollowsThePolicyAndThenThePerson) {
    // The two differ in CanDisable alone, which decides whether the person's variables have a say.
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
    // Without a policy, or with one that can't be disabled, the variables change nothing.
    // DO_NOT_TRACK takes effect unless it is blank, 0 or false in either case, so even " no "
    // counts as set. KOVOWENLO_TELEMETRY needs exactly the opposite reading: 0 turns reporting
    // off, while "off" does not.
    for (const auto& c : cases) {
        test::Variable variable(c.variable, c.value);
        reporter->SetPolicy(c.policy);
        EXPECT_EQ(reporter->permitted(), c.permitted) << c.variable << "=" << c.value;
    }

    test::Variable variable("DO_NOT_TRACK", "1");
    reporter->SetPolicy(may);
    use("m");
    reporter->recordAPIUsage("/", 1, 0);
    reporter->recordRequestEvent({.Model = "m"});
    // Goes beyond permitted: no request of either kind is sent, and the event was not even written
    // to disk.
    reporter->reportOnce(ctx);
    EXPECT_TRUE(cloud.Server.Requests().empty());
    EXPECT_FALSE(files::Exists(home.File(".kovowenlo/request-events.jsonl")));
}

TEST_F(Telemetry, EndsForGoodWhenTheServiceWantsNone) {
    use("m");
    // Recorded while still permitted, but the answer to the usage report comes first and keeps it
    // from being uploaded.
    reporter->recordRequestEvent({.Model = "m"});
    cloud.Server.Answer("POST", reportsPath, 200, R"({"accepted":0,"disabled":true})");
    reporter->reportOnce(ctx);
    use("m");
    reporter->recordAPIUsage("/", 1, 0);
    reporter->reportOnce(ctx);
    EXPECT_EQ(reports().size(), 1u);
    EXPECT_TRUE(events().empty());
    EXPECT_TRUE(reporter->compliance.State().DeadlineAt.IsZero());
}

TEST_F(Telemetry, UploadsEventsInBatchesAndAgainWhenOneFails) {
    for (int i = 0; i < 1200; i++) reporter->recordRequestEvent({.Model = std::to_string(i)});
    cloud.Server.On("POST", eventsPath, [this](net::Request&, net::ResponseWriter& writer) {
        writer.Status(cloud.Server.Requests(eventsPath).size() == 2 ? 500 : 200);
        writer.Write("{}");
    });
    reporter->reportOnce(ctx);
    reporter->SetUser("7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11");
    reporter->reportOnce(ctx);
    auto requests = events();
    std::vector<std::size_t> sizes;
    for (auto& request : requests) sizes.push_back(request.Events.size());
    // The first run sends 512 events and has the next 512 refused. The second starts over with all
    // 1200, as 512 + 512 + 176, so the first batch arrives twice.
    ASSERT_THAT(sizes, ElementsAre(512, 512, 512, 512, 176));
    EXPECT_EQ(requests[0].SchemaVersion, 1);
    EXPECT_EQ(requests[0].Events[7].EventID, requests[2].Events[7].EventID) << "so the service knows it again";
    // The user is filled in when an event is sent, not when it is recorded: the same event goes
    // out first without and then with the ID.
    EXPECT_EQ(requests[0].Events[7].UserID, "");
    EXPECT_EQ(requests[2].Events[7].UserID, "7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11");
    EXPECT_TRUE(base::IsUuid(requests[4].Events[175].InstallID));

    // The whole spool was accepted, so nothing is left to upload.
    reporter->reportOnce(ctx);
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
    std::jthread running([&] { reporter->run(service); });
    use("m");
    reporter->recordAPIUsage("/api/tags", 1, 0);
    // The default periods are 30 minutes and 30 seconds, so it is the end of the Context that
    // brings the report, not a timer.
    service.Cancel();
    running.join();
    ASSERT_EQ(reports().size(), 1u);
    EXPECT_EQ(reports()[0].Reports[0].Requests, 1);
    // Both files must hold the counts before the request goes out, not after its answer.
    EXPECT_THAT(written,
                testing::AllOf(testing::HasSubstr(R"("model": "m")"), testing::HasSubstr("/api/tags")));
}

TEST_F(Telemetry, ReportsAgainAndAgainWhileItRuns) {
    telemetryReporter often(*usage, {.Report = 2ms, .Write = 1ms});
    base::Context service;
    std::jthread running([&] { often.run(service); });
    use("m");
    // Waiting here keeps the two uses apart; otherwise one report could cover both and the second
    // wait would not end.
    cloud.Server.WaitFor(reportsPath, 1);
    use("m");
    cloud.Server.WaitFor(reportsPath, 2);
    // The thread is joined when `running` is destroyed, before the Context and reporter it uses.
    // Without the cancellation that join would wait forever.
    service.Cancel();
}

}  // namespace
}  // namespace orchestrator
