/*
 * Finds how a JPEG is turned and where its stored pixels go in the upright picture. OrientationOf
 * walks the segments up to the first scan and hands EXIF ones to orientationIn; PlaceOf turns the
 * number into a start and a step for each row. Missing or broken data counts as upright.
 */
#include "picture/orientation.h"

#include <algorithm>

namespace picture {
namespace {

constexpr int exifMarker = 0xE1, scanMarker = 0xDA;

int orientationIn(std::string_view exif) {
    constexpr std::string_view opening{"Exif\0\0", 6};
    constexpr unsigned orientationTag = 0x0112, entrySize = 12;
    if (!exif.starts_with(opening)) return 1;
    exif.remove_prefix(opening.size());
    const bool littleEndian = exif.starts_with("II");
    // Reads past the end give 0 instead of failing. In little-endian order the bytes 12 01 are
    // taken from the back and give 0x0112.
    const auto number = [&](std::size_t at, int size) {
        unsigned value = 0;
        for (int i = 0; i < size && at + size <= exif.size(); i++)
            value = value << 8 | static_cast<unsigned char>(exif[at + (littleEndian ? size - 1 - i : i)]);
        return value;
    };
    // Bytes 4 to 7 hold the directory's offset. There a count of two bytes is followed by entries
    // of twelve.
    const std::size_t entries = number(4, 4), end = entries + 2 + std::size_t{number(entries, 2)} * entrySize;
    for (auto entry = entries + 2; entry < std::min(end, exif.size()); entry += entrySize) {
        if (number(entry, 2) != orientationTag) continue;
        // The value stands behind the tag, the type and the count, which take 2 + 2 + 4 bytes.
        const auto orientation = number(entry + 8, 2);
        return orientation >= 1 && orientation <= 8 ? static_cast<int>(orientation) : 1;
    }
    return 1;
}

}  // namespace

// Read here: the library takes hours to keep the markers of a file that has a million of them.
int OrientationOf(std::string_view jpeg) {
    const auto byte = [&](std::size_t at) { return std::size_t{static_cast<unsigned char>(jpeg[at])}; };
    for (std::size_t at = 2; at + 4 <= jpeg.size() && byte(at) == 0xFF;) {
        const auto marker = byte(at + 1), size = byte(at + 2) << 8 | byte(at + 3);
        if (marker == scanMarker) break;
        if (marker == 0xFF) {  // fills a gap
            at++;
            continue;
        }
        if (marker == exifMarker && size > 2)
            if (const int orientation = orientationIn(jpeg.substr(at + 4, size - 2)); orientation != 1)
                return orientation;
        // The size includes its own two bytes but not the marker's. Even a size of 0 moves on by
        // 2, so the loop ends.
        at += 2 + size;
    }
    return 1;
}

// For orientation 6 and an upright picture of 300x400, row 0 starts at pixel 299 and steps by 300:
// it runs down the right edge.
RowPlace PlaceOf(std::ptrdiff_t row, int orientation, const Image& upright) {
    const std::ptrdiff_t right = upright.Width - 1, bottom = upright.Height - 1, line = upright.Width;
    switch (orientation) {
    case 2:
        return {row * line + right, -1};
    case 3:
        return {(bottom - row) * line + right, -1};
    case 4:
        return {(bottom - row) * line, 1};
    case 5:
        return {row, line};
    case 6:
        return {right - row, line};
    case 7:
        return {bottom * line + right - row, -line};
    case 8:
        return {bottom * line + row, -line};
    default:
        return {row * line, 1};
    }
}

}  // namespace picture
