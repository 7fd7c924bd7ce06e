// The connections by which GTK programs were told to act.
#pragma once
#include <set>

#include "assistant/screen/system/linux/bus.h"

namespace screen {

// GTK runs a dialog inside the action that opens it. Closed before the dialog is, the action's connection makes
// the program hang for good at a key, and so does anything more that is sent on it. So it stays open while a
// dialog is that wasn't before it. Safe to use from several threads.
class KeptActions {
public:
    explicit KeptActions(std::shared_ptr<Bus> bus) : bus(std::move(bus)) {}
    ~KeptActions();  // leaves those of open dialogs to a process that ends with their program

    // To be called before the action is sent. False when the program does not answer.
    bool Keep(base::Context& ctx, const std::string& name, int pid, BusConnection ofAction);

private:
    struct action {
        std::string Name;
        int PID;
        BusConnection Connection;
        std::set<std::string> DialogsBefore;

        bool IsOver(const std::set<std::string>& dialogs) const;
    };
    std::optional<std::set<std::string>> openDialogs(base::Context& ctx, const std::string& name);

    const std::shared_ptr<Bus> bus;

    std::mutex mutex;  // guards the actions
    std::vector<action> actions;
};

}  // namespace screen
