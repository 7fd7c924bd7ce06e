// A chat's cookies and tabs on disk. Its context in the browser lives in memory only.
#pragma once
#include <string>
#include <vector>

#include "assistant/browser/devtools/session.h"

namespace browser {

struct SavedTab {
    std::string ID, URL;
    bool Current = false, ByPerson = false, Sealed = false;
    std::vector<std::string> OpenedPaths;
};
constexpr auto JsonFields(const SavedTab&) {
    return json::Fields{
        json::Field("id", &SavedTab::ID),
        json::Field("url", &SavedTab::URL),
        json::Field("current", &SavedTab::Current, json::WhenSet),
        json::Field("byPerson", &SavedTab::ByPerson, json::WhenSet),
        json::Field("sealed", &SavedTab::Sealed, json::WhenSet),
        json::Field("openedPaths", &SavedTab::OpenedPaths, json::WhenSet),
    };
}

struct SavedChat {
    std::vector<SavedTab> Tabs;
    json::Value Cookies;
};
constexpr auto JsonFields(const SavedChat&) {
    return json::Fields{json::Field("tabs", &SavedChat::Tabs), json::Field("cookies", &SavedChat::Cookies)};
}

// Empty when there is no file, or one that can't be read.
SavedChat LoadChat(const std::string& folder, const std::string& chat);
base::Result<> SaveChat(const std::string& folder, const std::string& chat,
                        const SavedChat& saved);  // if it differs

void ForgetChat(const std::string& folder, const std::string& chat);

base::Result<> RestoreCookies(base::Context& ctx, devtools::Session& browser, const std::string& context,
                              const json::Value& cookies);

}  // namespace browser
