// What reading and writing JSON share: finding the next byte of a text that cannot stand as it is.
#pragma once
#include <bit>
#include <cstdint>
#include <cstring>

namespace base::json::internal {

static_assert(std::endian::native == std::endian::little, "the first byte of a word is its lowest");

// The next quote, backslash or control character, or `end`. `high` becomes true when a byte of other
// alphabets stands before it: then the text may be broken UTF-8.
inline const char* nextSpecial(const char* at, const char* end, bool& high) {
    constexpr std::uint64_t ones = 0x0101010101010101, tops = 0x8080808080808080;
    std::uint64_t seen = 0;
    auto specialIn = [](std::uint64_t word) {
        // The top bit of each byte that is below 0x20, a quote or a backslash. Subtracting borrows from the
        // bytes behind a special one, so only the first mark is sure.
        auto quote = word ^ (ones * '"'), slash = word ^ (ones * '\\');
        return ((word - ones * 0x20) | (quote - ones) | (slash - ones)) & ~word & tops;
    };
    for (; end - at >= 8; at += 8) {
        std::uint64_t word;
        std::memcpy(&word, at, 8);
        if (auto special = specialIn(word)) {
            auto before = (special & -special) - 1;
            high = ((seen | (word & before)) & tops) != 0;
            return at + std::countr_zero(special) / 8;
        }
        seen |= word;
    }
    for (; at != end; at++) {
        auto byte = static_cast<unsigned char>(*at);
        if (byte < 0x20 || byte == '"' || byte == '\\') break;
        seen |= std::uint64_t(byte);
    }
    high = (seen & tops) != 0;
    return at;
}

}  // namespace base::json::internal
