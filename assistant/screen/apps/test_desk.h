// A chat that may control a desktop in memory: Notes shows its window "Draft" behind Mail.
#pragma once
#include <gmock/gmock.h>
#include <re2/re2.h>

#include "assistant/screen/apps/apps.h"
#include "testing/screen/screen.h"

namespace test {

class Desk : public testing::Test {
protected:
    Desk() {
        Chat.SetScope(screen::ScopeFull);
        Chat.SetOnAction(
            [this](const screen::Action& action) { Told.push_back(action.Kind + ": " + action.Detail); });
    }

    // What the model reads, with "[N]" for each element's number.
    static std::string Read(const base::Result<std::string>& answer) {
        auto words = answer ? *answer : "error: " + answer.error().Text();
        RE2::GlobalReplace(&words, R"(\[[1-9]\d*\])", "[N]");
        return words;
    }
    std::string Act(std::vector<screen::AXStep> steps) {
        return Read(screen::AppAct(Ctx, Chat, "notes", steps));
    }

    // Of the window or control of Notes with this name.
    int NumberOf(const std::string& name) {
        const auto snapshot = Computer.Driver.Snapshot(Ctx, {.PID = Notes.PID}, {.All = true}).value();
        for (const auto& window : snapshot.Windows)
            if (window.Title == name) return window.ID;
        for (const auto& node : snapshot.Nodes)
            if (node.Name == name) return node.ID;
        ADD_FAILURE() << "nothing is called " << name;
        return 0;
    }

    // What was done to the desktop, without the readying of applications for reading.
    std::vector<std::string> Done() {
        auto done = Desktop.Done();
        std::erase_if(done, [](const std::string& line) { return line.starts_with("switch on"); });
        return done;
    }

    base::Context Ctx;
    Screen Desktop;
    Control& Notes = Desktop.Start("Notes");
    Control& Draft = Notes.AddWindow("Draft");
    Control& Mail = Desktop.Start("Mail");
    screen::Computer Computer{Desktop.Ports()};
    screen::Controller Chat{Computer};
    std::vector<std::string> Told;  // the person's list of actions
};

}  // namespace test
