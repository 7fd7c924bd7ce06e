// Where the maker's word on the window's system prompt comes from, and where it is kept.
#pragma once
#include <string>

#include "config/home.h"

namespace config {

// KOVOWENLO_PROMPT_MANIFEST_URL. Empty where there is no account service to ask.
std::string PromptManifest();

inline constexpr HomeFile PromptManifestFile{"prompt-manifest.json"};

}  // namespace config
