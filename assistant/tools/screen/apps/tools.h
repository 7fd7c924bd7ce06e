// The tools that work other applications by their numbered controls. Begin with RegisterAppTools.
#pragma once
#include <chrono>
#include <functional>
#include <mutex>

#include "assistant/registry.h"
#include "assistant/screen/apps/step.h"
#include "assistant/tools/screen/core/tool.h"

namespace tools {

// All but app_click, which needs the pointer. Whatever the chat's scope is: the Controller refuses at each call
// what that does not allow.
void RegisterAppTools(assistant::Registry& registry, const std::shared_ptr<screen::Controller>& control);

// For the person, to whom the model's numbers say nothing: `row "Advanced"`, or "[50]" when it was never
// listed.
std::string InWords(screen::Controller& control, int element);

// For each step, whether its text may come to stand in a password field. Text without a control may do so in
// any program that shows one. Without an application, it is the one that the keys are meant for.
std::vector<bool> IntoPasswords(screen::Controller& control, std::string_view app,
                                const std::vector<screen::AXStep>& steps);

// A call's arguments without its passwords. They are asked for several times before it runs, and a look into a
// large program takes a second.
class ToldArguments {
public:
    Arguments Of(const Arguments& given, const std::function<Arguments()>& look);
    void Forget(const Arguments& given);  // it runs now; the next one alike may type into another field

private:
    struct call {
        Arguments Given, Told;
        std::chrono::steady_clock::time_point At;
    };
    std::mutex mutex;
    std::vector<call> calls;  // guarded by mutex
};

std::shared_ptr<Tool> NewListAppsTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<Tool> NewAppSnapshotTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<Tool> NewAppActTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<Tool> NewAppClickTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<Tool> NewQuitAppTool(std::shared_ptr<screen::Controller> control);

// Calls that name the same application run in their order, beside those that name others.
class InAppLane : public assistant::ConcurrencyLane {
public:
    std::string Lane(const Arguments& arguments) const override;
};

}  // namespace tools
