// The model's tools for the private browser. Begin with Browsing::For; a new tool is one line in browsing.cpp.
#pragma once
#include <string>

#include "assistant/tools/browser/options.h"

namespace browser {
class Host;
}

namespace tools {

// What the tools remember of each chat from one run to the next. A program has one, beside its Host; both must
// outlive every registry that they were given to. Safe to use from several threads.
class Browsing {
public:
    explicit Browsing(browser::Host& host);
    ~Browsing();

    // For RegistryOptions::Browser. `onShot` is given every picture that a tool takes of a page, as JPEG.
    BrowserOptions For(const std::string& chat, std::function<void(const std::string&)> onShot = {});

private:
    struct memory;

    browser::Host& host;
    const std::unique_ptr<memory> kept;
};

}  // namespace tools
