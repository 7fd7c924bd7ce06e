#include "cli/config/settings.h"

#include <map>

#include "base/files/file_lock.h"
#include "base/json/json.h"
#include "config/home.h"

namespace cli::config {
namespace {

using settings = std::map<std::string, json::Value>;

base::Result<settings> load() {
    const auto path = TRY(::config::CommandLineFile.Path());
    const auto text = files::Read(path);
    if (!text && text.error().Is(base::ErrNotExist)) return settings{};
    auto read = json::Read<settings>(TRY(text));
    if (!read) return read.error().WithText("failed to parse config: " + read.error().Text() + ", at: " + path);
    return read;
}

}  // namespace

std::string LastModel() {
    const auto saved = load();
    const auto model = saved ? saved->find("last_model") : settings::const_iterator();
    return saved && model != saved->end() ? std::string(json::Text(&model->second)) : std::string();
}

base::Result<> SetLastModel(const std::string& name) {
    const auto& file = ::config::CommandLineFile;
    const auto held = TRY(base::FolderLock::TakeFor(TRY(file.Path()), ::config::HomeFolderMode));
    auto changed = TRY(load());
    changed["last_model"] = name;
    return file.Write(json::Write(changed, {.Indent = 2, .EscapeHtml = true}));
}

}  // namespace cli::config
