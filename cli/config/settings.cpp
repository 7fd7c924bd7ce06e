#include "cli/config/settings.h"

#include <map>

#include "base/files.h"
#include "base/json.h"

namespace cli::config {
namespace {

using settings = std::map<std::string, json::Value>;

base::Result<std::string> configPath() { return TRY(files::Home()) + "/.kovowenlo/config.json"; }

base::Result<settings> load() {
    const auto path = TRY(configPath());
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
    auto changed = TRY(load());
    changed["last_model"] = name;
    return files::WriteAtomic(TRY(configPath()), json::Write(changed, {.Indent = 2, .EscapeHtml = true}),
                              {.Mode = 0600, .Temporary = ".config-*.json"});
}

}  // namespace cli::config
