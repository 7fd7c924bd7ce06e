// Desktop entries, and which of them a running program belongs to.
#pragma once
#include <mutex>

#include "assistant/screen/system/linux/x11/x_windows.h"

namespace screen {

struct DesktopEntry {
    std::string ID, Path, Name;
    std::vector<std::string> Command;  // without the places for files
    std::string Folder;                // to start in
    std::string WindowClass;
    bool Listed = true;  // in the desktop's menus
};

// None for what is no application with windows, or is not installed any more.
std::optional<DesktopEntry> ReadDesktopEntry(const std::string& path);
// Folder by folder, and by file name within each. Of two with one ID the first counts.
std::vector<DesktopEntry> DesktopEntries(const Session& session);

// Names come from the window and the process, never from the program itself, which may not answer. Safe to use
// from several threads.
class Programs {
public:
    explicit Programs(Session session) : session(std::move(session)) {}

    // One process may be several applications: an office suite's are told apart by their windows.
    RunningApp OwnerOf(const XWindow& window, const std::vector<XWindow>& all);
    RunningApp WithoutWindow(int pid);

private:
    std::optional<DesktopEntry> entryFor(const std::string& instance, const std::string& kind);

    const Session session;

    // Guarded by mutex.
    std::mutex mutex;
    std::vector<DesktopEntry> entries;
    std::optional<base::Context::Clock::time_point> readAt;
};

}  // namespace screen
