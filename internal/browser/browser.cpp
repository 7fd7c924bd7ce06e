#include "internal/browser/browser.h"

#include "net/url.h"
#include "platform/system.h"

namespace browser {
namespace {

bool isAllowed(const std::string& address, Schemes allowed) {
    auto url = net::Url::Parse(address);
    if (!url) return false;
    if (url->Scheme == "mailto") return allowed == Schemes::WebAndMail;
    return (url->Scheme == "http" || url->Scheme == "https") && !url->Host.empty();
}

}  // namespace

base::Result<> Open(const std::string& address, Schemes allowed) {
    if (!isAllowed(address, allowed)) return base::Error("not a web address");
    return platform::OpenAddress(address);
}

}  // namespace browser
