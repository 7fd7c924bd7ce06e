// Takes back what one run has done, its last step first: each step then finds its file where it had left it.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>

#include "assistant/run/checkpoint_paths.h"
#include "assistant/run/file_states.h"
#include "assistant/run/turn_record.h"
#include "base/files/file_lock.h"
#include "base/files/files.h"
#include "base/log.h"

namespace assistant {

using namespace checkpoint;

namespace {

using Change = enum Classification::Change;

base::Result<> giveDate(const std::string& path, base::Time time) {
    const auto since = time - base::Time::Unix(time.UnixSeconds());
    const timespec date{.tv_sec = time.UnixSeconds(), .tv_nsec = static_cast<long>(since.count())};
    const timespec dates[2] = {date, date};
    if (::utimensat(AT_FDCWD, path.c_str(), dates, 0) != 0) return base::Error::System("date " + path, errno);
    return {};
}

base::Result<std::string> copyOf(const std::string& folder, const CheckpointFile& state) {
    auto content = TRY(ReadFrom(folder, state.Stored));
    if (HashBytes(content) != state.SHA) return base::Error("the copy is damaged");
    return content;
}

base::Result<> putBack(const std::string& folder, const CheckpointFile& state, const std::string& target) {
    const auto there = files::LStat(target);
    const bool isFile = !state.SHA.empty() && !IsFolder(state) && state.LinkTo.empty();
    const auto content = isFile ? TRY(copyOf(folder, state)) : "";
    const bool isNew = !there || !there->IsRegular || !isFile;
    if (there && isNew) TRY(files::Remove(target));  // a folder only when it is empty
    if (state.SHA.empty()) return {};
    if (IsFolder(state)) return files::MakeFolders(target, state.Mode);
    TRY(files::MakeFolders(std::string(files::Folder(target))));
    if (!state.LinkTo.empty()) {
        if (::symlink(state.LinkTo.c_str(), target.c_str()) == 0) return {};
        return base::Error::System("link " + target, errno);
    }
    const mode_t mode = (state.Mode & 0777) != 0 ? state.Mode & 0777 : 0644;
    TRY(files::WriteAtomic(target, content, {.Mode = isNew ? mode : there->Mode}));
    // A file that was gone is the old one again. One that was changed gets a new date, or a build would not see
    // it.
    return there || !state.Modified ? base::Result<>() : giveDate(target, *state.Modified);
}

// Also where the disk ignores letter case. A link is not what it leads to: moved there, it would replace that.
bool isOneEntry(const std::string& one, const std::string& other) {
    struct ::stat first = {}, second = {};
    return ::lstat(one.c_str(), &first) == 0 && ::lstat(other.c_str(), &second) == 0 &&
           first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

bool isCopyOf(const std::string& one, const std::string& other) {
    const auto first = files::LStat(one), second = files::LStat(other);
    if (!first || !second || !first->IsRegular || !second->IsRegular || first->Size != second->Size)
        return false;
    std::ifstream a(one, std::ios::binary), b(other, std::ios::binary);
    std::string left(1 << 16, '\0'), right = left;
    while (a && b) {
        a.read(left.data(), static_cast<std::streamsize>(left.size()));
        b.read(right.data(), static_cast<std::streamsize>(right.size()));
        if (left != right) return false;
    }
    return a.eof() && b.eof();
}

}  // namespace

class CheckpointStore::restoring {
public:
    // What it does is noted in `run`, like the work of any tool.
    restoring(TurnRecord& run, const std::string& workspace, std::vector<CheckpointFile> steps,
              std::string copies, bool force)
        : run(run), workspace(workspace), steps(std::move(steps)), copies(std::move(copies)), force(force) {}

    RestoreResult Run();

private:
    using list = std::vector<std::string> RestoreResult::*;
    struct line {
        std::string Path;
        list In;
    };
    using states = std::vector<const CheckpointFile*>;  // of one file, newest first

    void takeBack(const states& file);
    base::Result<> replace(const std::string& path, const CheckpointFile& newest, const CheckpointFile& to);
    void takeBackMove(const CheckpointFile& move);
    void moveBack(const CheckpointFile& move);

    std::string at(const std::string& path) const { return files::Join(workspace, path); }
    std::size_t indexOf(const CheckpointFile& step) const { return &step - steps.data(); }
    bool isElsewhere(const CheckpointFile& state, const std::string& target) const;
    bool isBlocked(const std::string& path) const;
    base::Result<> offer(const std::string& path, const base::Result<std::string>& content);
    void tell(const std::string& path, list in);
    void fail(const std::string& path, const base::Error& error);

    TurnRecord& run;
    const std::string& workspace;
    const std::vector<CheckpointFile> steps;
    const std::string copies;  // the folder with those of the steps
    const bool force;

    std::vector<std::string> blocked;  // with something there that the earlier steps know nothing of
    std::set<std::string> offered;     // contents
    std::set<std::string> remade;      // folders
    std::vector<line> lines;
    RestoreResult out;
};

RestoreResult CheckpointStore::restoring::Run() {
    // By the first step of each. Whatever came later is taken back by then, also where a copy came from.
    std::map<std::size_t, states> files;
    std::set<std::size_t> known;
    for (auto i = steps.size(); i-- > 0;) {
        if (!steps[i].MovedFrom.empty() || known.contains(i)) continue;
        auto path = steps[i].Path;
        const auto history = HistoryOf(steps, path, i + 1);
        known.insert(history.begin(), history.end());
        for (const auto state : history) files[history.back()].push_back(&steps[state]);
    }
    for (auto i = steps.size(); i-- > 0;) {
        if (!steps[i].MovedFrom.empty())
            takeBackMove(steps[i]);
        else if (const auto file = files.find(i); file != files.end())
            takeBack(file->second);
    }
    for (auto told = lines.rbegin(); told != lines.rend(); told++) (out.*told->In).push_back(told->Path);
    return std::move(out);
}

void CheckpointStore::restoring::takeBack(const states& file) {
    const auto &newest = *file.front(), &oldest = *file.back();
    auto path = oldest.Path, first = path;
    HistoryOf(steps, first, indexOf(oldest));
    // Somebody has moved it back, or an undo.
    if (!newest.SHA.empty() && !files::LStat(at(path)) && files::LStat(at(first))) path = first;
    const auto target = TargetOf(workspace, path);
    if (!target) return tell(path, &RestoreResult::Skipped);
    const bool isThere = files::LStat(*target).has_value();
    // Nobody writes between the look and the change.
    const auto lock = isThere ? std::optional(base::FolderLock::TakeFor(*target)) : std::nullopt;

    std::size_t goal = 0;
    while (goal + 1 < file.size() && (force || file[goal]->By != left_by::Others)) goal++;
    // Only what file tools have made is removed, and never the last one of anything.
    const auto* made = goal > 0 && file[goal]->SHA.empty() ? file[goal - 1] : nullptr;
    if (made && !isElsewhere(*made, *target) && (isThere || made->By == left_by::Tool)) goal--;
    const auto& to = *file[goal];

    const bool isBack = Holds(*target, to);
    const bool isFree =
        !isBlocked(path) && (force ? !to.SHA.empty() || made : !isThere || Holds(*target, newest));
    const bool goesBack = isBack || (isFree && CanGiveBack(to));
    for (std::size_t i = 0; i < file.size(); i++) {
        const bool isLost =
            i < goal ? !isElsewhere(*file[i], *target) : file[i]->By == left_by::Unknown || isBlocked(path);
        if (!isLost || (goesBack && file[i]->SHA == to.SHA)) continue;
        if (const auto told = offer(path, copyOf(copies, *file[i])); !told) return fail(path, told.error());
    }
    if (!goesBack) return tell(path, isFree ? &RestoreResult::NotKept : &RestoreResult::Skipped);
    if (!isBack) {
        const auto done = replace(path, newest, to);
        if (!done && IsFolder(newest) && to.SHA.empty()) return;  // others have put something there
        if (!done) return fail(path, done.error());
    }
    const bool isOnlyOne = to.By == left_by::Tool && TargetOf(workspace, to.CopiedFrom);
    if (isOnlyOne && !files::LStat(at(to.CopiedFrom)))  // the first one has been deleted since
        return moveBack({.Path = path, .MovedFrom = to.CopiedFrom});
    if (to.By == left_by::Tool)
        tell(path, &RestoreResult::NotKept);
    else if (to.SHA != oldest.SHA || oldest.By == left_by::Unknown)
        tell(path, isBack ? &RestoreResult::Skipped : &RestoreResult::Partly);
    else if (!isBack && !IsFolder(newest))
        tell(path, to.SHA.empty() ? &RestoreResult::Deleted : &RestoreResult::Restored);
}

base::Result<> CheckpointStore::restoring::replace(const std::string& path, const CheckpointFile& newest,
                                                   const CheckpointFile& to) {
    const auto there = files::LStat(at(path));
    const bool isOwn = there && Holds(at(path), newest) && isElsewhere(newest, at(path));
    const Classification change{.Paths = {path}, .Change = Change::TakenBack};
    const bool isKept = run.Before(change, workspace) || (isOwn && !newest.CopiedFrom.empty());
    const auto act = [&]() -> base::Result<> {
        if (!isKept && there && there->Size > MaxCopy) return base::Error(files::ErrTooLarge);
        if (!isKept) return base::Error("what is there now can't be copied first");
        if (there && !isOwn) TRY(offer(path, files::ReadRegular(at(path), MaxCopy)));
        TRY(putBack(copies, to, at(path)));
        if (IsFolder(to)) remade.insert(StateOf(at(path)).SHA);
        return {};
    };
    auto done = act();
    run.After(change, workspace, done ? left_by::Tool : left_by::Others);
    if (!done) (void)offer(path, copyOf(copies, to));
    return done;
}

// With whatever it holds by now: nothing is lost by that.
void CheckpointStore::restoring::takeBackMove(const CheckpointFile& move) {
    const auto target = TargetOf(workspace, move.Path), source = TargetOf(workspace, move.MovedFrom);
    if (!target || !source) return tell(move.Path, &RestoreResult::Skipped);
    const auto now = StateOf(*target, 0);
    const bool isBack = files::LStat(*source).has_value();
    if (isBlocked(move.Path)) {
        blocked.push_back(move.MovedFrom);
    } else if (now.SHA.empty()) {
        // What the run has removed since is told when its first state is reached.
        auto first = move.Path;
        if (!isBack && HistoryOf(steps, first, indexOf(move) + 1).empty())
            tell(move.Path, &RestoreResult::Skipped);
    } else if (!move.SHA.empty() && now.SHA != move.SHA && !remade.contains(now.SHA)) {
        tell(move.Path, &RestoreResult::Skipped);
    } else if (isBack && !isOneEntry(*target, *source) && StateOf(*source).Stored != EmptyFolder) {
        tell(move.Path, &RestoreResult::Stayed);
        blocked.insert(blocked.end(), {move.Path, move.MovedFrom});
    } else {
        moveBack(move);
    }
}

void CheckpointStore::restoring::moveBack(const CheckpointFile& move) {
    const auto &place = move.Path, &to = move.MovedFrom;
    const Classification change{.Paths = {place, to}, .Change = Change::Moved};
    run.Before(change, workspace);
    (void)::rmdir(at(to).c_str());  // an empty folder is in nobody's way
    auto moved = files::MakeFolders(std::string(files::Folder(at(to))));
    if (moved) moved = files::Rename(at(place), at(to));
    run.After(change, workspace, moved ? left_by::Tool : left_by::Others);
    if (!moved) {
        blocked.insert(blocked.end(), {place, to});
        return fail(place, moved.error());
    }
    // What was said of the file, or of what is in the folder, is said of it where it is now.
    std::erase_if(lines, [&](const line& told) { return IsIn(to, told.Path); });  // of what was there before
    const auto follow = [&](std::string& path) {
        if (IsIn(place, path)) path = to + path.substr(place.size());
    };
    for (auto& told : lines) follow(told.Path);
    for (auto& copy : out.Copies) follow(copy.first);
    for (auto& path : blocked) follow(path);
    if (std::ranges::find(lines, to, &line::Path) == lines.end()) tell(to, &RestoreResult::Restored);
}

// Whether nothing is lost with that content: the run's tools have written it, or have it from where it still
// is, or will be.
bool CheckpointStore::restoring::isElsewhere(const CheckpointFile& state, const std::string& target) const {
    if (state.By != left_by::Tool || state.CopiedFrom.empty()) return state.By == left_by::Tool;
    auto from = state.CopiedFrom;
    const auto source = from.starts_with('/') ? from : at(from);
    const auto known = HistoryOf(steps, from, indexOf(state));
    const auto* origin = known.empty() ? nullptr : &steps[known[0]];
    if (origin && origin->SHA == state.SHA &&
        (origin->By == left_by::Tool ? isElsewhere(*origin, target) : CanGiveBack(*origin)))
        return true;
    // By a folder that is a link by now, both names may lead to the only one.
    std::error_code unknown;
    if (std::filesystem::equivalent(source, target, unknown)) return false;
    return Holds(source, state) || (Holds(target, state) && isCopyOf(target, source));
}

bool CheckpointStore::restoring::isBlocked(const std::string& path) const {
    return std::ranges::any_of(blocked, [&](const std::string& place) { return IsIn(place, path); });
}

base::Result<> CheckpointStore::restoring::offer(const std::string& path,
                                                 const base::Result<std::string>& content) {
    if (content && offered.insert(HashBytes(*content)).second)
        out.Copies.emplace_back(path, TRY(run.Offer(path, *content)));
    return {};
}

// A file is in one list. What stayed is skipped for that reason.
void CheckpointStore::restoring::tell(const std::string& path, list in) {
    const auto known = std::ranges::find(lines, path, &line::Path);
    if (known == lines.end())
        lines.push_back({path, in});
    else if (in != &RestoreResult::Skipped || known->In != &RestoreResult::Stayed)
        known->In = in;
}

void CheckpointStore::restoring::fail(const std::string& path, const base::Error& error) {
    if (error.Is(files::ErrTooLarge)) return tell(path, &RestoreResult::NotKept);
    base::log::Warn("not restored", {{"path", path}, {"error", error.Text()}});
    if (out.Failure.empty()) out.Failure = error.Text();
    tell(path, &RestoreResult::Failed);
}

base::Result<RestoreResult> CheckpointStore::Restore(std::string_view id, bool force) {
    std::lock_guard lock(mutex);
    auto checkpoint = TRY(findLocked(id));
    const auto copies = files::Join(TRY(StoreOf(workspace)), checkpoint.ID);
    const bool isInRun = run != nullptr;
    if (!isInRun) beginLocked("", "undo of " + checkpoint.ID, false);
    auto done = restoring(*run, workspace, std::move(checkpoint.Files), copies, force).Run();
    done.HadCommands = checkpoint.HadCommands;
    if (!isInRun) finishLocked();
    return done;
}

}  // namespace assistant
