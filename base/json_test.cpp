/*
 * Checks reading and writing of JSON for plain values and for structs whose JsonFields function
 * lists their members. The structs try out the options of such a list: leaving out what isn't set,
 * null for empty, embedding, and keeping unlisted members. The last test separates texts that are
 * wrong from those that only end too early.
 */
#include "base/json.h"

#include <gtest/gtest.h>

namespace base {
namespace {

struct Inner {
    int Count = 0;
};
// A Count of 0 is left out, so an untouched Inner is written as `{}`.
constexpr auto JsonFields(const Inner&) {
    return std::tuple{json::Field("count", &Inner::Count, json::WhenSet)};
}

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
// Two members have the same type but different treatment: Nested becomes an object of its own,
// while the fields of Metrics appear directly among those of Record.
constexpr auto JsonFields(const Record&) {
    return std::tuple{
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
    // Stream is false but set, so it is written, while the empty Tags are left out. The lone byte
    // 0xff is not UTF-8 and comes out as the replacement character.
    Record record{.Name = "a\"\n\x01é\xff", .Stream = false, .Big = INT64_MAX, .Metrics = {.Count = 3}};
    EXPECT_EQ(
        json::Write(record),
        R"({"name":"a\"\n\u0001é�","numbers":null,"stream":false,"big":9223372036854775807,"nested":{},"count":3})");
}

TEST(Json, ReadsWhatItWrote) {
    // `NAME` has to find the field `name`, `unknown` has to be passed over with all it contains,
    // and `count` belongs to Metrics, not to Nested.
    auto text =
        R"({"NAME":"x\u00e9\ud83d\ude00","unknown":{"a":[1,2,{}]},"tags":["a","b"],"numbers":[],"stream":null,)"
        R"("format": {"b" : 1.0,"a":2},"any":{"b":1,"a":0.7,"c":18446744073709551615},"count":5})";
    auto record = json::Read<Record>(text);
    ASSERT_TRUE(record) << record.error().Text();
    EXPECT_EQ(record->Name, "xé😀");
    EXPECT_EQ(record->Format.Text, R"({"b" : 1.0,"a":2})");
    EXPECT_EQ(record->Metrics.Count, 5);
    EXPECT_FALSE(record->Stream);
    // Any was parsed, so it comes back sorted, unlike Format above, which keeps its bytes. The
    // largest 64-bit number must not turn into a double.
    EXPECT_EQ(json::Write(record->Any), R"({"a":0.7,"b":1,"c":18446744073709551615})");
    auto indented = json::Write(*record, {.Indent = 2});
    EXPECT_TRUE(indented.starts_with("{\n  \"name\": \"xé😀\",\n  \"tags\": [\n    \"a\",\n")) << indented;
}

struct SharedFile {
    std::string Name;
    json::Unlisted Others;
};
constexpr auto JsonFields(const SharedFile&) {
    return std::tuple{json::Field("name", &SharedFile::Name), json::Rest(&SharedFile::Others)};
}

TEST(Json, KeepsTheMembersOfOthers) {
    auto file = json::Read<SharedFile>(R"({"theirs": {"b":1.0, "a":2},"NAME":"x","more":null})");
    ASSERT_TRUE(file);
    EXPECT_EQ(file->Name, "x");
    // Unlisted members follow the listed ones in the order in which they came, with their blanks
    // and the `1.0` unchanged.
    EXPECT_EQ(json::Write(*file), R"({"name":"x","theirs":{"b":1.0, "a":2},"more":null})");
}

TEST(Json, RefusesWhatIsNotJson) {
    for (auto text : {"", "{", "[1,]", "[1 2]", "{\"a\"}", "{\"a\":1,}", "01", "1.", "-", "nul", "\"a",
                      "\"\\x\"", "\"\n\"", "{} {}", "[1e999]", "tru", "\"\\u12\""})
        EXPECT_FALSE(json::Parse(text)) << text;
    // More bytes could still make each of these valid, even the blank one.
    for (auto text : {"", " ", "{", "[1,", "{\"a\"", "1.", "-", "nul", "\"a", "\"\\", "\"\\u12", "{\"a\": tru"})
        EXPECT_TRUE(json::Parse(text).error().Is(json::ErrEndsEarly)) << text;
    // Nothing added at the end could mend these. `01` is among them: the digits are complete, but
    // the leading zero is wrong.
    for (auto text : {"[1,]", "{\"a\" 1", "nulx", "\"\\x\"", "{} {", "01"})
        EXPECT_FALSE(json::Parse(text).error().Is(json::ErrEndsEarly)) << text;
    // Stops at the depth limit after 1000 brackets instead of using up the stack.
    EXPECT_FALSE(json::Parse(std::string(100000, '[')));
    EXPECT_EQ(json::Parse("[1 2]").error().Text(),
              "invalid JSON: \",\" or \"]\" expected, found \"2\" at byte 3");
    EXPECT_TRUE(json::Parse("{\n  \"a\": x}").error().Text().ends_with(" in line 2, column 8"));
    // Fits 64 bits but not an int of 32, so the narrower type has to be checked as well.
    EXPECT_FALSE(json::Read<int>("3000000000"));
    EXPECT_FALSE(json::Read<int>("1.5"));
    EXPECT_FALSE(json::Read<std::string>("1"));
}

}  // namespace
}  // namespace base
