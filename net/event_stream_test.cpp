/*
 * Checks that the same events come out wherever the text is cut, by writing them into one string
 * and comparing that.
 */
#include "net/event_stream.h"

#include <gtest/gtest.h>

namespace net {
namespace {

// Each event as "<name|data>", from a text that arrives `size` bytes at a time.
std::string eventsOf(std::string_view text, std::size_t size, EventStream stream) {
    std::string seen;
    auto take = [&](const Event& event) {
        seen.append("<").append(event.Name).append("|").append(event.Data).append(">");
        return true;
    };
    // substr shortens the last piece by itself, so `size` need not divide the text.
    for (std::size_t at = 0; at < text.size(); at += size)
        if (!stream.Take(text.substr(at, size), take)) return seen + "too long";
    stream.Finish(take);
    return seen;
}

TEST(EventStream, GathersEventsHoweverTheyAreCut) {
    const struct {
        std::string_view text, want;
    } cases[] = {
        {"event: one \r\ndata: a\r\n\r\ndata:b\n\n", "<one|a><|b>"},
        {"data: a\ndata:\ndata:  c\n\n\n\n", "<|a\n\n c>"},
        {": comment\nid: 1\nretry: 5\ndata\n\n", ""},
        {"event: bare\n\ndata:\n\n", "<bare|><|>"},
        {"data: a\ndata: unfinished", "<|a\nunfinished>"},
        {"data: a\n\ndata: 0123456789012345678901234567890\n\n", "<|a>too long"},
        {"data: 0123456789\ndata: 0123456789\ndata: 0123456789\n\n", "too long"},
    };
    // With a limit of 30 bytes, three lines of ten digits gather 33 bytes with their line feeds:
    // too long, though no single line is.
    for (const auto& c : cases)
        for (std::size_t size : {1, 3, 1000})
            EXPECT_EQ(eventsOf(c.text, size, EventStream(30)), c.want) << c.text;
}

TEST(EventStream, TakesEachLineOfAProviderByItself) {
    // The "event:" line yields nothing, " data:b" counts in spite of the blank before it, and
    // "data: c" has no line feed, so it takes Finish to deliver it.
    EXPECT_EQ(eventsOf("event: x\ndata: a \r\n data:b\n\ndata: c", 4,
                       EventStream(30, EventStream::Ends::WithEachLine)),
              "<|a><|b><|c>");
}

}  // namespace
}  // namespace net
