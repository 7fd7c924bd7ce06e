#include "assistant/tools/office/pdf_tool.h"

#include <gmock/gmock.h>

#include "assistant/permissions/policy.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/office/pdf_answers.h"
#include "base/text.h"
#include "pdf/test_document.h"
#include "picture/picture.h"

namespace tools {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

const std::vector<std::string> report = {"The yearly report of the garden", "",
                                         "Roses and tulips did very well"};

TEST(ReadPDF, GoesFromTheOverviewToThePages) {
    const test::Workspace work;
    // Poppler finds its way although these additions move every object.
    auto file = text::ReplaceAll(test::PdfOf(report), "/Type/Catalog",
                                 "/Type/Catalog/Outlines<</First 90 0 R/Last 90 0 R>>");
    file = text::ReplaceAll(file, "xref\n0 ",
                            "90 0 obj\n<</Title(A & B)/First 91 0 R/Last 91 0 R>>\nendobj\n"
                            "91 0 obj\n<</Title(Below)/Parent 90 0 R/Dest[10 0 R/Fit]>>\nendobj\n"
                            "92 0 obj\n<</Title(Garden)/Author(Ann)>>\nendobj\nxref\n0 ");
    work.Write("a.pdf", text::ReplaceAll(file, "/Root", "/Info 92 0 R/Root"));
    const auto tool = NewReadPDFTool();
    EXPECT_THAT(
        work.Call(*tool, R"({"path":"a.pdf"})"),
        AllOf(StartsWith("a.pdf: 3 pages, titled \"Garden\", by Ann.\n\nOutline:\nA & B\n  Below (p.3)\n"),
              HasSubstr("use action=view): 2.\n\nPage 1 begins:\nThe yearly")));
    for (const auto* pages : {"\"9-3\"", "3", "[3]"})
        EXPECT_THAT(work.Call(*tool, fmt::format(R"({{"path":"a.pdf","action":" READ ","pages":{}}})", pages)),
                    EndsWith("--- page 3 ---\nRoses and tulips did very well\n"));
    const auto seen =
        work.Execute(*tool, test::Args(R"({"path":"a.pdf","action":"view","pages":"1,3"})")).value();
    EXPECT_EQ(seen.Content, "a.pdf: pages 1, 3 of 3 attached as pictures (p.1, p.3), in that order.");
    EXPECT_EQ(picture::Measure(seen.Images.at(1).Bytes)->Width, 1600);

    work.Write("a.pdf", "damaged");
    EXPECT_THAT(work.Call(*tool, R"({"path":"a.pdf"})"),
                StartsWith("error: a.pdf could not be decoded as a PDF (parse"));
    EXPECT_THAT(work.Classify(*tool, R"({"path":"/etc/a.pdf"})").Paths, testing::ElementsAre("/etc/a.pdf"));
}

TEST(ReadPDF, FetchesOnceForEachSession) {
    struct site : PdfBrowser {
        base::Result<std::string> Address(base::Context&, const std::string&, const std::string& url) override {
            return url;
        }
        base::Result<std::string> Fetch(base::Context&, const std::string&) override {
            Fetched++;
            return test::PdfOf(report);
        }
        int Fetched = 0;
    };
    const test::Workspace work;
    const auto browser = std::make_shared<site>();
    const auto tool = NewReadPDFTool(browser);
    const auto call = R"({"url":"https://a.example/r","action":"view"})";
    for (const auto& session : {tool, tool, NewReadPDFTool(browser)})
        EXPECT_THAT(work.Call(*session, call), StartsWith("https://a.example/r: pages 1 of 3 attached"));
    EXPECT_EQ(browser->Fetched, 2);
    EXPECT_THAT(work.Call(*NewReadPDFTool(), call), HasSubstr("has no browser"));
}

// It came as file://, or from a page that shows it.
TEST(ReadPDF, HoldsTheRulesAgainstAFileWithAnAddress) {
    struct tab : PdfBrowser {
        base::Result<std::string> Address(base::Context&, const std::string& folder,
                                          const std::string& url) override {
            return files::Join(folder, url);
        }
        base::Result<std::string> Fetch(base::Context&, const std::string&) override { return ""; }
    };
    test::Workspace work;
    for (const auto* name : {"a.pdf", "private/a.pdf"}) work.Write(name, test::PdfOf(report));
    const auto denied =
        assistant::ParseRule("read(private/*)", assistant::RuleSource::UserSettings, assistant::Behavior::Deny);
    const assistant::Policy policy(assistant::Mode::Default, work.At.WorkingDir, {*denied});
    work.At.Policy = &policy;
    const auto tool = NewReadPDFTool(std::make_shared<tab>());
    EXPECT_THAT(work.Call(*tool, R"({"url":"a.pdf"})"), StartsWith("a.pdf"));
    EXPECT_THAT(work.Call(*tool, R"({"url":"private/a.pdf"})"), HasSubstr("needs the user's leave"));
}

TEST(ReadPDF, ChoosesPages) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"4, 4,0-2,", "1 2 4"},
        {"8-1", "1 2 3\n\n[3 of the 8 pages asked for; ask for 4-8 next.]"},
        {"11-9223372036854775807", "11 12"},
        {"-5", "the PDF has pages 1 to 12; \"-5\" names none of them"},
        {"3-x", R"(pages must look like "4", "3-7" or "2,5,9", not "3-x")"},
    };
    for (const auto& [asked, want] : cases) {
        const auto choice = PdfPages(asked, 12, 3);
        EXPECT_EQ(
            choice ? fmt::format("{}{}", fmt::join(choice->Pages, " "), choice->Note) : choice.error().Text(),
            want);
    }
}

TEST(ReadPDF, FindsWordsAsAReaderSeesThem) {
    const pdf::Document document{
        .Pages = {
            {"The infor-\n   mation was well-\nknown, e\u0301crit \uFB01nally by coop\u00ADera\u00AD\ntion."}}};
    for (const auto* query :
         {"information", "well-known", "\u00C9crit", "finally", "cooperation", "was well-known"})
        EXPECT_THAT(PdfSearch("a", document, query), HasSubstr("(the phrase) 1 times")) << query;
}

// Of a manual of 311 pages the first seventh was shown, as if that were all.
TEST(ReadPDF, ShowsTheUpperLevelsOfALongOutline) {
    pdf::Document document{.Pages = {{"x"}}};
    for (int chapter = 1; chapter <= 40; chapter++)
        for (int level : {1, 2, 3, 3})
            document.Outline.push_back({fmt::format("{}.{}", chapter, level), level, chapter});
    EXPECT_THAT(PdfInfo("a", document),
                AllOf(HasSubstr("\n40.1 (p.40)\n  40.2 (p.40)\n(80 more entries not shown"),
                      testing::Not(HasSubstr("40.3"))));
}

TEST(ReadPDF, FindsAPhraseOrElseItsWords) {
    pdf::Document document{
        .Pages = std::vector(12, pdf::Page{"Ein GRÜNER\nBaum, ein grüner Baum, ein grüner Baum"})};
    document.Pages[8].Text += " und noch ein grüner  Baum";
    EXPECT_THAT(PdfSearch("a", document, "Grüner  baum"),
                AllOf(HasSubstr("(the phrase) 37 times on 12 pages: 1-12.\n\np.1: …ein grüner baum, ein"),
                      EndsWith("(7 more not shown)\n\nNext: action=read pages=\"1-4,9\"")));
    EXPECT_THAT(PdfSearch("a", document, "noch Baum"), HasSubstr("(all of its words) 1 times on 1 pages: 9."));
    EXPECT_THAT(PdfSearch("a", document, "Strauch"),
                StartsWith("\"Strauch\" is not in the text of a (12 pages). Try"));
}

}  // namespace
}  // namespace tools
