// Pictures: PNG, JPEG, GIF and WebP in, PNG and JPEG out. Begin with Decode.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace picture {

enum class Format { Png, Jpeg, Gif, Webp };
std::string_view String(Format format);  // "png", "jpeg", "gif", "webp"

struct Header {
    picture::Format Format;
    int Width = 0, Height = 0;  // as it is meant to be seen
    bool Turned = false;        // stored another way up, as a held phone does: not everybody turns it back
};
// What the first bytes tell; nothing is decoded.
base::Result<Header> Measure(std::string_view bytes);

struct Image {
    int Width = 0, Height = 0;
    std::vector<std::uint8_t> Pixels;  // row by row: red, green, blue and alpha, not premultiplied
};

// Of an animated GIF, the first frame. More than 100 megapixels are refused: a few bytes can ask for any size.
base::Result<Image> Decode(std::string_view bytes);
// The same file; of a turned one, a copy that everybody sees upright.
std::string Upright(std::string bytes);
base::Result<std::string> EncodePng(const Image& image);
base::Result<std::string> EncodeJpeg(const Image& image, int quality);  // what is transparent is laid on white

// Each new pixel is the mean of those that it covers, so that thin lines and small print stay.
Image Scale(const Image& image, int width, int height);
// To that longest side, in the same proportions.
Image Downscale(const Image& image, int longestSide);

}  // namespace picture
