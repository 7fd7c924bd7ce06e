#include "assistant/screen/input.h"

#include <future>

#include "assistant/screen/keyboard.h"
#include "assistant/screen/test_controller.h"

namespace screen {
namespace {

using Input = ControlledDesktop;

std::string repeated(std::string_view piece, int times) {
    std::string all;
    while (times-- > 0) all += piece;
    return all;
}

TEST_F(Input, PointsLieOnAnyDisplay) {
    const Rect main{0, 0, 1440, 900}, left{-1920, 0, 1920, 1080}, right{1440, 0, 800, 600};
    const struct {
        std::vector<Rect> displays;
        Point point;
        std::string error;
    } cases[] = {
        {{main}, {1439, 899}, ""},
        {{main}, {1440, 10}, "1440,10 is outside the screen (1440x900)"},
        {{main}, {-1, 5}, "coordinates cannot be negative (-1,5)"},
        {{main, left}, {-1, 1000}, ""},
        {{main, left}, {-1921, 5}, "-1921,5 is outside the screen (1440x900)"},
        {{main, left}, {-1, -1}, "coordinates cannot be negative (-1,-1)"},
        {{main, right}, {2000, 10}, ""},
        {{main, right}, {2000, 700}, "2000,700 is outside the screen (1440x900)"},
        {{}, {9000, 9000}, ""},
    };
    for (const auto& c : cases) {
        desktop.Displays = c.displays;
        EXPECT_EQ(Failure(Move(ctx, control, c.point)), c.error) << c.point.X << "," << c.point.Y;
    }
}

TEST_F(Input, EachStepIsToldToThePerson) {
    ASSERT_TRUE(Move(ctx, control, {1, 2}));
    ASSERT_TRUE(Click(ctx, control, {10, 20}, Button::Right, 2));
    ASSERT_TRUE(Drag(ctx, control, {1, 2}, {3, 4}));
    ASSERT_TRUE(Scroll(ctx, control, 0, 3));
    ASSERT_TRUE(Type(ctx, control, "héllo"));
    ASSERT_TRUE(Key(ctx, control, "Enter"));
    EXPECT_THAT(told,
                ElementsAre("move: moved to 1,2", "click: right click x2 at 10,20", "drag: dragged 1,2 to 3,4",
                            "scroll: scrolled 0,3", "type: typed 5 characters", "key: pressed Enter"));
}

TEST_F(Input, WhatIsRefusedIsNeitherDoneNorTold) {
    EXPECT_THAT(Failure(Click(ctx, control, {1, 1}, Button::Left, 4)), StartsWith("a click count above 3"));
    EXPECT_THAT(Failure(Drag(ctx, control, {1, 1}, {5000, 1})), StartsWith("5000,1 is outside"));
    EXPECT_EQ(Failure(Scroll(ctx, control, 0, 0)), "a scroll of zero does nothing");
    EXPECT_EQ(Failure(Type(ctx, control, "")), "nothing to type");
    EXPECT_EQ(Failure(Type(ctx, control, repeated("a", 4001))),
              "that is 4001 characters; type at most 4000 at once, or write it to a file instead");
    EXPECT_EQ(Failure(Key(ctx, control, "")), "no key given");

    desktop.Denied = {Ability::ReadControls, Ability::PostInput};
    EXPECT_TRUE(Move(ctx, control, {1, 1}).error().As<PermissionError>());
    EXPECT_TRUE(Type(ctx, control, "a").error().As<PermissionError>());
    EXPECT_THAT(desktop.Done(), IsEmpty());
    EXPECT_THAT(told, IsEmpty());
}

TEST_F(Input, WhoWaitedForAnotherChatHeedsThePerson) {
    const std::function<void(Controller&)> deeds[] = {&Controller::Stop, &Controller::TakeByPerson};
    for (const auto& meanwhile : deeds) {
        Controller chat(computer);
        chat.SetScope(ScopeFull);
        auto other = computer.InputLock.Take(ctx).value();
        base::Context limited(ctx, 2s);  // on a busy machine it may meet the hold at the gate, and wait there
        auto move = std::async(std::launch::async, [&] { return Failure(Move(limited, chat, {1, 1})); });
        move.wait_for(50ms);
        meanwhile(chat);
        other.reset();
        EXPECT_NE(move.get(), "");
    }
    EXPECT_THAT(desktop.Done(), IsEmpty());
}

TEST_F(Input, KeysAndChords) {
    const struct {
        std::string_view combination, outcome;
    } cases[] = {
        {"return", "key return"},
        {"cmd+shift+z", "key cmd+shift+z"},
        {" Control + Enter ", "key ctrl+enter"},
        {"super+opt+/", "key cmd+alt+/"},
        {"A", "type a"},
        {"É", "type é"},
        {"cmd+é", R"("é" cannot be used in a shortcut)"},
        {"Hyper +a", R"(unknown modifier "hyper ")"},
        {"launch", R"(unknown key "launch")"},
        {"cmd+", R"(unknown key "")"},
        {" ", R"(unknown key "")"},
    };
    for (const auto& c : cases) {
        const auto pressed = Key(ctx, control, c.combination);
        EXPECT_EQ(pressed ? desktop.Done().back() : Failure(pressed), c.outcome) << c.combination;
    }
}

TEST_F(Input, KeysGoToTheProgramThatWasClicked) {
    auto& twin = desktop.Start("Notes");
    auto& clicked = desktop.Start("Notes");
    ASSERT_TRUE(Click(ctx, control, {1, 1}, Button::Left, 0));
    desktop.PutInFront(twin);
    ASSERT_TRUE(Key(ctx, control, "tab"));
    EXPECT_EQ(desktop.FrontPID(), clicked.PID);
    EXPECT_THAT(desktop.Done(), ElementsAre("click left x1 1,1", "raise Notes", "key tab"));
}

TEST_F(Input, WeNeverBecomeTheTarget) {
    control.SetTarget(" Notes ");
    desktop.Start("Kovo Wenlo").Bundle = OwnBundle;
    ASSERT_TRUE(Click(ctx, control, {1, 1}, Button::Left, 1));
    EXPECT_EQ(control.Target().Name, "Notes");
}

TEST_F(Input, NothingIsTypedIntoTheWrongProgram) {
    desktop.Start("Notes");
    desktop.Start("Mail");
    desktop.KeepFront();
    control.SetTarget("Notes");
    EXPECT_THAT(Failure(Type(ctx, control, "secret")),
                StartsWith("Notes is not in front (Mail is), so the keys would go to the wrong application"));
    EXPECT_THAT(desktop.Done(), testing::IsSupersetOf({"raise Notes", "front Notes"}));
    EXPECT_EQ(desktop.Typed(), "");

    control.SetTarget("Ma");
    EXPECT_THAT(Failure(Type(ctx, control, "secret")), StartsWith("Ma is not in front (Mail is)"));
}

TEST_F(Input, TheLongestTextArrivesWholeInPiecesOfCharacters) {
    desktop.Start("Notes");
    ASSERT_EQ(Failure(Type(ctx, control, repeated("😀", 4000))), "");
    EXPECT_EQ(desktop.Typed(), repeated("😀", 4000));
    EXPECT_EQ(desktop.Done().front(), "type " + repeated("😀", 24));
}

TEST_F(Input, ALineEndIsNotCutInTwo) {
    ASSERT_TRUE(Type(ctx, control, repeated("a", 23) + "\r\nb"));
    EXPECT_THAT(desktop.Done(), ElementsAre("type " + repeated("a", 23), "type \r\nb"));
}

TEST_F(Input, TypingStopsBetweenTwoPieces) {
    auto& mail = desktop.Start("Mail");
    auto& own = desktop.Start("kovowenlo");
    own.Bundle = OwnBundle;
    auto& notes = desktop.Start("Notes");
    const struct {
        std::function<void(base::Context&, Controller&)> meanwhile;
        std::string why;
        bool held = false;
    } cases[] = {
        {[](auto& run, auto&) { run.Cancel(); }, "the task was stopped"},
        {[](auto& run, auto&) { run.Cancel(base::ErrDeadline); }, "it took too long for one call"},
        {[](auto&, auto& chat) { chat.Stop(); }, "computer control was stopped by the user"},
        {[&](auto&, auto&) { desktop.PutInFront(mail); },
         "Mail came to the front, so the rest would have gone there"},
        {[&](auto&, auto&) { desktop.PutInFront(own); },
         "Kovo Wenlo came to the front, so the rest would have gone there"},
        {[&](auto&, auto&) { desktop.SinceClick = 0s; },
         "the person clicked, so the computer is theirs until they hand it back", true},
    };
    for (const auto& c : cases) {
        base::Context run;
        Controller chat(computer);
        chat.SetScope(ScopeFull);
        chat.SetOnAction([&](const Action& action) { told = {action.Detail}; });
        desktop.PutInFront(notes);
        desktop.OnInput = [&](const std::string&) { c.meanwhile(run, chat); };
        const auto before = desktop.Typed().size();

        EXPECT_THAT(Failure(Type(run, chat, repeated("a", 100))),
                    StartsWith("Typed 24 of 100 characters into Notes, then stopped: " + c.why + ". The rest"));
        EXPECT_EQ(desktop.Typed().size() - before, 24u) << c.why;
        EXPECT_THAT(told, ElementsAre("typed 24 of 100 characters, then stopped"));
        EXPECT_EQ(chat.HeldByPerson(), c.held) << c.why;
    }
}

TEST_F(Input, TheEchoOfOurOwnClickDoesNotStopTheTyping) {
    desktop.Start("Notes");
    desktop.OnInput = [&](const std::string& line) {
        if (line.starts_with("click")) desktop.PersonClicks();
    };
    ASSERT_TRUE(Click(ctx, control, {1, 1}, Button::Left, 1));
    EXPECT_EQ(Failure(Type(ctx, control, repeated("a", 100))), "");
}

TEST_F(Input, TypingCanBeStoppedAlsoWhereTheFrontIsUnknown) {
    desktop.OnInput = [&](const std::string&) { control.Stop(); };
    const auto typed = Type(ctx, control, repeated("a", 25));
    ASSERT_FALSE(typed);
    EXPECT_EQ(typed.error().As<TypingInterrupted>()->Typed, 24u);
}

}  // namespace
}  // namespace screen
