// The tools that run commands.
#pragma once
#include <chrono>
#include <memory>

#include "assistant/tool.h"

namespace tools {

// A shared_ptr can be declared and passed on with this alone, so users of this header don't need
// the class's definition.
class BackgroundShells;

struct BashOptions {
    bool DisableSandbox = false;
    std::shared_ptr<BackgroundShells> Shells;  // null: nothing runs in the background
    std::chrono::milliseconds TimeLimit = std::chrono::seconds(180);
};
std::shared_ptr<assistant::Tool> NewBashTool(BashOptions options = {});

// These three work on the shells they are handed, so they must get the same object as
// BashOptions::Shells.
std::shared_ptr<assistant::Tool> NewBashOutputTool(std::shared_ptr<BackgroundShells> shells);
std::shared_ptr<assistant::Tool> NewBashInputTool(std::shared_ptr<BackgroundShells> shells);
std::shared_ptr<assistant::Tool> NewBashKillTool(std::shared_ptr<BackgroundShells> shells);

}  // namespace tools
