#include "assistant/screen/system/linux/programs.h"

#include <fmt/format.h>
#include <glib.h>

#include <algorithm>
#include <set>

#include "base/files/files.h"
#include "base/process/process.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::string_view ending = ".desktop";
constexpr std::uint64_t largestEntry = 1 << 20;
constexpr std::chrono::seconds entriesLife{2};  // who is in front is asked fifty times a second

std::string taken(char* owned) {
    g_autofree char* words = owned;
    return words ? words : "";
}

std::vector<std::string> commandOf(const std::string& line) {
    g_auto(GStrv) words = nullptr;
    std::vector<std::string> command;
    if (!g_shell_parse_argv(line.c_str(), nullptr, &words, nullptr)) return command;
    for (char** at = words; *at; at++) {
        const std::string_view word = *at;
        const bool placeholder = word.size() == 2 && word[0] == '%' && word[1] != '%';
        if (!placeholder) command.push_back(text::ReplaceAll(word, "%%", "%"));
    }
    return command;
}

// "org.xfce.mousepad" answers to "mousepad", and "/usr/bin/form.py" to "form".
bool answersTo(const DesktopEntry& entry, std::string_view name) {
    const auto program = files::Base(entry.Command.front());
    const auto lastPart = std::string_view(entry.ID).substr(entry.ID.rfind('.') + 1);
    return text::EqualFold(name, lastPart) || text::EqualFold(name, program) ||
           text::EqualFold(name, program.substr(0, program.rfind('.')));
}

std::string processName(int pid) {
    return text::ToUtf8(text::Trim(files::Read(fmt::format("/proc/{}/comm", pid)).value_or("")));
}

RunningApp runningAs(const DesktopEntry& entry, int pid) { return {{entry.Name, pid, entry.ID}, entry.Path}; }

}  // namespace

std::optional<DesktopEntry> ReadDesktopEntry(const std::string& path) {
    if (!path.ends_with(ending)) return std::nullopt;
    const auto bytes = files::ReadRegular(path, largestEntry);
    g_autoptr(GKeyFile) file = g_key_file_new();
    if (!bytes || !g_key_file_load_from_data(file, bytes->data(), bytes->size(), G_KEY_FILE_NONE, nullptr))
        return std::nullopt;
    const char* group = G_KEY_FILE_DESKTOP_GROUP;
    const auto value = [&](const char* key) { return taken(g_key_file_get_string(file, group, key, nullptr)); };
    if (value("Type") != "Application" || value("Hidden") == "true" || value("Terminal") == "true")
        return std::nullopt;
    if (const auto needed = value("TryExec"); !needed.empty() && !base::FindProgram(needed))
        return std::nullopt;

    const auto name = files::Base(path);
    DesktopEntry entry{.ID = std::string(name.substr(0, name.size() - ending.size())),
                       .Path = path,
                       .Name = taken(g_key_file_get_locale_string(file, group, "Name", nullptr, nullptr)),
                       .Command = commandOf(value("Exec")),
                       .Folder = value("Path"),
                       .WindowClass = value("StartupWMClass"),
                       .Listed = value("NoDisplay") != "true"};
    if (entry.Name.empty() || entry.Command.empty()) return std::nullopt;
    return entry;
}

std::vector<DesktopEntry> DesktopEntries(const Session& session) {
    std::vector<DesktopEntry> entries;
    std::set<std::string> seen;
    for (const auto& data : session.DataFolders) {
        const auto folder = files::Join(data, "applications");
        for (const auto& file : files::List(folder).value_or(std::vector<files::Entry>{})) {
            if (!seen.insert(file.Name).second) continue;
            if (auto entry = ReadDesktopEntry(files::Join(folder, file.Name)))
                entries.push_back(std::move(*entry));
        }
    }
    return entries;
}

std::optional<DesktopEntry> Programs::entryFor(const std::string& instance, const std::string& kind) {
    if (instance.empty()) return std::nullopt;
    std::lock_guard lock(mutex);
    if (const auto now = base::Context::Clock::now(); !readAt || now - *readAt > entriesLife) {
        entries = DesktopEntries(session);
        std::ranges::stable_partition(entries, &DesktopEntry::Listed);
        readAt = now;
    }
    const auto meant = [&](const std::string& name) {
        return !name.empty() && (text::EqualFold(name, instance) || text::EqualFold(name, kind));
    };
    // The class first: all the programs of a suite have one instance name.
    for (const auto& entry : entries)
        if (!kind.empty() && text::EqualFold(entry.WindowClass, kind)) return entry;
    for (const auto& entry : entries)
        if (meant(entry.WindowClass) || meant(entry.ID)) return entry;
    // Of several, the plainest: "editor --preferences" is only a door into "editor".
    std::optional<DesktopEntry> plainest;
    for (const auto& entry : entries)
        if (entry.Listed && entry.WindowClass.empty() && answersTo(entry, instance))
            if (!plainest || entry.Command.size() < plainest->Command.size()) plainest = entry;
    return plainest;
}

RunningApp Programs::OwnerOf(const XWindow& window, const std::vector<XWindow>& all) {
    if (auto entry = entryFor(window.Instance, window.Class)) return runningAs(*entry, window.PID);
    // A dialog often has another class than the window that it belongs to.
    for (const auto& other : all)
        if (window.PID > 0 && other.PID == window.PID)
            if (auto entry = entryFor(other.Instance, other.Class)) return runningAs(*entry, window.PID);
    // A script's process has its name.
    if (auto entry = entryFor(processName(window.PID), "")) return runningAs(*entry, window.PID);
    return {{window.Class.empty() ? processName(window.PID) : window.Class, window.PID, window.Instance}};
}

RunningApp Programs::WithoutWindow(int pid) {
    const auto name = processName(pid);
    const auto entry = entryFor(name, "");
    auto running = entry ? runningAs(*entry, pid) : RunningApp{{name, pid, name}};
    running.Regular = session.Wayland;  // there no window can be seen; elsewhere it is a part of the desktop
    return running;
}

}  // namespace screen
