/*
 * Checks addresses, queries, host and port pairs, IP addresses and headers, mostly with tables of
 * cases run through one loop. Several tables go both ways: what parsing takes apart must come out
 * the same when put together. ASSERT stops a test before a failed result is read, while EXPECT
 * lets the other cases run, and the input is printed where the values alone would not tell which
 * case failed.
 */
#include "net/url.h"

#include <gmock/gmock.h>

#include "net/headers.h"

namespace net {
namespace {

TEST(Url, TakesAddressesApartAndPutsThemTogether) {
    // `name` is what HostName gives; unlike `host` it has no port or brackets, and the "%25"
    // before a zone becomes "%".
    const struct {
        std::string_view text, scheme, user, host, name, port, path, query;
    } cases[] = {
        {"http://127.0.0.1:11434", "http", "", "127.0.0.1:11434", "127.0.0.1", "11434", "", ""},
        {"https://me:a@b@host.example/a%2Fb/c?x=1&y=%20#top", "https", "me:a@b", "host.example", "host.example",
         "", "/a%2Fb/c", "x=1&y=%20"},
        {"http://[::1]:8080/x", "http", "", "[::1]:8080", "::1", "8080", "/x", ""},
        {"http://[fe80::1%25eth0]/", "http", "", "[fe80::1%25eth0]", "fe80::1%eth0", "", "/", ""},
        {"mailto:someone@host.example", "mailto", "", "", "", "", "someone@host.example", ""},
        {"file:///tmp/x", "file", "", "", "", "", "/tmp/x", ""},
        {"/only/a/path?q", "", "", "", "", "", "/only/a/path", "q"},
        {"localhost:8080", "localhost", "", "", "", "", "8080", ""},
    };
    for (const auto& c : cases) {
        auto url = Url::Parse(c.text);
        ASSERT_TRUE(url) << c.text << ": " << url.error().Text();
        EXPECT_EQ(url->Scheme, c.scheme) << c.text;
        EXPECT_EQ(url->User, c.user) << c.text;
        EXPECT_EQ(url->Host, c.host) << c.text;
        EXPECT_EQ(url->HostName(), c.name) << c.text;
        EXPECT_EQ(url->Port(), c.port) << c.text;
        EXPECT_EQ(url->Path, c.path) << c.text;
        EXPECT_EQ(url->Query, c.query) << c.text;
        EXPECT_EQ(url->Text(), c.text);
    }
    // The scheme becomes lower case, and "ü" and the quotation mark are escaped byte by byte; the
    // result differs from the input, so it cannot stand in the table.
    EXPECT_EQ(Url::Parse("HTTP://h/ü?ü=\"")->Text(), "http://h/%C3%BC?%C3%BC=%22");
}

TEST(Url, RefusesWhatIsNoAddress) {
    for (std::string_view text :
         {" http://h", "http://h ", "http://h/a b", "http://h\n", "127.0.0.1:80/x", ":80", "http://h:port",
          "http://h:70000", "http://h:+80", "http://:80", "http://[::1", "http://[::1]x", "http://[abc]",
          "http://a:b:c", "http://h<x>", "http://h/%zz", "http://192.168.0.1\\@example.com/"})
        EXPECT_FALSE(Url::Parse(text)) << text;
    // The missing "]" makes checkHost fail after the user has been split off; the message must not
    // repeat the password.
    EXPECT_THAT(Url::Parse("http://me:secret@[::1/").error().Text(),
                testing::Not(testing::HasSubstr("secret")));
}

TEST(Url, JoinsPaths) {
    // A slash at the start of `path` does not replace the base path, unlike in Resolve: "/v1"
    // after "/api/" gives "/api/v1".
    const struct {
        std::string_view base, path, want;
    } cases[] = {
        {"http://h", "/v1/chat", "http://h/v1/chat"},
        {"http://h/api/", "/v1", "http://h/api/v1"},
        {"http://h/api", "v1//x/", "http://h/api/v1/x/"},
        {"http://h/api", "../../x", "http://h/x"},
        {"http://h/api/", "", "http://h/api/"},
        {"http://h/api", "what?#", "http://h/api/what%3F%23"},
        {"http://h", "", "http://h/"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Url::Parse(c.base)->Join(c.path).Text(), c.want) << c.base << " " << c.path;
}

TEST(Url, ResolvesReferences) {
    const auto base = *Url::Parse("https://me@h.example:1/a/b/c?q=1#f");
    const struct {
        std::string_view reference, want;
    } cases[] = {
        {"x", "https://me@h.example:1/a/b/x"},
        {"../x?y", "https://me@h.example:1/a/x?y"},
        {"/x/./y", "https://me@h.example:1/x/y"},
        {"?z", "https://me@h.example:1/a/b/c?z"},
        {"#g", "https://me@h.example:1/a/b/c?q=1#g"},
        {"//other/x", "https://other/x"},
        {"http://o/", "http://o/"},
        {"../../../../x/..", "https://me@h.example:1/"},
    };
    // In the last case the dots climb past the root, "x" is removed again by "..", and "/" is
    // left.
    for (const auto& c : cases) EXPECT_EQ(base.Resolve(c.reference)->Text(), c.want) << c.reference;
    EXPECT_FALSE(base.Resolve("a b"));
}

TEST(Query, DecodesAndEncodes) {
    // The empty part in "&&" is skipped, "bad=%zz" is dropped for its broken escape, and both
    // entries for "b" stay.
    auto query = Query::Parse("b=x%20y+z&a=%26&&flag&bad=%zz&b=2");
    EXPECT_EQ(query.Get("b"), "x y z");
    EXPECT_EQ(query.Text(), "a=%26&b=x+y+z&b=2&flag=");
    // The value is a view into the same query, so Set must copy it before it erases anything. Both
    // entries for "b" go.
    query.Set("b", query.Get("a"));
    query.Add("a", "ü");
    EXPECT_EQ(query.Text(), "a=%26&a=%C3%BC&b=%26&flag=");
}

TEST(Url, EscapesAndUnescapes) {
    EXPECT_EQ(EscapePath("a/b c?d%e"), "a%2Fb%20c%3Fd%25e");
    EXPECT_EQ(EscapeQuery("a b&c=ü+"), "a+b%26c%3D%C3%BC%2B");
    // Unescape leaves "+" alone; Query::Parse turns it into a blank beforehand. Hex digits may be
    // in either case.
    EXPECT_EQ(*Unescape("%41+%c3%BC"), "A+ü");
    EXPECT_FALSE(Unescape("%4"));
}

TEST(HostPort, SplitsAndJoins) {
    const struct {
        std::string_view text, host, port;
    } cases[] = {{"h:80", "h", "80"}, {"[::1]:80", "::1", "80"}, {":80", "", "80"}, {"h:", "h", ""}};
    for (const auto& c : cases) {
        auto parts = SplitHostPort(c.text);
        ASSERT_TRUE(parts) << c.text;
        EXPECT_EQ(parts->Host, c.host);
        EXPECT_EQ(parts->Port, c.port);
        EXPECT_EQ(JoinHostPort(parts->Host, parts->Port), c.text);
    }
    // Without brackets an IPv6 address such as "::1" has too many colons to tell a port.
    for (std::string_view text : {"", "h", "::1", "a:b:c", "[::1]", "[::1]x:80", "[::1:80", "h]:80", "h:8]"})
        EXPECT_FALSE(SplitHostPort(text)) << text;
}

TEST(IpAddress, KnowsWhatAnAddressIsGoodFor) {
    const struct {
        std::string_view text, canonical,
            traits;  // 4: IPv4, L: loopback, U: unspecified, P: private, K: link-local
    } cases[] = {
        {"127.0.0.1", "127.0.0.1", "4L"},     {"::1", "::1", "L"},
        {"0.0.0.0", "0.0.0.0", "4U"},         {"0:0::0", "::", "U"},
        {"10.1.2.3", "10.1.2.3", "4P"},       {"172.31.0.1", "172.31.0.1", "4P"},
        {"172.32.0.1", "172.32.0.1", "4"},    {"192.168.0.1", "192.168.0.1", "4P"},
        {"169.254.1.1", "169.254.1.1", "4K"}, {"fd00::1", "fd00::1", "P"},
        {"FE80::1", "fe80::1", "K"},          {"::ffff:127.0.0.1", "::ffff:127.0.0.1", "4L"},
        {"2001:db8::1", "2001:db8::1", ""},
    };
    for (const auto& c : cases) {
        auto address = IpAddress::Parse(c.text);
        ASSERT_TRUE(address) << c.text;
        EXPECT_EQ(address->Text(), c.canonical);
        std::string traits;
        if (address->IsIPv4()) traits += '4';
        if (address->IsLoopback()) traits += 'L';
        if (address->IsUnspecified()) traits += 'U';
        if (address->IsPrivate()) traits += 'P';
        if (address->IsLinkLocal()) traits += 'K';
        EXPECT_EQ(traits, c.traits) << c.text;
    }
    // checkHost counts on this: it strips brackets and zone before it calls Parse.
    for (std::string_view text :
         {"", "localhost", "1.2.3", "1.2.3.4 ", "1.2.3.4:80", "[::1]", "fe80::1%eth0", "01.2.3.4"})
        EXPECT_FALSE(IpAddress::Parse(text)) << text;
}

TEST(Headers, CompareNamesWithoutCase) {
    Headers headers{{"Content-Type", "a"}, {"X-Two", "1"}, {"x-two", "2"}};
    EXPECT_EQ(headers.Get("content-type"), "a");
    EXPECT_EQ(headers.Get("X-TWO"), "1");
    headers.Set("x-TWO", headers.Get("content-TYPE"));
    EXPECT_EQ(headers.Get("X-Two"), "a");
    // Set replaced both "X-Two" entries by one, which leaves two of three.
    EXPECT_EQ(std::distance(headers.begin(), headers.end()), 2);
    headers.Remove("CONTENT-TYPE");
    EXPECT_FALSE(headers.Has("Content-Type"));
    EXPECT_EQ(StatusText(404), "Not Found");
    EXPECT_EQ(StatusText(999), "");
}

}  // namespace
}  // namespace net
