#include "assistant/tools/formats/image_result.h"

#include <fmt/format.h>

#include "base/files/files.h"
#include "base/text.h"
#include "picture/picture.h"

namespace tools {
namespace {

using picture::Format;

constexpr std::size_t maxSentBytes = 3'932'160;  // 5 MB once it is base64
constexpr int maxSide = 2000;
constexpr int fallingQualities[] = {90, 80, 70, 55, 40};
constexpr int qualityInPlaceOfPng = 82;

struct encoded {
    std::string Bytes;
    Format As;
};

base::Result<encoded> encodeWithinBudget(const picture::Image& image, Format decoded) {
    if (decoded == Format::Png || decoded == Format::Gif) {
        auto png = picture::EncodePng(image);
        if (png && png->size() <= maxSentBytes) return encoded{*std::move(png), Format::Png};
    }
    for (const int quality : fallingQualities) {
        auto jpeg = TRY(picture::EncodeJpeg(image, quality));
        if (jpeg.size() <= maxSentBytes) return encoded{std::move(jpeg), Format::Jpeg};
    }
    return base::Error("the image does not fit the size budget even at low quality");
}

}  // namespace

bool IsImagePath(std::string_view path) {
    constexpr std::string_view extensions[] = {".png", ".jpg", ".jpeg", ".gif", ".webp"};
    return text::IsOneOf(text::Lower(files::Extension(path)), extensions);
}

base::Result<> RejectLargeImage(std::uint64_t size, std::string_view name) {
    if (size <= MaxImageFileBytes) return {};
    return base::Error(fmt::format("{} is too large to read as an image ({} bytes)", name, size));
}

base::Result<assistant::ToolResult> ReadImageResult(std::string bytes, std::string_view name) {
    TRY(RejectLargeImage(bytes.size(), name));
    const auto undecodable = fmt::format("{} could not be decoded as an image", name);
    const auto original = TRY(picture::Measure(bytes), undecodable);
    auto image = TRY(picture::Decode(bytes), undecodable);
    const bool downscaled = image.Width > maxSide || image.Height > maxSide;
    if (downscaled) image = picture::Downscale(image, maxSide);

    encoded sent{std::move(bytes), original.Format};
    if (downscaled || original.Turned || sent.Bytes.size() > maxSentBytes || sent.As == Format::Webp)
        sent = TRY(encodeWithinBudget(image, original.Format),
                   fmt::format("{} could not be re-encoded within the model's image limits", name));
    if (sent.As == Format::Png) {
        auto jpeg = picture::EncodeJpeg(image, qualityInPlaceOfPng);
        if (jpeg && jpeg->size() < sent.Bytes.size()) sent = {*std::move(jpeg), Format::Jpeg};
    }

    std::string format(String(original.Format));
    if (sent.As != original.Format) format += fmt::format(" sent as {}", String(sent.As));
    assistant::ToolResult result;
    result.Content =
        fmt::format("Read image {} ({}, {}x{}, {}KB). It is attached to this result for the model to see.",
                    name, format, image.Width, image.Height, sent.Bytes.size() / 1024);
    if (downscaled)
        result.Content += fmt::format(" Downscaled from {}x{} to fit the model's {}px limit.", original.Width,
                                      original.Height, maxSide);
    result.Images.push_back({std::move(sent.Bytes)});
    return result;
}

}  // namespace tools
