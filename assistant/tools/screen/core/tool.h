// What the screen tools stand on. tools.h lists them.
#pragma once
#include "assistant/screen/controller.h"
#include "assistant/tools/args/arguments.h"

namespace tools {

// Works through the chat's Controller, and always asks first.
class ScreenTool : public Described, public Classifier, public AlwaysAsks {
public:
    ScreenTool(std::shared_ptr<screen::Controller> control, std::string name, std::string description,
               std::vector<std::string> required = {}, const std::vector<Property>& properties = {})
        : Described(std::move(name), std::move(description), std::move(required), properties),
          control(std::move(control)) {}

protected:
    const std::shared_ptr<screen::Controller> control;
};

// A text that speaks of keys. The model follows the example, and off the Mac "cmd+s" saves nothing, silently.
std::string WithSystemsKeys(const screen::Controller& control, std::string_view description);

// A text that names the Mac's programs. The model asks for the examples, which no other system has.
std::string WithSystemsPrograms(std::string_view description);

}  // namespace tools
