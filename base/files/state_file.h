// JSON files in which a program keeps its own state, while other copies of it may do so too. Begin with
// ChangeState. Not for files that people edit: a slip of theirs is to be told, not set aside.
#pragma once
#include <string>

#include "base/files/file_lock.h"
#include "base/files/files.h"
#include "base/json/json.h"

namespace base::files {

// Makes room for a new file, and keeps the one that can't be decoded as PATH.corrupt. Logs a warning.
Result<> SetAside(const std::string& path, const Error& why);

// For who holds the folder's lock. A missing file is an empty State, and so is one that had to be set aside.
template <typename State>
Result<State> ReadStateLocked(const std::string& path) {
    const auto text = ReadRegular(path);
    if (!text && text.error().Is(ErrNotExist)) return State{};
    if (!text) return text.error();
    auto state = json::Read<State>(*text);
    if (state) return state;
    TRY(SetAside(path, state.error()));
    return State{};
}

// The same with the lock, without which another program's fresh file could be the one that is set aside.
template <typename State>
Result<State> ReadState(const std::string& path) {
    if (const auto info = Stat(path); !info && info.error().Is(ErrNotExist)) return State{};
    const auto held = TRY(FolderLock::TakeFor(path));
    return ReadStateLocked<State>(path);
}

// Reads, calls change(State&) and writes, with nobody else in between. Gives what the file holds then.
template <typename State, typename Change>
Result<State> ChangeState(const std::string& path, const WriteOptions& options, Change change) {
    const auto held = TRY(FolderLock::TakeFor(path, options.FolderMode));
    auto state = TRY(ReadStateLocked<State>(path));
    change(state);
    TRY(WriteAtomic(path, json::Write(state, {.Indent = 2}), options));
    return state;
}

}  // namespace base::files
