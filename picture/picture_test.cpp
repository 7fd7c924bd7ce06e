/*
 * Runs sample files of the four formats, and pictures built in the tests, through Measure, Decode,
 * Upright, the encoders and Downscale. Colours are mostly compared with a tolerance, because JPEG
 * does not give back exact values. Damaged files are made from the samples with a fixed seed, so
 * that a failure comes back at the next run. Turned photos are made by encoding an ordinary JPEG
 * and inserting an Exif segment into it.
 */
#include "picture/picture.h"

#include <gmock/gmock.h>

#include <random>

#include "picture/test_samples.h"

namespace picture {
namespace {

using testing::ElementsAre;

// Each channel may be off by 12, as lossy coding shifts values. A pixel starts at (row * width +
// column) * 4: in a picture 16 wide, (15, 14) starts at 956.
void expectColour(const Image& image, int x, int y, std::vector<int> want) {
    for (int i = 0; i < 4; i++)
        EXPECT_NEAR(image.Pixels[(y * image.Width + x) * 4 + i], want[i], 12) << x << "," << y;
}

// In the order of the names that ReadsWhatOthersWrote expects.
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
        // Stops at three quarters of the length: a file that lacks only its last bytes may still
        // decode.
        for (std::size_t size = 0; size < bytes.size() * 3 / 4; size++)
            EXPECT_FALSE(Decode(bytes.substr(0, size))) << size;
        for (int round = 0; round < 300; round++) {
            auto damaged = bytes;
            // Flips a single bit. Such a file may be refused or decoded; if decoded, the pixels
            // must still fit the dimensions.
            damaged[random() % damaged.size()] ^= static_cast<char>(1 << random() % 8);
            if (const auto image = Decode(damaged)) {
                EXPECT_EQ(image->Pixels.size(), 4u * image->Width * image->Height);
            }
        }
    }
}

TEST(Picture, RefusesAHugeOneByItsHeader) {
    // Bytes 6 to 9 of a GIF hold width and height, low byte first: 0x2711 is 10001 and 0x2710 is
    // 10000, together 100,010,000 pixels and so just above the limit.
    EXPECT_EQ(Decode(test::InterlacedGif().replace(6, 4, "\x11\x27\x10\x27")).error().Text(),
              "10001x10000 pixels are more than the limit of 100 megapixels");
}

TEST(Picture, PngKeepsTransparencyAndJpegLaysItOnWhite) {
    const Image glass{1, 1, {255, 0, 0, 128}};
    EXPECT_EQ(Decode(EncodePng(glass).value())->Pixels, glass.Pixels);
    // Red stays 255, while green and blue get what the alpha of 128 lets through of the white: 255
    // - 128 = 127.
    expectColour(Decode(EncodeJpeg(glass, 90).value()).value(), 0, 0, {255, 127, 127, 255});
    // JPEG keeps each side in 16 bits, so a width of 70,000 cannot be written and has to be an
    // error.
    EXPECT_FALSE(EncodeJpeg({70'000, 1, std::vector<std::uint8_t>(70'000 * 4)}, 90));
}

// As a camera notes how it was held, in either byte order.
std::string withOrientation(const std::string& jpeg, char orientation, bool littleEndian, std::size_t at = 2) {
    // The length of 18 has to be given, since the text holds zero bytes and would otherwise end at
    // the first.
    const std::string_view tag = littleEndian
                                     ? std::string_view("II*\0\x8\0\0\0\x1\0\x12\x1\x3\0\x1\0\0\0", 18)
                                     : std::string_view("MM\0*\0\0\0\x8\0\x1\x1\x12\0\x3\0\0\0\x1", 18);
    // 0x22 is 34, the length of the segment without its marker: 2 for the length itself, 6 for the
    // name, 18 for the tag, 2 for the orientation and 6 zeros. The literal is in two parts because
    // \x22 would otherwise take in the E as a further digit.
    std::string exif(
        "\xff\xe1\0\x22"
        "Exif\0\0",
        10);
    exif.append(tag).append(littleEndian ? std::string{orientation, 0} : std::string{0, orientation});
    return std::string(jpeg).insert(at, exif.append(6, '\0'));
}

TEST(Picture, APhotoFromAHeldPhoneIsReadUpright) {
    // What is seen: red at the top left, blue at the top right, green at the bottom left.
    constexpr int red = 0, blue = 1, green = 2, white = 3;
    const std::uint8_t colours[][4] = {
        {255, 0, 0, 255}, {0, 0, 255, 255}, {0, 255, 0, 255}, {255, 255, 255, 255}};
    const struct {
        int Orientation;
        int Stored[4];  // top left, top right, bottom left, bottom right
    } cases[] = {
        {1, {red, blue, green, white}}, {2, {blue, red, white, green}}, {3, {white, green, blue, red}},
        {4, {green, white, red, blue}}, {5, {red, green, blue, white}}, {6, {blue, white, red, green}},
        {7, {white, blue, green, red}}, {8, {green, red, white, blue}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Orientation);
        // Orientations 5 to 8 swap the sides: what is seen as 64 by 32 is stored as 32 by 64.
        const bool onItsSide = c.Orientation > 4;
        Image stored{onItsSide ? 32 : 64, onItsSide ? 64 : 32};
        // Picks the quarter in which a pixel lies. At 64 by 32, (40, 10) gives 0 for the upper
        // half and 1 for the right one, so Stored[1].
        for (int y = 0; y < stored.Height; y++)
            for (int x = 0; x < stored.Width; x++)
                for (const auto part : colours[c.Stored[y * 2 / stored.Height * 2 + x * 2 / stored.Width]])
                    stored.Pixels.push_back(part);
        // Even orientations are written low byte first and odd ones high byte first, so that both
        // orders are tried.
        const auto file = withOrientation(EncodeJpeg(stored, 90).value(), static_cast<char>(c.Orientation),
                                          c.Orientation % 2 == 0);
        EXPECT_EQ(Measure(file)->Turned, c.Orientation != 1);
        for (const auto& bytes : {file, Upright(file)}) {
            const auto seen = Decode(bytes).value();
            ASSERT_EQ(seen.Width, 64);
            ASSERT_EQ(seen.Height, 32);
            expectColour(seen, 2, 2, {255, 0, 0, 255});
            expectColour(seen, 61, 2, {0, 0, 255, 255});
            expectColour(seen, 2, 29, {0, 255, 0, 255});
        }
        EXPECT_FALSE(Measure(Upright(file))->Turned);
        // Only a photo that is already upright comes back byte for byte.
        EXPECT_EQ(Upright(file) == file, c.Orientation == 1);
    }
}

TEST(Picture, IsNotTurnedByWhatFollowsItsFirstScan) {
    const auto file = test::FourInkJpeg();
    // The second search starts behind the first scan marker. Orientation 3, put in front of the
    // second scan, would swap the two corners checked below if it counted.
    const auto secondScan = file.find("\xff\xda", file.find("\xff\xda") + 2);
    ASSERT_NE(secondScan, file.npos);
    const auto image = Decode(withOrientation(file, 3, true, secondScan)).value();
    expectColour(image, 0, 1, {255, 0, 0, 255});
    expectColour(image, 15, 14, {0, 0, 255, 255});
}

// The library alone would take hours for it.
TEST(Picture, AMillionNotesDoNotHoldUpAPhoto) {
    std::string notes;
    // A segment whose length of 2 covers nothing but the length field.
    for (int i = 0; i < 1'000'000; i++) notes.append("\xff\xe1\0\2", 4);
    const auto photo = EncodeJpeg({16, 32, std::vector<std::uint8_t>(16 * 32 * 4)}, 90).value();
    // The notes end up in front of the orientation, which must still be found behind them: the
    // photo is stored 16 wide, and only turning makes it 32.
    const auto image = Decode(withOrientation(photo, 6, true).insert(2, notes)).value();
    EXPECT_EQ(image.Width, 32);
}

TEST(Picture, ScalingCountsOnlyColoursThatShow) {
    const Image row{3, 1, {200, 0, 0, 255, 0, 255, 0, 0, 0, 0, 100, 255}};
    // Alpha is the plain mean, (255 + 0 + 255) / 3 = 170. Colours are weighted by alpha: red is
    // 200 * 255 / 510 = 100 and blue 100 * 255 / 510 = 50, while the clear green counts for
    // nothing.
    EXPECT_THAT(Downscale(row, 1).Pixels, ElementsAre(100, 0, 50, 170));
    // Each new pixel covers one and a half old ones: alpha is 255 / 1.5 = 170, and the colour is
    // that of the only one that shows.
    EXPECT_THAT(Downscale(row, 2).Pixels, ElementsAre(200, 0, 0, 170, 0, 0, 100, 170));
}

}  // namespace
}  // namespace picture
