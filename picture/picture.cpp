/*
 * Recognises a picture by its first bytes, decodes it to RGBA, and scales or re-encodes it. Decode
 * relies on Measure for the format and a positive size, allocates the image and lets the format's
 * decoder paint into it. Scaling first works out which old columns and rows each new pixel covers,
 * then averages them.
 */
#include "picture/picture.h"

#include <fmt/format.h>

#include <algorithm>

#include "picture/codecs.h"

namespace picture {
namespace {

constexpr std::int64_t maxPixels = 100'000'000;
constexpr int qualityOfCopies = 90;

// Takes up to four bytes. A value from 0x80000000 on turns negative, and Measure then refuses it.
int bigEndian(std::string_view bytes) {
    std::uint32_t number = 0;
    for (unsigned char byte : bytes) number = number << 8 | byte;
    return static_cast<int>(number);
}

// The bytes 2C 01 are reversed to 01 2C, which is 300.
int littleEndian(std::string_view bytes) { return bigEndian(std::string(bytes.rbegin(), bytes.rend())); }

base::Result<Header> readHeader(std::string_view bytes) {
    // The length is checked before substr, which throws when it starts beyond the end.
    if (bytes.starts_with("\x89PNG\r\n\x1a\n") && bytes.size() >= 24 && bytes.substr(12, 4) == "IHDR")
        return Header{Format::Png, bigEndian(bytes.substr(16, 4)), bigEndian(bytes.substr(20, 4))};
    if ((bytes.starts_with("GIF87a") || bytes.starts_with("GIF89a")) && bytes.size() >= 10)
        return Header{Format::Gif, littleEndian(bytes.substr(6, 2)), littleEndian(bytes.substr(8, 2))};
    if (bytes.starts_with("\xff\xd8")) return MeasureJpeg(bytes);
    if (bytes.starts_with("RIFF") && bytes.size() >= 12 && bytes.substr(8, 4) == "WEBP")
        return MeasureWebp(bytes);
    return base::Error("it is no PNG, JPEG, GIF or WebP picture");
}

// The old pixels that a new one covers along one side, and each one's share of it.
struct cover {
    int First;
    std::vector<float> Shares;
};

// From 5 pixels to 2 the step is 2.5: the first new pixel takes shares 0.4, 0.4 and 0.2 of pixels
// 0 to 2, the second 0.2, 0.4 and 0.4 of pixels 2 to 4. The shares of each add up to 1, and the
// min keeps rounding from reaching past the last old pixel.
std::vector<cover> coversOf(int oldSize, int newSize) {
    const double step = static_cast<double>(oldSize) / newSize;
    std::vector<cover> covers;
    for (int i = 0; i < newSize; i++) {
        const double from = i * step, to = std::min<double>(from + step, oldSize);
        cover covered{.First = static_cast<int>(from)};
        for (int old = covered.First; old < to; old++)
            covered.Shares.push_back(
                static_cast<float>((std::min(to, old + 1.0) - std::max<double>(from, old)) / step));
        covers.push_back(std::move(covered));
    }
    return covers;
}

void appendMean(const Image& image, const cover& rows, const cover& columns, std::vector<std::uint8_t>& out) {
    // Colours count by their alpha: what can't be seen must not tint its neighbours.
    float colours[3] = {}, alpha = 0;
    auto row = static_cast<std::size_t>(rows.First);
    for (const float rowShare : rows.Shares) {
        const auto* pixel = &image.Pixels[(row++ * image.Width + columns.First) * 4];
        for (const float columnShare : columns.Shares) {
            const float weight = rowShare * columnShare * pixel[3];
            for (int i = 0; i < 3; i++) colours[i] += weight * pixel[i];
            alpha += weight;
            pixel += 4;
        }
    }
    auto byte = [](float value) { return static_cast<std::uint8_t>(std::min(value + 0.5f, 255.f)); };
    // An opaque red pixel averaged with a fully transparent one stays at red 255, and its alpha
    // becomes 127.5, rounded to 128. With no alpha at all there is nothing to divide by, and the
    // colour is 0.
    for (const float colour : colours) out.push_back(alpha > 0 ? byte(colour / alpha) : 0);
    out.push_back(byte(alpha));
}

}  // namespace

std::string_view String(Format format) {
    // Indexed by the format's value, like the decoders in Decode, so both lists must keep the
    // order of the enum.
    constexpr std::string_view names[] = {"png", "jpeg", "gif", "webp"};
    return names[static_cast<int>(format)];
}

base::Result<Header> Measure(std::string_view bytes) {
    const auto header = TRY(readHeader(bytes));
    if (header.Width <= 0 || header.Height <= 0) return base::Error("its size is not valid");
    return header;
}

base::Result<Image> Decode(std::string_view bytes) {
    const auto header = TRY(Measure(bytes));
    // In 64 bits, as the product of two ints may overflow. The limit is checked before the memory
    // is taken: four bytes a pixel make at most 400 MB.
    const auto pixels = std::int64_t{header.Width} * header.Height;
    if (pixels > maxPixels)
        return base::Error(fmt::format("{}x{} pixels are more than the limit of {} megapixels", header.Width,
                                       header.Height, maxPixels / 1'000'000));
    Image image{header.Width, header.Height, std::vector<std::uint8_t>(static_cast<std::size_t>(pixels) * 4)};
    constexpr decltype(&DecodePng) decoders[] = {DecodePng, DecodeJpeg, DecodeGif, DecodeWebp};
    TRY(decoders[static_cast<int>(header.Format)](bytes, image));
    return image;
}

// Gives back the same bytes when nothing needs turning, and also when decoding or encoding fails.
// The copy carries no EXIF data, so no viewer turns it a second time.
std::string Upright(std::string bytes) {
    if (const auto header = Measure(bytes); !header || !header->Turned) return bytes;
    const auto image = Decode(bytes);
    auto copy = image ? EncodeJpeg(*image, qualityOfCopies) : image.error();
    return copy ? *std::move(copy) : std::move(bytes);
}

std::vector<std::uint8_t> FlattenOnWhite(const Image& image) {
    std::vector<std::uint8_t> flat(image.Pixels.size() / 4 * 3);
    const auto* pixel = image.Pixels.data();
    // Adding 127 before the division rounds to the nearest value: black at alpha 128 gives (255 *
    // 127 + 127) / 255 = 127.
    for (auto* to = flat.data(); to != flat.data() + flat.size(); to += 3, pixel += 4)
        for (int i = 0; i < 3; i++)
            to[i] = static_cast<std::uint8_t>((pixel[i] * pixel[3] + 255 * (255 - pixel[3]) + 127) / 255);
    return flat;
}

Image Scale(const Image& image, int width, int height) {
    Image scaled{width, height};
    scaled.Pixels.reserve(static_cast<std::size_t>(width) * height * 4);
    // The columns are the same for each row, so they are worked out once. Pixels are appended from
    // left to right and top to bottom, the order in which the image stores them.
    const auto allColumns = coversOf(image.Width, width);
    for (const auto& rows : coversOf(image.Height, height))
        for (const auto& columns : allColumns) appendMean(image, rows, columns, scaled.Pixels);
    return scaled;
}

Image Downscale(const Image& image, int longestSide) {
    const int longest = std::max(image.Width, image.Height);
    auto scaled = [&](int side) {
        // For a longest side of 1000, 4000x3000 becomes 1000x750. A very thin side, such as 3 of
        // 10000x3, would come to 0 and is kept at 1.
        return std::max(1, static_cast<int>(std::int64_t{side} * longestSide / longest));
    };
    return Scale(image, scaled(image.Width), scaled(image.Height));
}

}  // namespace picture
