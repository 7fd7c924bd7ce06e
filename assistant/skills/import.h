// Copying the skills of other agents into the person's skills folder. Their own files are only read.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace assistant {

inline constexpr base::ErrorKind ErrImportConflict{"destination skill already exists with different contents"};

namespace import_status {
inline constexpr auto New = "new";
inline constexpr auto Installed = "installed";  // an identical copy is
inline constexpr auto Conflict = "conflict";    // another skill has its name
inline constexpr auto Invalid = "invalid";
}  // namespace import_status

struct SkillImportCandidate {
    std::string Name;
    std::string Description;
    std::string Status;
    std::string Detail;    // for the person: why it has that status
    std::string ImportAs;  // of a conflict: the name that it would get
};

struct SkillImportPreview {
    std::string Source;  // "claude", "codex", "pi"
    std::string SourceDir;
    bool Available = false;                        // there is such a folder
    std::vector<SkillImportCandidate> Candidates;  // by name
};

// What an import would do now.
base::Result<SkillImportPreview> PreviewSkillImport(std::string_view source);
base::Result<std::vector<SkillImportPreview>> PreviewSkillImports();  // of every source

struct SkillImportFailure {
    std::string Name;
    base::Error Err;
};

struct SkillImportResult {
    std::string Source;
    std::string SourceDir;
    std::string Destination;
    std::vector<std::string> Imported;  // by the names that they have here
    std::vector<std::string> Existing;  // an identical copy was installed already
    std::vector<SkillImportFailure> Failures;
    std::map<std::string, std::string> Renamed;  // the name there, the name here
};

// Imports the skills with those names, or all when there is no list. Each arrives whole or not at all. When
// another skill has its name, one that the list names gets a new name; without a list it fails with
// ErrImportConflict.
base::Result<SkillImportResult> ImportSelectedSkills(std::string_view source,
                                                     const std::optional<std::vector<std::string>>& names);

}  // namespace assistant
