// Files that came with a folder and are used unasked: its settings, commands, skills, memories, checkpoints.
// Whoever made the folder chose its links, and one of them may lead to the person's private key.
#pragma once
#include <string>

#include "base/error.h"

namespace base::files {

inline constexpr ErrorKind ErrLeadsOut{"leads out of the project"};

// `path` (a relative one counts from `folder`), provided that it stays in the folder when every link on the way
// is followed; else ErrLeadsOut. It needn't exist. Ask for each file, not only for the folder that holds them:
//   auto text = TRY(files::ReadRegular(TRY(files::Confined(workspace, "AGENTS.md")), limit));
// An empty `folder` stands for the person's own files, whose links may lead anywhere.
Result<std::string> Confined(const std::string& folder, const std::string& path);

}  // namespace base::files

namespace files = base::files;
