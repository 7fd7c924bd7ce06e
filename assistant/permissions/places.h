// Where the files lie that a call or a rule names: what links lead to, what is inside the working folders, what
// is sensitive.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/permissions/private_files.h"

namespace assistant {

// For one decision. What it is made of must outlive it.
class Places {
public:
    Places(const Permissions& permissions, const RealPath& realPath);

    std::string Absolute(const std::string& path) const;  // cleaned, and counted from the workspace
    // All links followed, for a program that first cleans the path and for one that doesn't: they differ for
    // "link/../x".
    std::vector<std::string> LeadsTo(const std::string& path) const;
    // Both, however the model wrote them.
    std::vector<std::string> AsUsed(const std::vector<std::string>& paths) const;

    bool HasFolders() const { return !folders.empty(); }
    // Of the working folders, and to read also of the chat's own outputs. Null when none of the paths does.
    const std::string* FirstOutside(const std::vector<std::string>& paths, Risk risk = Risk::Write) const;
    std::optional<std::string> FirstSensitive(const std::vector<std::string>& paths, Risk risk) const;
    // In the home folder, unless the person has chosen a working folder there.
    std::optional<std::string> FirstHidden(const std::vector<std::string>& paths) const;
    // A folder in which a file lies that a hook or a tool server starts. Null when none of the paths is one.
    const std::string* FirstAroundStarted(const std::vector<std::string>& paths) const;

    // A rule's content as it is written, and as it is when the links of its path are followed.
    std::vector<std::string> ContentsOf(std::string_view content) const;
    // Of the rules that keep files from being read unasked.
    std::set<std::string> KeptFromReading() const;

private:
    std::string written(const std::string& path) const;
    bool isInside(const std::string& path) const;
    bool isOwnOutput(const std::string& path) const;
    std::optional<std::string> inWorktree(const std::string& path) const;
    template <typename Holds>
    std::optional<std::string> firstThat(const std::vector<std::string>& paths, Holds holds) const;
    bool isSensitive(const std::string& path, Risk risk) const;

    const Permissions& permissions;
    const RealPath& realPath;
    const PrivateFiles privateFiles;
    std::vector<std::string> folders;      // the working folders
    std::vector<std::string> realFolders;  // the same, links followed
};

// What stands before the first star of a rule's path: "private/" of "private/*.txt".
std::string_view FixedPart(std::string_view content);

// Whether the cleaned `path` is `folder` or lies in it. A relative one counts from the folder.
bool LiesIn(const std::string& folder, const std::string& path);

}  // namespace assistant
