// The person's consent to what a folder's own files ask for. Those files may tighten the rules freely; an entry
// that loosens them is ignored until the person has agreed to it, and again when it has changed.
//
//   auto consent = LoadConsent(workspace);
//   auto waiting = WaitingForConsent(workspace, consent);  // show each Summary(), ask
//   consent.Add(waiting);                                  // for this run; RecordConsent is for good
//   auto policy = LoadPolicy(workspace, consent);
#pragma once
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace assistant {

// One thing in a folder's files that loosens the rules. Made by the functions below, and by HookEntry.
struct FolderEntry {
    std::string Kind;     // "allow rule", "working folder", "mode", "hook", "server"
    std::string Content;  // all that it says

    std::string Summary() const;  // for the person, whole: "allow rule: bash(npm test)"
    bool operator==(const FolderEntry&) const = default;
};
FolderEntry AllowRuleEntry(std::string_view rule);
std::string FromHome(std::string_view path);          // "~/x" as people write it; any other path stays
FolderEntry DirectoryEntry(std::string_view folder);  // of where it really leads
FolderEntry ModeEntry(std::string_view mode);
// `record`: the server's JSON, written the same way each time.
FolderEntry ServerEntry(std::string_view name, std::string_view record);

// What the person has agreed to in one folder. A value: it changes no file, and no file changes it.
class Consent {
public:
    bool Covers(const FolderEntry& entry) const;
    void Add(const std::vector<FolderEntry>& entries);
    void Add(const Consent& other) { digests.insert(other.digests.begin(), other.digests.end()); }

private:
    friend Consent LoadConsent(const std::string& workspace);
    std::set<std::string> digests;
};

base::Result<std::string> ConsentPath();  // of the file that keeps it
// From consent.json in the person's configuration folder. None when that can't be read.
Consent LoadConsent(const std::string& workspace);
// For good. Only for entries that the person has seen, or has asked to be written.
base::Result<> RecordConsent(const std::string& workspace, const std::vector<FolderEntry>& entries);

// What waits in the folder's settings files and plugins. Servers are not in it: their loader tells.
std::vector<FolderEntry> WaitingForConsent(const std::string& workspace, const Consent& consent);

}  // namespace assistant
