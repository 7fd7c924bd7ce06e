// Phones store a photo as the chip saw it, and say beside it how they were held.
#pragma once
#include <cstddef>
#include <string_view>

#include "picture/picture.h"

namespace picture {

// By the tag "Orientation" of a JPEG file's EXIF data, from 1 to 8: 1 is upright, and from 5 on its sides are
// swapped.
int OrientationOf(std::string_view jpeg);

// Where the pixels of a stored row belong in the upright picture.
struct RowPlace {
    std::ptrdiff_t First, Step;  // in pixels
};
RowPlace PlaceOf(std::ptrdiff_t row, int orientation, const Image& upright);

}  // namespace picture
