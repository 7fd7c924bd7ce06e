// The driver before one window of an application in memory.
#pragma once
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "assistant/screen/access/driver.h"
#include "testing/outcome.h"
#include "testing/screen/screen.h"

namespace screen {

class OnNotes : public testing::Test {
protected:
    AXSnapshot read(const AXQuery& query = {}) { return driver.Snapshot(ctx, app, query).value(); }

    // Of the control that was added last.
    int lastNumber() { return read().Nodes.back().ID; }

    // The note, or "error: " and the failure.
    std::string perform(int id, std::string action, std::string value = "") {
        const auto done = driver.Perform(ctx, app, id, {std::move(action), std::move(value)});
        return done ? *done : "error: " + done.error().Text();
    }

    test::Screen desktop;
    test::Control& notes = desktop.Start("Notes");
    test::Control& window = notes.AddWindow("List");
    AXDriver driver{desktop.Ports()};
    const AXApp app = driver.Resolve("notes").value();
    base::Context ctx;
};

}  // namespace screen
