// Choosing a model, and signing in for one of the cloud.
#include <fmt/format.h>

#include "base/text.h"
#include "cli/tui/chat/state.h"
#include "internal/refname/refname.h"

namespace cli::tui::chat {

// Opens the list, or switches at once when the filter matches no listed model but the host takes
// it as a name. A failed listing counts as an empty list at first, so a typed name can still work;
// the error is reported only if it doesn't.
void Chat::openModelPicker(base::Context& ctx, std::string_view filter, bool atStart) {
    if (!options().ModelOptions) return fail("Model picker is unavailable.");
    const auto listed = options().ModelOptions(ctx);
    auto models = NormalizeModelOptions(listed.value_or(std::vector<ModelOption>()));
    // "any" stands for no particular model: the answer decides whether typed names are offered at
    // all.
    const bool takesUnlisted = options().TakesUnlisted && options().TakesUnlisted(ctx, "any");
    if (!models.empty())
        modelPicker.emplace(std::move(models), options().Model, filter, atStart, takesUnlisted);
    if ((!modelPicker || !modelPicker->Selected()) && takeUnlistedModel(ctx, filter)) return;
    status.clear();
    if (modelPicker) return;
    if (!listed)
        fail("Could not list models: " + listed.error().Text());
    else
        transcript.Add(Role::System, "No models available.");
    if (takesUnlisted) transcript.Add(Role::System, "Name one yourself: /model NAME");
}

// A person's own cloud may run more than it lists.
bool Chat::takeUnlistedModel(base::Context& ctx, std::string_view name) {
    // A copy, because selectModel passes the picker's own filter and the picker is destroyed
    // below.
    const std::string model(text::Trim(name));
    if (model.empty() || !options().TakesUnlisted || !options().TakesUnlisted(ctx, model)) return false;
    modelPicker.reset();
    switchModel(ctx, model);
    return true;
}

void Chat::selectModel(base::Context& ctx) {
    // Either the typed name was chosen or nothing matches. If the name is refused, the picker
    // stays open.
    if (!modelPicker->Selected()) {
        takeUnlistedModel(ctx, modelPicker->List.Filter());
        return;
    }
    // Copied, since Selected points into the picker that the next line destroys.
    const auto chosen = *modelPicker->Selected();
    modelPicker.reset();
    // Only this exact badge puts the sign-in before the switch. Other models are switched to at
    // once, and checkCloudModel may ask for a sign-in afterwards.
    if (chosen.Cloud && options().CheckCloudModel && chosen.AvailabilityBadge == SignInRequired)
        return startSignIn({chosen.Name, chosen.SignInURL});
    switchModel(ctx, chosen.Name);
    checkCloudModel();
}

// The switch holds even if it can't be remembered. The status is cleared first, so that the
// failure is reported after it.
void Chat::switchModel(base::Context& ctx, const std::string& model) {
    setup.SwitchModel(ctx, model);
    reportedTokens = 0;
    status.clear();
    if (!options().OnModelSelected) return;
    if (const auto saved = options().OnModelSelected(ctx, model); !saved)
        fail(fmt::format("Switched to {}, but could not remember it for the next start: {}", model,
                         saved.error().Text()));
}

// In the background: the person may write and send meanwhile.
void Chat::checkCloudModel() {
    const std::string model(text::Trim(options().Model));
    if (!options().CheckCloudModel || !refname::HasExplicitCloudSource(model)) return;
    // The thread gets copies of the name and the check, as the options may change on the loop's
    // thread meanwhile.
    start([this, model, check = options().CheckCloudModel](const auto& job) {
        const auto usable = check(job->Ctx, model);
        const auto address = usable ? "" : CloudAuthSignInURL(usable.error());
        if (address.empty()) return;
        // Here and below, a post fails only when the chat has ended.
        (void)job->Post([this, model, address](auto&) {
            // By now the person may have switched to another model, and then the sign-in is no
            // longer wanted.
            if (text::EqualFold(model, text::Trim(options().Model))) startSignIn({model, address});
        });
    });
}

void Chat::startSignIn(SignInPrompt prompt) {
    // Only one sign-in runs at a time. The old job must be abandoned, or its posts would write
    // into the new one's prompt or end it.
    if (signIn) std::exchange(signIn, std::nullopt)->Job->Abandon();
    modelPicker.reset();
    SignInSteps steps{.Check = options().CheckCloudModel,
                      .Poll = options().PollCloudAuth,
                      .OpenBrowser = options().OpenBrowser};
    // The job may post before signIn is set below, but its posts run on the loop's thread, which
    // is still in this function. They use signIn untested, so whoever empties it early must
    // abandon the job as well.
    const auto job = start([this, prompt, steps](const auto& job) mutable {
        // Capturing by reference works because SignIn calls Show only while this function is
        // running.
        steps.Show = [&](const SignInPrompt& now) {
            (void)job->Post([this, now](auto&) { signIn->Prompt = now; });
        };
        const auto outcome = SignIn(job->Ctx, prompt, steps);
        (void)job->Post([this, outcome](base::Context& ctx) { endSignIn(ctx, outcome); });
    });
    // Without a job no dialog is opened, as nothing would ever close it by itself.
    if (job) signIn = {std::move(prompt), job};
}

// The job's last post, so it comes after each Show. After a picker's choice the switch happens
// only here, and a failure keeps the former model. When checkCloudModel started the sign-in, the
// model is already the current one and is just set again.
void Chat::endSignIn(base::Context& ctx, const base::Result<>& outcome) {
    const auto model = std::exchange(signIn, std::nullopt)->Prompt.Model;
    if (outcome) return switchModel(ctx, model);
    status.clear();
    transcript.Add(Role::Error, "Could not switch model: " + outcome.error().Text());
}

}  // namespace cli::tui::chat
