// What the formats share. Others begin with picture.h.
#pragma once
#include "picture/picture.h"

namespace picture {

base::Result<Header> MeasureJpeg(std::string_view bytes);
base::Result<Header> MeasureWebp(std::string_view bytes);

// Each paints into a transparent image of the size that Measure has told.
base::Result<> DecodePng(std::string_view bytes, Image& into);
base::Result<> DecodeJpeg(std::string_view bytes, Image& into);
base::Result<> DecodeGif(std::string_view bytes, Image& into);
base::Result<> DecodeWebp(std::string_view bytes, Image& into);

// Three bytes a pixel, without alpha.
std::vector<std::uint8_t> FlattenOnWhite(const Image& image);

}  // namespace picture
