// What the registry takes to offer a chat's browser. Made by Browsing::For (browsing.h). It names no code of
// the browser, so a program without one does not carry it.
#pragma once
#include <functional>
#include <memory>

#include "assistant/ask_model.h"

namespace assistant {
class Registry;
class SkillCatalog;
}  // namespace assistant

namespace tools {

class PdfBrowser;

struct BrowserOptions {
    std::shared_ptr<PdfBrowser> Pdf;
    // Adds the browser's tools and those for recipes. The catalogue may be null.
    std::function<void(assistant::Registry&, std::shared_ptr<const assistant::SkillCatalog>,
                       assistant::AskModel)>
        Register;
};

}  // namespace tools
