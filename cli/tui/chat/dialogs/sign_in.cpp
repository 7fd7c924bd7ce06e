/*
 * Alternates between checking the model and waiting for a sign-in, until the check succeeds or
 * fails with an error that carries no sign-in address. SignIn fixes one deadline at its start and
 * shares it among all rounds of polling. Progress leaves through steps.Show, and an ended context
 * breaks the pauses and with them the whole wait.
 */
#include "cli/tui/chat/dialogs/sign_in.h"

#include <fmt/format.h>

#include <algorithm>

#include "cli/tui/theme.h"
#include "sdk/error.h"

namespace cli::tui::chat {
namespace {

using namespace std::chrono_literals;
using Clock = base::Context::Clock;
using term::Row;

constexpr auto pollLimit = 3s;
constexpr int mostFailures = 5, longestPause = 10;
constexpr base::ErrorKind errTooLong{
    "sign-in is taking longer than expected; check your connection and try again"};

// Each poll gets a limit of its own, so that one slow answer doesn't use up the whole wait. "Not
// yet" comes back as a plain false and so doesn't count as a failure.
base::Result<bool> poll(base::Context& ctx, const SignInSteps& steps) {
    base::Context asking(ctx, pollLimit);
    auto done = steps.Poll(asking);
    if (!done && done.error().As<sdk::AuthorizationError>()) return false;  // that is how "not yet" is said
    return done;
}

base::Result<> awaitSignIn(base::Context& ctx, SignInPrompt& prompt, const SignInSteps& steps,
                           Clock::time_point end) {
    // With nothing to poll, this returns only when the context ends the sleep.
    if (!steps.Poll) return ctx.Sleep(Clock::duration::max());
    for (int failures = 0;;) {
        const auto done = poll(ctx, steps);
        if (done && *done) return {};
        // The deadline is looked at after the poll, so a sign-in that this last poll reports still
        // counts.
        if (Clock::now() > end) return errTooLong;
        // Only failures in a row count: five are borne, the sixth ends the wait, and a "not yet"
        // starts the count again.
        failures = done ? 0 : failures + 1;
        if (failures > mostFailures) return done.error().Wrap("couldn't verify sign-in");
        prompt.PollError = done ? "" : done.error().Text();
        steps.Show(prompt);
        // With a Pause of 3 s, the first to fifth failures in a row wait 3, 6, 12, 24 and 30 s;
        // the last would be 48 s without the cap. After a "not yet" it is 3 s.
        TRY(ctx.Sleep(steps.Pause * std::min(1 << std::max(failures - 1, 0), longestPause)));
    }
}

}  // namespace

std::string CloudAuthSignInURL(const base::Error& error) {
    const auto* refused = error.As<sdk::AuthorizationError>();
    return refused ? refused->SigninURL : "";
}

base::Result<> SignIn(base::Context& ctx, SignInPrompt prompt, const SignInSteps& steps) {
    const auto end = Clock::now() + steps.Limit;
    // Remembers the address last opened, so that further rounds with the same one don't open
    // another browser page.
    for (std::string opened;;) {
        // A prompt without an address goes straight to the check, which may supply one.
        if (!prompt.URL.empty()) {
            steps.Show(prompt);
            if (prompt.URL != opened && steps.OpenBrowser) steps.OpenBrowser(opened = prompt.URL);
            TRY(awaitSignIn(ctx, prompt, steps, end));
        }
        const auto usable = steps.Check(ctx, prompt.Model);
        if (usable || CloudAuthSignInURL(usable.error()).empty()) return usable;
        // Signed in, says the poll, and not, says the check: that must not go round at full speed, nor for
        // ever.
        if (!prompt.URL.empty()) TRY(ctx.Sleep(steps.Pause));
        if (Clock::now() > end) return errTooLong;
        // The new prompt starts without the old PollError.
        prompt = {prompt.Model, CloudAuthSignInURL(usable.error())};
    }
}

term::Rows SignInPrompt::Rows(int width, std::string_view spinner) const {
    term::Rows rows;
    const auto paragraph = [&](term::Rows more) {
        term::Append(rows, std::move(more));
        rows.emplace_back();
    };
    if (URL.empty()) {
        paragraph(term::Wrap(Row(spinner).Add(" Checking ").Add(Model, theme::Bold).Add("..."), width));
    } else {
        paragraph(term::Wrap(Row("To use ").Add(Model, theme::Bold).Add(", please sign in."), width));
        rows.emplace_back("Navigate to:");
        // Up to a width of 4 nothing would be left to break the address into, so it stays in one
        // row.
        paragraph(width > 4 ? term::Break(Row(URL), width - 4) : term::Rows{Row(URL)});
        paragraph(term::WrapText(
            PollError.empty() ? fmt::format("{} Waiting for sign in to complete...", spinner)
                              : fmt::format("{} Couldn't verify sign-in: {} — retrying...", spinner, PollError),
            width, theme::Faint));
    }
    rows.emplace_back("esc cancel", theme::Faint);
    return rows;
}

}  // namespace cli::tui::chat
