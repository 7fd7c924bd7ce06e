/*
 * Counts the runs of each chat and keeps the marker file in step with the counts. Begin and
 * WhileIdle shut each other out: a chat with a run refuses the change, and a chat under change
 * lets Begin wait. The lock is free during the change itself, so other chats go on.
 */
#include "desktop/ui/runs/registry.h"

#include "base/files/files.h"
#include "base/text.h"

namespace ui {

std::vector<std::string> RunRegistry::Track(std::string path) {
    std::lock_guard lock(mu);
    marker = std::move(path);
    // Read before the write below, which removes the file when there are no runs yet.
    const auto left = files::Read(marker).value_or("");
    writeMarkerLocked();
    const auto ids = text::Words(left);
    return {ids.begin(), ids.end()};
}

base::Hold RunRegistry::Begin(const std::string& chatID) {
    if (chatID.empty()) return {};
    std::unique_lock lock(mu);
    changed.wait(lock, [&] { return !changing.contains(chatID); });
    runs[chatID]++;
    writeMarkerLocked();
    return base::Hold([this, chatID] {
        std::lock_guard lock(mu);
        // Erased at 0, because Running and WhileIdle ask whether there is an entry, not how high
        // it counts.
        if (--runs[chatID] == 0) runs.erase(chatID);
        writeMarkerLocked();
    });
}

bool RunRegistry::Running(const std::string& chatID) const {
    std::lock_guard lock(mu);
    return runs.contains(chatID);
}

std::vector<std::string> RunRegistry::IDs() const {
    std::lock_guard lock(mu);
    std::vector<std::string> ids;
    for (const auto& [id, count] : runs) ids.push_back(id);
    return ids;
}

base::Result<> RunRegistry::WhileIdle(const std::string& chatID,
                                      const std::function<base::Result<>()>& change) {
    std::unique_lock lock(mu);
    if (runs.contains(chatID)) return ErrChatRunning;
    // Changes of one chat may overlap. Each erases its own entry, and Begin waits until none is
    // left.
    const auto entry = changing.insert(chatID);
    lock.unlock();
    const base::Hold done([&] {
        std::lock_guard again(mu);
        changing.erase(entry);
        changed.notify_all();
    });
    return change();
}

void RunRegistry::writeMarkerLocked() const {
    if (marker.empty()) return;
    std::string lines;
    for (const auto& [id, count] : runs) lines += id + '\n';
    // No run depends on it, and the next change writes it whole again.
    (void)(lines.empty() ? files::Remove(marker) : files::WriteAtomic(marker, lines));
}

}  // namespace ui
