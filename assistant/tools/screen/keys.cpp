// The two tools of the keyboard.
#include <fmt/format.h>

#include "assistant/screen/input.h"
#include "assistant/secrets.h"
#include "assistant/tools/screen/apps/tools.h"
#include "assistant/tools/screen/tools.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace tools {
namespace {

// Shortens the card's summary; the arguments shown with it keep the whole text.
constexpr std::size_t summaryCharacters = 60;
// "cmd+s" has to stand here in just this form, since WithSystemsKeys searches for it to put in
// ctrl+s.
constexpr std::string_view keyDescription =
    R"(Press a key or a chord: "enter", "escape", "tab", "cmd+s", "ctrl+shift+t". )"
    "Use this for keys and shortcuts; use computer_type for text.";
constexpr std::string_view keyParameter = R"(The key or chord, e.g. "enter" or "cmd+s".)";

// Types the text as given, but shows it to the person through WithoutSecrets, which hides it when
// it may go into a password field.
class typeTool : public ScreenTool, public assistant::HoldsSecrets {
public:
    explicit typeTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "computer_type",
                     "Type text into whatever has keyboard focus. Click the field first — typing goes "
                     "wherever focus already is, not where you last looked.",
                     {"text"}, {{"text", schema::String("The text to type.")}}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        // Hidden before it is shortened: Summary and Shown both come from this copy, so a password
        // reaches neither.
        auto told = WithoutSecrets(arguments);
        const auto shown = text::Abridge(OptionalString(told, "text"), summaryCharacters);
        return {
            .Risk = Risk::Write,
            .Summary = "type " + text::Quote(shown),
            .Warning = "Types into whatever currently has keyboard focus on the user's machine.",
            .Shown = std::move(told),
        };
    }

    // Asks IntoPasswords about a single step without application or control, so any password field
    // in the program that has the keys is enough to hide the whole text. The look runs only when
    // known has no recent answer for the same arguments.
    Arguments WithoutSecrets(const Arguments& arguments) const override {
        return known.Of(arguments, [&] {
            auto told = arguments;
            const screen::AXStep typing{.Action = "type", .Value = OptionalString(arguments, "text")};
            if (IntoPasswords(*control, "", {typing})[0]) told["text"] = assistant::HiddenSecret;
            return told;
        });
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        // Comes before the first check that can fail, so even a refused call is forgotten. It
        // needs the arguments as they were given, for Of stores them under those.
        known.Forget(arguments);
        const auto words = TRY(RequiredString(arguments, "text"));
        const auto window = TRY(screen::Type(ctx, *control, words));
        // Counts characters rather than bytes, so "é" is one. When no window is named the sentence
        // ends after the count.
        return ToolResult{.Content = fmt::format("Typed {} characters{}{}.", text::CountRunes(words),
                                                 window.empty() ? "" : " into ", window)};
    }

private:
    // Mutable because WithoutSecrets is const and still has to store its answers.
    mutable ToldArguments known;
};

class keyTool : public ScreenTool {
public:
    // Takes the pointer by reference and copies it. The same call also reads *control for the two
    // descriptions, and the order of arguments isn't fixed, so a move could empty it before they
    // are made.
    explicit keyTool(const std::shared_ptr<screen::Controller>& control)
        : ScreenTool(control, "computer_key", WithSystemsKeys(*control, keyDescription), {"key"},
                     {{"key", schema::String(WithSystemsKeys(*control, keyParameter))}}) {}

    // The call names no application, so the chord itself, such as "cmd+s", is the Scope.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto key = OptionalString(arguments, "key");
        return {
            .Risk = Risk::Write,
            .Summary = "press " + key,
            .Warning =
                "Sends a real keystroke to whatever has focus on the user's machine; shortcuts can "
                "save, close or delete depending on the application.",
            .Scope = key,
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto key = TRY(RequiredString(arguments, "key"));
        // The window's name comes from the key press itself, and an empty one leaves "Pressed
        // enter." without a place.
        const auto window = TRY(screen::Key(ctx, *control, key));
        return ToolResult{.Content = fmt::format("Pressed {}{}{}.", key, window.empty() ? "" : " in ", window)};
    }
};

}  // namespace

std::shared_ptr<Tool> NewComputerTypeTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<typeTool>(std::move(control));
}

std::shared_ptr<Tool> NewComputerKeyTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<keyTool>(control);
}

}  // namespace tools
