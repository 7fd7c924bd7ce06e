// Lets a command look at everything and change nothing: the system refuses its writes and its network.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/descriptor.h"
#include "base/process/process.h"

namespace tools {

enum class SandboxMode {
    ReadOnly = 1,
    WorkspaceWrites = 2,  // also below the workspace and the temporary folders
};

struct SandboxRules {
    SandboxMode Mode = SandboxMode::ReadOnly;
    std::string Workspace;
    std::vector<std::string> Writable;  // single files, which exist
    std::string Scratch;                // a folder for temporary files; may be empty
    // Files and folders that exist, without links. False: it can't be read. True: it can, though it lies in
    // such a folder. What lies in another comes after it.
    std::map<std::string, bool> Visible;
};

struct SandboxedCommand {
    base::ProcessOptions Process;  // for one Run
    base::Descriptor Filter;       // which it is handed
};

bool SandboxAvailable();  // may start a program to find out
// Whether a command can enter the folder in there. Of root's rights it keeps none over other people's folders.
bool SandboxReaches(const std::string& folder);
// None when it can't be done. Nothing may run then: nobody has approved the command.
std::optional<SandboxedCommand> WrapCommandInSandbox(base::ProcessOptions process, const SandboxRules& rules);

// What stands before a program that then reaches no network, and does all else as before. Empty where the
// system can't. May start a program to find out.
std::vector<std::string> WithoutNetwork();

// What the systems' sides share: the places that may be written, absolute and with their links resolved.
struct WritablePlaces {
    std::vector<std::string> Files;
    std::vector<std::string> Folders;  // with everything below them
};
base::Result<WritablePlaces> PlacesOf(const SandboxRules& rules);
base::Result<std::string> SandboxProfile(const SandboxRules& rules);  // in the language of macOS's sandbox

}  // namespace tools
