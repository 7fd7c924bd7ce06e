#include "assistant/run/turn_record.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <thread>

#include "assistant/run/checkpoint_paths.h"
#include "assistant/run/file_states.h"
#include "assistant/run/git_news.h"
#include "assistant/run/named_files.h"
#include "assistant/settings/agent_folders.h"
#include "base/files/confined.h"
#include "base/files/folders.h"
#include "base/log.h"

namespace assistant::checkpoint {
namespace {

using Change = enum Classification::Change;

// Without a limit, "mv *.jpg 2026/" would wait for seconds.
constexpr std::uint64_t maxForCommands = 64 << 20;

std::string idAt(base::Time time) {
    return fmt::format("{}.{:03}", time.Utc().Format("%Y%m%d-%H%M%S"), time.UnixMillis() % 1000);
}

std::string inFolder(const std::string& folder, const std::string& path) {
    return path.starts_with('/') ? path : files::Join(folder, path);
}

}  // namespace

bool TurnRecord::IsCommand(const Classification& call) {
    return call.PathsOnlyTighten || (call.Network && call.Paths.empty());
}

TurnRecord::TurnRecord(std::string workspace, Checkpoint head)
    : workspace(std::move(workspace)), checkpoint(std::move(head)), room(maxForCommands) {
    checkpoint.ID = idAt(checkpoint.Created);
}

std::string TurnRecord::at(const std::string& key) const { return files::Join(workspace, key); }

bool TurnRecord::Before(const Classification& call, const std::string& folder) {
    const auto by = commands > 0 ? left_by::Unknown : left_by::Others;
    if (atWork++ == 0) settled = steps.size();
    if (IsCommand(call) && commands++ == 0) {
        began = base::Time::Now();
        heads.clear();
    }
    const auto places = placesOf(call, folder);
    for (const auto& place : places)
        if (const auto in = repositoryOf(place); IsCommand(call) && !heads.contains(in))
            heads[in] = GitHead(at(in));
    // Else "undo that" would mean the turn before. A hook has no text.
    checkpoint.HadCommands |= IsCommand(call) && (!call.Scope.empty() || !call.Shown.empty());
    hasMore |= checkpoint.HadCommands || (!IsCommand(call) && places.empty() && !call.Paths.empty());
    bool isKept = true;
    // Copying takes its time, and a person may save a file meanwhile.
    for (std::size_t tries = 0, known = SIZE_MAX; tries < 3 && known != steps.size(); tries++) {
        known = steps.size();
        isKept = true;
        for (const auto& place : places) isKept &= keep(place, by, IsCommand(call));
    }
    Save();
    if (IsCommand(call) && !commandsSince) {
        commandsSince = base::Time::Now();
        std::this_thread::sleep_for(ClockStep);  // whatever changes from now on has a later date
    }
    return isKept;
}

void TurnRecord::After(const Classification& call, const std::string& folder, const std::string& by) {
    if (atWork == 0 || (IsCommand(call) && commands == 0)) return;  // it was the turn's before
    const auto known = steps.size();
    auto places = placesOf(call, folder);
    const auto keyOf = [&](const std::vector<std::string>& paths, std::size_t i) {
        return KeyOf(workspace, inFolder(folder, paths.at(i)), FinalLink::Keep);
    };
    if (IsCommand(call)) {
        findMoves(places);
        places.merge(touched());
    }
    if (by == left_by::Tool && call.Change == Change::Moved && call.Paths.size() == 2) {
        const auto from = keyOf(call.Paths, 0), to = keyOf(call.Paths, 1);
        if (from && to) noteMove(*from, *to, by);
        if (to) places.erase(*to);
    }
    for (const auto& place : places) {
        if (!latest(place)) {
            // Moved there or away, or it was there and has not been named before.
            if (!IsCommand(call) || LastChange(at(place)) + ClockStep < began) continue;
            steps.push_back({.Path = place});  // nothing was there
        }
        see(place, by, MaxCopy);
    }
    if (by == left_by::Tool && call.Change == Change::Copied && steps.size() > known && !call.Sources.empty()) {
        const auto source = keyOf(call.Sources, 0);
        const auto* there = source ? latest(*source) : nullptr;
        // A copy of what the turn itself has written is its own, too.
        if (!there || there->By != left_by::Tool || !there->CopiedFrom.empty())
            steps.back().CopiedFrom = source ? *source : inFolder(folder, call.Sources[0]);
    }
    if (IsCommand(call)) {
        commands--;
        std::map<std::string, std::set<std::string>> changed;  // by the repository
        for (auto i = known; i < steps.size(); i++) {
            const auto in = repositoryOf(steps[i].Path);
            changed[in].insert(steps[i].Path.substr(in.size()));
        }
        for (const auto& [in, names] : changed)
            for (const auto& name : BroughtByGit(at(in), heads[in], names))
                for (auto i = known; i < steps.size(); i++)
                    if (steps[i].Path == in + name) steps[i].By = left_by::Others;
    }
    if (--atWork == 0) forgetUnchanged();
    Save();
}

// With the folders that are made for them.
std::set<std::string> TurnRecord::placesOf(const Classification& call, const std::string& folder) {
    auto paths = call.Paths;
    // What is moved is moved back, and needs no copy.
    if (call.Change == Change::Moved && !paths.empty()) paths.erase(paths.begin());
    std::set<std::string> keys;
    if (IsCommand(call)) {
        keys = touched();
        auto text = call;
        for (const auto& key : keys)
            if (!files::LStat(at(key))) text.Paths.push_back(at(key));  // perhaps under its name elsewhere
        paths = FilesNamedBy(text, folder);
    }
    for (const auto& path : paths) {
        for (const auto link : {FinalLink::Keep, FinalLink::Follow}) {
            if (link == FinalLink::Follow && call.Change == Change::TakenBack) continue;  // the link itself
            const auto key = KeyOf(workspace, inFolder(folder, path), link);
            if (!key) continue;
            keys.insert(*key);
            for (auto end = key->find('/'); end != key->npos; end = key->find('/', end + 1))
                if (const auto above = key->substr(0, end); latest(above) || !files::Exists(at(above)))
                    keys.insert(above);
        }
    }
    return keys;
}

// Its folder, counted from the workspace, with a slash. Empty: the workspace's own, if any.
std::string TurnRecord::repositoryOf(const std::string& key) const {
    for (auto end = key.rfind('/'); end != key.npos; end = key.rfind('/', end - 1))
        if (files::LStat(at(key.substr(0, end) + "/.git"))) return key.substr(0, end + 1);
    return "";
}

// Where the files are by now that the turn has to do with.
std::set<std::string> TurnRecord::touched() const {
    std::set<std::string> places;
    for (const auto& step : steps) {
        if (!step.MovedFrom.empty()) {
            std::set<std::string> now;
            for (const auto& place : places)
                now.insert(IsIn(step.MovedFrom, place) ? step.Path + place.substr(step.MovedFrom.size())
                                                       : place);
            places = std::move(now);
        }
        places.insert(step.Path);
    }
    return places;
}

CheckpointFile* TurnRecord::latest(std::string key) {
    const auto history = HistoryOf(steps, key, steps.size());
    return history.empty() ? nullptr : &steps[history[0]];
}

// What the file holds now, which becomes a step unless it is known.
CheckpointFile& TurnRecord::see(const std::string& key, const std::string& by, std::uint64_t most) {
    const auto now = base::Time::Now(), changed = LastChange(at(key));
    auto* known = latest(key);
    if (const auto date = dates.find(key); known && date != dates.end() && date->second == changed)
        return *known;
    dates.erase(key);
    if (!known || !Holds(at(key), *known)) {
        auto state = StateOf(at(key), most);
        state.Path = key;
        // What it had held before a command of the turn is not known. A move is no change.
        auto place = key;
        HistoryOf(steps, place, steps.size());
        const bool isNews = !known && place == key && commandsSince && changed > *commandsSince;
        state.By = isNews ? left_by::Unknown : by;
        known = &steps.emplace_back(std::move(state));
    }
    // A change in the same moment would leave no trace in the dates.
    if (!changed.IsZero() && changed + ClockStep < now) dates[key] = changed;
    return *known;
}

// Makes a copy, unless what is there can be given back without. False: it can't be given back.
bool TurnRecord::keep(const std::string& key, const std::string& by, bool forCommand) {
    const auto most = forCommand ? std::min(room, MaxCopy) : MaxCopy;
    auto& state = see(key, by, most);
    if (CanGiveBack(state) || IsFolder(state)) return true;
    // What a tool has brought there is still where it came from, as a rule.
    const auto isThere = [&] { return forCommand && files::LStat(inFolder(workspace, state.CopiedFrom)); };
    if (state.By == left_by::Tool && (state.CopiedFrom.empty() || isThere())) return true;
    const auto info = files::LStat(at(key));
    if (info && info->Size > most) return false;
    const auto copy = [&]() -> base::Result<> {
        const auto content = TRY(files::ReadRegular(at(key), most));
        state.SHA = HashBytes(content);
        const auto name = state.SHA + std::string(VeiledSuffix);
        const auto store = TRY(folder());
        if (!files::LStat(files::Join(store, name))) {
            TRY(WriteVeiled(store, name, content));
            if (forCommand) room -= content.size();
        }
        state.Stored = name;
        return {};
    };
    const auto copied = copy();
    if (!copied) base::log::Warn("not kept for the undo", {{"path", key}, {"error", copied.error().Text()}});
    return copied.has_value();
}

void TurnRecord::noteMove(const std::string& from, const std::string& to, const std::string& by) {
    // It has replaced what was there.
    if (const auto* there = latest(to); there && !there->SHA.empty()) steps.push_back({.Path = to, .By = by});
    auto moved = StateOf(at(to), 0);
    steps.push_back({.Path = to, .SHA = IsFolder(moved) ? moved.SHA : "", .By = by, .MovedFrom = from});
}

// By a command: what is gone, and there under another name.
void TurnRecord::findMoves(const std::set<std::string>& places) {
    std::vector<std::string> gone;
    for (const auto& place : places)
        if (!files::LStat(at(place)) && latest(place) && !latest(place)->SHA.empty()) gone.push_back(place);
    if (gone.empty()) return;
    std::map<std::string, CheckpointFile> there;
    for (const auto& place : places) there.emplace(place, StateOf(at(place), 0));
    for (const auto& from : gone) {
        const auto* was = latest(from);
        if (!was) continue;  // it was in a folder that has moved
        const auto isSame = [&](const auto& found) {
            const auto& [place, now] = found;
            if (IsFolder(*was) || IsFolder(now)) return was->SHA == now.SHA;
            if (was->Modified != now.Modified) return false;  // of thousands of files, few get further
            const auto* known = latest(place);
            return (!known || known->Modified != now.Modified) && Holds(at(place), *was);
        };
        const auto to = std::ranges::find_if(there, isSame);
        if (to == there.end()) continue;
        noteMove(from, to->first, left_by::Unknown);
        dates[to->first] = LastChange(at(to->first));  // it was read just now
    }
}

// What calls have only read, or left as it was, is no part of the turn.
void TurnRecord::forgetUnchanged() {
    std::set<std::string> unchanged;
    for (auto i = settled; i < steps.size(); i++) {
        const auto& step = steps[i];
        const bool isPart = std::ranges::any_of(steps, [&](const CheckpointFile& other) {
            return &other != &step &&
                   (other.Path == step.Path || (!other.MovedFrom.empty() && IsIn(other.MovedFrom, step.Path)));
        });
        // With a new mode, say, its content would later look like the command's work.
        const bool hasNewDate = commandsSince && LastChange(at(step.Path)) > *commandsSince;
        if (step.MovedFrom.empty() && !isPart && !hasNewDate) unchanged.insert(step.Path);
    }
    std::erase_if(steps, [&](const CheckpointFile& step) { return unchanged.contains(step.Path); });
}

base::Result<std::string> TurnRecord::Offer(const std::string& key, std::string_view content) {
    const auto extension = files::Extension(key);
    const auto name = files::Base(key);
    const auto stem = files::Join(TRY(folder()), name.substr(0, name.size() - extension.size()));
    const auto path = TRY(files::WriteUnderFreeName(stem, extension, content, 0600));
    hasMore = true;
    return path.substr(workspace.size() + 1);
}

// Another run that began in the same millisecond keeps its own: this one's id moves on then.
base::Result<std::string> TurnRecord::folder() {
    const auto store = TRY(StoreOf(workspace));
    // Made again, it would take the work that the person believes to be in the renamed one.
    if (!files::IsFolder(workspace)) return base::Error(workspace + " is no longer there");
    TRY(files::MakeFolders(store));
    KeepFromGit(store, "*\n");
    for (auto time = checkpoint.Created; !lock.IsOpen(); time = time + std::chrono::milliseconds(1)) {
        checkpoint.ID = idAt(time);
        const auto path = files::Join(store, checkpoint.ID);
        if (::mkdir(path.c_str(), 0755) == 0)
            lock = base::Descriptor(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        else if (errno != EEXIST)
            return base::Error::System("mkdir " + path, errno);
    }
    (void)::flock(lock.Number(), LOCK_EX);  // without it, the run is only listed before its end
    return files::Confined(store, checkpoint.ID);
}

// Of files that commands have named and left alone.
void TurnRecord::RemoveUnusedCopies() {
    const auto store = folder();
    for (const auto& copy : files::List(store.value_or("")).value_or(std::vector<files::Entry>{}))
        if (copy.Name.ends_with(VeiledSuffix) && copy.Name != RecordName &&
            std::ranges::find(steps, copy.Name, &CheckpointFile::Stored) == steps.end())
            (void)files::Remove(files::Join(*store, copy.Name));  // goes with the folder at the latest
}

bool TurnRecord::Save() {
    auto record = json::Write(checkpoint);
    if (record == saved || (saved.empty() && steps.empty() && !hasMore)) return true;
    const auto save = [&]() -> base::Result<> {
        const auto path = TRY(folder());
        record = json::Write(checkpoint);  // it may have another id by now
        return WriteVeiled(path, RecordName, record);
    };
    const auto done = save();
    if (done)
        saved = std::move(record);
    else
        base::log::Warn("no undo", {{"checkpoint", checkpoint.ID}, {"error", done.error().Text()}});
    return done.has_value();
}

}  // namespace assistant::checkpoint
