/*
 * Finds the skills in another agent's folder, tells what importing each would do, and copies the
 * wanted ones into the person's skills folder. The preview and the import both start from resolve,
 * which fixes the source and destination paths, and both rest on validateImportSkill,
 * SameImportTree and findNewName, so a preview foretells the import as long as nothing changes on
 * disk in between. Only install and what it calls put skills in place: it works under a folder
 * lock, builds the copy under a hidden name and renames it at the end. One skill's failure is
 * noted and the others go on.
 */
#include "assistant/skills/import.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "assistant/skills/catalog.h"
#include "assistant/skills/import_tree.h"
#include "assistant/skills/state.h"
#include "base/files/file_lock.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"

namespace assistant {
namespace {

// Key must be in lower case, as resolve lowers what it is given before comparing. It also becomes
// part of folder names such as "notes-pi".
struct knownSource {
    std::string_view Key;
    std::string_view Folder;  // in the home folder
};
constexpr knownSource knownSources[] = {
    {"claude", ".claude/skills"},
    {"codex", ".codex/skills"},
    {"pi", ".pi/agent/skills"},
};
// Counts the name without a number too: for "notes" from "pi" the names run from "notes-pi" and
// "notes-pi-2" up to "notes-pi-20".
constexpr int maxNewNames = 20;
// mkdtemp demands the six X at the end of its template and replaces them. sweepStagingLocked
// recognizes leftovers by the same mark and by the length of that end.
constexpr std::string_view stagingMark = ".import-", stagingEnd = "XXXXXX";  // of ".notes.import-a1B2c3"

// From where to where.
struct route {
    // The lowered key, not the text that the caller gave.
    std::string Key;
    std::string Source;
    std::string Destination;
};

// " PI " becomes "pi" and is found. An unknown source is quoted in its lowered form, so "Other" is
// reported as "other".
base::Result<route> resolve(std::string_view source) {
    const auto home = TRY(files::Home(), "resolve home directory");
    const auto destination = TRY(SkillsDir(), "resolve Kovo Wenlo skills directory");
    const auto key = text::Lower(text::Trim(source));
    const auto known = std::ranges::find(knownSources, key, &knownSource::Key);
    if (known == std::end(knownSources)) return base::Error("unknown skill source " + text::Quote(key));
    return route{key, files::Join(home, known->Folder), destination};
}

// What is there, a link too; none when there is nothing.
base::Result<std::optional<files::Info>> lookUp(const std::string& path) {
    const auto info = files::LStat(path);
    if (info) return *info;
    // Only this error means that the place is free. Any other is passed on, so that a place that
    // can't be inspected is not taken for an empty one.
    if (info.error().Is(base::ErrNotExist)) return std::nullopt;
    return info.error();
}

// LStat describes a link and not its target, so a SKILL.md that links elsewhere fails even if the
// target is a good document. The name is the one that the document must carry.
base::Result<> validateImportSkill(const std::string& folder, const std::string& name) {
    const auto document = files::Join(folder, SkillFileName);
    const auto info = TRY(files::LStat(document), fmt::format("inspect {}", SkillFileName));
    if (!info.IsRegular)
        return base::Error(fmt::format("{} must be a regular, non-symlinked file", SkillFileName));
    TRY(ParseSkill(document, name));
    return CheckImportTree(folder);
}

// The result must depend on nothing but its arguments: isRenamedCopy calls this again later and
// expects the very bytes that giveNewName once wrote. That includes the line ends, which become
// "\n" even when no name line is found.
std::string renameSkillDocument(std::string_view document, const std::string& name) {
    const auto plain = text::ReplaceAll(document, "\r\n", "\n");
    const auto split = text::Split(plain, "\n");
    std::vector<std::string> lines(split.begin(), split.end());
    // Only one that is not indented: the metadata may have a name too.
    const auto named = std::ranges::find_if(lines, [](const auto& line) { return line.starts_with("name:"); });
    // Only the first such line changes, so a "name: y" in the text below the metadata stays. The
    // whole line is replaced, with anything that followed the old name.
    if (named != lines.end()) *named = "name: " + name;
    return text::Join(lines, "\n");
}

// Whether that is what installing the skill under another name would make.
base::Result<bool> isRenamedCopy(const std::string& skill, const std::string& installed,
                                 const std::string& name) {
    // SKILL.md is left out here since its name line has to differ. It is compared below with what
    // the renaming would give.
    if (!TRY(SameImportTree(skill, installed, SkillFileName))) return false;
    const auto document = TRY(files::Read(files::Join(skill, SkillFileName)));
    return TRY(files::Read(files::Join(installed, SkillFileName))) == renameSkillDocument(document, name);
}

// With Installed set, Name is a skill that is already there and needs no copy. Otherwise nothing
// was found at Name and it can be used.
struct newName {
    std::string Name;
    bool Installed = false;  // by an earlier import
};

// For a skill whose own name is taken.
base::Result<newName> findNewName(const route& way, const std::string& name) {
    std::optional<newName> free;
    // The search goes on after a free name, because an earlier import may sit behind it: with
    // "notes-pi" deleted and "notes-pi-2" still there, the answer is "notes-pi-2" as installed,
    // not "notes-pi" as free.
    for (int number = 1; number <= maxNewNames; number++) {
        auto candidate = fmt::format("{}-{}{}", name, way.Key, number == 1 ? "" : fmt::format("-{}", number));
        const auto place = files::Join(way.Destination, candidate);
        const auto taken = lookUp(place);
        // The lookup has three outcomes: an error, nothing there, or something there. A copy that
        // can't be compared counts as another skill, so its name is passed over and the search
        // continues.
        if (taken && *taken && (*taken)->IsFolder &&
            isRenamedCopy(files::Join(way.Source, name), place, candidate).value_or(false))
            return newName{std::move(candidate), true};
        // Keeps the lowest free number. A name whose lookup failed is not free.
        if (taken && !*taken && !free) free = newName{std::move(candidate)};
    }
    if (free) return *std::move(free);
    return base::Error("no free name is available for " + text::Quote(name));
}

// An error makes the candidate invalid.
base::Result<> judge(const route& way, SkillImportCandidate& candidate) {
    const auto& name = candidate.Name;
    if (!IsSkillName(name)) return base::Error("the folder name is not a valid skill name");
    const auto folder = files::Join(way.Source, name), destination = files::Join(way.Destination, name);
    // Done ahead of the checks, so that a skill that they turn down, for a link among its files
    // say, can still be shown with its description. A failure to parse is left for
    // validateImportSkill to report.
    if (const auto skill = ParseSkill(files::Join(folder, SkillFileName), name))
        candidate.Description = skill->Description;
    TRY(validateImportSkill(folder, name));

    // The cases go from cheap to costly: nothing there, an identical tree, then up to twenty other
    // names.
    if (const auto installed = TRY(lookUp(destination)); !installed) {
        candidate.Status = import_status::New;
    } else if (TRY(SameImportTree(folder, destination))) {
        candidate.Status = import_status::Installed;
        candidate.Detail = "already installed, identical";
    } else if (auto other = TRY(findNewName(way, name)); other.Installed) {
        candidate.Status = import_status::Installed;
        candidate.Detail = "already installed as " + other.Name;
    } else {
        // A forecast only. The import searches again and may settle on another name if this one
        // has been taken meanwhile.
        candidate.ImportAs = std::move(other.Name);
        candidate.Status = import_status::Conflict;
        candidate.Detail = "already installed — would be imported as " + candidate.ImportAs;
    }
    return {};
}

// Works on the staged copy, before it is visible under its own name.
base::Result<> giveNewName(const std::string& folder, const std::string& name) {
    const auto path = files::Join(folder, SkillFileName);
    const auto document = TRY(files::Read(path), fmt::format("read the imported {}", SkillFileName));
    TRY(files::WriteAtomic(path, renameSkillDocument(document, name)),
        fmt::format("write the imported {}", SkillFileName));
    // Proves that the renaming took effect. With metadata like "{name: notes, description: d}" no
    // line starts with "name:", the document keeps its old name, and the import has to fail here.
    TRY(ParseSkill(path, name));
    return {};
}

base::Result<> ensureImportDestination() {
    const auto folder = TRY(MakeSkillsDir(), "create Kovo Wenlo skills directory");
    // The folder may have existed before, as a link for example, so what stands there is asked for
    // even after MakeSkillsDir succeeds.
    const auto info = TRY(files::LStat(folder), "inspect Kovo Wenlo skills directory");
    if (!info.IsFolder)
        return base::Error("Kovo Wenlo skills directory must be a regular, non-symlinked directory");
    return {};
}

// For who holds the folder's lock: then no import is under way, and these are left by one that was killed.
void sweepStagingLocked(const std::string& folder) {
    for (const auto& entry : files::List(folder).value_or(std::vector<files::Entry>{})) {
        const auto parts = text::Cut(entry.Name, stagingMark);
        // ".notes.import-a1B2c3" is cut into ".notes" and "a1B2c3": a dot, a valid skill name and
        // six characters. ".notes.import-by-hand" has seven at its end and is left alone.
        if (entry.IsFolder && parts && parts->first.starts_with('.') && IsSkillName(parts->first.substr(1)) &&
            parts->second.size() == stagingEnd.size())
            (void)files::RemoveAll(files::Join(folder, entry.Name));  // only a leftover
    }
}

// The copy is made under a hidden name, and appears with one rename.
base::Result<> install(const route& way, const std::string& name, const std::string& newName) {
    TRY(ensureImportDestination());
    // Next to the destination, so that the final rename stays within one folder. Not const, since
    // mkdtemp writes the chosen characters into it.
    auto staging = fmt::format("{}/.{}{}{}", way.Destination, newName, stagingMark, stagingEnd);
    const auto lock = TRY(base::FolderLock::TakeFor(staging), "create import staging directory");
    // Must come after the lock, or it could delete the staging folder of another import at work,
    // and before mkdtemp, or it would delete our own.
    sweepStagingLocked(way.Destination);
    if (!::mkdtemp(staging.data())) return base::Error::System("create import staging directory", errno);

    // A lambda, so that a TRY that fails inside leaves only it and the staging folder is still
    // removed below.
    const auto done = [&]() -> base::Result<> {
        TRY(CopyImportTree(files::Join(way.Source, name), staging));
        if (newName != name) TRY(giveNewName(staging, newName));
        const auto destination = files::Join(way.Destination, newName);
        // A rename may silently replace an empty folder, and the earlier lookup in importSkill was
        // made without the lock.
        if (TRY(lookUp(destination), "inspect destination before install"))
            return base::Error("destination skill was created during import");
        TRY(files::Rename(staging, destination), "install imported skill");
        return {};
    }();
    if (!done) (void)files::RemoveAll(staging);  // the first failure is the one to tell
    return done;
}

// Rename is for skills that the caller listed by name, Fail for an import of everything.
enum class onConflict { Fail, Rename };

base::Result<> importSkill(const route& way, const std::string& name, onConflict policy,
                           SkillImportResult& result) {
    if (!IsSkillName(name)) return base::Error("invalid skill directory name");
    const auto folder = files::Join(way.Source, name), destination = files::Join(way.Destination, name);
    TRY(validateImportSkill(folder, name));

    auto ownName = name;
    // lookUp doesn't follow links, so a link at the destination is refused below, even one that
    // leads to an identical skill.
    if (const auto installed = TRY(lookUp(destination), "inspect destination")) {
        if (!installed->IsFolder) return base::Error("destination exists but is not a regular directory");
        if (TRY(SameImportTree(folder, destination), "inspect existing destination")) {
            result.Existing.push_back(name);
            return {};
        }
        // Asked under either policy: a skill that an earlier import renamed is reported as
        // existing and not as a conflict.
        auto other = findNewName(way, name);
        if (other && other->Installed) {
            result.Existing.push_back(std::move(other->Name));
            return {};
        }
        if (policy == onConflict::Fail) return ErrImportConflict;
        // Here the lack of a free name comes out as an error. Under Fail the conflict has already
        // been returned instead.
        ownName = TRY(std::move(other)).Name;
    }
    TRY(install(way, name, ownName));
    result.Imported.push_back(ownName);
    if (ownName != name) result.Renamed[name] = ownName;

    // The skill is in place by now, so a missing record of its origin is worth a warning but
    // doesn't undo the import.
    if (const auto recorded = RecordSkillOrigin(ownName, way.Key); !recorded)
        base::log::Warn("could not record a skill's origin", {{"skill", ownName}, {"error", recorded.error()}});
    return {};
}

base::Result<std::vector<files::Entry>> entriesToImport(const route& way) {
    const auto step = fmt::format("inspect {} skills directory", way.Key);
    const auto info = TRY(lookUp(way.Source), step);
    // An agent that isn't there has nothing to import, which is no error: the result is an empty
    // one.
    if (!info) return {};
    if (info->IsLink) return base::Error("symlinks are not supported").Wrap(step);
    if (!info->IsFolder) return base::Error("not a directory").Wrap(step);
    return TRY(files::List(way.Source), fmt::format("read {} skills directory", way.Key));
}

}  // namespace

base::Result<SkillImportPreview> PreviewSkillImport(std::string_view source) {
    const auto way = TRY(resolve(source));
    SkillImportPreview preview{.Source = way.Key, .SourceDir = way.Source};
    const auto entries = files::List(way.Source);
    if (!entries && entries.error().Is(base::ErrNotExist)) return preview;
    if (!entries) return entries.error().Wrap(fmt::format("read {} skills directory", way.Key));

    preview.Available = true;
    for (const auto& entry : *entries) {
        // Folders without a SKILL.md are passed over silently here, while an import of everything
        // lists them as failures.
        if (!entry.IsFolder || !files::Exists(fmt::format("{}/{}/{}", way.Source, entry.Name, SkillFileName)))
            continue;
        SkillImportCandidate candidate{.Name = entry.Name};
        // judge may have filled in the description before it failed. That stays, and only the
        // status and its reason are set.
        if (const auto judged = judge(way, candidate); !judged) {
            candidate.Status = import_status::Invalid;
            candidate.Detail = judged.error().Text();
        }
        preview.Candidates.push_back(std::move(candidate));
    }
    return preview;
}

base::Result<std::vector<SkillImportPreview>> PreviewSkillImports() {
    std::vector<SkillImportPreview> previews;
    for (const auto& source : knownSources) previews.push_back(TRY(PreviewSkillImport(source.Key)));
    return previews;
}

base::Result<SkillImportResult> ImportSelectedSkills(std::string_view source,
                                                     const std::optional<std::vector<std::string>>& names) {
    const auto way = TRY(resolve(source));
    const auto entries = TRY(entriesToImport(way));
    // No list selects everything, an empty list nothing. A listed name that matches no entry is
    // ignored without a failure.
    auto isSelected = [&](const std::string& name) {
        return !names ||
               std::ranges::any_of(*names, [&](const auto& given) { return text::Trim(given) == name; });
    };

    SkillImportResult result{.Source = way.Key, .SourceDir = way.Source, .Destination = way.Destination};
    for (const auto& entry : entries) {
        // Starts as a success, so plain files and folders that were not selected add no failure.
        base::Result<> done;
        if (entry.IsLink)
            done = base::Error("symlinked skill directories are not supported");
        else if (entry.IsFolder && isSelected(entry.Name))
            done = importSkill(way, entry.Name, names ? onConflict::Rename : onConflict::Fail, result);
        if (!done) result.Failures.push_back({entry.Name, done.error()});
    }
    return result;
}

}  // namespace assistant
