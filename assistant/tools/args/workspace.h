// Paths that the model wrote, and the only way in which tools open and replace the files behind them. Begin
// with OpenRegularFile and WriteFileAtomic. An empty working folder is this process's own.
#pragma once
#include <optional>
#include <string>

#include "assistant/tools/args/change_lock.h"
#include "assistant/tools/args/root.h"

namespace tools {

// An absolute path that lies outside the working folder: error.As<OutsideWorkspaceError>().
struct OutsideWorkspaceError {
    std::string Path;
    std::string WorkingDir;

    std::string Text() const;
};

// The path counted from the working folder, cleaned; an error when it leaves the folder or is the folder.
base::Result<std::string> CleanWorkspacePath(const std::string& workingDir, std::string_view path);
// "." for the folder itself, none for what lies outside it.
std::optional<std::string> RelativeIfInside(const std::string& workingDir, std::string_view absolutePath);
// Trimmed, and as the model means it: "~/" is the home folder, and "\" stands for "/" unless a file is called
// so. Whoever names or opens a typed path takes it through here or through ExistingPath, once: "./~/a" is no
// "~/a".
std::string MeantPath(const std::string& workingDir, std::string_view path);
// The same, and repaired where it was mistyped and can mean one existing file only. Classify names this path,
// not the typed one, or a typo would slip past the person's rules.
std::string ExistingPath(const std::string& workingDir, std::string_view path);

// Absolute, with its links resolved when it exists.
base::Result<std::string> CanonicalPath(std::string_view path);
base::Result<std::string> WorkingDirAbs(const std::string& workingDir);
base::Result<Root> OpenWorkingRoot(const std::string& workingDir);
base::Result<files::Info> StatWithinWorkspace(const std::string& workingDir, const std::string& relativePath);

struct RegularFile {
    base::Descriptor File;
    files::Info Info;
};
enum class Reach { Workspace, Anywhere };  // of an absolute path; a relative one always stays inside
// For reading. Refuses a final link, a folder, a pipe and a device.
base::Result<RegularFile> OpenRegularFile(const std::string& workingDir, std::string_view path, Reach reach);
base::Result<> RejectNonRegularFile(std::string_view path, const files::Info& info);
base::Result<> RejectFinalSymlink(const std::string& workingDir, std::string_view path);

base::Result<std::string> ReadAllWithinLimit(int file, std::size_t limit);  // files::ErrTooLarge beyond it
base::Result<std::string> ReadWorkingFile(const std::string& workingDir, std::string_view path,
                                          std::size_t limit);

// Creates or replaces the file, whole or not at all, and makes missing folders. A file that exists keeps its
// mode; a new one gets 0644. An error when it is no longer as it was `then`, before it was read.
base::Result<> WriteFileAtomic(const std::string& workingDir, std::string_view path, std::string_view content,
                               const FileThen& then);

}  // namespace tools
