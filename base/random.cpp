#include "base/random.h"

#include <fmt/format.h>
#include <openssl/crypto.h>
#include <openssl/rand.h>
#include <openssl/sha.h>

#include <array>
#include <cstdint>
#include <cstdlib>

#include "base/text.h"

namespace base {
namespace {

constexpr std::string_view hexDigits = "0123456789abcdef";

constexpr std::string_view standardAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view urlAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

constexpr std::uint8_t noDigit = 64;
constexpr auto valuesOf(std::string_view alphabet) {
    std::array<std::uint8_t, 256> values{};
    values.fill(noDigit);
    for (std::uint8_t i = 0; i < 64; i++) values[static_cast<unsigned char>(alphabet[i])] = i;
    return values;
}
constexpr auto standardValues = valuesOf(standardAlphabet);
constexpr auto urlValues = valuesOf(urlAlphabet);

}  // namespace

std::string RandomBytes(std::size_t count) {
    std::string bytes(count, '\0');
    // Keys and tokens come from here: better no program than one whose secrets can be guessed.
    if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(count)) != 1) std::abort();
    return bytes;
}

std::string NewUuid() {
    auto bytes = RandomBytes(16);
    bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40);
    bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);
    auto text = Hex(bytes);
    for (std::size_t at : {20, 16, 12, 8}) text.insert(at, 1, '-');
    return text;
}

bool IsUuid(std::string_view text) {
    if (text.size() != 36) return false;
    for (std::size_t i = 0; i < text.size(); i++) {
        bool hyphen = i == 8 || i == 13 || i == 18 || i == 23;
        if (hyphen ? text[i] != '-' : text::HexDigit(text[i]) < 0) return false;
    }
    return true;
}

std::string Hex(std::string_view bytes) {
    std::string text;
    text.reserve(bytes.size() * 2);
    for (unsigned char byte : bytes) (text += hexDigits[byte >> 4]) += hexDigits[byte & 15];
    return text;
}

Result<std::string> FromHex(std::string_view text) {
    if (text.size() % 2 != 0) return Error("hexadecimal text of odd length");
    std::string bytes;
    bytes.reserve(text.size() / 2);
    for (std::size_t i = 0; i < text.size(); i += 2) {
        auto high = text::HexDigit(text[i]), low = text::HexDigit(text[i + 1]);
        if (high < 0 || low < 0)
            return Error(fmt::format("not a hexadecimal digit at byte {}", high < 0 ? i : i + 1));
        bytes += static_cast<char>(high << 4 | low);
    }
    return bytes;
}

std::string Sha256(std::string_view bytes) {
    std::string hash(SHA256_DIGEST_LENGTH, '\0');
    SHA256(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
           reinterpret_cast<unsigned char*>(hash.data()));
    return hash;
}

std::string ToBase64(std::string_view bytes, Base64 alphabet) {
    auto digits = alphabet == Base64::Url ? urlAlphabet : standardAlphabet;
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (std::size_t i = 0; i < bytes.size(); i += 3) {
        auto byte = [&](std::size_t at) {
            return at < bytes.size() ? static_cast<unsigned char>(bytes[at]) : 0u;
        };
        auto three = byte(i) << 16 | byte(i + 1) << 8 | byte(i + 2);
        for (int shift : {18, 12, 6, 0}) text += digits[three >> shift & 63];
    }
    auto missing = (3 - bytes.size() % 3) % 3;
    text.resize(text.size() - missing);
    if (alphabet == Base64::Standard) text.append(missing, '=');
    return text;
}

Result<std::string> FromBase64(std::string_view text, Base64 alphabet) {
    const auto& values = alphabet == Base64::Url ? urlValues : standardValues;
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3 + 3);
    std::uint32_t bits = 0;
    std::size_t digits = 0, padding = 0;
    for (std::size_t i = 0; i < text.size(); i++) {
        if (text[i] == '\n' || text[i] == '\r') continue;  // long texts come in lines
        if (text[i] == '=' && alphabet == Base64::Standard) {
            padding++;
            continue;
        }
        auto value = values[static_cast<unsigned char>(text[i])];
        if (value == noDigit || padding > 0)
            return Error(fmt::format("illegal base64 data at input byte {}", i));
        bits = bits << 6 | value;
        if (++digits % 4 == 0)
            for (int shift : {16, 8, 0}) bytes += static_cast<char>(bits >> shift);
    }
    auto rest = digits % 4;
    bool complete = alphabet == Base64::Url ? rest != 1 : rest != 1 && padding == (4 - rest) % 4;
    if (!complete) return Error("base64 data with its end missing");
    if (rest >= 2) bytes += static_cast<char>(bits >> (rest == 2 ? 4 : 10));
    if (rest == 3) bytes += static_cast<char>(bits >> 2);
    return bytes;
}

bool ConstantTimeEqual(std::string_view a, std::string_view b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace base
