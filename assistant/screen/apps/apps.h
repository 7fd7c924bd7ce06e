// Works other applications through their controls. Begin here. Answers and errors are written for the model.
#pragma once
#include "assistant/screen/apps/step.h"
#include "assistant/screen/controller.h"
#include "assistant/screen/words/snapshot_text.h"

namespace screen {

// These only look: they go on while the person has the computer.
base::Result<std::string> AppSnapshot(base::Context& ctx, Controller& control, std::string_view app,
                                      const AXQuery& query, const AXView& view);
// All that one of its text controls holds.
base::Result<std::string> AppText(base::Context& ctx, Controller& control, std::string_view app, int element);

// Does the steps up to the first that fails, and tells what changed. The application stays behind the person's
// windows, except for keys and for raise.
base::Result<std::string> AppAct(base::Context& ctx, Controller& control, std::string_view app,
                                 std::vector<AXStep> steps);

// Asks, and never forces. That it asks something first, or just goes on running, is an answer and no error.
base::Result<std::string> QuitApp(base::Context& ctx, Controller& control, std::string_view app);

struct OpenedApp {
    std::string Listing;   // its controls, or why they can't be told; may be empty
    bool InFront = false;  // that is asked for, and yet may not come about
};
base::Result<OpenedApp> OpenApp(base::Context& ctx, Controller& control, std::string_view app, Opening how);
base::Result<> Raise(base::Context& ctx, Controller& control, std::string_view app);

enum class OpenedIn { BuiltInBrowser, SystemBrowser };
using Admission = std::function<base::Result<>(base::Context& ctx, const std::string& address)>;

// Opens a web address in the best browser at hand. None of them gets one that `admit` refuses.
base::Result<OpenedIn> OpenURL(base::Context& ctx, Controller& control, std::string_view address,
                               const Admission& admit);

}  // namespace screen
