/*
 * Keeps a chat's tabs and cookies in one JSON file and puts cookies back into a browser context.
 * Loading, saving and forgetting find the file through the same hashed name, so a change to that
 * name would orphan the files already written. Restoring doesn't read the file: its caller passes
 * the cookies in.
 */
#include "assistant/browser/saved.h"

#include "assistant/browser/devtools/values.h"
#include "base/files/state_file.h"
#include "base/log.h"
#include "base/random.h"

namespace browser {
namespace {

// A chat's id is no safe file name.
std::string pathOf(const std::string& folder, const std::string& chat) {
    return files::Join(folder, "chats/" + base::Hex(base::Sha256(chat)).substr(0, 32) + ".json");
}

}  // namespace

SavedChat LoadChat(const std::string& folder, const std::string& chat) {
    auto saved = files::ReadState<SavedChat>(pathOf(folder, chat));
    if (saved) return std::move(*saved);
    base::log::Warn("a chat's browser state can't be read", {{"error", saved.error()}});
    return {};
}

base::Result<> SaveChat(const std::string& folder, const std::string& chat, const SavedChat& saved) {
    const auto path = pathOf(folder, chat);
    const auto text = json::Write(saved, {.Indent = 2});
    // A missing or unreadable file counts as empty text, which differs from the JSON, so it gets
    // written.
    if (files::ReadRegular(path).value_or("") == text) return {};
    return files::WriteAtomic(path, text, {.Mode = 0600, .FolderMode = 0700});
}

void ForgetChat(const std::string& folder, const std::string& chat) {
    if (const auto removed = files::RemoveAll(pathOf(folder, chat)); !removed)
        base::log::Warn("a chat's cookies and tabs are still on disk", {{"error", removed.error()}});
}

base::Result<> RestoreCookies(base::Context& ctx, devtools::Session& browser, const std::string& context,
                              const json::Value& cookies) {
    json::Array all;
    for (auto cookie : devtools::List(cookies)) {
        // The protocol reports an expiry of -1 for a session cookie; without the field it is set
        // as one again.
        if (devtools::FlagAt(cookie, "session")) cookie.get_object().erase("expires");
        all.push_back(std::move(cookie));
    }
    // False means refused, which the loop below passes over; other errors end the restore.
    const auto set = [&](json::Array some) -> base::Result<bool> {
        json::Object call{{"browserContextId", context}};
        call["cookies"] = std::move(some);
        const auto answer = browser.Call(ctx, "Storage.setCookies", std::move(call));
        if (!answer && !answer.error().Is(ErrRefused)) return answer.error();
        return answer.has_value();
    };
    // Of three cookies with one bad, the batch is refused, and three single calls then set the
    // other two.
    if (all.empty() || TRY(set(all))) return {};
    // One bad cookie fails them all.
    for (auto cookie = all.begin(); cookie != all.end(); ++cookie) TRY(set(json::Array(cookie, cookie + 1)));
    return {};
}

}  // namespace browser
