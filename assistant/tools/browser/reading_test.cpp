// The tools that look at a page.
#include "assistant/tools/browser/test_tools.h"
#include "assistant/tools/office/pdf_tool.h"
#include "base/threads.h"
#include "pdf/test_document.h"

namespace tools {
namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

using ReadingTools = test::BrowserTools;

TEST_F(ReadingTools, TwoPicturesAtOnceLeaveThePageAsItWas) {
    Open("<p style='height:300px'></p><button onclick=\"document.title='pressed'\">Send</button>");
    base::Threads both;
    for (int i = 0; i < 2; i++)
        ASSERT_TRUE(both.Start([&] { EXPECT_TRUE(Execute("browser_screenshot", {})); }));
    both.Join();
    Call("browser_click", R"({"name": "Send"})");
    EXPECT_EQ(Read("document.title"), "pressed");
}

TEST_F(ReadingTools, ReadListAndScroll) {
    Open(R"~(<p class=c>Roma</p><p class=c>Oslo</p> <a href=/a>First   link</a>
        <input id="a:b" value=x placeholder=Town> <input name=t><input name=t type=password value=secret>
        <div class=w-1/2 id=box style="height:100px;overflow:auto" aria-label=Log><p style="height:500px">Entry</div>)~");
    EXPECT_EQ(Call("browser_read", R"({"selector": ".c"})"), "Test — SITE/\n\n2 matches:\n[1] Roma\n[2] Oslo");
    EXPECT_EQ(Call("browser_links", R"({"limit": 0})"), "1 link(s):\n- First link → SITE/a");
    EXPECT_EQ(Call("browser_fields"), R"(3 field(s) and button(s):
- #a\:b  [input] "Town" currently "x"
- input:nth-of-type(2)  [input] "t"
- input[type="password"]  [input/password] "t"
Pass one of these selectors to browser_type or browser_click.)");
    EXPECT_THAT(Call("browser_scrollers"),
                HasSubstr("1 scrollable area(s):\n- div#box (100 of 532 px visible) — Log\n"));
    EXPECT_EQ(Call("browser_scroll", R"({"selector": "#box", "to": "END"})"),
              "Scrolled and moved: now at 432 of 532 pixels, viewport 100. This is the bottom.");
    EXPECT_THAT(Call("browser_scroll", R"({"selector": "#box"})"),
                HasSubstr("did not move (already at that end)"));
    EXPECT_EQ(Call("browser_wait_for", R"({"selector": "#box", "text": "never"})"), "#box appeared.");
    EXPECT_EQ(Call("browser_wait_for", R"({"text": "never", "seconds": 1})"),
              "error: the text \"never\" did not appear within 1s");

    Open(
        R"~(<script>for (let i = 0; i < 400; i++) document.write(`<p>Row ${i} of a list that is very long indeed
        <button>${i == 300 ? "Continue" : "No. " + i}</button>`)</script>)~");
    EXPECT_THAT(Call("browser_read"), AllOf(EndsWith("\n\n[truncated]"), Not(HasSubstr("Row 399"))));
    EXPECT_THAT(Call("browser_read", R"({"find": "row 399"})"),
                HasSubstr("1 line(s) mention \"row 399\":\n…\nRow 398"));
    EXPECT_THAT(Call("browser_snapshot", R"({"find": "CONTINUE"})"),
                ContainsRegex("^400 interactive .* px; those mentioning \"continue\":\nBelow the view:\n"
                              "\\[[0-9]+\\] button \"Continue\"\nAct with"));
    EXPECT_EQ(Call("browser_snapshot", R"({"find": "zoo"})"),
              "No element on \"Test\" (SITE/) mentions \"zoo\".");

    const auto numbered = Execute("browser_snapshot", {{"with_image", true}, {"limit", 2}}).value();
    EXPECT_THAT(numbered.Content, EndsWith("numbers drawn on the elements."));
    EXPECT_EQ(numbered.Images.size(), 1);
    EXPECT_EQ(Read("String(document.getElementById('kovo-mark-overlay'))"), "null");
    EXPECT_THAT(Call("browser_screenshot"), StartsWith("Captured \"Test\". "));
    EXPECT_EQ(Shots, 2);

    Open(R"~(<script>let n = 0; const more = () => { for (let i = 0; i < 20; i++)
        document.body.insertAdjacentHTML("beforeend", `<div style="height:50px">Post ${n++}.</div>`) };
        more(); onscroll = more</script>)~");
    const auto feed = Call("browser_read_all", R"({"screens": 3})");
    EXPECT_THAT(feed, StartsWith("Test — read in 3 screenful(s)\n\nPost 0."));
    for (int post = 0; post < 24; post++) EXPECT_THAT(feed, HasSubstr("Post " + std::to_string(post) + "."));

    EXPECT_EQ(Call("browser_media"), "No audio or video on this page.");
    Open(R"~(<div class=ad-showing><video></video><button>Skip ad</button></div><p><video></video>)~");
    EXPECT_EQ(Call("browser_media", R"({"action": "Mute", "selector": "p > video"})"),
              "Now paused at 0.0s, muted.");
    EXPECT_EQ(Call("browser_media"),
              "2 media element(s):\n- div > video [video] paused at 0.0s, not loaded yet — an ad, before the "
              "video (the page shows \"Skip ad\": browser_click name=\"Skip ad\" skips it)\n"
              "- p > video [video] paused at 0.0s, muted, not loaded yet");
}

TEST_F(ReadingTools, ReadPdfsWithTheChatsSignIn) {
    Tools.Register(NewReadPDFTool(Browsing.For("chat").Pdf));
    const auto pdf = test::PdfOf({"The first page of the bill", "The second page of the bill"});
    Site.On("GET", "/bill", [pdf](net::Request& request, net::ResponseWriter& out) {
        out.Headers().Set("Content-Type", "application/pdf");
        if (request.Headers.Get("Cookie") == "who=ann") out.Write(pdf);
    });
    const auto* byAddress = R"({"action": "read", "url": "SITE/bill", "pages": "2"})";
    Open("Hello");
    EXPECT_THAT(Call("read_pdf", byAddress), HasSubstr("came back empty; it may need a sign-in"));
    EXPECT_EQ(Call("browser_read_pdf"),
              "error: the page open in the browser is not a PDF (SITE/); give the PDF's path or url");
    EXPECT_THAT(Call("read_pdf", R"({"url": "file:///etc/passwd"})"),
                HasSubstr("outside the working directory"));
    EXPECT_THAT(Call("read_pdf", R"({"url": "chrome://version"})"), HasSubstr("only http, https and file://"));

    Open("<script>document.cookie = 'who=ann'</script>Signed in");
    EXPECT_THAT(Call("read_pdf", byAddress), AllOf(HasSubstr("second page"), Not(HasSubstr("first page"))));
    EXPECT_THAT(Call("browser_navigate", R"({"url": "SITE/bill"})"), StartsWith("Loaded."));
    EXPECT_THAT(Call("browser_read_pdf", R"({"pages": 1})"),
                AllOf(HasSubstr("first page"), Not(HasSubstr("second page"))));
    Open("<embed type=application/pdf src=/bill?again width=300 height=300>");
    EXPECT_THAT(Call("browser_read_pdf"), HasSubstr("second page"));

    Work.Write("own.pdf", test::PdfOf({"A report that was just made"}));
    Call("browser_navigate", R"({"url": "own.pdf"})");
    EXPECT_THAT(Call("browser_read_pdf"), HasSubstr("just made"));
}

}  // namespace
}  // namespace tools
