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

std::string textOf(const std::string& key) {
    const auto saved = load();
    if (!saved) return "";
    const auto found = saved->find(key);
    return found == saved->end() ? "" : std::string(json::Text(&found->second));
}

constexpr auto lastModel = "last_model", lastModelCloud = "last_model_cloud";

}  // namespace

std::string LastModel() { return textOf(lastModel); }
std::string LastModelCloud() { return textOf(lastModelCloud); }

base::Result<> SetLastModel(const std::string& name, const std::string& cloud) {
    const auto& file = ::config::CommandLineFile;
    const auto held = TRY(base::FolderLock::TakeFor(TRY(file.Path()), ::config::HomeFolderMode));
    auto changed = TRY(load());
    changed[lastModel] = name;
    changed.erase(lastModelCloud);
    if (!cloud.empty()) changed[lastModelCloud] = cloud;
    return file.Write(json::Write(changed, {.Indent = 2, .EscapeHtml = true}));
}

}  // namespace cli::config
