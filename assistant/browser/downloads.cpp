/*
 * Follows downloads by the browser's events and moves finished files out of the staging folder.
 * Begin adds an entry, Progress updates it until it returns true, and then the caller runs Save
 * and sets the last state by End, for neither Progress nor Save marks a download as completed. The
 * mutex guards the list, but isn't held while a file moves.
 */
#include "assistant/browser/downloads.h"

#include <algorithm>
#include <filesystem>

#include "assistant/browser/devtools/values.h"
#include "base/files/folders.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;

constexpr std::size_t mostKept = 200;

// The name is a stranger's: no path, nothing hidden, nothing that can't be seen.
std::string cleanName(std::string name) {
    // Works on bytes: letters beyond ASCII pass unchanged, and "a/b.txt" becomes "a_b.txt".
    for (char& c : name)
        if (c == '/' || c == '\\' || c == ':' || static_cast<unsigned char>(c) < 0x20 || c == 0x7f) c = '_';
    // ".profile" becomes "profile", and ".." becomes empty, which gives "download" below.
    const auto trimmed = text::TrimAny(name, ". ");
    const auto extension = text::CutBytes(files::Extension(trimmed), 20);
    // The stem ends where the whole extension starts, even if that was cut to 20 bytes. Both
    // together have at most 200.
    const auto stem = text::CutBytes(trimmed.substr(0, trimmed.size() - files::Extension(trimmed).size()), 180);
    return trimmed.empty() ? "download" : std::string(stem) + std::string(extension);
}

base::Result<std::string> moveToFreeName(const std::string& from, const std::string& folder,
                                         const std::string& name) {
    TRY(files::MakeFolders(folder));
    const auto extension = files::Extension(name);
    const auto stem = files::Join(folder, name.substr(0, name.size() - extension.size()));
    // Creates an empty file, which holds the name until the download takes its place.
    const auto path = TRY(files::WriteUnderFreeName(stem, extension, ""));
    if (files::Rename(from, path)) return path;

    std::error_code failure;  // the folders lie on two disks
    // Overwriting is needed because the empty file is already there.
    std::filesystem::copy_file(from, path, std::filesystem::copy_options::overwrite_existing, failure);
    (void)files::Remove(failure ? path : from);  // only a leftover
    if (failure) return base::Error::System("save " + path, failure.value());
    return path;
}

}  // namespace

Download* DownloadList::findLocked(const std::string& guid) {
    // The pointer leads into the vector: it holds only under the same lock, and until an entry is
    // added or erased.
    const auto found = std::ranges::find(downloads, guid, &Download::GUID);
    return found == downloads.end() ? nullptr : &*found;
}

void DownloadList::Begin(const json::Value& event, const std::string& tab, const std::string& context) {
    std::lock_guard lock(mutex);
    downloads.push_back({.GUID = TextAt(event, "guid"),
                         .URL = std::string(text::CutRunes(TextAt(event, "url"), 2000)),
                         .Name = cleanName(TextAt(event, "suggestedFilename")),
                         .State = "inProgress",
                         .Tab = tab,
                         .Started = base::Time::Now(),
                         .Context = context});
    // New entries go to the end, so the first is the oldest.
    if (downloads.size() > mostKept) downloads.erase(downloads.begin());
}

bool DownloadList::Progress(const json::Value& event) {
    std::lock_guard lock(mutex);
    auto* download = findLocked(TextAt(event, "guid"));
    if (!download) return false;
    download->Received = static_cast<std::int64_t>(NumberAt(event, "receivedBytes"));
    download->Total = static_cast<std::int64_t>(NumberAt(event, "totalBytes"));
    if (TextAt(event, "state") == "canceled") download->State = "canceled";
    return TextAt(event, "state") == "completed";
}

base::Result<Download> DownloadList::Save(const std::string& guid) {
    std::unique_lock lock(mutex);
    const auto name = findLocked(guid) ? findLocked(guid)->Name : "download";
    // Copying to another disk may take long, and events must still get in. The entry may move or
    // vanish meanwhile, so it is looked up again afterwards.
    lock.unlock();
    const auto path = moveToFreeName(files::Join(Staging, guid), folder, name);
    lock.lock();
    Download forgotten;
    // If the entry was dropped, the caller still gets the path and name, in a Download that is
    // otherwise blank.
    auto& download = findLocked(guid) ? *findLocked(guid) : forgotten;
    if (!path) return path.error().Wrap("the download of " + name + " could not be saved");
    download.Path = *path;
    // The free name may differ from the one that was asked for.
    download.Name = files::Base(*path);
    return download;
}

void DownloadList::End(const std::string& guid, std::string_view state) {
    std::lock_guard lock(mutex);
    if (auto* download = findLocked(guid)) download->State = state;
}

void DownloadList::CancelUnfinished() {
    std::lock_guard lock(mutex);
    for (auto& download : downloads)
        if (download.State == "inProgress") download.State = "canceled";
}

std::vector<Download> DownloadList::Newest() const {
    std::lock_guard lock(mutex);
    return {downloads.rbegin(), downloads.rend()};
}

}  // namespace browser
