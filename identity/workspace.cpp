#include "identity/workspace.h"

#include <cstdlib>
#include <mutex>
#include <optional>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"

namespace identity {
namespace {

std::mutex mutex;
std::optional<std::string> selected;  // by this process; guarded by mutex

base::Result<std::string> workspacePath() { return files::Join(TRY(files::Home()), ".kovowenlo/workspace"); }

base::Result<> share(const std::string& id) {
    auto path = TRY(workspacePath());
    if (!id.empty())
        return files::WriteAtomic(path, id + "\n",
                                  {.Mode = 0600, .FolderMode = 0700, .Temporary = ".workspace-*"});
    auto removed = files::Remove(path);
    if (!removed && !removed.error().Is(base::ErrNotExist)) return removed;
    return {};
}

}  // namespace

std::string CloudWorkspaceID() {
    if (auto* variable = std::getenv("KOVOWENLO_WORKSPACE_ID"))
        if (auto id = text::Trim(variable); !id.empty()) return std::string(id);
    {
        std::lock_guard lock(mutex);
        if (selected) return *selected;
    }
    auto path = workspacePath();
    return path ? std::string(text::Trim(files::Read(*path).value_or(""))) : "";
}

void SetCloudWorkspaceID(std::string_view text) {
    std::string id(text::Trim(text));
    std::lock_guard lock(mutex);  // over the file too: the last call decides both
    auto shared = share(id);
    selected = id;
    if (!shared)
        base::log::Warn("could not share the selected workspace with the gateway", {{"error", shared.error()}});
    else if (id.empty())
        selected.reset();  // not when the file is still there: it would bring the old id back
}

}  // namespace identity
