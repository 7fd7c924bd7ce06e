/*
 * Reads WebP through libwebp: the dimensions from the header, and the pixels as RGBA straight into
 * the caller's buffer.
 */
#include <webp/decode.h>

#include "picture/codecs.h"

namespace picture {
namespace {

const std::uint8_t* dataOf(std::string_view bytes) {
    return reinterpret_cast<const std::uint8_t*>(bytes.data());
}

}  // namespace

base::Result<Header> MeasureWebp(std::string_view bytes) {
    Header header{Format::Webp};
    if (!WebPGetInfo(dataOf(bytes), bytes.size(), &header.Width, &header.Height))
        return base::Error("webp: the header is damaged");
    return header;
}

base::Result<> DecodeWebp(std::string_view bytes, Image& into) {
    WebPBitstreamFeatures features;
    // Features that cannot be read are no error yet; the decoder below reports the damage.
    if (WebPGetFeatures(dataOf(bytes), bytes.size(), &features) == VP8_STATUS_OK && features.has_animation)
        return base::Error("webp: animations are not supported");
    // The library refuses to write when the picture does not fit the given size and row length.
    if (!WebPDecodeRGBAInto(dataOf(bytes), bytes.size(), into.Pixels.data(), into.Pixels.size(),
                            into.Width * 4))
        return base::Error("webp: the data is damaged or cut off");
    return {};
}

}  // namespace picture
