#include "base/text.h"

#include <gmock/gmock.h>

#include "base/process/process.h"

namespace base {
namespace {

using testing::ElementsAre;
using testing::Pair;

TEST(Text, TrimsUnicodeSpace) {
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},
        {" \t\n", ""},
        {"\u00A0a b\u2003\n", "a b"},
        {"é", "é"},
        {"\xA0x\xA0", "\xA0x\xA0"},
        {"\u3000é\u3000", "é"},
        {"a\u0085", "a"},
    };
    for (const auto& [text, want] : cases) EXPECT_EQ(text::Trim(text), want);
    EXPECT_EQ(text::TrimAny("\"'a'b\"", "\"'"), "a'b");
    EXPECT_EQ(text::TrimAny("''", "\"'"), "");
}

TEST(Text, CutsAndSplits) {
    EXPECT_THAT(text::Cut("a=b=c", "="), testing::Optional(Pair("a", "b=c")));
    EXPECT_THAT(text::CutLast("a=b=c", "="), testing::Optional(Pair("a=b", "c")));
    EXPECT_FALSE(text::Cut("abc", "="));
    EXPECT_THAT(text::Split("a,,b,", ","), ElementsAre("a", "", "b", ""));
    EXPECT_THAT(text::Split("", ","), ElementsAre(""));
    EXPECT_THAT(text::Words(" a\u00A0bé \n"), ElementsAre("a", "bé"));
    EXPECT_EQ(text::ReplaceAll("aaa", "aa", "b"), "ba");
    EXPECT_EQ(text::Join({"a", "", "b"}, ", "), "a, , b");
}

TEST(Text, CutsBetweenCharacters) {
    // "aé€😀": 1, 2, 3 and 4 bytes.
    const std::size_t want[] = {0, 1, 1, 3, 3, 3, 6, 6, 6, 6, 10, 10};
    for (std::size_t bytes = 0; bytes < std::size(want); bytes++)
        EXPECT_EQ(text::CutBytes("aé€😀", bytes).size(), want[bytes]) << bytes;
    EXPECT_EQ(text::CutBytes("\x80\x80\x80\x80\x80", 3).size(), 3u);
    EXPECT_EQ(text::CutRunes("aé€😀", 3), "aé€");
    EXPECT_EQ(text::CountRunes("aé€😀\xFF"), 5u);
}

TEST(Text, KnowsWhatIsOneCharacterForAPerson) {
    for (std::string_view one : {"a", "e\u0301", "👩\u200D👩\u200D👧", "👍\U0001F3FD", "🇩🇪", "❤\uFE0F", "\xFF"})
        EXPECT_EQ(text::FirstCharacter(std::string(one) + "a"), one);
    EXPECT_EQ(text::FirstCharacter("🇩🇪🇫🇷"), "🇩🇪");
    EXPECT_EQ(text::FirstCharacter(""), "");
}

TEST(Text, QuotesWhatCannotBeSeen) {
    const std::pair<std::string, const char*> cases[] = {
        {"a \"b\"\\", R"("a \"b\"\\")"},
        {std::string("\0\x1b\x7f\n\r\t\a\b\f\v", 10), R"("\x00\x1b\x7f\n\r\t\a\b\f\v")"},
        {"é€😀", "\"é€😀\""},
        {"\u00A0\u200B\U000E0001\xFF", R"("\u00a0\u200b\U000e0001\xff")"},
    };
    for (const auto& [text, want] : cases) EXPECT_EQ(text::Quote(text), want);
}

TEST(Text, QuotesForTheShell) {
    Context ctx;
    for (std::string text : {"", "a b", "it's $HOME `x` \\ \"", "-n", "'", "a\nb"}) {
        auto result = base::Run(ctx, {.Arguments = {"sh", "-c", "printf %s " + text::ShellQuote(text)}});
        EXPECT_EQ(result.value().Output, text);
    }
}

TEST(Text, KnowsLettersOfEveryScript) {
    EXPECT_EQ(text::Lower("ÄÖΣЖ1\xFF"), "äöσж1\xFF");
    EXPECT_EQ(text::Upper("äöσж"), "ÄÖΣЖ");
    EXPECT_TRUE(text::EqualFold("Straße ΣΑΣ K", "sTRAßE σας \u212A"));
    const std::pair<const char*, const char*> different[] = {
        {"a", "ab"}, {"a", "b"}, {"\xFE", "\xFF"}, {"\xFF", "\uFFFD"}};
    for (const auto& [a, b] : different) EXPECT_FALSE(text::EqualFold(a, b)) << a << " " << b;
    EXPECT_EQ(text::Compose("e\u0301"), "é");
    EXPECT_EQ(text::Compose("e\u0301\xFF"), "e\u0301\xFF");
}

TEST(Text, ReadsOnlySoundUtf8) {
    for (auto text :
         {"\xC0\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80", "\xE2\x82", "\x80", "\xF8\x88\x80\x80\x80"}) {
        EXPECT_FALSE(text::IsUtf8(text));
        EXPECT_EQ(text::ToUtf8(text).size(),
                  std::string_view(text).size() * 3);  // one replacement for each byte
    }
    EXPECT_TRUE(text::IsUtf8("aé€😀\uFFFD"));
}

TEST(Text, ReadsNumbersAsAWhole) {
    EXPECT_EQ(text::Parse<int>("-42"), -42);
    EXPECT_EQ(text::Parse<int>("+42"), 42);
    EXPECT_EQ(text::Parse<double>("1.5e3"), 1500);
    for (auto text : {"", "+", "+-1", "-", " 1", "1 ", "2147483648", "1.0", "0x1"})
        EXPECT_FALSE(text::Parse<int>(text)) << text;
    EXPECT_FALSE(text::Parse<unsigned>("-1"));
    // What stands in for std::from_chars on a Mac.
    for (const std::string text :
         {"1", "-7.5", "5.", "1.5abc", "1E5", "0x10", "+1", " 1", "1e400", "1e-400", "5e-324", "", "-"}) {
        double want = 0, got = 0;
        const auto expected = std::from_chars(text.data(), text.data() + text.size(), want);
        const auto result = text::FractionFromChars(text.data(), text.data() + text.size(), got);
        EXPECT_TRUE(result.ptr == expected.ptr && result.ec == expected.ec && got == want) << text;
    }
    EXPECT_EQ(text::ParseBool("T"), true);
    EXPECT_EQ(text::ParseBool("0"), false);
    EXPECT_FALSE(text::ParseBool("yes"));
}

}  // namespace
}  // namespace base
