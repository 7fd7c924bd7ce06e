// The agent's tools. Begin with Default; a new tool is one line in registry.cpp.
#pragma once
#include <memory>

#include "assistant/registry.h"

namespace assistant {
class CheckpointStore;
class SkillCatalog;
}  // namespace assistant

namespace tools {

class BackgroundShells;

// What the host has to offer. A tool exists exactly when what it needs is given.
struct RegistryOptions {
    std::shared_ptr<const assistant::SkillCatalog> Skills;

    std::shared_ptr<assistant::CheckpointStore> Checkpoints;

    std::shared_ptr<BackgroundShells> Shells;

    bool NoFiles = false;
    bool NoShell = false;
    bool NoWeb = false;
};

assistant::Registry Default(const RegistryOptions& options = {});

}  // namespace tools
