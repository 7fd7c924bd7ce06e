#include <gmock/gmock.h>

#include <future>

#include "desktop/ui/rooms.h"
#include "testing/desktop/desktop.h"

namespace {

using namespace std::chrono_literals;

class Permissions : public testing::Test {
protected:
    Permissions() { desktop.Screen.Denied = {screen::Ability::ReadControls, screen::Ability::PostInput}; }

    ui::PermissionView Accessibility() {
        return desktop.Get("/api/v1/permissions").As<ui::PermissionsResponse>().Permissions.at(1);
    }

    // Returns once the page can see the request.
    auto Ask(const std::string& chat, const std::string& reason) {
        const auto asker = desktop.Rooms().PermissionRequests.AskerFor(chat, nullptr);
        auto answer = std::async(std::launch::async,
                                 [=, this] { return asker->AskPermission(ctx, "accessibility", reason); });
        EXPECT_TRUE(test::Eventually([&] {
            return std::ranges::count(Accessibility().Requests, reason, &ui::PermissionWaiter::Reason) == 1;
        }));
        return answer;
    }

    std::string Post(const std::string& route, const std::string& body) {
        return desktop.Post("/api/v1/permissions/" + route, body).Text();
    }

    base::Context whole, ctx{whole, 3 * test::Limit};
    std::atomic<int> relaunches = 0;
    test::Desktop desktop{{.Relaunch = [this] { relaunches++; }}};
};

TEST_F(Permissions, RequestsWaitOldestFirstUntilTheyAreDeclinedOrTheirRunEnds) {
    auto replaced = Ask("a", "first");
    auto other = Ask("b", "second");
    auto newer = Ask("a", "third");
    EXPECT_TRUE(Accessibility().Required);
    EXPECT_THAT(Accessibility().Requests,
                testing::ElementsAre(testing::Field(&ui::PermissionWaiter::Reason, "second"),
                                     testing::Field(&ui::PermissionWaiter::Reason, "third")));

    const std::string refusal = R"({"chatId":" a ","id":"accessibility","message":"to no run"})";
    EXPECT_EQ(Post("decline", refusal), R"(200 {"declined":true,"replied":false})");
    const auto answer = newer.get().value();
    EXPECT_EQ(std::pair(answer.Outcome, answer.Answered), std::pair(std::string("declined"), false));
    EXPECT_EQ(Post("decline", refusal), R"(200 {"declined":false,"replied":false})");
    EXPECT_EQ(Post("decline", R"({"chatId":"a"})"),
              R"(400 {"error":"a chat id and a permission id are required"})");

    ctx.Cancel();
    EXPECT_TRUE(replaced.get().error().Is(base::ErrCancelled));
    EXPECT_TRUE(other.get().error().Is(base::ErrCancelled));
    EXPECT_FALSE(Accessibility().Required);
}

TEST_F(Permissions, AWaitRunsOut) {
    ui::PermissionRequests requests(desktop.Rooms().Computer.Permissions,
                                    {.Limit = 30ms, .BetweenProbes = 5ms});
    const auto answer = requests.AskerFor("a", nullptr)->AskPermission(ctx, "accessibility", "").value();
    EXPECT_EQ(answer.Outcome + ", " + answer.Waited, "timed-out, a minute");
}

TEST_F(Permissions, TheSettingsOpenOrTheAnswerSaysWhyNot) {
    EXPECT_THAT(Post("open", R"({"id":"accessibility"})"),
                testing::StartsWith(R"(200 {"allGranted":false,"canRelaunch":true,"permissions":[{"id":)"));
    EXPECT_THAT(desktop.Screen.Done(), testing::Contains(testing::StartsWith("settings ")));
    EXPECT_THAT(Post("open", R"({"id":"wings"})"),
                testing::HasSubstr(R"("error":"this computer has no permission)"));
    EXPECT_EQ(Post("open", "{}"), R"(400 {"error":"a permission id is required"})");
}

TEST_F(Permissions, TheApplicationIsRelaunchedAfterTheAnswer) {
    EXPECT_EQ(Post("relaunch", ""), R"(200 {"relaunching":true})");
    EXPECT_TRUE(test::Eventually([&] { return relaunches == 1; }));
}

TEST(Relaunch, IsThePersonsOutsideABundle) {
    EXPECT_EQ(test::Desktop().Post("/api/v1/permissions/relaunch").Text(),
              R"(501 {"error":"quit Kovo Wenlo and open it again"})");
}

}  // namespace
