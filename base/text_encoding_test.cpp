#include "base/text_encoding.h"

#include <gtest/gtest.h>

#include <numeric>

namespace base::text {
namespace {

using namespace std::string_view_literals;

const struct {
    std::string_view Bytes, Text;
    Encoding Want;
} samples[] = {
    {"plain", "plain", Encoding::Utf8},
    {"Gebühr 5 €", "Gebühr 5 €", Encoding::Utf8},
    {"Gebühr cut by a log: \xC3", "Gebühr cut by a log: \xC3", Encoding::Utf8},
    {"\xEF\xBB\xBFName;Ort", "Name;Ort", Encoding::MarkedUtf8},
    {"Geb\xFChr 5 \x80", "Gebühr 5 €", Encoding::Windows1252},
    {"K\xF6", "Kö", Encoding::Windows1252},
    {"\x84Gro\xDF\x93, sagt J\xFCrgen", "„Groß“, sagt Jürgen", Encoding::Windows1252},
    {"\xFF\xFEJ\0\xFC\0\x3D\xD8\x00\xDE"sv, "Jü😀", Encoding::LittleUtf16},
    {"\xFE\xFF\0J\0\xFC\xD8\x3D\xDE\x00"sv, "Jü😀", Encoding::BigUtf16},
    {"\x7F\x45LF\0\xFC"sv, "\x7F\x45LF\0\xFC"sv, Encoding::Utf8},
};

TEST(Encodings, AreKnownByTheirLettersAndKept) {
    for (const auto& [bytes, text, want] : samples) {
        EXPECT_EQ(EncodingOf(bytes), want) << text;
        EXPECT_EQ(Decode(bytes, want), text);
        EXPECT_EQ(Encode(text, want).value(), bytes) << text;
    }
    std::string all(255, '\0');
    std::iota(all.begin(), all.end(), '\1');
    EXPECT_EQ(Encode(Decode(all, Encoding::Windows1252), Encoding::Windows1252).value(), all);
    EXPECT_EQ(Encode("Łódź", Encoding::Windows1252).error().Text(), "Windows-1252 has no \"Ł\"");
}

TEST(Encodings, AreFoundInWhatComesInPieces) {
    for (const auto& [bytes, text, want] : samples) {
        if (bytes.contains('\0') && want == Encoding::Utf8) continue;  // no text
        for (std::size_t cut = 3; cut < bytes.size(); cut++) {
            Decoder decoder;
            std::string all(decoder.Take(bytes.substr(0, cut)));
            all += decoder.Take(bytes.substr(cut));
            all += decoder.End();
            EXPECT_EQ(all, text) << cut;
            EXPECT_EQ(decoder.Found(), want) << text;
        }
    }
    // A log may begin with a letter that was cut through.
    Decoder decoder;
    EXPECT_EQ(decoder.Take("\xC3 is cut. "), "Ã is cut. ");
    EXPECT_EQ(decoder.Take("Gebühr, "), "Gebühr, ");
    EXPECT_EQ(decoder.Take("M\xC3"), "M");
    EXPECT_EQ(decoder.Take("\xBCller"), "üller");
    EXPECT_EQ(decoder.Found(), Encoding::Utf8);
}

}  // namespace
}  // namespace base::text
