// Takes back what one run has done, its last step first: what was changed after a move is where the move had
// put it.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <fstream>
#include <span>

#include "assistant/run/checkpoint_paths.h"
#include "base/files/file_lock.h"
#include "base/text.h"

namespace assistant {

using namespace checkpoint;

namespace {

base::Result<> linkBack(const std::string& to, const std::string& target) {
    if (files::LStat(target)) TRY(files::Remove(target));
    TRY(files::MakeFolders(std::string(files::Folder(target))));
    if (::symlink(to.c_str(), target.c_str()) != 0) return base::Error::System("link " + target, errno);
    return {};
}

base::Result<> writeBack(const std::string& folder, const CheckpointFile& file, const std::string& target) {
    if (!file.LinkTo.empty()) return linkBack(file.LinkTo, target);
    auto content = TRY(ReadFrom(folder, file.Stored, MaxCopy));
    if (file.Stored.ends_with(KeptSuffix)) content = Inverted(std::move(content));
    if (!file.SHA.empty() && HashBytes(content) != file.SHA) return base::Error("the copy is damaged");
    // Written to, it would change what it leads to.
    if (!ReadLink(target).empty()) TRY(files::Remove(target));
    const auto there = files::Stat(target);
    if (there && !there->IsRegular) return base::Error("not a regular file");
    const mode_t mode = (file.Mode & 0777) != 0 ? file.Mode & 0777 : 0644;
    TRY(files::WriteAtomic(target, content, {.Mode = there ? there->Mode : mode}));
    // A file that was gone is the old one again. One that was changed gets a new date, or a build would not see
    // it.
    if (there || !file.Modified) return {};
    const auto since = *file.Modified - base::Time::Unix(file.Modified->UnixSeconds());
    const timespec date{.tv_sec = file.Modified->UnixSeconds(), .tv_nsec = static_cast<long>(since.count())};
    const timespec dates[2] = {date, date};
    if (::utimensat(AT_FDCWD, target.c_str(), dates, 0) != 0)
        return base::Error::System("date " + target, errno);
    return {};
}

// Also where the disk ignores letter case. A link is not what it leads to: moved there, it would replace that.
bool isOneEntry(const std::string& one, const std::string& other) {
    struct ::stat first = {}, second = {};
    return ::lstat(one.c_str(), &first) == 0 && ::lstat(other.c_str(), &second) == 0 &&
           first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

bool isCopyOf(const std::string& one, const std::string& other) {
    // By a folder that is a link by now, both names may lead to the only one.
    std::error_code unknown;
    if (std::filesystem::equivalent(one, other, unknown)) return false;
    const auto first = files::LStat(one), second = files::LStat(other);
    if (!first || !second || !first->IsRegular || !second->IsRegular || first->Size != second->Size)
        return false;
    std::ifstream a(one, std::ios::binary), b(other, std::ios::binary);
    std::string left(1 << 16, '\0'), right(1 << 16, '\0');
    for (auto rest = first->Size; rest > 0;) {
        const auto count = std::min<std::uint64_t>(rest, left.size());
        if (!a.read(left.data(), static_cast<std::streamsize>(count))) return false;
        if (!b.read(right.data(), static_cast<std::streamsize>(count))) return false;
        if (std::string_view(left).substr(0, count) != std::string_view(right).substr(0, count)) return false;
        rest -= count;
    }
    return true;
}

using paths = std::vector<std::string>;

void add(paths& list, const std::string& path) {
    if (std::ranges::find(list, path) == list.end()) list.push_back(path);
}

}  // namespace

class CheckpointStore::restoring {
public:
    // The store's mutex is held.
    restoring(CheckpointStore& store, const Checkpoint& checkpoint, std::string copies, bool force)
        : store(store),
          checkpoint(checkpoint),
          copies(std::move(copies)),
          force(force),
          // Before it has a folder, its id may still be an older one's.
          ownRun(store.current && store.hasFolder && store.current->ID == checkpoint.ID) {}

    RestoreResult Run();

private:
    // Each tells whether nothing is left of the step.
    bool takeBack(const CheckpointFile& file);
    bool takeBackContent(const CheckpointFile& file, const std::string& target);
    bool takeBackMove(const CheckpointFile& file, const std::string& target, const std::string& source);
    bool takeBackCopy(const CheckpointFile& file, const std::string& target, const std::string& source);
    bool moveTo(const CheckpointFile& file, const std::string& target, const std::string& source);

    bool wasBroughtThere(const CheckpointFile& file, const std::string& place) const;
    void note(const std::string& key, bool wasMade) const;
    bool leave(paths& list, const CheckpointFile& file);
    bool fail(const CheckpointFile& file, const base::Error& error);
    std::array<paths*, 8> lists() {
        return {&out.Restored, &out.Deleted, &out.Skipped, &out.NotKept,
                &out.Failed,   &out.Partly,  &out.Stayed,  &out.OfCommands};
    }
    void removeNewFolders(const CheckpointFile& file) const;

    CheckpointStore& store;
    const Checkpoint& checkpoint;
    const std::string copies;
    const bool force, ownRun;
    paths blocked;  // where a later step could not be taken back
    RestoreResult out;
};

RestoreResult CheckpointStore::restoring::Run() {
    for (auto i = checkpoint.Files.size(); i-- > 0;) {
        const bool undone = takeBack(checkpoint.Files[i]);
        // What the run has itself undone is no longer its work.
        if (undone && ownRun)
            store.current->Files.erase(store.current->Files.begin() + static_cast<std::ptrdiff_t>(i));
    }
    if (store.current) WarnIfFailed(store.hasFolder ? store.saveLocked() : base::Result<>(), checkpoint.ID);
    for (const auto& path : out.Skipped)
        if (std::erase(out.Restored, path) > 0) out.Partly.push_back(path);
    for (const auto* list : {&out.Failed, &out.OfCommands})
        for (const auto& path : *list) std::erase(out.Restored, path);
    // What the run had made and then moved was back in its first place only until it was removed there.
    std::erase_if(out.Restored,
                  [&](const auto& path) { return !files::LStat(files::Join(store.workspace, path)); });
    for (const auto& path : out.Partly) std::erase(out.Skipped, path);
    for (auto* list : lists()) std::ranges::reverse(*list);
    return std::move(out);
}

bool CheckpointStore::restoring::takeBack(const CheckpointFile& file) {
    const auto& from = file.MovedFrom.empty() ? file.CopiedFrom : file.MovedFrom;
    const bool isBlocked =
        std::ranges::any_of(blocked, [&](const std::string& place) { return IsIn(place, file.Path); });
    if (isBlocked) {
        if (!file.MovedFrom.empty()) blocked.push_back(file.MovedFrom);
        return false;
    }
    if (from.empty()) {
        const auto target = TargetOf(store.workspace, file.Path);
        if (!target || file.TooLarge) return leave(target ? out.NotKept : out.Skipped, file);
        return takeBackContent(file, *target);
    }
    const auto target = TargetOf(store.workspace, file.Path);
    const auto source = TargetOf(store.workspace, from);
    if (!target || !source) return leave(out.Skipped, file);
    return file.MovedFrom.empty() ? takeBackCopy(file, *target, *source) : takeBackMove(file, *target, *source);
}

bool CheckpointStore::restoring::takeBackContent(const CheckpointFile& file, const std::string& target) {
    const bool created = file.Stored.empty() && file.LinkTo.empty();
    const auto there = files::LStat(target);
    if (!there && (created || (!file.AfterSHA.empty() && wasBroughtThere(file, file.Path)))) {
        removeNewFolders(file);
        return true;
    }
    // Nobody writes between the look and the change.
    const auto lock = there ? std::optional(base::FolderLock::TakeFor(target)) : std::nullopt;
    if (!created && !file.SHA.empty() && HashFile(target) == file.SHA) return true;
    // It would be gone without a copy. Earlier versions also call "created" what a run had only moved there.
    if (created && there && there->IsRegular && there->Size > MaxCopy && !isCopyOf(target, file.FromOutside))
        return leave(out.NotKept, file);
    // Nor is the invoice removed that was copied in from the downloads and then deleted there.
    const bool isGoneThere = !file.FromOutside.empty() && !files::LStat(file.FromOutside);
    if (created && there && isGoneThere) return leave(out.NotKept, file);
    const bool changed = ChangedSince(file, target);
    // Even when forced, the only copy of somebody else's work is not thrown away: a run that takes back its own
    // steps keeps none.
    if (changed && (!force || ownRun || there->Size > MaxCopy)) return leave(out.Skipped, file);

    const auto key = KeyOf(store.workspace, target, FinalLink::Keep);
    // What comes back is only noted where a run had made it: to undo that removes it.
    const bool records = store.current && !ownRun && key && there;
    const bool mayBeOnlyOne = file.ByCommand || (ownRun && isGoneThere);
    if (mayBeOnlyOne && there && there->IsRegular && store.current && key) {
        auto copy = store.copyLocked(*key);
        if (!copy) return fail(file, copy.error());
        out.Copies.emplace(file.Path, *std::move(copy));
    }
    const bool isKept = !records || store.recordLocked(*key);
    if (changed && !isKept) return fail(file, base::Error("what is there now can't be copied first"));
    auto newFolder = there ? "" : MissingFolder(store.workspace, file.Path);
    const auto done = created ? files::Remove(target) : writeBack(copies, file, target);
    if (!done) return fail(file, done.error());
    if (records)
        note(*key, created && !changed);
    else if (store.current && !ownRun && key)
        store.noteLocked(*key);  // where a later step, taken back before, had its own there
    if (store.current && !ownRun && key && !there && file.WasMade)
        store.noteStepLocked({.Path = *key, .AfterSHA = HashFile(target), .NewFolder = std::move(newFolder)});
    if (created) removeNewFolders(file);
    add(created ? out.Deleted : file.AfterCommand ? out.OfCommands : out.Restored, file.Path);
    return true;
}

// By an earlier step, which has been taken back before: the file is gone with that.
bool CheckpointStore::restoring::wasBroughtThere(const CheckpointFile& file, const std::string& place) const {
    const std::span earlier(checkpoint.Files.data(), &file);
    return std::ranges::any_of(earlier, [&](const CheckpointFile& step) {
        return !(step.MovedFrom + step.CopiedFrom).empty() && IsIn(step.Path, place);
    });
}

// With whatever it holds by now: nothing is lost by that.
bool CheckpointStore::restoring::takeBackMove(const CheckpointFile& file, const std::string& target,
                                              const std::string& source) {
    const bool isThere = files::LStat(target).has_value(), isBack = files::LStat(source).has_value();
    if (!isThere) return isBack || wasBroughtThere(file, file.MovedFrom) || leave(out.Skipped, file);
    if (!file.AfterSHA.empty() && FolderMark(target) != file.AfterSHA) return leave(out.Skipped, file);
    const bool isFree = !isBack || isOneEntry(target, source) ||
                        ::rmdir(source.c_str()) == 0;  // an empty folder is in nobody's way
    return isFree ? moveTo(file, target, source) : leave(out.Stayed, file);
}

void CheckpointStore::restoring::note(const std::string& key, bool wasMade) const {
    store.noteLocked(key);
    if (auto* step = store.latestLocked(key)) step->WasMade = wasMade;
}

bool CheckpointStore::restoring::takeBackCopy(const CheckpointFile& file, const std::string& target,
                                              const std::string& source) {
    if (!files::LStat(target)) return true;
    // The first one has been deleted since, and this may be the only one left.
    if (!files::LStat(source)) {
        if (!moveTo(file, target, source)) return false;
        for (auto* list : {&out.Skipped, &out.NotKept}) std::erase(*list, file.CopiedFrom);
        std::erase(blocked, file.CopiedFrom);
        return true;
    }
    if (!isCopyOf(target, source)) return leave(out.Stayed, file);
    // Noted: to undo this may change the first one.
    const bool records = store.current && !ownRun;
    if (records) store.recordLocked(file.Path);
    if (const auto removed = files::Remove(target); !removed) return fail(file, removed.error());
    if (records) note(file.Path, true);
    removeNewFolders(file);
    add(out.Deleted, file.Path);
    return true;
}

bool CheckpointStore::restoring::moveTo(const CheckpointFile& file, const std::string& target,
                                        const std::string& source) {
    const auto& from = file.MovedFrom.empty() ? file.CopiedFrom : file.MovedFrom;
    auto newFolder = MissingFolder(store.workspace, from);
    auto moved = files::MakeFolders(std::string(files::Folder(source)));
    if (moved) moved = files::Rename(target, source);
    if (!moved) return fail(file, moved.error());
    if (store.current && !ownRun)
        store.noteStepLocked({.Path = from, .MovedFrom = file.Path, .NewFolder = std::move(newFolder)});
    removeNewFolders(file);

    // What was said of the file, or of what is in the folder, is said of it where it is now.
    for (auto* list : lists()) {
        paths now;
        for (const auto& path : *list)
            add(now, IsIn(file.Path, path) ? from + path.substr(file.Path.size()) : path);
        *list = std::move(now);
    }
    add(out.Restored, from);
    return true;
}

// The earlier steps have to do with a file that is no longer, or not yet again, in its place.
bool CheckpointStore::restoring::leave(paths& list, const CheckpointFile& file) {
    add(list, file.Path);
    blocked.push_back(file.Path);
    if (!file.MovedFrom.empty()) blocked.push_back(file.MovedFrom);
    return false;
}

bool CheckpointStore::restoring::fail(const CheckpointFile& file, const base::Error& error) {
    WarnIfFailed(error, file.Path);
    if (out.Failure.empty()) out.Failure = error.Text();
    return leave(out.Failed, file);
}

void CheckpointStore::restoring::removeNewFolders(const CheckpointFile& file) const {
    for (std::string folder(files::Folder(file.Path)); IsIn(file.NewFolder, folder);
         folder = files::Folder(folder))
        if (::rmdir(files::Join(store.workspace, folder).c_str()) != 0)
            return;  // others have put something there
}

base::Result<RestoreResult> CheckpointStore::Restore(std::string_view id, bool force) {
    std::lock_guard lock(mutex);
    const auto checkpoint = TRY(findLocked(id));
    return restoring(*this, checkpoint, files::Join(TRY(StoreOf(workspace)), checkpoint.ID), force).Run();
}

}  // namespace assistant
