// Stands behind the terminal chat's Options: it knows the skills, the tools and the system prompt.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "cli/tui/chat/options.h"
#include "sdk/client.h"

namespace tools {
class BackgroundShells;
}

namespace cli {

// It has to outlive the chat, and ends the commands that still run in the background. For the chat's thread.
class agentHost {
public:
    explicit agentHost(sdk::Client client);
    ~agentHost();

    // A model that the engine doesn't know counts as none: then the chat begins with its picker. So does one
    // that the cloud doesn't list, unless it was chosen at that cloud's address.
    base::Result<tui::chat::Options> StartOptions(base::Context& ctx, std::string model,
                                                  std::string_view chosenAt = "");

private:
    void connect(tui::chat::Options& options);
    base::Result<tui::chat::SharedSkills> loadSkills();
    sdk::ShowResponse describe(base::Context& ctx, const std::string& model);
    tui::chat::SharedTools toolsFor(base::Context& ctx, const sdk::ShowResponse& model);
    std::string systemPrompt(const std::string& model, const tui::chat::SharedTools& tools,
                             bool toolsDisabled) const;
    void warn(std::string text);

    const sdk::Client client;
    const std::string workingDir;
    const std::shared_ptr<tools::BackgroundShells> shells;  // of every registry, so they survive another model
    tui::chat::SharedSkills skills;
    std::vector<std::string> warnings;  // that nobody has shown yet
};

}  // namespace cli
