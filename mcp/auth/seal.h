// AES-256-GCM. Sealed data is a random nonce of 12 bytes, the enciphered text, and a tag of 16.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

#include "base/error.h"

namespace mcp {

inline constexpr std::size_t SealKeySize = 32;

base::Result<std::string> Seal(std::string_view key, std::string_view text);
base::Result<std::string> Unseal(std::string_view key, std::string_view sealed);

}  // namespace mcp
