#include "base/random.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(Random, MakesUuidsOfVersion4) {
    auto uuid = NewUuid();
    EXPECT_TRUE(IsUuid(uuid)) << uuid;
    EXPECT_EQ(uuid[14], '4');
    EXPECT_NE(std::string("89ab").find(uuid[19]), std::string::npos);
    EXPECT_NE(uuid, NewUuid());
    EXPECT_FALSE(IsUuid(uuid.substr(1)));
    EXPECT_FALSE(IsUuid("g" + uuid.substr(1)));
}

TEST(Random, TurnsBytesIntoTextAndBack) {
    const struct {
        std::string bytes, standard, url;
    } cases[] = {{"", "", ""},
                 {"f", "Zg==", "Zg"},
                 {"fo", "Zm8=", "Zm8"},
                 {"foo", "Zm9v", "Zm9v"},
                 {"\xfb\xff\xfe", "+//+", "-__-"},
                 {"foobar!", "Zm9vYmFyIQ==", "Zm9vYmFyIQ"}};
    for (const auto& c : cases) {
        EXPECT_EQ(ToBase64(c.bytes), c.standard);
        EXPECT_EQ(ToBase64(c.bytes, Base64::Url), c.url);
        EXPECT_EQ(FromBase64(c.standard).value_or("?"), c.bytes);
        EXPECT_EQ(FromBase64(c.url, Base64::Url).value_or("?"), c.bytes);
        EXPECT_EQ(FromHex(Hex(c.bytes)).value_or("?"), c.bytes);
    }
    EXPECT_EQ(FromBase64("Zm9v\r\nYmFy\n").value_or("?"), "foobar");
    for (auto text : {"Z", "Zg", "Zg=", "Zg===", "Zg==Zg==", "Z-==", "Zm9v=", "Zm 9v"})
        EXPECT_FALSE(FromBase64(text)) << text;
    for (auto text : {"Z", "Zg==", "Zm9v+"}) EXPECT_FALSE(FromBase64(text, Base64::Url)) << text;
    EXPECT_EQ(Hex("\x01\xab"), "01ab");
    EXPECT_FALSE(FromHex("0"));
    EXPECT_FALSE(FromHex("0x"));
    EXPECT_EQ(Hex(Sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

}  // namespace
}  // namespace base
