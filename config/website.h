// The maker's website, where it serves files such as people's pictures.
#pragma once
#include "config/environment.h"
#include "config/services.h"

namespace config {

// KOVOWENLO_DOT_COM_URL, else WebsiteUrl.
inline std::string Website() {
    const auto given = QuotedVar("KOVOWENLO_DOT_COM_URL");
    return given.empty() ? std::string(WebsiteUrl) : given;
}

}  // namespace config
