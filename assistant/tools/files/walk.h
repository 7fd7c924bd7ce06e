// The way that list and search take through a folder.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/descriptor.h"
#include "base/files/files.h"

namespace tools {

struct WalkEntry {
    int Folder;               // the open folder that it lies in, for StatAt and openat
    const files::Entry& Own;  // its name there, and its kind
    std::string Path;         // from the working folder; in a folder outside, from that folder
    std::string Shown;        // what the model can name it by
};

enum class WalkStep { Enter, Pass, Stop };
enum class WalkStart { Folder, FolderOrFile };

// Depth first and in the order of the names, without `start` itself unless that is a file. Follows no link,
// and passes over what can't be read and the folders of version control, dependencies and builds. Gives the
// latter, as `Shown`.
base::Result<std::vector<std::string>> Walk(base::Context& ctx, const std::string& workingDir, std::string_view start, WalkStart kind,
                    const std::function<WalkStep(const WalkEntry&)>& visit);

}  // namespace tools
