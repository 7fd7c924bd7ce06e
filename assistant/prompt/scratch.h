// The folders in which sessions leave their scratch files, and the folder of a task for which none was chosen.
#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/error.h"

namespace assistant {

base::Result<std::string> ScratchRoot();  // ~/.kovowenlo/sessions

struct CleanedScratch {
    std::vector<std::string> Removed;  // the folders' names
    std::size_t Kept = 0;
    std::uint64_t BytesFreed = 0;
    std::optional<base::Error> Error;  // the first; the rest tells what was done all the same
};
// Removes the sessions' folders in which nothing has changed for `age`; 0 or less: 7 days.
CleanedScratch CleanScratch(std::chrono::seconds age = {});

// The person's Desktop, else their home folder, else this process's own. Never empty.
std::string DefaultWorkspace();

}  // namespace assistant
