// Old spellings in settings files, rewritten once where they stand.
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "assistant/settings/settings.h"
#include "base/files/file_lock.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"

namespace assistant {
namespace {

// Answers true only if it changed something. Case and blanks around the value are ignored: " Auto
// " is looked up as "auto" and becomes "dontAsk".
bool normaliseDefaultMode(json::Object& settings) {
    auto* mode = settings.if_contains("defaultMode");
    if (!mode || !mode->is_string()) return false;
    static constexpr std::pair<std::string_view, std::string_view> spellings[] = {
        {"auto", "dontAsk"},
        {"yolo", "dontAsk"},
        {"planning", "plan"},
        {"plan_mode", "plan"},
        {"acceptedits", "acceptEdits"},
        {"accept-edits", "acceptEdits"},
        {"accept_edits", "acceptEdits"},
    };
    const auto old = text::Lower(text::Trim(json::Text(mode)));
    const auto* found = std::ranges::find(spellings, old, [](const auto& spelling) { return spelling.first; });
    // The current "acceptEdits" is found as well, through "acceptedits", and must not count as a
    // change, or the file would be rewritten at each load.
    if (found == std::end(spellings) || found->second == json::Text(mode)) return false;
    *mode = found->second;
    return true;
}

bool renameStyleToOutputStyle(json::Object& settings) {
    auto* style = settings.if_contains("style");
    if (!style) return false;
    // Moved out first, since erasing the key ends the value that the pointer refers to.
    auto value = std::move(*style);
    settings.erase("style");
    settings.emplace("outputStyle", std::move(value));  // one that is there stays
    return true;
}

struct migration {
    std::string_view Name;
    // True when it changed the object; only then is its name listed and the file written.
    bool (*Apply)(json::Object& settings);
};
constexpr migration migrations[] = {
    {"normalise-default-mode", normaliseDefaultMode},
    {"rename-style-to-output-style", renameStyleToOutputStyle},
};

struct migrated {
    std::vector<std::string> Applied;
    json::Object Settings;
};
// A file that can't be read or isn't an object is left to those who read it.
migrated migrate(const std::string& path) {
    // Works in memory only; the caller decides whether to write. With no name in Applied there is
    // nothing to save.
    migrated out;
    const auto text = files::ReadRegular(path, 1 << 20);
    auto value = text ? json::ReadHandwritten<json::Value>(*text) : base::Result<json::Value>(text.error());
    if (!value || !value->is_object()) return out;
    out.Settings = std::move(value->get_object());
    for (const auto& migration : migrations)
        if (migration.Apply(out.Settings)) out.Applied.emplace_back(migration.Name);
    return out;
}

}  // namespace

base::Result<std::vector<std::string>> MigrateSettingsFile(const std::string& path) {
    // A first look without the lock; a file without old spellings is neither locked nor written.
    if (path.empty() || migrate(path).Applied.empty()) return std::vector<std::string>{};

    // Somebody else may have changed it since.
    const auto held = TRY(base::FolderLock::TakeFor(path));
    auto [applied, settings] = migrate(path);
    if (applied.empty()) return applied;
    // The file keeps the mode it had, rather than the 0600 of a saved one.
    const auto before = TRY(files::Stat(path));
    TRY(files::WriteAtomic(path, json::Write(settings, {.Indent = 2}) + "\n", {.Mode = before.Mode}));
    base::log::Info("migrated settings",
                    {{"path", path}, {"migrations", fmt::format("{}", fmt::join(applied, ", "))}});
    return applied;
}

std::vector<base::Error> MigrateSettings(const std::string& workspace) {
    std::vector<base::Error> errors;
    for (const auto& [scope, path] : SettingsFilesFor(workspace).Value) {
        if (scope == RuleSource::PolicySettings) continue;  // the administrator's to change
        // A failure here doesn't keep the other files from being migrated.
        if (auto done = MigrateSettingsFile(path); !done) errors.push_back(done.error());
    }
    return errors;
}

}  // namespace assistant
