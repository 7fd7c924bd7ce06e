#include "assistant/run/checkpoint_paths.h"

#include "assistant/undo_folder.h"
#include "base/files/confined.h"
#include "base/files/files.h"
#include "base/text.h"

namespace assistant::checkpoint {

base::Result<std::string> StoreOf(const std::string& workspace) {
    auto folder = TRY(files::Confined(workspace, UndoFolder));
    if (const auto info = files::LStat(folder); info && info->IsLink) return base::Error(folder + " is a link");
    return folder;
}

std::optional<std::string> KeyOf(const std::string& workspace, const std::string& path, FinalLink link) {
    const auto whole = path.starts_with('/') ? files::Clean(path) : files::Join(workspace, path);
    const auto root = files::Resolve(workspace);
    auto real = files::Resolve(link == FinalLink::Follow ? whole : std::string(files::Folder(whole)));
    if (!root || !real) return std::nullopt;
    if (link == FinalLink::Keep) real = files::Join(*real, files::Base(whole));
    const auto prefix = *root == "/" ? *root : *root + "/";
    if (!real->starts_with(prefix)) return std::nullopt;
    auto key = real->substr(prefix.size());
    // A name that JSON can't hold would come back as another file's.
    if (key.empty() || key.starts_with("..") || key.starts_with(UndoFolder) || !text::IsUtf8(key))
        return std::nullopt;
    return key;
}

std::optional<std::string> TargetOf(const std::string& workspace, const std::string& recorded) {
    if (recorded.starts_with('/') || recorded.contains('\0') || !KeyOf(workspace, recorded, FinalLink::Keep))
        return std::nullopt;
    return files::Join(workspace, recorded);
}

bool IsIn(std::string_view folder, std::string_view path) {
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

}  // namespace assistant::checkpoint
