#include "assistant/screen/access/probes.h"

#include <gmock/gmock.h>

#include "testing/screen/screen.h"

namespace screen {
namespace {

using testing::HasSubstr;

struct Probing : testing::Test {
    test::Screen desktop;
    Probes probes{desktop.Ports()};
    base::Context ctx;
};

TEST_F(Probing, ACaptureThatWorkedIsTrusted) {
    desktop.CaptureError = base::Error("no image");
    const auto refused = probes.ProbeScreenRecording(ctx);
    EXPECT_TRUE(refused.NeedsRestart);
    EXPECT_THAT(refused.Detail, HasSubstr("still refuses the capture (no image). Quit"));
    EXPECT_THAT(refused.HowTo, HasSubstr("still holding the old answer"));
    desktop.CaptureError.reset();
    for (int i = 0; i < 2; i++) EXPECT_TRUE(probes.ProbeScreenRecording(ctx).Granted);
    EXPECT_THAT(desktop.Done(), testing::ElementsAre("try capture", "try capture"));
}

TEST_F(Probing, AfterARequestARestartMayHelp) {
    desktop.Denied = {Ability::Capture};
    probes.RequestAccess("camera");
    EXPECT_FALSE(probes.ProbeAccess(ctx)[0].RestartMayHelp);
    probes.RequestAccess(ScreenRecordingID);
    EXPECT_TRUE(probes.ProbeAccess(ctx)[0].RestartMayHelp);
    EXPECT_THAT(probes.ProbeAccess(ctx)[0].Detail, HasSubstr("Switched on already?"));
    EXPECT_THAT(desktop.Done(), testing::ElementsAre("request capture"));
}

TEST_F(Probing, ReadingMayBeAllowedAndInputNot) {
    desktop.Denied = {Ability::PostInput};
    EXPECT_TRUE(probes.AXAccess());
    EXPECT_EQ(probes.ProbeAccess(ctx)[1].Status, StatusNeedsRestart);
    EXPECT_THAT(probes.InputAccess().error().As<PermissionError>()->Detail, HasSubstr("clicks and keys"));
}

TEST_F(Probing, WhatEachScopeMisses) {
    const struct {
        std::set<Ability> denied;
        const char* scope;
        bool ok;
        std::size_t missing;
    } cases[] = {
        {{Ability::ReadControls}, "screen", true, 0},
        {{Ability::ReadControls}, "full", false, 1},
        {{Ability::ReadControls, Ability::Capture}, "full", false, 2},
        {{Ability::ReadControls, Ability::Capture}, "none", true, 0},
        {{Ability::ReadControls, Ability::Capture}, "browser", false, 1},
        {{}, "browser", false, 0},
    };
    for (const auto& c : cases) {
        desktop.Denied = c.denied;
        const auto report = probes.Preflight(ctx, c.scope);
        EXPECT_EQ(report.OKFor(c.scope), c.ok) << c.scope;
        EXPECT_EQ(report.Missing(c.scope).size(), c.missing) << c.scope;
    }
}

}  // namespace
}  // namespace screen
