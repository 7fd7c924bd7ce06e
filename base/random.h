// Random bytes from the system's source, and the texts made of bytes: hexadecimal, base64, UUIDs, hashes.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

#include "base/error.h"

namespace base {

std::string RandomBytes(std::size_t count);
std::string NewUuid();  // random (version 4), "xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx"
bool IsUuid(std::string_view text);

std::string Hex(std::string_view bytes);  // lower case
Result<std::string> FromHex(std::string_view text);
std::string Sha256(std::string_view bytes);  // 32 bytes

enum class Base64 { Standard, Url };  // Url: "-" and "_", without padding
std::string ToBase64(std::string_view bytes, Base64 alphabet = Base64::Standard);
Result<std::string> FromBase64(std::string_view text, Base64 alphabet = Base64::Standard);

// Takes the same time whatever differs: for comparing secrets.
bool ConstantTimeEqual(std::string_view a, std::string_view b);

}  // namespace base
