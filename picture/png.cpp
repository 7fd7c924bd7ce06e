/*
 * Reads and writes PNG through libpng's simplified interface, with a png_image that lives for one
 * call. Decoding asks for eight-bit RGBA, and encoding leaves out the alpha channel when the whole
 * picture is opaque.
 */
#include <png.h>

#include "picture/codecs.h"

namespace picture {
namespace {

bool isOpaque(const Image& image) {
    for (std::size_t alpha = 3; alpha < image.Pixels.size(); alpha += 4)
        if (image.Pixels[alpha] != 255) return false;
    return true;
}

base::Error failure(const png_image& png) { return base::Error(std::string("png: ") + png.message); }

}  // namespace

// The library frees what it holds by itself, at the end and at a failure.
base::Result<> DecodePng(std::string_view bytes, Image& into) {
    png_image png{.version = PNG_IMAGE_VERSION};
    if (!png_image_begin_read_from_memory(&png, bytes.data(), bytes.size())) return failure(png);
    // The format has to be set between the two calls: the first reads the header, the second
    // converts to what is asked for here.
    png.format = PNG_FORMAT_RGBA;
    png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // as viewers take it; otherwise it comes out too light
    // The library is not told the size of the buffer, so it must already hold width * height * 4
    // bytes.
    if (!png_image_finish_read(&png, nullptr, into.Pixels.data(), 0, nullptr)) return failure(png);
    return {};
}

base::Result<std::string> EncodePng(const Image& image) {
    const bool opaque = isOpaque(image);
    const auto flat = opaque ? FlattenOnWhite(image) : std::vector<std::uint8_t>();
    png_image png{.version = PNG_IMAGE_VERSION,
                  .width = static_cast<png_uint_32>(image.Width),
                  .height = static_cast<png_uint_32>(image.Height),
                  .format = opaque ? PNG_FORMAT_RGB : PNG_FORMAT_RGBA};
    // An upper bound, so that one pass is enough. The call then sets size to what it wrote, and
    // the rest is cut off.
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(png);
    std::string bytes(size, '\0');
    if (!png_image_write_to_memory(&png, bytes.data(), &size, 0, (opaque ? flat : image.Pixels).data(), 0,
                                   nullptr))
        return failure(png);
    return bytes.substr(0, size);
}

}  // namespace picture
