#include <gmock/gmock.h>

#include <random>

#include "assistant/tool_output.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/formats/image_result.h"
#include "pdf/test_document.h"
#include "picture/picture.h"
#include "picture/test_samples.h"

namespace tools {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

struct Reading : testing::Test {
    std::string Read(std::string_view arguments) { return Work.Call(*NewReadTool(), arguments); }
    test::Workspace Work;
};

TEST_F(Reading, SelectsLines) {
    Work.Write("f", "1\n2\n3\n4\n5");
    const std::pair<std::string, std::string> cases[] = {
        {R"("start":3,"end":3)", "3\n"},
        {R"("start":10)", ""},
        {R"("end":2.0,"start":"")", "1\n2\n"},
        {R"("start":" 4 ","end":-1)", "4\n5"},
        {R"("start":0)", "error: start must be greater than 0"},
        {R"("start":2.5)", "error: start must be a whole number"},
        {R"("start":3,"end":2)", "error: end must be greater than or equal to start"},
    };
    for (const auto& [range, want] : cases) EXPECT_EQ(Read(R"({"path":"f",)" + range + "}"), want) << range;
    EXPECT_EQ(Read(R"({"path":{}})"), "error: path parameter is required");
}

TEST_F(Reading, OfALargeFileTheBeginningIsReadAndAllLinesAreCounted) {
    std::string numbers;
    for (int i = 1; i <= 100'000; i++) numbers += std::to_string(i) + "\n";
    Work.Write("large", numbers);
    const auto read = [&](std::string_view arguments) {
        const auto result = Work.Execute(*NewReadTool(), test::Args(arguments)).value();
        return assistant::ToolOutput("read", result).Within(assistant::ToolOutputLimit);
    };
    const auto told = read(R"({"path":"large"})");
    EXPECT_THAT(told, StartsWith("1\n2\n"));
    EXPECT_THAT(told.substr(told.size() - 200),
                testing::ContainsRegex(
                    "\n([0-9]+)\n.Lines 1 to [0-9]+ are shown, and the text goes on to line 100000. Go on "
                    "with start=[0-9]+.]$"));
    EXPECT_EQ(read(R"({"path":"large","start":99999})"), "99999\n100000\n");
    Work.Write("wide", "first\n" + std::string(200'001, 'x'));
    EXPECT_EQ(Read(R"({"path":"wide","start":2})"), "error: line 2 is too long to read (200000 byte limit)");
}

TEST_F(Reading, TheRulesSeeThePathThatIsRead) {
    Work.Write("secret.txt", "inside");
    Work.Write("../other", "outside");
    EXPECT_EQ(Read(R"({"path":" SECRET.txt"})"), "inside");
    for (const auto& tool : {NewReadTool(), NewReadFilesTool(), NewEditTool(), NewDeleteTool()})
        EXPECT_THAT(Work.Classify(*tool, R"({"path":" SECRET.txt","paths":[" SECRET.txt"]})").Paths,
                    ElementsAre("secret.txt"));
    EXPECT_EQ(Read(R"({"path":"../other"})"), "error: path escapes working directory");
    EXPECT_EQ(Work.Call(*NewReadTool(), {{"path", Work.File("../other")}}), "outside");
}

TEST_F(Reading, SeveralFilesComeInOneResult) {
    Work.Write("a", "1\n2");
    Work.Write("b", "3\n");
    const auto result = Work.Execute(*NewReadFilesTool(), test::Args(R"({"paths":[".","a","b"]})")).value();
    EXPECT_EQ(result.Content,
              "Read 2 of 3 file(s).\n\n===== . =====\nError: path escapes working directory\n\n"
              "===== a =====\n1\n2\n\n===== b =====\n3\n\n\n");
    std::vector<std::string> texts;
    for (const auto& passage : result.Passages)
        texts.push_back(result.Content.substr(passage.Begin, passage.Length));
    EXPECT_THAT(texts, ElementsAre("1\n2", "3\n"));
    EXPECT_EQ(result.Passages[0].LastLine, 2);
}

TEST_F(Reading, APdfBecomesText) {
    Work.Write("short.PDF", test::PdfOf({"", "two", "three"}));
    EXPECT_THAT(Work.Call(*NewReadFilesTool(), R"({"paths":["short.PDF"]})"),
                HasSubstr("read shows what is in it"));
    Work.Write("long.pdf", test::PdfOf(std::vector<std::string>(11, "words")));
    Work.Write("scan.pdf", test::PdfOf({""}));
    Work.Write("damaged.pdf", "no");
    EXPECT_THAT(Read(R"({"path":"short.PDF"})"),
                StartsWith("--- page 2 ---\ntwo\n\n\n--- page 3 ---\nthree\n\n[Pages with little"));
    EXPECT_THAT(Read(R"({"path":"long.pdf"})"),
                AllOf(StartsWith("long.pdf has 11 pages"),
                      HasSubstr("\n\nlong.pdf, pages 1-5 of 11.\n\n--- page 1 ---\n[Only a few"),
                      Not(HasSubstr("page 6"))));
    EXPECT_THAT(Read(R"({"path":"long.pdf","start":41})"), StartsWith("--- page 11 ---\nwords\n\n[Pages with"));
    EXPECT_THAT(Read(R"({"path":"scan.pdf"})"), StartsWith("The PDF contains no extractable text"));
    EXPECT_THAT(Read(R"({"path":"damaged.pdf"})"),
                StartsWith("error: could not extract text from damaged.pdf: parse PDF: "));
}

TEST_F(Reading, NamesThePagesOfAPdfThatHaveToBeSeen) {
    const std::string letter = "Please find the lease attached.";
    const std::string fax = "27 Dec 2026 10:15 from 030 123456 to ACME CORP",
                      bill = "Rent 900\nFood 320\nFun 80";
    Work.Write("letter.pdf", test::PdfOf({letter, "", fax, fax, bill, bill}, {{}, {}, {1}, {}, {1, true}}));
    const auto read = Read(R"({"path":"letter.pdf"})");
    EXPECT_THAT(read, HasSubstr(letter));
    EXPECT_THAT(
        read, EndsWith("\n[Pages with little or no text, such as scans and charts: 2-3. See them with "
                       "read_pdf (path=\"letter.pdf\", action=view).]\n\n[Scans, whose text was recognised, so "
                       "that amounts may be missing or wrong: pages 5. Compare with read_pdf "
                       "(path=\"letter.pdf\", action=view).]\n"));
    Work.Write("whole.pdf", test::PdfOf({letter, letter}));
    EXPECT_THAT(Read(R"({"path":"whole.pdf"})"), Not(HasSubstr("Pages with")));
}

TEST_F(Reading, AFileThatIsNoTextIsNamedAsWhatItIs) {
    using namespace std::string_view_literals;
    Work.Write("letter.docx", "PK\x03\x04\x14\0\x06\0words"sv);
    Work.Write("tool", "\x7F\x45LF\0words"sv);
    Work.Write("prices.xlsx", "PK\x03\x04\x14\0\x06\0words"sv);
    EXPECT_THAT(Read(R"({"path":"prices.xlsx","start":1})"), EndsWith("Read it without start and end."));
    EXPECT_THAT(Read(R"({"path":"letter.docx"})"),
                StartsWith("error: letter.docx is a Word document, not text. Get its words by a command: "));
    EXPECT_THAT(Read(R"({"path":"tool"})"), StartsWith("error: tool is not text (no extension, "));
    EXPECT_EQ(Work.Call(*NewSearchTool(), R"({"pattern":"words","include":"tool"})"),
              "tool: matches, but is not text\n\n1 match(es) in 1 file(s).");
    for (const auto text : {"BMI,weight\n"sv, "OTTO is here"sv, "a\x01log"sv, ""sv}) {
        Work.Write("text", text);
        EXPECT_EQ(Read(R"({"path":"text"})"), text);
    }
}

TEST_F(Reading, TheLettersOfAFileAreFoundOutAndNamed) {
    using namespace std::string_view_literals;
    Work.Write("bank.csv", "J\xFCrgen;5 \x80\n");
    Work.Write("excel.txt", "\xFF\xFEJ\0\xFC\0"sv);
    const auto far = std::string(300'000, '\n') + "J\xFCrgen";
    Work.Write("far.txt", far);
    EXPECT_THAT(Read(R"({"path":"bank.csv"})"),
                StartsWith("Jürgen;5 €\n\n[Read as Windows-1252, which edit and write "));
    Work.Write("mark.json", "\xEF\xBB\xBF{}");
    EXPECT_THAT(Read(R"({"path":"mark.json"})"), StartsWith("{}\n[It begins with a byte order mark, "));
    EXPECT_EQ(Read(R"({"path":"excel.txt"})"), "Jü\n[Read as UTF-16LE, which edit and write keep.]");
    EXPECT_THAT(Read(R"({"path":"far.txt","start":300001})"), StartsWith("Jürgen\n[Read as Windows-1252"));
    EXPECT_THAT(Work.Call(*NewReadFilesTool(), R"({"paths":["bank.csv"]})"),
                HasSubstr("Jürgen;5 €\n\n[Read as"));
}

TEST_F(Reading, APictureIsKnownByItsContent) {
    Work.Write("shot.PNG", test::FourInkJpeg());
    Work.Write("a.webp", test::LosslessWebp());
    Work.Write("cut.gif", test::InterlacedGif().substr(0, 30));
    const auto result = Work.Execute(*NewReadTool(), {{"path", "shot.PNG"}}).value();
    EXPECT_EQ(result.Content,
              "Read image shot.PNG (jpeg, 16x16, 0KB). It is attached to this result for the model to see.");
    EXPECT_EQ(result.Images.at(0).Bytes, test::FourInkJpeg());
    EXPECT_THAT(Read(R"({"path":"a.webp"})"), HasSubstr("(webp sent as jpeg, 16x16"));
    EXPECT_THAT(Read(R"({"path":"cut.gif"})"), StartsWith("error: cut.gif could not be decoded as an image: "));
}

TEST(ImageResult, FitsTheModelsLimits) {
    picture::Image noise{2400, 900, std::vector<std::uint8_t>(2400 * 900 * 4)};
    std::ranges::generate(noise.Pixels, std::minstd_rand());
    const auto result = ReadImageResult(picture::EncodePng(noise).value(), "noise").value();
    EXPECT_THAT(result.Content, AllOf(HasSubstr("(png sent as jpeg, 2000x750, "),
                                      EndsWith(" Downscaled from 2400x900 to fit the model's 2000px limit.")));
    EXPECT_LE(result.Images.at(0).Bytes.size(), 3'932'160u);
    EXPECT_EQ(picture::Decode(result.Images.at(0).Bytes)->Width, 2000);
}

}  // namespace
}  // namespace tools
