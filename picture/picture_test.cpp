#include "picture/picture.h"

#include <gmock/gmock.h>

#include <random>

#include "picture/test_samples.h"

namespace picture {
namespace {

using testing::ElementsAre;

void expectColour(const Image& image, int x, int y, std::vector<int> want) {
    for (int i = 0; i < 4; i++)
        EXPECT_NEAR(image.Pixels[(y * image.Width + x) * 4 + i], want[i], 12) << x << "," << y;
}

std::vector<std::string> samples() {
    return {test::PalettePng(), test::FourInkJpeg(), test::InterlacedGif(), test::LosslessWebp()};
}

TEST(Picture, ReadsWhatOthersWrote) {
    std::vector<std::string_view> formats;
    for (const auto& bytes : samples()) {
        formats.push_back(String(Measure(bytes).value().Format));
        SCOPED_TRACE(formats.back());
        const auto image = Decode(bytes).value();
        ASSERT_EQ(image.Pixels.size(), 16u * 16 * 4);
        expectColour(image, 0, 1, {255, 0, 0, 255});
        expectColour(image, 15, 14, {0, 0, 255, 255});
    }
    EXPECT_THAT(formats, ElementsAre("png", "jpeg", "gif", "webp"));
}

TEST(Picture, RefusesWhatIsCutOffAndSurvivesDamage) {
    std::mt19937 random(1);
    for (const auto& bytes : samples()) {
        for (std::size_t size = 0; size < bytes.size() * 3 / 4; size++)
            EXPECT_FALSE(Decode(bytes.substr(0, size))) << size;
        for (int round = 0; round < 300; round++) {
            auto damaged = bytes;
            damaged[random() % damaged.size()] ^= static_cast<char>(1 << random() % 8);
            if (const auto image = Decode(damaged)) {
                EXPECT_EQ(image->Pixels.size(), 4u * image->Width * image->Height);
            }
        }
    }
}

TEST(Picture, RefusesAHugeOneByItsHeader) {
    EXPECT_EQ(Decode(test::InterlacedGif().replace(6, 4, "\x11\x27\x10\x27")).error().Text(),
              "10001x10000 pixels are more than the limit of 100 megapixels");
}

TEST(Picture, PngKeepsTransparencyAndJpegLaysItOnWhite) {
    const Image glass{1, 1, {255, 0, 0, 128}};
    EXPECT_EQ(Decode(EncodePng(glass).value())->Pixels, glass.Pixels);
    expectColour(Decode(EncodeJpeg(glass, 90).value()).value(), 0, 0, {255, 127, 127, 255});
    EXPECT_FALSE(EncodeJpeg({70'000, 1, std::vector<std::uint8_t>(70'000 * 4)}, 90));
}

TEST(Picture, ScalingCountsOnlyColoursThatShow) {
    const Image row{3, 1, {200, 0, 0, 255, 0, 255, 0, 0, 0, 0, 100, 255}};
    EXPECT_THAT(Downscale(row, 1).Pixels, ElementsAre(100, 0, 50, 170));
    EXPECT_THAT(Downscale(row, 2).Pixels, ElementsAre(200, 0, 0, 170, 0, 0, 100, 170));
}

}  // namespace
}  // namespace picture
