// Keeps agents that work side by side, and the person's own programs, from losing each other's changes.
#pragma once
#include <sys/stat.h>

#include <optional>
#include <string>

#include "base/files/file_lock.h"

namespace tools {

// Held from the reading of a file until it is written again, by every tool that changes one. None where the
// folder is missing or can't be locked. `path` has been found to lie inside.
std::optional<base::FolderLock> LockForChange(const std::string& workingDir, const std::string& path);

// A file as it is when this is made. The person's programs take no lock, and what they save while a tool is at
// work must not be replaced.
class FileThen {
public:
    FileThen(const std::string& workingDir, const std::string& path);
    base::Result<> CheckUnchanged() const;  // worded for the model

private:
    std::string name, file;
    struct ::stat then = {};  // all 0: there was none
};

// To follow the word on a change, where another program shows that it has the file open. Else empty.
std::string NoteIfOpenElsewhere(const std::string& workingDir, const std::string& path);

}  // namespace tools
