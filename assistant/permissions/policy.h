// The permissions of one run: built from the settings files by LoadPolicy (settings.h), changed by the person
// while it goes on.
#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "assistant/permissions/decision.h"

namespace assistant {

// Safe to use from several threads. A check sees one state from beginning to end.
class Policy {
public:
    explicit Policy(assistant::Mode mode = assistant::Mode::Default, std::string workspace = {},
                    std::vector<Rule> rules = {});
    explicit Policy(Permissions permissions);

    Decision Check(std::string_view tool, const Classification& call) const;
    UnreadableFiles Unreadable() const;  // as the rules are now

    assistant::Mode Mode() const;
    void SetMode(assistant::Mode mode);
    std::string Workspace() const;
    void SetWorkspace(std::string folder);
    void AddWorkingDirectory(const std::string& folder);  // blank and known ones are ignored
    std::vector<Rule> Rules() const;                      // by source, then by text
    void Grant(const std::vector<Rule>& rules);

private:
    using state = std::shared_ptr<const Permissions>;
    state current() const;
    template <typename Change>
    void change(Change change);

    mutable std::mutex mutex;
    state permissions;  // guarded by mutex; what it points to never changes
};

}  // namespace assistant
