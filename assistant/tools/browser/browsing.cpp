#include "assistant/tools/browser/browsing.h"

#include "assistant/registry.h"
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/core/tool.h"
#include "base/text.h"

namespace tools {

struct Browsing::memory {
    ActionLog Log;
};

Browsing::Browsing(browser::Host& host) : host(host), kept(std::make_unique<memory>()) {}
Browsing::~Browsing() = default;

BrowserOptions Browsing::For(const std::string& name, std::function<void(const std::string&)> onShot) {
    const BrowserChat chat{host, kept->Log, text::Trim(name).empty() ? "default" : name, std::move(onShot)};
    BrowserOptions options;
    options.Register = [chat](assistant::Registry&, std::shared_ptr<const assistant::SkillCatalog>) {};
    return options;
}

}  // namespace tools
