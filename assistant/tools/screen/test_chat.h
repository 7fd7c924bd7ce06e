// A chat with full control of a desktop, in which a test calls the screen tools by name.
#pragma once
#include "assistant/screen/controller.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/screen/tools.h"

namespace test {

class ScreenChat {
public:
    explicit ScreenChat(screen::Ports ports) : Computer(std::move(ports)) {
        Control->SetScope(screen::ScopeFull);
        tools::RegisterScreenTools(Tools, {.VisionModel = true, .Control = Control});
    }

    base::Result<assistant::ToolResult> Execute(std::string_view tool, std::string_view arguments = "{}") {
        return workspace.Execute(*Tools.Get(tool), Args(arguments));
    }
    // What the model reads: the result's text, or "error: " and the failure's.
    std::string Call(std::string_view tool, std::string_view arguments = "{}") {
        return workspace.Call(*Tools.Get(tool), arguments);
    }
    assistant::Classification Classify(std::string_view tool, std::string_view arguments = "{}") {
        return workspace.Classify(*Tools.Get(tool), arguments);
    }

    screen::Computer Computer;
    const std::shared_ptr<screen::Controller> Control = std::make_shared<screen::Controller>(Computer);
    assistant::Registry Tools;

private:
    Workspace workspace;
};

}  // namespace test
