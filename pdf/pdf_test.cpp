/*
 * Runs ReadPages and Parse, and poppler's real programs with them, on small files that PdfOf
 * builds in memory.
 */
#include "pdf/pdf.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "pdf/test_document.h"

namespace pdf {
namespace {

using testing::HasSubstr;

// Page 3 holds a form feed of its own, so four pages give 6 pieces instead of 5 and appendPages
// has to halve the range. A shifted page would show up at "four".
TEST(Pdf, EveryPageKeepsItsPlace) {
    base::Context ctx;
    const auto pages = ReadPages(ctx, test::PdfOf({"one", "", "thr~ee", "four"})).value();
    ASSERT_EQ(pages.size(), 4u);
    for (std::size_t at = 0; const auto* text : {"one", "", "ee", "four"})
        EXPECT_THAT(pages[at++].Text, HasSubstr(text));
}

TEST(Pdf, ADamagedFileIsAnError) {
    base::Context ctx;
    EXPECT_THAT(ReadPages(ctx, "%PDF-1.4 and no more").error().Text(), testing::StartsWith("parse PDF: "));
}

TEST(Pdf, ALockedFileIsAnError) {
    // Spliced into the trailer, which stands behind the objects and their table, so the offsets
    // stay right.
    const auto lock = fmt::format("/Encrypt<</Filter/Standard/V 1/R 2/P -4/O({0})/U({0})>>/ID[(a)(a)]/Root",
                                  std::string(32, 'x'));
    base::Context ctx;
    EXPECT_THAT(Parse(ctx, text::ReplaceAll(test::PdfOf({"one"}), "/Root", lock)).error().Text(),
                HasSubstr("Incorrect password"));
}

// One visible line is still a scan, three are not. Hidden text doesn't count as lines, and the
// four strips cover the page only when their areas are added up.
TEST(Pdf, AScanIsKnownByThePicturesThatCoverIt) {
    const std::string statement = "Rent 900\nFood 320\nFun 80";
    const struct {
        std::string Text;
        test::PdfScan Scan;
        bool IsScan;
    } cases[] = {
        {statement, {}, false},
        {"", {}, false},
        {"", {1}, true},
        {"27 Dec 2026 10:15 from 030 123456", {1}, true},
        {statement, {1, true}, true},
        {statement, {4, true}, true},
        {statement, {1}, false},  // a slide with a background
    };
    std::vector<std::string> texts;
    std::vector<test::PdfScan> scans;
    for (const auto& [text, scan, isScan] : cases) {
        texts.push_back(text);
        scans.push_back(scan);
    }
    base::Context ctx;
    const auto pages = ReadPages(ctx, test::PdfOf(texts, scans)).value();
    for (std::size_t at = 0; at < pages.size(); at++) EXPECT_EQ(pages[at].IsScan, cases[at].IsScan) << at + 1;
}

}  // namespace
}  // namespace pdf
