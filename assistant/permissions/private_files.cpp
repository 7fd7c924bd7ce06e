#include "assistant/permissions/private_files.h"

#include <algorithm>

#include "assistant/permissions/places.h"
#include "assistant/saved_outputs.h"
#include "assistant/undo_folder.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/browser.h"
#include "config/home.h"
#include "config/support_folder.h"

namespace assistant {
namespace {

constexpr std::string_view credentials[] = {".ssh",   ".aws",   ".gnupg",  ".kube", ".docker",
                                            ".netrc", ".npmrc", ".pypirc", ".env"};
// In the home folder, beside those whose names tell.
constexpr std::string_view keysInHome[] = {".azure",
                                           ".cache/huggingface/token",
                                           ".cargo/credentials.toml",
                                           ".config/BraveSoftware",
                                           ".config/chromium",
                                           ".config/composer/auth.json",
                                           ".config/containers/auth.json",
                                           ".config/doctl",
                                           ".config/gcloud",
                                           ".config/gh",
                                           ".config/git/credentials",
                                           ".config/glab-cli",
                                           ".config/google-chrome",
                                           ".config/microsoft-edge",
                                           ".config/op",
                                           ".config/opera",
                                           ".config/rclone",
                                           ".config/vivaldi",
                                           ".gem/credentials",
                                           ".git-credentials",
                                           ".librewolf",
                                           ".local/share/keyrings",
                                           ".mozilla",
                                           ".my.cnf",
                                           ".password-store",
                                           ".pgpass",
                                           ".s3cfg",
                                           ".terraform.d/credentials.tfrc.json",
                                           ".thunderbird",
                                           ".var/app/com.google.Chrome",
                                           ".var/app/org.chromium.Chromium",
                                           ".var/app/org.mozilla.firefox",
                                           ".vault-token",
                                           "Library/Application Support/BraveSoftware",
                                           "Library/Application Support/Firefox",
                                           "Library/Application Support/Google/Chrome",
                                           "Library/Application Support/Microsoft Edge",
                                           "snap/chromium",
                                           "snap/firefox",
                                           "snap/thunderbird"};
// All else in our own folder is what chats have kept, or a key.
constexpr std::string_view workedWith[] = {"agents",   "commands", "output-styles", "plugins",
                                           "sessions", "skills",   "worktrees"};

bool isCredential(const std::string& path) {
    // `python -m venv .env`, as some guides say, makes a folder of programs.
    return IsUndoFolder(path) ||
           (IsNamed(files::Base(path), credentials) &&
            !(text::EqualFold(files::Base(path), ".env") && files::Exists(path + "/pyvenv.cfg")));
}

}  // namespace

std::vector<std::string> PrivatePlaces(const std::string& home) {
    // Of all chats, since the person may have let one of them read a key.
    std::vector<std::string> places{config::SupportFolder(),
                                    std::string(files::Folder(SavedOutputsFolder("")))};
    if (const auto browser = config::BrowserFolder()) places.push_back(*browser);
    // Tool servers are given their keys in it.
    if (const auto folder = config::UserConfigDir()) places.push_back(files::Join(*folder, "mcp.json"));
    for (const auto name : keysInHome)
        if (!home.empty()) places.push_back(files::Join(home, name));
    return places;
}

PrivateFiles::PrivateFiles(const Permissions& permissions, const RealPath& realPath,
                           const std::set<std::string>& rules)
    : Places(permissions.Private) {
    const auto add = [&](std::set<std::string>& places, const std::string& path) {
        if (!path.empty()) places.insert({text::Fold(path), text::Fold(realPath(path))});
    };
    add(homes, permissions.Home);
    add(own, permissions.OwnFolder);
    add(outputs, permissions.Outputs);
    add(folders, permissions.Workspace);
    for (const auto& folder : permissions.Folders) add(folders, folder);
    if (!permissions.OwnFolder.empty()) add(folders, files::Join(permissions.OwnFolder, "worktrees"));
    for (const auto& place : permissions.Private) add(kept, place);
    for (const auto& content : rules) {
        contents.insert(text::Fold(content));
        if (content.starts_with('/')) Places.push_back(files::Clean(FixedPart(content)));
    }
}

Privacy PrivateFiles::Of(const std::string& path) const {
    auto found = Privacy::Open;
    for (auto part = path; part.size() > 1; part = files::Folder(part))
        found = std::max(found, judge(part, path));
    return found;
}

Privacy PrivateFiles::judge(const std::string& part, const std::string& path) const {
    const auto folded = text::Fold(part), around = std::string(files::Folder(folded));
    const auto inOutputs = [&](const std::string& folder) { return LiesIn(folder, text::Fold(path)); };
    const bool inHome = homes.contains(around);
    // In the home folder they are private also to a task that works among them.
    if (isCredential(part) && (inHome || !isWorkedIn(folded, path))) return Privacy::Private;
    if (isInRule(part)) return Privacy::Private;
    // What the chat's own tools have printed is no secret to it.
    if (kept.contains(folded) && std::ranges::none_of(outputs, inOutputs)) return Privacy::Private;
    if (own.contains(folded) ? part == path
                             : own.contains(around) && !text::IsOneOf(files::Base(folded), workedWith))
        return Privacy::Private;
    return inHome && files::Base(part).starts_with('.') && !isWorkedIn(folded, path) ? Privacy::Hidden
                                                                                     : Privacy::Open;
}

bool PrivateFiles::isInRule(const std::string& path) const {
    return !contents.empty() && std::ranges::any_of(contents, [folded = text::Fold(path)](const auto& content) {
        return MatchesContent(content, folded);
    });
}

// Whoever works in ~/.dotfiles means what lies there.
bool PrivateFiles::isWorkedIn(const std::string& folder, const std::string& path) const {
    return std::ranges::any_of(folders, [&](const std::string& worked) {
        return LiesIn(folder, worked) && LiesIn(worked, text::Fold(path));
    });
}

bool NamesCredentials(std::string_view path) {
    for (std::string part(path); part.size() > 1; part = files::Folder(part))
        if (isCredential(part)) return true;
    return false;
}

bool IsNamed(std::string_view component, std::span<const std::string_view> names) {
    const auto folded = text::Fold(text::Trim(component));
    return std::ranges::any_of(names, [&](std::string_view name) {
        return folded.starts_with(name) && (folded.size() == name.size() || folded[name.size()] == '.');
    });
}

}  // namespace assistant
