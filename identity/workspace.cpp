#include "identity/workspace.h"

#include <mutex>
#include <optional>

#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"

namespace identity {
namespace {

std::mutex mutex;
std::optional<std::string> selected;  // by this process; guarded by mutex

base::Result<> share(const std::string& id) {
    if (!id.empty()) return config::WorkspaceFile.Write(id + "\n");
    auto removed = files::Remove(TRY(config::WorkspaceFile.Path()));
    if (!removed && !removed.error().Is(base::ErrNotExist)) return removed;
    return {};
}

}  // namespace

std::string CloudWorkspaceID() {
    if (auto id = config::WorkspaceID(); !id.empty()) return id;
    {
        std::lock_guard lock(mutex);
        if (selected) return *selected;
    }
    return std::string(text::Trim(config::WorkspaceFile.Read().value_or("")));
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
