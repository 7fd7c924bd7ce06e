#include "desktop/ui/workspace/documents/clean_page.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "base/files/files.h"
#include "base/text.h"
#include "testing/home.h"

namespace ui {
namespace {

using testing::HasSubstr;

std::string bodyOf(std::string_view page, const ImageInliner& inliner = {}) {
    const auto clean = SanitizeConvertedHTML(page, inliner);
    return std::string(text::CutLast(text::Cut(clean, "<body>")->second, "</body></html>")->first);
}

std::string repeated(std::string_view piece, int count) {
    std::string all;
    while (count-- > 0) all += piece;
    return all;
}

TEST(CleanPage, KeepsOnlyWhatIsHarmless) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"<script>a<p>b</p></script><P onclick=x() CLASS=c>x</P>", R"(<p class="c">x</p>)"},
        {"<svg><svg></svg><svg/><div>in</div></svg>out", "out"},
        {"a<object><p>never closed", "a"},
        {"<br/><p/></br><section>kept</section><!-- c --><meta http-equiv=refresh>", "<br><p></p>kept"},
        {"a < b &amp; c &lt;script&gt; \"'", "a &lt; b &amp; c &lt;script&gt; &#34;&#39;"},
        {"<script/><img src=x onerror=y></script>", "&lt;img src=x onerror=y&gt;"},
        {"<a href=' java&#115;cript:x' name=n>", R"(<a name="n">)"},
        {"<a href=' HTTPS://e.example/?a&b\"c '>", R"(<a href="HTTPS://e.example/?a&amp;b&#34;c">)"},
        {"<font color=red><p color=red name=n href=#>", R"(<font color="red"><p>)"},
        {"<img><img src=http://e.example/a.png><img src='data:image/svg+xml;base64,AA'>", ""},
        {"<img src=' DATA:image/png;base64,AA==' alt=a>", R"(<img src="DATA:image/png;base64,AA==" alt="a">)"},
        {"<p style='@import x;'>", "<p>"},
        {"<p style='a:u\\rl(\"//e\");b:image-set(1);c:expression(2);d:http://e/x;e:url(//e'>",
         R"x(<p style="a:none;b:invalid(1);c:2);d:;e:none">)x"},
        {"<p style='a:url( data:image/gif;base64,AA )'>",
         R"x(<p style="a:url(&#34;data:image/gif;base64,AA&#34;)">)x"},
        {"<p style='a:urjavascript:l(//e)'><p style='@imp@import;ort \"e\"'>", "<p><p>"},
    };
    for (const auto& [page, want] : cases) EXPECT_EQ(bodyOf(page), want) << page;
}

TEST(CleanPage, StylesMoveIntoTheHeadBehindThePolicy) {
    const auto clean =
        SanitizeConvertedHTML("x<style>@import 'a'; p>b{background:url(http://e/a)}</b</style>y");
    EXPECT_THAT(clean, HasSubstr(R"(content="default-src 'none'; img-src data:; style-src 'unsafe-inline'")"));
    EXPECT_TRUE(clean.ends_with("<style>p>b{background:none}/b</style></head><body>xy</body></html>")) << clean;
}

TEST(CleanPage, NestingAndRepetitionCostNothing) {
    const auto nested = repeated("<div>", 100'000);
    EXPECT_TRUE(bodyOf(nested) == nested);
    EXPECT_EQ(bodyOf(repeated("<svg>", 100'000) + repeated("<script>x()</script></svg>", 100'000) + "end"),
              "end");
    for (const auto* piece : {"url(", "url('", "url(\"x)", "@import", "a", "image "})
        EXPECT_EQ(bodyOf("<style>" + repeated(piece, 100'000) + "</style>end"), "end") << piece;
}

TEST(CleanPage, InlinesOnlyPicturesBesideThePage) {
    const test::TemporaryHome home;
    for (const auto* name : {"out/a b.gif", "out/index.html", "out/sub/a.gif", "a.gif"})
        files::WriteAtomic(home.File(name), "GIF89a").value();
    files::Write(home.File("out/text.gif"), "words").value();
    ASSERT_EQ(::symlink("../a.gif", home.File("out/link.gif").c_str()), 0);
    const auto inliner = NewImageInliner(home.File("out/index.html"));
    EXPECT_EQ(bodyOf("<img src=FILE:///a%20b.gif>", inliner), R"(<img src="data:image/gif;base64,R0lGODlh">)");
    for (const auto* reference :
         {"sub/a.gif", "..%2Fa.gif", "link.gif", "index.html", "text.gif", "x:a b.gif", ""})
        EXPECT_EQ(inliner(reference), "") << reference;

    files::Write(home.File("out/large.gif"), "GIF89a" + std::string((5u << 20) - 6, ' ')).value();
    const auto another = NewImageInliner(home.File("out/index.html"));
    for (int i = 1; i <= 5; i++) EXPECT_EQ(another("large.gif").empty(), i == 5) << i;
}

}  // namespace
}  // namespace ui
