// The folder of the desktop application's own data: its database and the files beside it.
#pragma once
#include "base/files/files.h"

namespace config {

// The same on every system. Only its path: it may not exist yet.
inline std::string SupportFolder() {
    return files::Join(files::Home().value_or("/"), "Library/Application Support/Kovo Wenlo");
}

}  // namespace config
