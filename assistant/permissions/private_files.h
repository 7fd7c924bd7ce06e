// What nobody may read unasked. Files that a call names, searches, shown pages and the sandbox all ask here.
#pragma once
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/permissions/decision.h"

namespace assistant {

enum class Privacy {
    Open,
    Hidden,  // only because it lies below a dotted name in the home folder, as what programs need does:
             // `~/.nvm`
    Private,
};

// Credentials by their names, keys in the home folder, what the person's rules keep from being read, our own
// chats and the undo's copies. Their contents, that is: who doesn't see that there is a `.env` writes a new
// one.
class PrivateFiles {
public:
    // `rules`: contents of those that keep files from being read.
    PrivateFiles(const Permissions& permissions, const RealPath& realPath,
                 const std::set<std::string>& rules = {});

    // The path is absolute and clean, as it is named or with its links followed.
    Privacy Of(const std::string& path) const;
    // For whoever goes down through folders: those above it are not judged again.
    Privacy OfEntry(const std::string& path) const { return judge(path, path); }
    bool KeepsAllIn(const std::string& folder) const { return isInRule(folder + "/"); }

    // Where more of it may lie than in the working folder, whether anything is there or not: files, and folders
    // to be looked through.
    std::vector<std::string> Places;

private:
    Privacy judge(const std::string& part, const std::string& path) const;
    bool isInRule(const std::string& path) const;
    bool isWorkedIn(const std::string& folder, const std::string& path) const;

    // All are folded, and there twice: as they are named, and as their links lead.
    std::set<std::string> homes, own, kept, outputs, folders;
    std::set<std::string> contents;
};

// For Permissions::Private: where programs keep credentials that no name tells of, and we what was said and
// printed.
std::vector<std::string> PrivatePlaces(const std::string& home);
// Whether it or a folder above it is named like credentials.
bool NamesCredentials(std::string_view path);
// As one of these, or so that it goes on with a dot: ".env.local", ".ssh.bak".
bool IsNamed(std::string_view component, std::span<const std::string_view> names);

}  // namespace assistant
