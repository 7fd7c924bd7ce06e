/*
 * Packs a small built page with the system's tar and reads it back, directly through IndexArchive
 * and by requests to a test desktop that serves it. The files are picked for the edges: an empty
 * one, one a byte longer than a tar block, a name with a blank and a very long name. The archive
 * stays in a local variable while it is in use, as the index holds views into it.
 */
#include "desktop/ui/page/page.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/process/process.h"
#include "testing/desktop/desktop.h"
#include "testing/outcome.h"

namespace ui {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// 131 characters, more than the 100 of the name field: ustar splits it into folder and name, gnu
// and pax put it into an entry of its own before the file.
const std::string longName = "assets/" + std::string(60, 'a') + "/" + std::string(60, 'b') + ".js";

// Packed by the system's tar.
std::string packed(const std::string& format = "ustar") {
    const test::TemporaryHome folder;
    const std::pair<std::string, std::string> built[] = {
        {"index.html", "<!doctype html>entry"},
        {"assets/main.mjs", "0123456789"},
        {"assets/empty.css", ""},
        {"pdfjs/a b.wasm", std::string(513, 'w')},
        {longName, "long"},
    };
    for (const auto& [name, content] : built)
        EXPECT_EQ(test::Failure(files::WriteAtomic(folder.File(name), content)), "");
    base::Context ctx;
    // Packing "." gives names like "./index.html" and entries for the folders too, so a count of
    // five files shows that the folders are left out.
    return base::Run(ctx, {.Arguments = {"tar", "--format", format, "-cf", "-", "."}, .Folder = folder.Path()})
        ->Output;
}

TEST(Archive, ReadsEachKindOfTar) {
    for (const auto* format : {"ustar", "gnu", "pax"}) {
        const auto tar = packed(format);
        auto found = IndexArchive(tar).value();
        EXPECT_EQ(found.size(), 5) << format;
        EXPECT_EQ(found[longName], "long") << format;
        EXPECT_EQ(found["pdfjs/a b.wasm"], std::string(513, 'w')) << format;
        // One block and 188 bytes: too little for a second header or for a block of content.
        EXPECT_FALSE(IndexArchive(std::string_view(tar).substr(0, 700))) << format;
    }
}

TEST(Page, ServesFilesAndElseTheEntryPageToAnybody) {
    const auto tar = packed();
    const test::Desktop desktop({.Page = tar});
    const struct {
        std::string path, type, answer;
    } cases[] = {
        {"/", "text/html", "200 <!doctype html>entry"},
        {"/agent?chat=1", "text/html", "200 <!doctype html>entry"},
        {"/apix", "text/html", "200 <!doctype html>entry"},
        {"/assets/main.mjs", "text/javascript", "200 0123456789"},
        {"/pdfjs/a%20b.wasm", "application/wasm", "200 www"},
        {"/pdfjs/", "text/html", "200 <!doctype html>\n<pre>\n<a href=\"a%20b.wasm\">"},
        {"/api/v1/nothing", "application/json", R"(404 {"error":{"message":"This is the Kovo Wenlo desktop)"},
    };
    // "/apix" gets the entry page, as it lacks the slash that ends the prefix "/api/".
    for (const auto& c : cases) {
        const auto reply = desktop.AskWith({}, "GET", c.path);
        EXPECT_THAT(reply.Text(), StartsWith(c.answer)) << c.path;
        EXPECT_THAT(std::string(reply.Headers.Get("Content-Type")), StartsWith(c.type)) << c.path;
    }
    EXPECT_EQ(desktop.Get("/agent").Headers.Get("X-Frame-Options"), "DENY");
    EXPECT_EQ(desktop.Get("/index.html?a=1").Headers.Get("Location"), "/?a=1");
    EXPECT_EQ(desktop.Get("/assets").Headers.Get("Location"), "/assets/");
    EXPECT_THAT(json::Write(desktop.Post("/v1/chat/completions").As()), HasSubstr(R"("code":"wrong_port")"));
}

TEST(Page, ServesRanges) {
    const auto tar = packed();
    const test::Desktop desktop({.Page = tar});
    // The file has ten bytes, 0 to 9. An end beyond it is cut to 9, even the greatest 64-bit
    // number; a start at 10 is refused; two ranges at once get the whole file.
    const struct {
        std::string range, answer, told;
    } cases[] = {
        {"bytes=2-4", "206 234", "bytes 2-4/10"},
        {"bytes=8-", "206 89", "bytes 8-9/10"},
        {"bytes=8-18446744073709551615", "206 89", "bytes 8-9/10"},
        {"bytes=-3", "206 789", "bytes 7-9/10"},
        {"bytes=10-", "416 invalid range", "bytes */10"},
        {"bytes=0-1,4-5", "200 0123456789", ""},
    };
    for (const auto& c : cases) {
        const auto reply = desktop.AskWith({{"Range", c.range}}, "GET", "/assets/main.mjs");
        EXPECT_EQ(reply.Text(), c.answer) << c.range;
        EXPECT_EQ(reply.Headers.Get("Content-Range"), c.told) << c.range;
    }
}

TEST(Page, SaysWhenItIsMissingOrDamaged) {
    EXPECT_EQ(test::Desktop().Get("/").Text(), "404 404 page not found");
    // Ten bytes are shorter than one tar block, so the archive counts as damaged.
    EXPECT_EQ(test::Desktop({.Page = "no archive"}).Get("/").Text(), "500 Internal Server Error");
}

}  // namespace
}  // namespace ui
