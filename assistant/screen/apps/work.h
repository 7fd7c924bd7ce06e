// The work on one application, for as long as one call lasts. Used by this folder only.
#pragma once
#include "assistant/screen/apps/step.h"
#include "assistant/screen/controller.h"

namespace screen {

struct StepOutcome {
    std::string Sentence{};
    int Touched = 0;  // the control or window; 0: none
    bool KeptInFront = false;
};

// Background work leaves the person's pointer, keys and front alone, and so goes on while they use them.
enum class Stage { Background, Front };

// The gate before anything that may change an application, and its record afterwards.
base::Result<> AXGate(base::Context& ctx, Controller& control, Stage stage);
void RecordAX(Controller& control, Stage stage, std::string kind, std::string detail);

// Whoever makes one holds the application's lock while using it.
class AppWork {
public:
    AppWork(base::Context& ctx, Controller& control, AXApp app)
        : ctx(ctx), control(control), driver(control.Computer.Driver), app(std::move(app)) {}

    // Each of these records what it did, and returns once the application has settled.
    base::Result<StepOutcome> MenuStep(Stage stage, const AXStep& step);
    base::Result<StepOutcome> WindowStep(Stage stage, const AXWindow& window, const AXStep& step);
    base::Result<StepOutcome> ElementStep(Stage stage, const AXNode& target, const AXStep& step);
    // For a target numbered 0, the keys go to whatever has the focus.
    base::Result<StepOutcome> KeysStep(const AXNode& target, const AXStep& step);

    // When a step has pulled the application forward and it stays there, `pid` gets the front again.
    void GiveFrontBack(int pid);
    // Waits until nothing changes any more, the value of `element` included.
    void Settle(int element, std::string_view action);

private:
    enum class typing { AtCursor, Replacing };

    base::Result<std::string> perform(int id, const std::string& action, const std::string& value = {});
    // `patience`: how long an application that came forward has to go back by itself.
    base::Result<std::string> performKeepingFront(const AXNode& target, const AXStep& step,
                                                  base::Context::Clock::duration patience);
    void giveFrontBack(int pid, base::Context::Clock::duration patience);
    base::Result<StepOutcome> setByTyping(const AXNode& target, const AXStep& step);
    base::Result<> submit(const AXNode& target, StepOutcome& outcome);
    bool hasChangedSince(const std::string& state, int element);

    base::Result<StepOutcome> keyStep(const AXNode& target, const std::string& chord);
    base::Result<StepOutcome> typeStep(const AXNode& target, const AXStep& step, typing how);
    base::Result<> typeText(const AXNode& target, const AXStep& step, typing how);
    base::Result<base::Turn::Held> takeKeyboard(const AXNode& target);
    base::Result<> press(std::string_view chord);

    base::Context& ctx;
    Controller& control;
    AXDriver& driver;
    const AXApp app;
};

}  // namespace screen
