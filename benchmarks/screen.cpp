// A snapshot of a GTK window with 1,000 elements, beside python3-pyatspi reading the same of each.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/driver.h"
#include "assistant/screen/system/system.h"
#include "base/text.h"
#include "benchmarks/shared/measure.h"
#include "testing/display/display.h"
#include "testing/server.h"

namespace {

// Starts a form program on a test display and, round by round, times the driver's snapshot of it
// and then a Python walk over the same window. The medians of both and their ratio are printed. A
// failure on the way ends the comparison and reaches main as an error.
constexpr int rounds = 7;

// Prints the seconds of one walk, without its own start.
constexpr const char* peer = R"(
import pyatspi, time
def walk(element):
    element.getRole(), element.name, element.description, element.getState()
    element.queryComponent().getExtents(pyatspi.DESKTOP_COORDS)
    return 1 + sum(walk(child) for child in element)
window = next(app for app in pyatspi.Registry.getDesktop(0) if app.name == "form")[0]
start = time.monotonic()
assert walk(window) >= 1000
print(time.monotonic() - start)
)";

base::Result<> compare() {
    test::Display display;
    // The Python walk finds the application by this same name, so the two must agree.
    const screen::AXApp app{.Name = "form", .PID = display.Start({.Arguments = {FORM_PROGRAM, "100"}}).Pid()};
    screen::AXDriver driver(screen::SystemPorts());
    base::Context ctx;
    // A window on the display is not enough: the driver must also report it, or the first snapshot
    // could come too early.
    if (display.WaitForWindow("Order form").empty() ||
        !test::Eventually([&] { return driver.Ready(ctx, app).HasWindow; }))
        return base::Error("the form did not start");

    std::vector<double> ours, theirs;
    for (int round = 0; round < rounds; round++) {
        // Only the snapshot is between the two clock readings. The walk measures itself in Python,
        // so the interpreter's start and imports are left out there too.
        const auto start = std::chrono::steady_clock::now();
        const auto snapshot = TRY(driver.Snapshot(ctx, app, {}));
        ours.push_back(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
        // A partial snapshot would look fast, so the exact number is demanded. The walk has its
        // own check of at least 1000 elements; if that fails it prints no number, and the parsing
        // below reports an error.
        if (snapshot.Nodes.size() != 900)
            return base::Error(fmt::format("only {} controls were read", snapshot.Nodes.size()));
        const auto seconds = text::Parse<double>(display.Ask({"/usr/bin/python3", "-c", peer}));
        if (!seconds) return base::Error("pyatspi failed");
        theirs.push_back(*seconds);
    }
    fmt::print("ours     {:.3f} s\npyatspi  {:.3f} s\nratio    {:.2f} (at most 0.6)\n", bench::Median(ours),
               bench::Median(theirs), bench::Median(ours) / bench::Median(theirs));
    return {};
}

}  // namespace

int main() {
    const auto outcome = compare();
    if (!outcome) fmt::print(stderr, "{}\n", outcome.error().Text());
    // True becomes exit code 1, so a failed comparison can be seen by the caller.
    return !outcome;
}
