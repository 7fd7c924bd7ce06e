// A quick look at the files below a folder, for questions that the page asks again and again.
#pragma once
#include <functional>
#include <string>

#include "base/context.h"
#include "base/files/files.h"

namespace ui {

struct WalkLimits {
    std::size_t Files;
    int Levels;  // the folder's own files are on the first
};
using FileVisitor = std::function<void(const std::string& relativePath, const files::Info&)>;

// Level by level, until a limit or the end of the Context. Follows no link, and enters neither hidden folders nor
// those of dependencies and builds. Gives the number of files that it met.
std::size_t WalkFiles(base::Context& ctx, const std::string& folder, WalkLimits limits,
                      const FileVisitor& visit);

}  // namespace ui
