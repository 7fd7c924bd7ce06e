// Reads and works other applications through their accessibility trees. Begin with AXDriver.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/screen/ports/ports.h"

namespace screen {

class AXRegistry;

struct Readiness {
    bool Answers = false;
    bool HasWindow = false;  // one that is not minimized
};

// One for the process: an element keeps its number while it lives, whichever chat asks, and no number is given
// twice. Safe to use from several threads; the work on one application is the caller's to put in order.
class AXDriver {
public:
    explicit AXDriver(Ports ports);
    ~AXDriver();

    // The running application that is meant. ErrAXUnavailable, whatever the name, where no tree can be read.
    base::Result<AXApp> Resolve(std::string_view name);
    base::Result<AXSnapshot> Snapshot(base::Context& ctx, const AXApp& app, const AXQuery& query);
    // The answer is a note for the model, mostly empty. ErrNoValue tells that the value has to be typed.
    base::Result<std::string> Perform(base::Context& ctx, const AXApp& app, int id, const AXOp& op);
    // Brings its window forward and gives it the focus. Fails unless keys would now reach it.
    base::Result<> TakeKeyboard(base::Context& ctx, const AXApp& app, int id);
    // Chooses an item, and answers its path as the menus spell it.
    base::Result<std::string> Menu(base::Context& ctx, const AXApp& app, const std::vector<std::string>& path);
    // All that a field or text area holds; of a long one the first 20,000 characters, of a terminal the last.
    base::Result<std::string> WholeText(base::Context& ctx, const AXApp& app, int id);
    base::Result<Element> ElementFor(base::Context& ctx, const AXApp& app, int id);

    // As a snapshot listed it last: `row "Advanced"`. Empty for a number that was not given out.
    std::string Shown(int id);

    // None for a number that was not given out, or whose element can't be read any more.
    std::optional<bool> IsPassword(int id);

    // Equal for as long as nothing visible changes; the values of `ids` are part of it.
    std::string State(base::Context& ctx, const AXApp& app, const std::vector<int>& ids);
    Readiness Ready(base::Context& ctx, const AXApp& app);
    base::Result<> Quit(const AXApp& app);  // does not wait
    bool Alive(const AXApp& app);
    int FrontPID();
    base::Result<> Activate(base::Context& ctx, int pid);
    bool ActivateNamed(base::Context& ctx, std::string_view name);

    // Without numbers, for the pointer. A limit below 1 is 200.
    base::Result<std::vector<Element>> AppElements(base::Context& ctx, std::string_view app, int limit);
    base::Result<Element> FindElement(base::Context& ctx, std::string_view app, std::string_view label);
    base::Result<Hit> ElementAt(base::Context& ctx, Point point);  // ErrPointUnreadable without the permission

private:
    const Ports ports;
    const std::unique_ptr<AXRegistry> registry;
};

}  // namespace screen
