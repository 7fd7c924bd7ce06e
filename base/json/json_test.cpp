/*
 * Checks the JSON reader and writer through small records, untyped values and plain types. The
 * records' field lists fix the order of keys and decide which are left out, so a change to a list
 * shows in the expected texts. Many checks read, write and compare, which pins down both
 * directions at once; others hold the exact bytes written, or the inputs that must be refused and
 * how the error describes them. The tests share these types but no state.
 */
#include "base/json/json.h"

#include <gtest/gtest.h>

namespace base {
namespace {

struct Inner {
    int Count = 0;
};
// With WhenSet a count of 0 leaves no key, so an untouched Inner is written as {}.
constexpr auto JsonFields(const Inner&) {
    return json::Fields{json::Field("count", &Inner::Count, json::WhenSet)};
}

// Inner occurs twice, once as an object under a key of its own and once embedded, where its
// "count" stands among the keys of this record.
struct Record {
    std::string Name;
    std::vector<std::string> Tags;
    std::vector<int> Numbers;
    std::optional<bool> Stream;
    std::int64_t Big = 0;
    json::Raw Format;
    json::Value Any;
    Inner Nested;
    Inner Metrics;
};
constexpr auto JsonFields(const Record&) {
    return json::Fields{
        json::Field("name", &Record::Name),
        json::Field("tags", &Record::Tags, json::WhenSet),
        json::Field("numbers", &Record::Numbers, json::NullWhenEmpty),
        json::Field("stream", &Record::Stream, json::WhenSet),
        json::Field("big", &Record::Big, json::WhenSet),
        json::Field("format", &Record::Format, json::WhenSet),
        json::Field("any", &Record::Any, json::WhenSet),
        json::Field("nested", &Record::Nested),
        json::Embed(&Record::Metrics),
    };
}

TEST(Json, WritesARecordInItsOrder) {
    // Stream holds false and is therefore written, while the empty Tags, Format and Any vanish and
    // the empty Numbers become null. The lone byte FF is broken UTF-8 and comes out as U+FFFD.
    Record record{.Name = "a\"\n\x01é\xff", .Stream = false, .Big = INT64_MAX, .Metrics = {.Count = 3}};
    EXPECT_EQ(
        json::Write(record),
        R"({"name":"a\"\n\u0001é�","numbers":null,"stream":false,"big":9223372036854775807,"nested":{},"count":3})");
}

TEST(Json, ReadsWhatItWrote) {
    // "NAME" matches without regard to case, and "count" at the top level belongs to the embedded
    // Metrics, not to Nested. The pair d83d, de00 is one character: 10000 + 3D * 400 + 200 =
    // 1F600, in hexadecimal.
    auto text =
        R"({"NAME":"x\u00e9\ud83d\ude00","unknown":{"a":[1,2,{}]},"tags":["a","b"],"numbers":[],"stream":null,)"
        R"("format": {"b" : 1.0,"a":2},"any":{"b":1,"a":0.7,"c":18446744073709551615},"count":5})";
    auto record = json::Read<Record>(text);
    ASSERT_TRUE(record) << record.error().Text();
    EXPECT_EQ(record->Name, "xé😀");
    EXPECT_EQ(record->Format.Text, R"({"b" : 1.0,"a":2})");
    EXPECT_EQ(record->Metrics.Count, 5);
    EXPECT_FALSE(record->Stream);
    // Unlike the raw Format, which keeps its order and blanks, Any is written anew with sorted
    // keys.
    EXPECT_EQ(json::Write(record->Any), R"({"a":0.7,"b":1,"c":18446744073709551615})");
    auto indented = json::Write(*record, {.Indent = 2});
    EXPECT_TRUE(indented.starts_with("{\n  \"name\": \"xé😀\",\n  \"tags\": [\n    \"a\",\n")) << indented;
}

struct SharedFile {
    std::string Name;
    json::Unlisted Others;
};
constexpr auto JsonFields(const SharedFile&) {
    return json::Fields{json::Field("name", &SharedFile::Name), json::Rest(&SharedFile::Others)};
}

TEST(Json, KeepsTheMembersOfOthers) {
    auto file = json::Read<SharedFile>(R"({"theirs": {"b":1.0, "a":2},"NAME":"x","more":null})");
    ASSERT_TRUE(file);
    EXPECT_EQ(file->Name, "x");
    // The blank after "theirs": lies outside the value and is gone; those inside the value stay.
    // The name comes first because it is listed before Rest.
    EXPECT_EQ(json::Write(*file), R"({"name":"x","theirs":{"b":1.0, "a":2},"more":null})");
}

TEST(Json, RefusesWhatIsNotJson) {
    for (auto text : {"", "{", "[1,]", "[1 2]", "{\"a\"}", "{\"a\":1,}", "01", "1.", "-", "nul", "\"a",
                      "\"\\x\"", "\"\n\"", "{} {}", "[1e999]", "tru", "\"\\u12\""})
        EXPECT_FALSE(json::Parse(text)) << text;
    // Each of these is a right beginning that lacks its end. The texts in the list below already
    // hold a mistake that no further input could mend, even where they also stop early, as "{} {"
    // does.
    for (auto text : {"", " ", "{", "[1,", "{\"a\"", "1.", "-", "nul", "\"a", "\"\\", "\"\\u12", "{\"a\": tru"})
        EXPECT_TRUE(json::Parse(text).error().Is(json::ErrEndsEarly)) << text;
    for (auto text : {"[1,]", "{\"a\" 1", "nulx", "\"\\x\"", "{} {", "01"})
        EXPECT_FALSE(json::Parse(text).error().Is(json::ErrEndsEarly)) << text;
    EXPECT_FALSE(json::Parse(std::string(100000, '[')));
    // Bytes count from 0, so the 2 is at byte 3. Lines and columns count from 1: the x below
    // follows two blanks, "a", a colon and a blank, which makes it column 8.
    EXPECT_EQ(json::Parse("[1 2]").error().Text(), "\",\" or \"]\" expected, found \"2\" at byte 3");
    EXPECT_TRUE(json::Parse("{\n  \"a\": x}").error().Text().ends_with(" in line 2, column 8"));
    EXPECT_FALSE(json::Read<int>("3000000000"));
    EXPECT_FALSE(json::Read<int>("1.5"));
    EXPECT_FALSE(json::Read<std::string>("1"));
}

TEST(Json, KeepsNumbersExact) {
    // The text to read and the text expected back; nullptr stands for the same text.
    // 18446744073709551616 is 2^64, too large for 64 bits but exact as a double.
    const std::pair<const char*, const char*> cases[] = {
        {"9223372036854775807", nullptr},
        {"-9223372036854775808", nullptr},
        {"18446744073709551615", nullptr},
        {"18446744073709551616", nullptr},
        {"0.1", nullptr},
        {"1.0", "1"},
        {"-0.0", "-0"},
        {"1E+2", "100"},
        {"123456789.123", nullptr},
        {"1e21", "1e+21"},
        {"0.000001", nullptr},
        {"1.5e-7", "1.5e-7"},
        {"5e-324", "5e-324"},
        {"1e-400", "0"},
        {"1.7976931348623157e308", "1.7976931348623157e+308"},
        // Halfway between two doubles: many digits decide.
        {"9007199254740993.00000000000000000000000001", "9007199254740994"},
    };
    for (const auto& [text, written] : cases) {
        auto value = json::Parse(text);
        ASSERT_TRUE(value) << text << ": " << value.error().Text();
        EXPECT_EQ(json::Write(*value), written ? written : text);
    }
    EXPECT_EQ(json::Write(0.1f), "0.1");
    EXPECT_EQ(json::Write(std::numeric_limits<double>::quiet_NaN()), "null");
    EXPECT_EQ(json::Read<std::int64_t>("-9223372036854775808").value(), INT64_MIN);
    EXPECT_EQ(json::Read<std::uint64_t>("18446744073709551615").value(), UINT64_MAX);
    // The first is one more than INT64_MAX. The others are whole in value, but a fraction or an
    // exponent is refused for an integer field.
    for (auto text : {"9223372036854775808", "1.0", "1e3"})
        EXPECT_FALSE(json::Read<std::int64_t>(text)) << text;
    EXPECT_FALSE(json::Read<std::uint64_t>("-1"));
    EXPECT_FALSE(json::Read<std::uint8_t>("256"));
}

TEST(Json, DecodesTexts) {
    // Half a surrogate pair becomes U+FFFD without swallowing the escape after it. The two bytes
    // of a character that is cut off give one U+FFFD each.
    const std::pair<std::string, std::string> cases[] = {
        {R"("\"\\\/\b\f\n\r\t")", "\"\\/\b\f\n\r\t"},
        {R"("\u0041\u00e9\u20AC\ud83d\ude00")", "Aé€😀"},
        {R"("\ud83d")", "\uFFFD"},
        {R"("\ud83d\u0041")", "\uFFFDA"},
        {R"("\ude00\ud83d")", "\uFFFD\uFFFD"},
        {"\"Grüße \\n aus €\"", "Grüße \n aus €"},
        {"\"a\xFFz\"", "a\uFFFDz"},
        {"\"a\xFFz\\n\xE2\x82\"", "a\uFFFDz\n\uFFFD\uFFFD"},
        {R"("\u0000")", std::string(1, '\0')},
    };
    for (const auto& [text, want] : cases) EXPECT_EQ(json::Read<std::string>(text).value(), want) << text;
    // Whatever stands where in the eight bytes that are looked at together.
    for (std::size_t before = 0; before < 20; before++)
        for (std::string special : {"\"", "\\", "\n", "\x01", "é", "😀"}) {
            // With 0 to 19 letters in front, the special character starts at each of the eight
            // places at least twice, and the longer ones also straddle two groups.
            auto text = std::string(before, 'x') + special + "yz";
            EXPECT_EQ(json::Read<std::string>(json::Write(text)).value(), text);
        }
    // The text grows in the middle of whatever is written.
    std::vector<std::string> many;
    for (std::size_t size = 0; size < 300; size++) {
        // Lengths run from 0 to 36, and each fifth text ends in an escape. Together they far
        // outgrow the 500 bytes that Write reserves.
        many.push_back(std::string(size % 37, 'x') + (size % 5 ? "" : "\n"));
        EXPECT_EQ(json::Read<std::vector<std::string>>(json::Write(many)).value(), many);
    }
    EXPECT_EQ(json::Write("</script>&\x7F", {.EscapeHtml = true}), "\"\\u003c/script\\u003e\\u0026\x7F\"");
}

TEST(Json, TakesTheLastOfEqualKeysAndSortsWhatHasNoOrder) {
    EXPECT_EQ(json::Write(json::Parse(R"({"b":1,"a":2,"b":{"c":3}})").value()), R"({"a":2,"b":{"c":3}})");
    auto many =
        json::Parse(R"({"long name 2":1,"long name 10":2,"long name":3,"":4,"é":5,"z":6,"Z":7,"long n":8})");
    // Keys are ordered by their bytes: "Z" comes before "l", "long name 10" before "long name 2",
    // a prefix before what continues it, and "é" after the ASCII letters.
    EXPECT_EQ(json::Write(many.value()),
              R"({"":4,"Z":7,"long n":8,"long name":3,"long name 10":2,"long name 2":1,"z":6,"é":5})");
    EXPECT_EQ(json::Write(json::Parse(R"({"\n1":1,"\n2":2,"x\t":3})").value()), R"({"\n1":1,"\n2":2,"x\t":3})");
    // The exact spelling is preferred, whatever comes last.
    auto record = json::Read<Record>(R"({"Name":"x","name":"y"})").value();
    // Both keys reach the same field: "Name" by the pass that ignores case, then "name" by the
    // exact one, which overwrites x.
    EXPECT_EQ(record.Name, "y");
}

TEST(Json, AllowsDeepNestingUpToItsLimit) {
    auto nested = [](std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    EXPECT_EQ(json::Write(json::Parse(nested(1000)).value()), nested(1000));
    EXPECT_FALSE(json::Parse(nested(1001)));
    // A raw value is not decoded, yet it is held to the same limit of 1000 levels.
    EXPECT_FALSE(json::Read<json::Raw>(nested(1001)));
}

TEST(Json, RawTextCannotAddKeysToTheDocumentAroundIt) {
    using document = std::map<std::string, json::Raw>;
    EXPECT_EQ(json::Write(document{{"format", {R"({"a": 1})"}}}), R"({"format":{"a": 1}})");
    // Passed on as it stands, this would give {"format":1,"model":2} and so a second key.
    EXPECT_EQ(json::Write(document{{"format", {R"(1,"model":2)"}}}), R"({"format":"1,\"model\":2"})");
}

}  // namespace
}  // namespace base
