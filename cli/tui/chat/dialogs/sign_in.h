// Waits for the person to sign in, so that they can use a cloud model.
#pragma once
#include <chrono>
#include <functional>
#include <string>

#include "base/context.h"
#include "cli/term/row.h"

namespace cli::tui::chat {

std::string CloudAuthSignInURL(const base::Error& error);  // empty when it names none

struct SignInPrompt {
    std::string Model;
    std::string URL;          // empty while the model is being checked
    std::string PollError{};  // of the latest poll

    term::Rows Rows(int width, std::string_view spinner) const;
};

struct SignInSteps {
    std::function<base::Result<>(base::Context&, const std::string& model)> Check;
    std::function<base::Result<bool>(base::Context&)> Poll;  // none: only a cancel ends the wait
    std::function<void(const std::string& address)> OpenBrowser;
    std::function<void(const SignInPrompt&)> Show;

    std::chrono::milliseconds Pause{3'000};  // between polls; after errors it doubles, up to ten times this
    std::chrono::milliseconds Limit{120'000};
};

// Until the prompt's model can be used.
base::Result<> SignIn(base::Context& ctx, SignInPrompt prompt, const SignInSteps& steps);

}  // namespace cli::tui::chat
