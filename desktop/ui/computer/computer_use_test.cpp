/*
 * Drives the agent's computer-use and live-view routes through a simulated desktop and compares
 * status, text and state. Requests go in by the fixture's helpers, and effects are read back by a
 * state query, by the chat's controller, or by the registry of what the person holds. Each test
 * builds its own fixture, so scopes, holds and streams do not carry over. Within a test the order
 * matters, since later lines rely on the scope, hold or stream that earlier ones left.
 */
#include <gmock/gmock.h>

#include "assistant/screen/controller.h"
#include "base/random.h"
#include "desktop/ui/computer/computer_records.h"
#include "desktop/ui/rooms.h"
#include "picture/picture.h"
#include "testing/desktop/desktop.h"

namespace {

using testing::HasSubstr;

class ComputerUse : public testing::Test {
protected:
    // The chat id is posted with blanks around it while the queries below ask for plain "chat", so
    // a route that did not trim it would act on another chat. What is passed as more goes in
    // before the closing brace and must begin with a comma.
    test::Reply Post(const std::string& route, const std::string& more = "") {
        return desktop.Post("/api/v1/agent/" + route, R"({"chatId":" chat ")" + more + "}");
    }
    // The word is put between quotes without escaping, so it must not contain a quote or a
    // backslash.
    test::Reply SetScope(const std::string& scope) {
        return Post("computer-use/scope", R"(,"scope":")" + scope + '"');
    }
    ui::ComputerUseState State(const std::string& query = "") {
        return desktop.Get("/api/v1/agent/computer-use?chatId=chat" + query).As<ui::ComputerUseState>();
    }
    test::Reply Frame(const std::string& query = "") {
        return desktop.Get("/api/v1/agent/browser-view/frame?chatId=chat" + query);
    }

    test::Desktop desktop;
};

TEST_F(ComputerUse, AScopeDecidesBrowsingAndReachesTheController) {
    EXPECT_EQ(State().Scope, "full");
    EXPECT_TRUE(State().Browsing && State().CanControl && State().CaptureSupported);
    // Fetched once and kept through the loop: each change of scope has to reach a controller that
    // already exists.
    const auto controller = desktop.Rooms().Scopes.EnsureController("chat");
    const struct {
        std::string Word, Stored;
        bool Browsing;
    } cases[] = {
        {"browser", "none", true}, {"none", "none", false}, {"screen", "screen", true}, {"full", "full", true}};
    // "browser" is answered as asked but stored as "none" with browsing on. It therefore differs
    // from "none" only in the browsing flag, and the controller gets no screen from it.
    for (const auto& each : cases) {
        const auto answer = SetScope(each.Word).As<ui::ScopeResponse>();
        EXPECT_EQ(std::pair(answer.Scope, answer.Browsing), std::pair(each.Word, each.Browsing));
        EXPECT_EQ(std::pair(State().Scope, State().Browsing), std::pair(each.Stored, each.Browsing));
        EXPECT_EQ(controller->Scope(), each.Stored);
    }
    EXPECT_EQ(SetScope("all").Text(), R"(400 scope must be "none", "browser", "screen" or "full")");
    // A scope of 4096 blanks is turned away as an invalid body, before the answer that lists the
    // permitted words.
    EXPECT_EQ(SetScope(std::string(4096, ' ')).Text(), "400 invalid request body");
}

TEST_F(ComputerUse, AScopeThatLacksItsPermissionChangesNothing) {
    // Neither ability is needed to watch, so "screen" passes and "full" is refused with 428. Two
    // abilities are denied, yet the refusal lists one as missing, and the scope it carries is
    // still the earlier "screen".
    desktop.Screen.Denied = {screen::Ability::PostInput, screen::Ability::ReadControls};
    EXPECT_EQ(SetScope("screen").Status, 200);
    const auto refused = SetScope("full");
    EXPECT_EQ(refused.Status, 428);
    EXPECT_EQ(refused.As<ui::PermissionRequiredResponse>().Missing.size(), 1u);
    EXPECT_EQ(refused.As<ui::PermissionRequiredResponse>().Scope, "screen");
    const auto state = State();
    EXPECT_TRUE(state.CanWatch && !state.CanControl && state.MissingForWatch.empty());
    EXPECT_EQ(state.Scope, "screen");

    // Under Wayland nobody can allow it, and programs can still be worked by their controls.
    desktop.Screen.Denied = {screen::Ability::PostInput, screen::Ability::Capture};
    desktop.Screen.Obstacle = "It needs an X11 session.";
    EXPECT_EQ(SetScope("full").Status, 200);
}

TEST_F(ComputerUse, ThePersonTakesTheScreenAndStopsItAll) {
    // The body is a lone brace that cannot be parsed, and the take still answers that nothing is
    // held instead of failing.
    EXPECT_EQ(desktop.Post("/api/v1/agent/computer-use/take", "{").Text(), R"(200 {"held":false})");
    EXPECT_EQ(Post("computer-use/keep").Text(), R"(200 {"held":false})");
    EXPECT_EQ(Post("computer-use/stop").Text(), R"(200 {"browsing":false,"scope":"none","stopped":false})");

    // The stop above left the scope at "none", so it has to be set again before the screen can be
    // taken from the agent.
    SetScope("full");
    const auto controller = desktop.Rooms().Scopes.EnsureController("chat");
    controller->TakenByUse();
    // A take by use ends after 30 idle seconds. Keeping it turns the time to 0, which means that
    // only a hand-back ends it.
    EXPECT_EQ(desktop.Rooms().Holds.Holding("chat").ResumeAfterIdle.count(), 30);
    EXPECT_EQ(Post("computer-use/keep").Text(), R"(200 {"held":true})");
    EXPECT_EQ(desktop.Rooms().Holds.Holding("chat").ResumeAfterIdle.count(), 0);
    // No message was sent along, so nothing counts as replied although the screen did come back.
    EXPECT_EQ(Post("hand-back").Text(), R"(200 {"holding":"","replied":false})");
    EXPECT_FALSE(State().Held);

    EXPECT_EQ(Post("computer-use/stop").Text(), R"(200 {"browsing":false,"scope":"none","stopped":true})");
    // The controller fetched before the stop must refuse too, and with browsing off the live view
    // may not start.
    EXPECT_FALSE(controller->AllowView());
    EXPECT_EQ(Post("browser-view/start").Status, 403);
}

TEST_F(ComputerUse, WhetherAModelSeesIsAskedOfTheEngine) {
    auto& engine = desktop.Engine.Server;
    EXPECT_FALSE(State("&model=eye:cloud").VisionModel);  // no answer, which is not remembered
    // Name and capability are written with capitals here, and "Eye" must still match eye:cloud.
    // The name "twice" is listed first without capabilities and then with vision, and is expected
    // not to accept images.
    engine.Answer("GET", "/api/experimental/serverless-status", 200,
                  R"({"model_details":[{"name":"Eye","capabilities":["Vision"]},
                                       {"name":"twice"},{"name":"twice","capabilities":["vision"]}]})");
    engine.Answer("POST", "/api/show", 200, R"({"capabilities":["vision"]})");
    EXPECT_TRUE(State("&model=eye:cloud").VisionModel);
    engine.Answer("GET", "/api/experimental/serverless-status", 500, "");
    EXPECT_TRUE(State("&model=eye:cloud").VisionModel);
    // The list never named "local" and now fails, so the vision reported by /api/show is what is
    // left to answer for it.
    EXPECT_TRUE(State("&model=local").VisionModel);
    EXPECT_THAT(State("&model=twice:cloud").VisionReason,
                testing::StartsWith("twice:cloud cannot accept images."));
    // A switched-off vision setting is reported as needed even for a model that can see, and
    // vision without a model asks for a model first.
    EXPECT_TRUE(State("&model=eye:cloud&vision=0").NeedsVision);
    EXPECT_EQ(State("&vision=1").VisionReason, "Choose a model first.");
}

TEST_F(ComputerUse, TheLiveViewShowsTheScreenOrAWindow) {
    // The odd height checks the rounding: at 1600 wide it becomes 2001 * 1600 / 3200 = 1000.5, cut
    // to 1000.
    desktop.Screen.Displays = {{0, 0, 3200, 2001}};
    desktop.Screen.Start("Notes").AddWindow("Groceries");
    const auto frame = Frame("&source=screen").As<ui::ViewFrameResponse>();
    const auto jpeg = picture::Measure(base::FromBase64(frame.Frame.value()).value()).value();
    EXPECT_EQ(std::tuple(jpeg.Format, jpeg.Width, jpeg.Height), std::tuple(picture::Format::Jpeg, 1600, 1000));
    EXPECT_EQ(frame.Height, 1000);
    // "NOTE" equals no application's name, so it is found as a part of "Notes" with case ignored.
    EXPECT_TRUE(Frame("&source=app&app=NOTE").As<ui::ViewFrameResponse>().Frame);

    // The first of each pair is appended to the source parameter, so "app&app=Mail" adds a second
    // parameter. The reasons come inside an ordinary frame answer, not as a refusal.
    const std::pair<std::string, std::string> failures[] = {
        {"app", "name an application to watch"},
        {"app&app=Mail", R"(no window found for "Mail")"},
        {"window", R"(unknown view source "window")"},
        {"browser", "Open the Browser panel to watch the page"},
    };
    for (const auto& [source, error] : failures)
        EXPECT_THAT(Frame("&source=" + source).As<ui::ViewFrameResponse>().Error, HasSubstr(error));
}

TEST_F(ComputerUse, TheLiveViewShowsAndDrivesTheAgentsPage) {
    // Without a stream, polling gets a plain "not streaming", while input is refused with 404
    // before its kind is looked at. The same kind gets 400 further down, once a stream runs.
    EXPECT_EQ(Frame().Text(), R"(200 {"streaming":false})");
    EXPECT_EQ(Post("browser-view/input", R"(,"kind":"wave")").Status, 404);

    base::Context ctx;
    auto& page = desktop.Rooms().Browser.AgentTab(ctx, "chat").value().Tab->Page();
    // The text area is three viewports high, so a click in the middle hits it and the page has
    // room to scroll.
    ASSERT_TRUE(page.Navigate(ctx, "data:text/html,<textarea style='width:90vw;height:300vh'></textarea>"));
    const auto holds = [&](const std::string& expression) { return page.Evaluate(ctx, expression) == true; };
    EXPECT_EQ(Post("browser-view/start").Text(), R"(200 {"streaming":true})");
    // A second start replaces the running stream and answers the same.
    EXPECT_EQ(Post("browser-view/start").Text(), R"(200 {"streaming":true})");
    ASSERT_TRUE(test::Eventually([&] { return Frame().As<ui::ViewFrameResponse>().Frame != ""; }));

    // Until the page has been drawn, a click is lost.
    ASSERT_TRUE(test::Eventually([&] {
        return Post("browser-view/click", R"(,"x":0.5,"y":0.5)").Text() == R"(200 {"clicked":true})" &&
               holds("document.activeElement.localName == 'textarea'");
    }));
    // Typing "abc" and one Backspace leaves "ab". The page is polled for that and for the scroll,
    // since an answer to the input does not prove that the page has already changed.
    EXPECT_EQ(Post("browser-view/input", R"(,"kind":"type","text":"abc")").Text(), R"(200 {"delivered":true})");
    Post("browser-view/input", R"(,"kind":"key","key":"Backspace")");
    Post("browser-view/input", R"(,"kind":"scroll","x":0.5,"y":0.5,"deltaY":200)");
    EXPECT_TRUE(
        test::Eventually([&] { return holds("document.activeElement.value == 'ab' && scrollY > 100"); }));
    EXPECT_THAT(Post("browser-view/click", R"(,"x":2)").Text(), HasSubstr("a fraction between 0 and 1"));
    EXPECT_EQ(Post("browser-view/input", R"(,"kind":"wave")").Status, 400);

    EXPECT_EQ(Post("browser-view/stop").Text(), R"(200 {"streaming":false})");
    EXPECT_EQ(Frame().Text(), R"(200 {"streaming":false})");
}

}  // namespace
