#include <fmt/format.h>

#include <charconv>
#include <cmath>

#include "assistant/screen/apps/apps.h"
#include "assistant/secrets.h"
#include "assistant/tools/screen/apps/texts.h"
#include "assistant/tools/screen/apps/tools.h"
#include "base/text.h"

namespace tools {
namespace {

std::vector<Property> properties() {
    const std::vector<Property> ofStep = {
        {"element", schema::Integer("The element's number.")},
        {"name", schema::String("Or its visible name (a window's title for the window actions).")},
        {"action", schema::OneOf("press, set, check, uncheck, pick, focus, scroll_to, raise, close, minimize, "
                                 "type, key or menu.",
                                 {std::begin(screen::StepActions), std::end(screen::StepActions)})},
        {"value", schema::String("set: the value; pick: the option; type: the text; key: the chord.")},
        {"menu", schema::String("A menu-bar path, \"File > Export…\".")},
        {"submit", schema::Boolean("After set or type, confirm as Return would.")},
    };
    auto all = ofStep;
    all.insert(all.begin(), {"app", schema::String("The application.")});
    all.push_back(
        {"steps", schema::Array("Several steps, in order, instead of one.", schema::Object("", {}, ofStep))});
    return all;
}

// A whole number is written plainly: nobody wants "1e+06" in a field.
std::string numberText(const json::Value& value) {
    if (value.is_int64()) return std::to_string(value.get_int64());
    if (value.is_uint64()) return std::to_string(value.get_uint64());
    const double number = value.get_double();
    if (number == std::trunc(number)) return fmt::format("{:.0f}", number);
    char digits[32];
    return {digits, std::to_chars(digits, std::end(digits), number, std::chars_format::general).ptr};
}

std::string stepValue(const Arguments& step) {
    const auto* value = step.if_contains("value");
    if (value && value->is_string()) return std::string(json::Text(value));
    if (value && value->is_number()) return numberText(*value);
    if (value && value->is_bool()) return value->get_bool() ? "1" : "0";
    return OptionalString(step, "text");  // as computer_type calls it
}

screen::AXStep stepFrom(const Arguments& step) {
    return {
        .Element = SmallInt(step, "element"),
        .Name = OptionalString(step, "name"),
        .Action = OptionalString(step, "action"),
        .Value = stepValue(step),
        .Menu = OptionalString(step, "menu"),
        .Submit = OptionalBool(step, "submit"),
    };
}

// Null when the arguments themselves are the one step.
const json::Array* listedSteps(const Arguments& arguments) {
    const auto* steps = arguments.if_contains("steps");
    return steps && steps->is_array() && !steps->get_array().empty() ? &steps->get_array() : nullptr;
}

base::Result<std::vector<screen::AXStep>> stepsFrom(const Arguments& arguments) {
    const auto* listed = listedSteps(arguments);
    if (!listed) return std::vector{stepFrom(arguments)};
    std::vector<screen::AXStep> steps;
    for (const auto& entry : *listed) {
        if (!entry.is_object()) return base::Error(fmt::format("step {} is not an object", steps.size() + 1));
        steps.push_back(stepFrom(entry.get_object()));
    }
    return steps;
}

// For the person, who sees the steps: `, where 50 is row "Advanced",`.
std::string numbersInWords(screen::Controller& control, const json::Array& steps) {
    std::string words;
    for (const auto& step : steps) {
        const int element = step.is_object() ? SmallInt(step.get_object(), "element") : 0;
        if (const auto shown = control.Computer.Driver.Shown(element); !shown.empty())
            words += fmt::format(", {}{} is {}", words.empty() ? "where " : "", element, shown);
    }
    return words.empty() ? "" : words + ",";
}

// The person approves by this, so it must not show one thing while another is done: a number wins over a name,
// and another action over a menu.
std::string summaryOf(screen::Controller& control, const Arguments& arguments) {
    if (const auto* listed = listedSteps(arguments))
        return fmt::format("run {} steps{}", listed->size(), numbersInWords(control, *listed));
    const auto step = stepFrom(arguments);
    if (!step.Menu.empty() && screen::ActionOf(step) == "menu") return "choose " + step.Menu;

    const auto verb = step.Action.empty() ? "press" : step.Action;
    auto target = step.Name.empty() ? "" : text::Quote(step.Name);
    if (step.Element != 0) target = InWords(control, step.Element);
    if (verb == "key") return "press " + step.Value;
    if (verb == "pick") return fmt::format("pick {} in {}", text::Quote(step.Value), target);
    return std::string(text::Trim(verb + " " + target));
}

class appActTool : public ScreenTool, public InAppLane, public assistant::HoldsSecrets {
public:
    explicit appActTool(const std::shared_ptr<screen::Controller>& control)
        : ScreenTool(control, "app_act", WithSystemsKeys(*control, texts::app_act), {"app"}, properties()) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto app = OptionalString(arguments, "app");
        return {
            .Risk = Risk::Write,
            .Summary = summaryOf(*control, arguments) + " in " + app,
            .Warning =
                "Acts inside another application on this computer: presses its buttons, "
                "changes its fields, chooses its menu items.",
            .Scope = app,
            .Shown = WithoutSecrets(arguments),
        };
    }

    Arguments WithoutSecrets(const Arguments& arguments) const override {
        return told.Of(arguments, [&] { return withoutPasswords(arguments); });
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        told.Forget(arguments);
        const auto app = TRY(RequiredString(arguments, "app"));
        auto steps = TRY(stepsFrom(arguments));
        return ToolResult{.Content = TRY(screen::AppAct(ctx, *control, app, std::move(steps)))};
    }

private:
    Arguments withoutPasswords(const Arguments& arguments) const {
        auto told = arguments;
        std::vector<json::Object*> given{&told};
        if (listedSteps(arguments))
            for (auto& step : told["steps"].as_array())
                if (step.is_object()) given.push_back(&step.as_object());
        std::vector<screen::AXStep> steps;
        for (const auto* step : given) steps.push_back(stepFrom(*step));

        const auto isSecret = IntoPasswords(*control, OptionalString(arguments, "app"), steps);
        for (std::size_t i = 0; i < given.size(); i++)
            for (const auto* name : {"value", "text"})
                if (isSecret[i] && given[i]->contains(name)) (*given[i])[name] = assistant::HiddenSecret;
        return told;
    }

    mutable ToldArguments told;
};

}  // namespace

std::shared_ptr<Tool> NewAppActTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<appActTool>(control);
}

}  // namespace tools
