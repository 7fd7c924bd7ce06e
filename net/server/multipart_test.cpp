/*
 * Reads whole bodies with FormReader and compares what comes out, flattened into one string, with
 * the expected text. The table runs under a single content type that mixes case, puts another
 * parameter first and quotes the boundary. The two checks after it use content types that must
 * give no reader at all.
 */
#include "net/server/multipart.h"

#include <gtest/gtest.h>

namespace {

// "name=content;" for each part, then how it ended.
std::string partsOf(std::string_view contentType, std::string_view body) {
    auto form = net::FormReader::Of(contentType, body);
    if (!form) return "no form";
    std::string parts;
    // Parts read before a break stay in the text, so a form cut off in its second part gives
    // "a=1;broken".
    for (;;) {
        const auto part = form->Next();
        if (!part) return parts + "broken";
        if (!*part) return parts + "end";
        parts += (*part)->FileName + '=' + std::string((*part)->Content) + ';';
    }
}

TEST(FormReader, ReadsPartsUpToTheLastOrToWhereTheyBreakOff) {
    // The quoted name itself contains ";filename=x", which must not be taken for the real
    // parameter behind it.
    const std::string file = "--b\r\ncontent-disposition: form-data; name=\"a;filename=x\"; filename=";
    const struct {
        std::string Body, Want;
    } cases[] = {
        {file + "\"a \\\"b\\\".txt\"\r\nContent-Type: text/plain\r\n\r\n1\r\n--\r\n--b--\r\n",
         "a \"b\".txt=1\r\n--;end"},
        {"words before\r\n" + file + "plain.txt\r\n\r\n\r\n--b \r\n\r\nfield\r\n--b--",
         "plain.txt=;=field;end"},
        {"--b--", "end"},
        {file + "a\r\n\r\n1\r\n" + file + "b\r\n\r\nhalf of it", "a=1;broken"},
        {file + "a", "broken"},
        {file + std::string(20'000, 'a') + "\r\n\r\n1\r\n--b--", "broken"},
        {"", "broken"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(partsOf("Multipart/Form-Data; charset=utf-8; boundary=\"b\"", each.Body), each.Want)
            << each.Body.substr(0, 200);
    EXPECT_EQ(partsOf("multipart/form-data", "--b--"), "no form");
    EXPECT_EQ(partsOf("text/plain; boundary=b", "--b--"), "no form");
}

}  // namespace
