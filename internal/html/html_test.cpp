#include <gtest/gtest.h>

#include "internal/html/charset.h"
#include "internal/html/page_text.h"
#include "internal/html/tokenizer.h"

namespace html {
namespace {

using Cases = std::initializer_list<std::pair<std::string_view, std::string_view>>;

// Tags as <name key=[value]>, texts in (), raw ones in {}.
std::string tokensOf(std::string_view page) {
    std::string shown;
    Tokenizer tokens(page);
    while (const auto token = tokens.Next()) {
        if (token->Type == Token::Kind::Text) shown += "(" + std::string(token->Text) + ")";
        if (token->Type == Token::Kind::RawText) shown += "{" + std::string(token->Text) + "}";
        if (token->Type == Token::Kind::EndTag) shown += "</" + token->Name + ">";
        if (token->Type != Token::Kind::StartTag) continue;
        shown += "<" + token->Name;
        for (const auto& [name, value] : token->Attributes)
            shown += " " + name + "=[" + std::string(value) + "]";
        shown += token->SelfClosing ? "/>" : ">";
    }
    return shown;
}

TEST(Html, CutsAsBrowsersDo) {
    const Cases cases = {
        {"<P CLASS=a id = 'b>' hidden>x</P junk>", "<p class=[a] id=[b>] hidden=[]>(x)</p>"},
        {"<a href=/x/><br/><img/src=\"y\"alt=z / >", "<a href=[/x/]><br/><img src=[y] alt=[z]>"},
        {"<a href=1 HREF=2 =b>", "<a href=[1] =b=[]>"},
        {"a < b <3 </", "(a < b <3 </)"},
        {"<!DOCTYPE html><?xml ?></ x></>a<!-- <b> -- > -->b<!-->c<!--->d<!-- --!>e<!-- f", "(a)(b)(c)(d)(e)"},
        {"<script>a<b>'</scripts>'</SCRIPT >x", "<script>{a<b>'</scripts>'}</script>(x)"},
        {"<script><!--<script></script>--></script>x", "<script>{<!--<script></script>-->}</script>(x)"},
        {"<script><!--</script>x", "<script>{<!--}</script>(x)"},
        {"<title><b>&lt;</title><style></style>", "<title>(<b>&lt;)</title><style></style>"},
        {"<plaintext></plaintext>", "<plaintext>{</plaintext>}"},
        {"x<a href='never ends>y", "(x)"},
    };
    for (const auto& [page, want] : cases) EXPECT_EQ(tokensOf(page), want) << page;
}

TEST(Html, DecodesCharacterReferences) {
    const Cases cases = {
        {"\n&lt;&amp;lt;&euro;&#8364;&#x20ac;&#128;", "\n<&lt;€€€€"},
        {"&copy=1 &zzz; & &# \"</textarea><b>", "©=1 &zzz; & &# \"</textarea><b>"},
        {"&#0;&#xD800;&#xFFFFFFFF;&#4294967361;&#99999999999999999999999", "\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD"},
    };
    for (const auto& [text, want] : cases) EXPECT_EQ(Decode(text), want) << text;
    EXPECT_EQ(DecodeAttribute("?a=\"1\"&copy=2&amp;b=&#106;"), "?a=\"1\"&copy=2&b=j");
}

TEST(Html, ReadsOlderLetters) {
    const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
        {"\xcf\xf0\xe8\xe2\xe5\xf2", "text/html; charset=Windows-1251", "Привет"},
        {"<meta charset='ISO-8859-1'>caf\xe9 \x80", "text/html", "<meta charset='ISO-8859-1'>café €"},
        {"\x93\x8c\x8b\x9e\xff\x93", "text/html;charset=\"shift_jis\"", "東京\uFFFD\uFFFD"},
        {"caf\xc3\xa9\xe9", "text/html", "café\uFFFD"},
        {"caf\xc3\xa9", "text/html; charset=nobody-knows", "café"},
        {"charset=iso-8859-1 is for caf\xc3\xa9", "text/plain", "charset=iso-8859-1 is for café"},
        {"<meta charset=utf-16>caf\xc3\xa9", "text/html", "<meta charset=utf-16>café"},
    };
    for (const auto& [page, type, want] : cases) EXPECT_EQ(ToUtf8(page, type), want) << type;
}

TEST(Html, GivesAPagesText) {
    const Cases cases = {
        {"<head><title>T</title></head><h1>One</h1><p> a \t <b>b</b>&nbsp;</p>\n\n<LI>c<BR>d &amp; e",
         "One\na b\nc\nd & e"},
        {"<header>kept</header><script>var a = '</head>', b;</script>too", "kept\ntoo"},
        {"a<svg><text>drawn</text></svg>b<svg/>c<noscript><p>no</p></noscript>", "a bc"},
        {"<head><title>T</title><body>text<script>x</script>", "text"},
        {"<svg>never closed<script>cut off", "never closed"},
        {"<iframe><p>fallback</p></iframe>1 < 2<!-- <p>hidden</p> -->", "fallback\n1 < 2"},
        {"<div id=app></div><script src=a.js></script>", ""},
        {"<table><tr><th>Oslo</th><td>12</td></tr><tr><td>Rome<td>3</table><section>a</section>b",
         "Oslo 12\nRome 3\na\nb"},
    };
    for (const auto& [page, want] : cases) EXPECT_EQ(PlainText(page), want) << page;
}

TEST(Html, GivesAPagesTitle) {
    EXPECT_EQ(Title("<titles>no</titles><TITLE lang=en>\n Q &amp; A </TITLE><title>second</title>"), "Q & A");
    EXPECT_EQ(Title("<title></title>text"), "");
    EXPECT_EQ(Title("<title>never ends"), "");
}

// Each of these would take minutes if the time grew with the square.
TEST(Html, ReadsHostilePagesInOnePass) {
    for (std::string_view piece :
         {"<div>", "<head>", "<title>", "<", "<!--", "<a b ", "&#1", "&a", "<script><!--"}) {
        std::string page;
        while (page.size() < 1 << 20) page += piece;
        EXPECT_LE(PlainText(page).size(), page.size()) << piece;
        EXPECT_EQ(Title(page), "") << piece;
    }
}

}  // namespace
}  // namespace html
