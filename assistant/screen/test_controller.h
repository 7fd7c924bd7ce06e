// A chat with full control of a desktop in memory.
#pragma once
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "assistant/screen/controller.h"
#include "testing/outcome.h"
#include "testing/screen/screen.h"
#include "testing/server.h"

namespace screen {

using namespace std::chrono_literals;
using test::Failure;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class ControlledDesktop : public testing::Test {
protected:
    explicit ControlledDesktop(ControllerOptions options = {}) : control(computer, options) {
        control.SetScope(ScopeFull);
        control.SetOnAction(
            [this](const Action& action) { told.push_back(action.Kind + ": " + action.Detail); });
    }

    // Until a click can no longer be taken for the agent's own.
    void waitOutEcho() {
        ASSERT_TRUE(
            test::Eventually([&] { return Controller::Clock::now() > *control.ActedAt() + OwnInputEcho; }));
    }

    base::Context ctx;
    test::Screen desktop;
    Computer computer{desktop.Ports()};
    std::vector<std::string> told;
    Controller control;
};

}  // namespace screen
