// A real desktop with the GTK program testing/display/form.py on it, behind the real ports.
#pragma once
#include <gmock/gmock.h>

#include "assistant/screen/access/driver.h"
#include "assistant/screen/system/system.h"
#include "testing/display/display.h"
#include "testing/outcome.h"
#include "testing/server.h"

namespace screen {

class OnRealForm : public testing::Test {
protected:
    void SetUp() override {
        app = {.Name = "Form", .PID = display.Start({.Arguments = {FORM_PROGRAM}}).Pid()};
        ASSERT_NE(display.WaitForWindow("Order form"), "");
        ASSERT_TRUE(test::Eventually([&] { return find("Name").Focused; }));
    }

    // Under load a reading may run out of its time, which is not what these tests are about.
    AXSnapshot read(const AXQuery& query = {}) {
        base::Result<AXSnapshot> snapshot;
        test::Eventually(
            [&] { return (snapshot = driver.Snapshot(ctx, app, query)) && snapshot->Partial.empty(); });
        return snapshot.value_or(AXSnapshot{});
    }

    // The control of that name; one without a number when there is none.
    AXNode find(std::string_view name) {
        for (const auto& node : read().Nodes)
            if (node.Name == name) return node;
        return {};
    }

    std::string act(std::string_view name, std::string action, std::string value = "") {
        return test::Failure(driver.Perform(ctx, app, find(name).ID, {std::move(action), std::move(value)}));
    }

    // A part of a reading is enough for this.
    bool comesToSay(std::string_view words) {
        return test::Eventually([&] {
            const auto snapshot = driver.Snapshot(ctx, app, {});
            return snapshot && std::ranges::count(snapshot->Nodes, words, &AXNode::Value) > 0;
        });
    }

    test::Display display;
    Ports ports = SystemPorts();
    AXDriver driver{ports};
    base::Context ctx;
    AXApp app;
};

}  // namespace screen
