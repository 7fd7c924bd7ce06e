#include "config/version.h"

namespace config {
namespace {

std::string& version() {
    static std::string text = "0.0.0";
    return text;
}

}  // namespace

const std::string& Version() { return version(); }
void SetVersion(std::string text) { version() = std::move(text); }

std::string_view BuildVersion() { return KOVOWENLO_VERSION; }

}  // namespace config
