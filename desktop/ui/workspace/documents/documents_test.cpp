/*
 * Runs document rendering against shell scripts that stand in for the converters, so that a
 * failure, a hang or a flood of output can be staged. The fixture hands Documents a finder that
 * returns those scripts; each start leaves one byte in a file in the home folder, which tells a
 * fresh conversion from a shared or cached one. Requests go straight to AgentFileRender through
 * Render, and Why and Ways boil the reply down to a line. The first two tests ask through Get
 * instead and install no script.
 */
#include "desktop/ui/workspace/documents/documents.h"

#include <fmt/format.h>

#include <future>

#include "base/process/process.h"
#include "base/text.h"
#include "desktop/ui/workspace/test_folder.h"
#include "testing/server.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;

// A relative path: the converter has to be started in a folder that already holds out/, since a
// redirect creates the file but not its folder.
constexpr auto makesPdf = "echo %PDF-1 >out/input.pdf";

// With scripts in place of the converters.
class Rendering : public WithFolder {
protected:
    // Named after its method, so that both converters can be installed side by side. Installing
    // again replaces the script at the same path and leaves the count of starts as it was.
    void Install(Converter& converter, const std::string& script) {
        converter.Program = desktop.Home.File(std::string(String(converter.Method)));
        files::Write(converter.Program, "#!/bin/sh\necho >>~/started\n" + script, 0755).value();
    }
    // Each start appends a lone newline, so bytes are starts; before the first one there is no
    // file, which counts as 0.
    std::size_t Started() const { return files::Read(desktop.Home.File("started")).value_or("").size(); }
    // Waits for exactly this count, so one start too many fails as well. A failed ASSERT leaves
    // only this helper, not the test that called it.
    void WaitForStarts(std::size_t count) const {
        ASSERT_TRUE(test::Eventually([&] { return Started() == count; }));
    }
    // Counts work folders too, not just finished copies, so 0 also means that nothing was left
    // half done.
    std::size_t Cached() const { return files::List(cache)->size(); }

    // The query is pasted in unescaped, which lets a caller append a parameter, as in
    // "a.doc&via=pdf". Pass a context to cancel the request or to give it a deadline.
    test::Reply Render(const std::string& query, base::Context* given = nullptr) {
        base::Context own;
        net::Request request{given ? *given : own, "GET", "/", "workspace=" + folder + "&path=" + query};
        test::RecordingWriter writer;
        Call call{request.Ctx, request, writer};
        documents->AgentFileRender(call).value();
        return {writer.Status(), writer.Headers(), writer.Body()};
    }
    // A refusal in one line, such as "422 cancelled: The request was cancelled."
    std::string Why(const std::string& query, base::Context* ctx = nullptr) {
        const auto reply = Render(query, ctx);
        const auto failure = reply.As<RenderFailure>();
        return fmt::format("{} {}: {}", reply.Status, failure.Error, failure.Reason);
    }
    // The way that was used, then the others on offer; "preview or " means that there is no other.
    std::string Ways(const std::string& query) {
        const auto headers = Render(query).Headers;
        return fmt::format("{} or {}", headers.Get("X-Rendered-Via"), headers.Get("X-Render-Alternatives"));
    }
    // Runs in the workspace, which lies directly in the home folder: ../cache is the cache here,
    // and ../go is what a script calls ~/go.
    void Shell(const std::string& line) const {
        base::Context ctx;
        ASSERT_EQ(base::Run(ctx, {.Arguments = {"sh", "-c", line}, .Folder = folder})->Status, 0);
    }

    const std::string cache = desktop.Home.File("cache");
    Converters installed;
    // The finder copies installed when it is called, so scripts can be installed after this is
    // built. Declared last, it is destroyed before the members it uses; being optional, it can
    // also be destroyed in the middle of a test.
    std::optional<Documents> documents{std::in_place, cache, [this] { return installed; }};
};

// Needs a real LibreOffice, and pdftotext to read the words back out of the PDF.
TEST_F(Rendering, LibreOfficeMakesAPdf) {
    Write("letter.rtf", R"({\rtf1 Dear reader})");
    EXPECT_TRUE(desktop.Get("/api/v1/agent/converters").As<ConvertersResponse>().LibreOffice);
    const auto pdf = Get("file-render", "path=letter.rtf");
    ASSERT_EQ(pdf.Status, 200) << pdf.Body;
    EXPECT_EQ(pdf.Headers.Get("Content-Type"), "application/pdf");
    base::Context ctx;
    EXPECT_THAT(base::Run(ctx, {.Arguments = {"pdftotext", "-", "-"}, .Input = pdf.Body})->Output,
                HasSubstr("Dear reader"));
    EXPECT_EQ(files::List(desktop.Store.DataFile("cache/conversions"))->size(), 1u);
}

TEST_F(Rendering, TellsNobodyThatADocumentIsLookedAt) {
    // The picture in the document is linked to this server, so a converter that fetched it would
    // leave a request here. The 200 below matters: without a finished conversion, the absence of
    // requests would prove nothing.
    test::ScriptedServer author;
    Write("spy.odt", fmt::format(R"(<?xml version="1.0" encoding="UTF-8"?>
<office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0"
    xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0"
    xmlns:draw="urn:oasis:names:tc:opendocument:xmlns:drawing:1.0"
    xmlns:xlink="http://www.w3.org/1999/xlink" office:mimetype="application/vnd.oasis.opendocument.text">
<office:body><office:text><text:p>Hi<draw:frame><draw:image xlink:href="{}/x.png"/></draw:frame></text:p></office:text>
</office:body></office:document>)",
                                 author.Url()));
    EXPECT_EQ(Get("file-render", "path=spy.odt").Status, 200);
    EXPECT_TRUE(author.Requests("/x.png").empty());
}

TEST_F(Rendering, SaysWhyNothingShowsIt) {
    for (const auto* name : {"a.pdf", "plain", "a.doc", "a.ppt", "a.XLS", "a.key", "folder.doc/x"}) Write(name);
    Link("leak.doc", "../outside/secret.txt");
    Pipe("pipe.doc");
    // No converter is installed, so each case ends in a refusal. Asking for a.doc tries two ways
    // and names both, while via= leaves one and gets that one's own sentence. In the same way
    // a.key mentions LibreOffice, but not with via=preview.
    const std::pair<std::string, std::string> cases[] = {
        {"leak.doc", "404 leak.doc does not exist in the workspace: leak.doc does not exist in the workspace"},
        {"a.pdf", "422 this format is not converted: The app does not convert .pdf files for viewing;"},
        {"plain", "A file without an extension is not converted for viewing; open it in its own application."},
        {"folder.doc", "400 path is not a regular file: That path is a folder, not a file."},
        {"pipe.doc", "400 path is not a regular file: That path is not a regular file."},
        {"a.doc&via=pdf", R"(400 unknown via: "pdf" is not a way of showing a file.)"},
        {"a.key&via=textutil",
         "422 not converted that way: A Keynote presentation (.key) is not shown through macOS's"},
        {"a.doc",
         "422 nothing here can show it: A Word 97–2003 document (.doc) is shown here once LibreOffice or"},
        {"a.doc&via=textutil",
         "is only on a Mac. Install LibreOffice to see it in the app, or open it in Word or Pages."},
        {"a.doc&via=libreoffice",
         "LibreOffice is not installed, so this Word 97–2003 document (.doc) cannot be"},
        {"a.ppt", "use a binary format"},
        {"a.XLS",
         "and LibreOffice is not installed. Install it to see it in the app, or open it in Excel or Numbers."},
        {"a.key",
         "without one), and LibreOffice, which could convert it, is not installed. Open it in Keynote."},
        {"a.key&via=preview", "(it was saved without one). Open it in Keynote."},
    };
    for (const auto& [query, want] : cases) EXPECT_THAT(Why(query), HasSubstr(want));
}

TEST_F(Rendering, APackageShowsItsOwnPreview) {
    // Installed so that falling back to it shows: its answer is %PDF-1, a preview's is GIF89a.
    Install(installed.LibreOffice, makesPdf);
    // This name is looked for first, but its bytes are plain text, so the next candidate is taken.
    // The .jpg holding a GIF shows that bytes decide the type, not names.
    Write("open.pages/QuickLook/Preview.pdf", "no picture");
    Write("open.pages/preview-web.jpg", "GIF89a open");
    Write("talk/preview.jpg", "GIF89a packed");
    Write("bare.pages/data");
    Link("bare.pages/preview.jpg", Write("../outside/a.gif", "GIF89a"));
    // 26 MiB, one more than a preview may have, though it packs down to very little.
    WriteEmpty("preview.jpg", 26 << 20);
    Shell("zip -qr packed.key talk && zip -q bomb.key preview.jpg");

    EXPECT_EQ(Render("open.pages").Text(), "200 GIF89a open");
    // No alternative although LibreOffice is installed, because this package is a folder.
    EXPECT_EQ(Ways("open.pages"), "preview or ");
    EXPECT_EQ(Render("packed.key").Text(), "200 GIF89a packed");
    EXPECT_EQ(Ways("packed.key&via=libreoffice"), "libreoffice or preview");
    EXPECT_EQ(Render("bomb.key").Text(), "200 %PDF-1");
    EXPECT_THAT(Why("bare.pages"), EndsWith("converts only the single-file form of it. Open it in Pages."));
}

TEST_F(Rendering, TheNextWayIsTriedAndTheFirstFailureTold) {
    Write("a.doc");
    // The line break and the indent come out as one space in the reason: "it broke".
    Install(installed.LibreOffice, "printf 'it\\n  broke' >&2; exit 1");
    // Succeeds without writing a page, which is a failure too. The reason told is still that of
    // LibreOffice, which was tried first.
    Install(installed.Textutil, "true");
    EXPECT_EQ(
        Why("a.doc"),
        "422 conversion failed: LibreOffice could not convert this Word 97–2003 document (.doc): it broke");
    EXPECT_THAT(Why("a.doc&via=textutil"), HasSubstr("macOS's textutil did not produce a page"));
    // A megabyte of output and no PDF: only the tail is quoted, after an ellipsis.
    Install(installed.LibreOffice, "yes | head -c 1000000");
    EXPECT_THAT(Why("a.doc"), HasSubstr("did not produce a PDF of this Word 97–2003 document (.doc): … y y"));
    // One byte more than 10 MiB, written to the sixth argument, where the page is expected.
    Install(installed.Textutil, "head -c 10485761 /dev/zero >\"$6\"");
    EXPECT_THAT(Why("a.doc&via=textutil"), HasSubstr("422 too long to show"));
    EXPECT_EQ(Cached(), 0u);

    // The picture lies beside the page and has to end up inside it: R0lGODlh is GIF89a in base64.
    // The script element must be gone.
    Install(installed.Textutil, "printf GIF89a >out/a.gif; printf '<script>x</script><img src=a.gif>' >\"$6\"");
    const auto page = Render("a.doc");
    EXPECT_THAT(page.Body, EndsWith(R"(<body><img src="data:image/gif;base64,R0lGODlh"></body></html>)"));
    EXPECT_THAT(page.Headers.Get("Content-Security-Policy"), HasSubstr("default-src 'none'"));
    EXPECT_EQ(Ways("a.doc"), "textutil or libreoffice");

    // 5 GiB is the 5120 MB of the message. The cast comes first because the shift would overflow
    // an int.
    WriteEmpty("huge.doc", off_t(5) << 30);
    EXPECT_THAT(Why("huge.doc"),
                HasSubstr("413 file is too large to convert: It is 5120 MB, and files over 100 MB"));
}

TEST_F(Rendering, AConversionIsSharedAndOutlivesItsRequest) {
    for (const auto* name : {"a.xls", "b.xls", "c.xls"}) Write(name);
    // Holds every conversion until ~/go exists, so the test decides when they finish.
    Install(installed.LibreOffice, std::string("until [ -e ~/go ]; do sleep 0.02; done; ") + makesPdf);
    base::Context leaves;
    auto first = std::async([&] { return Why("a.xls", &leaves); });
    WaitForStarts(1);
    auto same = std::async([&] { return Render("a.xls").Text(); });
    auto other = std::async([&] { return Render("b.xls").Text(); });
    WaitForStarts(2);
    leaves.Cancel();
    EXPECT_EQ(first.get(), "422 cancelled: The request was cancelled.");
    base::Context always, brief(always, 200ms);
    // The request for a.xls has left, but its conversion still holds a slot and b.xls the other,
    // so this one waits until its 200 ms are over.
    EXPECT_THAT(Why("c.xls", &brief), HasSubstr("cancelled"));  // there is no third slot

    Write("../go");
    EXPECT_EQ(same.get(), "200 %PDF-1");
    EXPECT_EQ(other.get(), "200 %PDF-1");
    EXPECT_EQ(Render("a.xls").Status, 200);
    // One start for a.xls and one for b.xls; c.xls never got as far as starting.
    EXPECT_EQ(Started(), 2u);
    // Another modification time makes the cached copy stale, hence the third start.
    WriteAt("a.xls", 1);
    EXPECT_EQ(Render("a.xls").Status, 200);
    EXPECT_EQ(Started(), 3u);
}

TEST_F(Rendering, AConverterThatHangsIsStopped) {
    Write("a.xls");
    // With exec the sleep takes the shell's place, so there is a single process to stop.
    Install(installed.LibreOffice, "exec sleep 600");
    installed.LibreOffice.Limit = 1s;
    EXPECT_EQ(
        Why("a.xls"),
        "422 conversion timed out: LibreOffice took longer than 1 second to convert it, so it was stopped.");
    EXPECT_EQ(Cached(), 0u);
}

TEST_F(Rendering, NoConverterOutlivesTheServer) {
    Write("a.xls");
    // The second start is written by a grandchild once the lock is held, so waiting for 2 means
    // that the lock is taken. The sleep inherits the lock, which is free again only when the whole
    // family of processes is gone.
    Install(installed.LibreOffice, "flock ~/held sh -c 'echo >>~/started; sleep 600' & wait");
    base::Context leaves;
    auto asked = std::async([&] { return Why("a.xls", &leaves); });
    WaitForStarts(2);
    leaves.Cancel();
    asked.wait();
    documents.reset();
    // Fails if some process still holds the lock after 20 seconds.
    Shell("flock -w 20 ~/held true");
    EXPECT_EQ(Cached(), 0u);
}

TEST_F(Rendering, TheOldestCopyMakesRoom) {
    // Their times run from 100 to 147, which makes 0.pdf the oldest.
    for (int i = 0; i < 48; i++) WriteAt(fmt::format("../cache/{}.pdf", i), 100 + i);
    Shell("mkdir ../cache/work-old ../cache/work-busy && touch -t 202001010000 ../cache/work-old");
    Write("a.xls");
    Install(installed.LibreOffice, makesPdf);
    EXPECT_EQ(Render("a.xls").Status, 200);
    EXPECT_FALSE(files::Exists(cache + "/0.pdf") || files::Exists(cache + "/work-old"));
    // 47 of the 48 copies, the new one and work-busy, which is too recent to be cleared away.
    EXPECT_EQ(Cached(), 49u);
}

}  // namespace
}  // namespace ui
