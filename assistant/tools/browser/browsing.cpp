#include "assistant/tools/browser/browsing.h"

#include "assistant/registry.h"
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/recipes/recipes.h"
#include "assistant/tools/browser/tools.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr BrowserToolPtr (*browserTools[])(const BrowserChat&) = {
    NewBrowserNavigate,   NewBrowserRead,      NewBrowserSnapshot, NewBrowserClick,     NewBrowserType,
    NewBrowserScroll,     NewBrowserScrollers, NewBrowserLinks,    NewBrowserFields,    NewBrowserBack,
    NewBrowserScreenshot, NewBrowserWaitFor,   NewBrowserMedia,    NewBrowserPDF,       NewBrowserSequence,
    NewBrowserReadAll,    NewBrowserTabs,      NewBrowserNewTab,   NewBrowserSwitchTab, NewBrowserCloseTab,
    NewBrowserDialog,     NewBrowserUpload,
};

}  // namespace

struct Browsing::memory {
    ActionLog Log;
    RecipeMemory Recipes;
};

Browsing::Browsing(browser::Host& host) : host(host), kept(std::make_unique<memory>()) {}
Browsing::~Browsing() = default;

BrowserOptions Browsing::For(const std::string& name, std::function<void(const std::string&)> onShot) {
    const BrowserChat shared{host, kept->Log, text::Trim(name).empty() ? "default" : name, std::move(onShot)};
    BrowserOptions options{.Pdf = NewPdfBrowser(shared)};
    options.Register = [shared, &recipes = kept->Recipes](
                           assistant::Registry& registry,
                           std::shared_ptr<const assistant::SkillCatalog> catalog, assistant::AskModel ask) {
        auto chat = shared;
        chat.Ask = std::move(ask);
        for (const auto make : browserTools) registry.Register(WithNotes(make(chat)));
        registry.Register(WithNotes(NewBrowserAskUser(chat, recipes)));
        registry.Register(WithNotes(NewBrowserFinishBooking(chat)));
        registry.Register(WithNotes(NewBrowserSaveRecipe(chat, recipes)));
        registry.Register(WithNotes(NewBrowserRunRecipe(chat, recipes, std::move(catalog))));
    };
    return options;
}

}  // namespace tools
