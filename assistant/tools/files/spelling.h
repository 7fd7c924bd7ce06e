// A model that writes "Button.tsx" and deletes "button.tsx" means a new name. As both find the same file,
// nothing would be left.
#pragma once
#include <string>

#include "base/context.h"

namespace tools {

// `typed` is how the call named the file at `path`.
void NoteWritten(base::Context& ctx, const std::string& workingDir, const std::string& path,
                 const std::string& typed);
// In the same answer of the model, under another spelling.
bool WasWrittenAsAnother(base::Context& ctx, const std::string& workingDir, const std::string& path,
                         const std::string& typed);

// Whether a move gives the file only another spelling: on a disk that ignores letter case, the new name finds
// the old file, but no entry is spelled like it.
bool OnlyRespells(const std::string& workingDir, const std::string& from, const std::string& to);

}  // namespace tools
