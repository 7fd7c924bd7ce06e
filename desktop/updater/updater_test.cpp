/*
 * Drives a real Updater against a local feed server and small packages in a temporary home, where
 * 1.0.0 is installed and 1.1.0 is on offer. start() builds the updater from the options, so a test
 * changes those first; after that it steers through public calls and the atomics, and polls
 * Status() until the updater's own thread has got there. The restart hook queues its request
 * instead of restarting, which shows a test both that an install was tried and how.
 */
#include "desktop/updater/updater.h"

#include <gmock/gmock.h>

#include "desktop/updater/test_release.h"
#include "testing/home.h"

namespace updater {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

class Updating : public testing::Test {
protected:
    Updating() {
        test::PackageSmall(home.Path(), "1.0.0");
        test::PackageSmall(home.Path(), "1.1.0");
        feed.Offer("1.1.0", archive);
    }
    void start() {
        // emplace destroys the former Updater first, so a second start() in a test acts like a
        // restart of the app on the same cache.
        updater.emplace(options);
        updater->Start();
    }
    // Gives the error that goes with it.
    std::string reaches(std::string_view state) {
        // Kept from the poll that matched: another Status() call could already see the next state
        // and a different error.
        Status last;
        EXPECT_TRUE(test::Eventually([&] { return (last = updater->Status()).State == state; }))
            << json::Write(last);
        return last.Error;
    }
    // Waits out some rounds before a test claims that something did not happen. A round asks
    // WindowVisible once, so `looks` counts rounds; the first of the four awaited may have read
    // `tasks` before the test changed it, the later ones not.
    void letItLook() {
        const int before = looks;
        ASSERT_TRUE(test::Eventually([&] { return looks > before + 3; }));
    }
    RestartRequest restart() {
        base::Context root, ctx(root, test::Limit);
        return restarts.Pop(ctx).value();
    }
    std::size_t downloads() { return feed.Server.Requests("/update.zip").size(); }

    test::TemporaryHome home;
    const std::string archive = home.File("1.1.0/KovoWenlo-darwin.zip");
    test::Feed feed;
    std::atomic<int> tasks = 0, looks = 0;
    base::Queue<RestartRequest> restarts{10};
    base::Result<> outcome;
    // `++looks < 0` counts and answers false: the window passes for hidden, so an unattended
    // restart carries ShowWindow = false.
    Options options{
        .Own = {"1.0.0", home.File("1.0.0/KovoWenlo.app"), home.File("cache")},
        .Feed = feed.Url(),
        .Times = {.FirstCheck = 0ms, .Tick = 2ms},
        .RunningTasks = [this] { return tasks.load(); },
        .Restart =
            [this](base::Context&, RestartRequest request) {
                restarts.TryPush(request);
                return outcome;
            },
        .WindowVisible = [this] { return ++looks < 0; },
    };
    // Declared last and so destroyed first, while the queue, the counters and `outcome` that its
    // callbacks use still exist.
    std::optional<Updater> updater;
};

TEST_F(Updating, IsOffOutsideABundle) {
    options.Own.Bundle = "";
    start();
    updater->RequestInstall(Install::Now);
    updater->CheckNow();
    EXPECT_EQ(updater->Status().State, "development");
    EXPECT_FALSE(updater->Status().InstallRequested);
}

TEST_F(Updating, InstallsWhenAskedOnceNoTaskRuns) {
    // This process lives on after a successful restart hook, so with no time to wait a following
    // round reports Failed.
    options.Times.Restart = 0ms;
    tasks = 2;
    start();
    reaches(state::Available);
    EXPECT_EQ(downloads(), 0u);
    updater->RequestInstall(Install::WhenIdle);
    reaches(state::Ready);
    letItLook();
    EXPECT_FALSE(restarts.TryPop());
    tasks = 0;
    EXPECT_EQ(restart(), (RestartRequest{true, true}));
    EXPECT_THAT(reaches(state::Failed), HasSubstr("did not restart"));
}

TEST_F(Updating, GivesNoticeWhichATaskOrLaterEnds) {
    options.Times.Quiet = 0ms;
    start();
    updater->AutoInstallChanged(true);
    const auto noticeIs = [&](bool running) {
        return test::Eventually([&] { return updater->Status().RestartAt.has_value() == running; });
    };
    ASSERT_TRUE(noticeIs(true));
    tasks = 1;
    ASSERT_TRUE(noticeIs(false));
    tasks = 0;
    ASSERT_TRUE(noticeIs(true));
    updater->Later();
    letItLook();
    EXPECT_FALSE(updater->Status().RestartAt);
    EXPECT_GT(updater->Status().LaterUntil.value() - base::Time::Now(), 239min);

    tasks = 1;
    updater->RequestInstall(Install::Now);
    EXPECT_EQ(restart(), (RestartRequest{true, true}));
}

TEST_F(Updating, AsksForPermissionInsteadOfTryingAgain) {
    options.Times.Quiet = options.Times.Notice = 0ms;
    outcome = base::Error(ErrNeedsPermission);
    start();
    updater->AutoInstallChanged(true);
    EXPECT_EQ(restart(), (RestartRequest{false, false}));
    EXPECT_THAT(reaches(state::Ready), HasSubstr("needs your permission"));
    // autoFailed now holds 1.1.0, which stops unattended tries; a request is looked at before it
    // and goes through.
    letItLook();
    EXPECT_FALSE(restarts.TryPop());
    updater->RequestInstall(Install::WhenIdle);
    EXPECT_TRUE(restart().Interactive);
}

TEST_F(Updating, InstallsARequiredUpdateUnasked) {
    options.Required = [] { return wenloconfig::Requirement{}; };
    start();
    EXPECT_EQ(restart(), (RestartRequest{false, true}));
}

TEST_F(Updating, SaysWhyACheckFailed) {
    start();
    reaches(state::Available);
    const std::tuple<int, std::string, std::string> cases[] = {
        {404, "", "No update information is published yet."},
        {200, R"({"version":"2.0.0","files":{"other":{}}})", "has no download for this computer yet."},
        {500, "", "Couldn't check for updates: "},
    };
    for (const auto& [status, body, want] : cases) {
        feed.Server.Answer("GET", "/latest.json", status, body);
        updater->CheckNow();
        EXPECT_THAT(reaches(state::Failed), HasSubstr(want));
    }
    options.Feed = "http://127.0.0.1:1/latest.json";
    start();
    EXPECT_THAT(reaches(state::Failed), HasSubstr("Couldn't reach the update server."));
}

TEST_F(Updating, DeletesWhatIsDamagedOrForged) {
    // This checksum does not fit the archive, so Fetch fails before verify() runs and badVersion
    // stays empty. That is why the same version can be downloaded again below, where the checksum
    // fits but the key is a stranger's.
    feed.Offer("1.1.0", archive, std::string(64, '0'));
    start();
    reaches(state::Available);
    updater->RequestInstall(Install::Now);
    EXPECT_THAT(reaches(state::Failed), HasSubstr("damaged on the way"));

    test::PackageSmall(home.Path(), "1.1.0", "strangers-key");
    feed.Offer("1.1.0", archive);
    updater->RequestInstall(Install::Now);
    EXPECT_THAT(reaches(state::Failed), HasSubstr("signature check"));
    EXPECT_EQ(StagedArchive(options.Own), "");

    updater->AutoInstallChanged(true);  // a periodic check, which remembers
    // The old Failed stands until the new check begins. Once its error is gone, the next Failed
    // belongs to that check, which must not download a third time.
    ASSERT_TRUE(test::Eventually([&] { return updater->Status().Error.empty(); }));
    reaches(state::Failed);
    EXPECT_EQ(downloads(), 2u);
    EXPECT_FALSE(restarts.TryPop());
}

TEST_F(Updating, KeepsADownloadUntilTheFeedWithdrawsIt) {
    start();
    updater->AutoInstallChanged(true);
    reaches(state::Ready);
    feed.Server.Answer("GET", "/latest.json", 500, "");
    start();
    // CheckedAt is set by a failed check too, so from here on the 500 has been dealt with and
    // Ready has outlived it.
    ASSERT_TRUE(test::Eventually([&] { return updater->Status().CheckedAt.has_value(); }));
    EXPECT_EQ(updater->Status().State, "ready");

    feed.Offer("1.0.0", archive);
    updater->CheckNow();
    reaches(state::UpToDate);
    EXPECT_EQ(StagedArchive(options.Own), "");
}

TEST_F(Updating, ShowsProgressAndGivesUpADownloadThatNobodyWants) {
    // Five bytes arrive and the answer then stays open, so the download can neither finish nor
    // fail before it is cancelled.
    feed.Server.On("GET", "/update.zip", [](net::Request& request, net::ResponseWriter& writer) {
        writer.Write("12345");
        (void)writer.Flush();
        (void)request.Ctx.Sleep(test::Limit);
    });
    start();
    updater->AutoInstallChanged(true);
    ASSERT_TRUE(test::Eventually([&] { return updater->Status().Progress.value_or(Progress{}).Done == 5; }));
    updater->AutoInstallChanged(false);
    reaches(state::Available);
    EXPECT_TRUE(files::List(home.File("cache/updates/1.1.0")).value().empty());
}

}  // namespace
}  // namespace updater
