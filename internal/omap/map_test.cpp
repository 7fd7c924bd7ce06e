/*
 * Checks the insertion-ordered JSON map by filling it key by key or from text and comparing the
 * JSON it writes back, where the order of its keys shows. A null map, an empty one and one left by
 * a failed read are told apart.
 */
#include "internal/omap/map.h"

#include <gtest/gtest.h>

namespace omap {
namespace {

using AnyMap = Map<json::Value>;

// A schema's property holds properties again.
struct Property {
    std::string Type;
    // Property is still incomplete here, so Map has to accept an incomplete value type.
    Map<Property> Properties;
};
constexpr auto JsonFields(const Property&) {
    return json::Fields{json::Field("type", &Property::Type), json::Field("properties", &Property::Properties)};
}

TEST(Map, KeepsTheFirstPlaceAndTheLastValue) {
    AnyMap map;
    map.Set("b", 1);
    map.Set("a", 2);
    map.Set("b", 3);
    EXPECT_EQ(map.Len(), 2u);
    EXPECT_EQ(*map.Get("b"), json::Value(3));
    EXPECT_EQ(map.Get("c"), nullptr);
    EXPECT_EQ(json::Write(map), R"({"b":3,"a":2})");
    // The plain map sorts its keys, so "a" leads although "b" was set first.
    EXPECT_EQ(map.ToMap()->begin()->first, "a");
}

TEST(Map, TellsNullFromEmpty) {
    AnyMap map;
    EXPECT_TRUE(map.IsNull());
    EXPECT_FALSE(map.ToMap());
    EXPECT_EQ(json::Write(map), "null");
    map = json::Read<AnyMap>("{}").value();
    EXPECT_FALSE(map.IsNull());
    EXPECT_TRUE(map.ToMap()->empty());
    EXPECT_EQ(json::Write(map), "{}");
}

TEST(Map, ReadsAndWritesInOrder) {
    // Only the outer map keeps its order: the object inside the array comes back with "x" before
    // "y".
    const std::pair<const char*, const char*> cases[] = {
        {R"({"b":1,"a":[{"y":1,"x":2}],"c":null})", R"({"b":1,"a":[{"x":2,"y":1}],"c":null})"},
        {R"({"b":1,"a":2,"b":3})", R"({"b":3,"a":2})"},
        {R"({"id":9007199254740993,"u":18446744073709551615,"f":0.1})", nullptr},
    };
    // A null `written` expects the text unchanged. 9007199254740993 is 2^53 + 1, which a double
    // could not hold.
    for (const auto& [text, written] : cases)
        EXPECT_EQ(json::Write(json::Read<AnyMap>(text).value()), written ? written : text);
    auto nested =
        R"({"type":"object","properties":{"z":{"type":"a","properties":{}},"y":{"type":"b","properties":{}}}})";
    EXPECT_EQ(json::Write(json::Read<Property>(nested).value()), nested);
}

TEST(Map, ReadingDropsWhatItHeld) {
    AnyMap map;
    for (auto text : {"null", "[1]", "1", "\"a\"", ""}) {
        map.Set("old", 1);
        EXPECT_FALSE(json::ReadInto(text, map)) << text;
        EXPECT_EQ(map.Len(), 0u) << text;
    }
    // Here reading fails at the second member, and the first, already stored, stays.
    EXPECT_FALSE(json::ReadInto(R"({"a":1,"b":x})", map));
    EXPECT_EQ(json::Write(map), R"({"a":1})");
}

}  // namespace
}  // namespace omap
