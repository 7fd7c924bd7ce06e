// The permissions of one run: built from the settings files by LoadPolicy (settings.h), changed by the person
// while it goes on.
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "assistant/permissions/private_files.h"

namespace assistant {

// Safe to use from several threads. A check sees one state from beginning to end.
class Policy {
public:
    explicit Policy(assistant::Mode mode = assistant::Mode::Default, std::string workspace = {},
                    std::vector<Rule> rules = {});
    explicit Policy(Permissions permissions);

    Decision Check(std::string_view tool, const Classification& call) const;
    PrivateFiles Private() const;  // as the rules are now
    std::string Unclear() const;   // why it lets nothing be changed; empty: the settings can all be read

    assistant::Mode Mode() const;
    void SetMode(assistant::Mode mode);
    std::string Workspace() const;
    void SetWorkspace(std::string folder);
    std::string SettingsFolder() const;                   // empty: no settings files were read
    void AddWorkingDirectory(const std::string& folder);  // blank and known ones are ignored
    // By whose content something is started that the person has agreed to: to change one is asked about.
    void ProtectStarted(const std::vector<std::string>& files);
    void ShowOutputs(const std::string& folder);  // of the chat's own tools
    std::vector<Rule> Rules() const;              // by source, then by text
    void Grant(const std::vector<Rule>& rules);

    // The rules of the files, when those have changed since it was last asked; else none.
    using Newer = std::function<std::optional<Permissions>()>;
    void Follow(Newer newer);  // before others get to see the Policy
    // Before a call is judged: a rule that the person adds now, or allows in another task, holds at once. What
    // was granted here stays, as do the mode and the folder.
    void Refresh();

private:
    using state = std::shared_ptr<const Permissions>;
    state current() const;
    template <typename Change>
    void change(Change change);

    mutable std::mutex mutex;
    state permissions;  // guarded by mutex; what it points to never changes

    // Guarded by refreshing, which is taken before mutex.
    std::mutex refreshing;
    Newer newer;
    std::vector<Rule> ofFiles;
};

}  // namespace assistant
