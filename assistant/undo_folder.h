// Where a project keeps the undo's copies: whoever searches passes over them, and nobody reads them unasked,
// since one may be of a ".env".
#pragma once
#include <string>

#include "base/text.h"
#include "config/home.h"

namespace assistant {

inline const auto UndoFolder = files::Join(config::FolderName, "checkpoints");  // in the project

inline bool IsUndoFolder(std::string_view path) {
    const auto folded = text::Fold(path);
    return folded == UndoFolder || folded.ends_with("/" + UndoFolder);
}

}  // namespace assistant
