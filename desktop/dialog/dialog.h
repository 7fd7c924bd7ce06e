// The system's choosers for files and folders.
#pragma once
#include <string>
#include <vector>

#include "base/context.h"

namespace dialog {

inline constexpr base::ErrorKind ErrCancelled{"Cancelled"};
inline constexpr base::ErrorKind ErrNoPath{"failed to get file-system representation for selected URL"};

struct FileFilter {
    std::string Desc;
    std::vector<std::string> Extensions;  // without their dot; "*": any type
};

enum class Choice { File, Files, Folder };

struct Request {
    dialog::Choice Choice = Choice::File;
    std::string Title{};
    std::vector<FileFilter> Filters{};
    std::string StartFolder{}, StartFile{};
    bool ShowHidden = false;
};

// One path at least, or ErrCancelled. Waits for the person, so not on the main thread; the chooser closes when
// the Context ends.
base::Result<std::vector<std::string>> Choose(base::Context& ctx, const Request& request);

}  // namespace dialog
