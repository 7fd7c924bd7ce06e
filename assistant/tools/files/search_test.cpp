// list and search.
#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <random>

#include "assistant/permissions/policy.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/files/glob.h"
#include "assistant/tools/files/line_finder.h"
#include "assistant/tools/files/tools.h"
#include "base/text.h"

namespace tools {
namespace {

using testing::EndsWith;
using testing::StartsWith;

struct Looking : testing::Test {
    std::string List(std::string_view arguments) { return Work.Call(*NewListTool(), arguments); }
    std::string Search(std::string_view arguments) { return Work.Call(*NewSearchTool(), arguments); }
    test::Workspace Work;
};

TEST(Glob, Matches) {
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"*.py", "src/app.py", true},
        {"*.py", "app.pyc", false},
        {"src/*.py", "src/a/b.py", false},
        {"src/*.py", "x/src/b.py", false},
        {"**/*.py", "app.py", true},
        {"**/*.py", "a/b/app.py", true},
        {"src/**/b", "src/b", true},
        {"a**/b", "ab", false},
        {"src/**", "src/a/b", true},
        {"?.[a-cx]", "é.b", true},
        {"[^a]", "a", false},
        {"\\*", "*", true},
        {"[a", "[a", false},
        {"[]", "[]", false},
        {"**/[a]", "[a]", true},
        {"*.{ts,tsx}", "a/b.tsx", true},
        {"*.{ts,tsx}", "b.txs", false},
        {"src/**/*.{c,{h,hh}}", "src/a/b.hh", true},
        {"{a,b}", "{a,b}", true},
    };
    for (const auto& [pattern, path, want] : cases)
        EXPECT_EQ(Glob(pattern).Matches(path), want) << pattern << " " << path;
}

// A search for "KEY" in the home folder would otherwise send away what nobody was asked about.
TEST_F(Looking, SearchLeavesOutWhatMayNotBeReadUnasked) {
    for (auto name : {"a", ".env", ".aws/credentials", "private/b", "src/private/c", "src/d.pem"})
        Work.Write(name, "KEY");
    const assistant::Policy policy(
        assistant::Mode::BypassPermissions, Work.Path(),
        {{.Behavior = assistant::Behavior::Deny, .Tool = "read", .Content = "private/*"},
         {.Behavior = assistant::Behavior::Ask, .Tool = "Read", .Content = "*.PEM"}});
    Work.At.Policy = &policy;
    EXPECT_EQ(
        Search(R"({"pattern":"KEY"})"),
        "a:1: KEY\nsrc/private/c:1: KEY\n\n2 match(es) in 2 file(s).\n"
        "Not searched, since reading these takes the user's permission: .aws, .env, private/b, src/d.pem.");
    EXPECT_THAT(Search(R"({"pattern":"KEY","include":"a"})"), EndsWith(" permission: .aws."));
    ASSERT_EQ(::symlink("private", Work.File("link").c_str()), 0);
    EXPECT_THAT(Search(R"({"pattern":"KEY","path":"link/"})"), EndsWith(" permission: link/b."));
    // By its name it has been asked about.
    EXPECT_EQ(Search(R"({"pattern":"KEY","path":".env"})"), ".env:1: KEY\n\n1 match(es) in 1 file(s).");
}

TEST_F(Looking, ListSortsAndSkips) {
    for (auto name : {"a.py", "a/b.py", "node_modules/x/y", "node_modules/build/z", "../out/f"})
        Work.Write(name, "");
    ASSERT_EQ(::symlink("../out", Work.File("link").c_str()), 0);
    const timespec longAgo[2] = {{1, 0}, {1, 0}};
    ::utimensat(AT_FDCWD, Work.File("a/b.py").c_str(), longAgo, 0);

    EXPECT_EQ(List("{}"), "a.py\na/\nlink\n");
    EXPECT_EQ(List(R"({"recursive":true})"), "a.py\na/\na/b.py\nlink\n");
    EXPECT_EQ(List(R"({"recursive":true,"pattern":"**/*.py"})"), "a.py\na/b.py\n");
    EXPECT_EQ(List(R"({"path":"node_modules"})"), "node_modules/x/\n");
    EXPECT_EQ(List(R"({"path":"a.py"})"), "No entries in a.py matching any name.");
    EXPECT_EQ(List(R"({"path":"link"})"), "error: path escapes working directory");
    EXPECT_THAT(List(R"({"path":"none"})"), StartsWith("error: none does not exist in the working directory"));
    EXPECT_EQ(Work.Call(*NewListTool(), {{"path", Work.File("a")}}), "a/b.py\n");
    EXPECT_EQ(Work.Call(*NewListTool(), {{"path", Work.File("../out")}}), Work.File("../out/f") + "\n");
}

// What the model has just taken out of a file would seem to be there still.
TEST_F(Looking, CopiesForUndoingAreNotFound) {
    for (auto name :
         {"app/.kovowenlo/checkpoints/1/old.py", ".kovowenlo/checkpoints/1/old.py", "checkpoints/a.py"})
        Work.Write(name, "gone");
    EXPECT_EQ(Search(R"({"pattern":"gone"})"), "checkpoints/a.py:1: gone\n\n1 match(es) in 1 file(s).");
    EXPECT_EQ(List(R"({"recursive":true,"pattern":"*.py"})"), "checkpoints/a.py\n");
    EXPECT_EQ(List(R"({"path":".kovowenlo/checkpoints/1"})"), ".kovowenlo/checkpoints/1/old.py\n");
}

TEST_F(Looking, BothTellWhereTheyStop) {
    for (int i = 0; i < 600; i++) Work.Write(fmt::format("{:03}", i), "x\nx\nx");
    EXPECT_THAT(
        List("{}"),
        EndsWith("499\n\n(500 of 600 entries shown; narrow the pattern or list a subdirectory to see more)\n"));
    EXPECT_THAT(
        Search(R"({"pattern":"x"})"),
        EndsWith("066:2: x\n\nStopped at 200 matches across 67 file(s); narrow the pattern to see the rest."));
}

TEST_F(Looking, SearchReadsOnlyWhatItShould) {
    Work.Write("a.c", "one\r\n\tNeedle\r\n");
    Work.Write("long", "needle" + std::string(1 << 20, 'x') + "\nneedle" + std::string(500, 'x'));
    Work.Write("large", "needle\n" + std::string(2 << 20, '\n'));
    Work.Write("vendor/v", "needle");
    Work.Write("../theirs", "needle");
    ASSERT_EQ(::symlink("../theirs", Work.File("link").c_str()), 0);
    ASSERT_EQ(::mkfifo(Work.File("pipe").c_str(), 0600), 0);

    const auto cut = std::string(394, 'x') + " …\n";
    const std::string large = "\nNot searched: large (over 2 MB: name it as the path).";
    EXPECT_EQ(Search(R"({"pattern":"needle","case_insensitive":true})"),
              "a.c:2: Needle\nlong:1: needle" + cut + "long:2: needle" + cut + "\n3 match(es) in 2 file(s)." +
                  large + "\nNot searched: vendor/. Name it as the path to search it.");
    EXPECT_EQ(
        Search(R"({"pattern":"e$","include":"*.c"})"),
        "a.c:1: one\na.c:2: Needle\n\n2 match(es) in 1 file(s).\nNot searched: vendor/. Name it as the path "
        "to search it.");
    for (auto path : {"vendor", "vendor/v"})
        EXPECT_EQ(Work.Call(*NewSearchTool(), {{"pattern", "needle"}, {"path", path}}),
                  "vendor/v:1: needle\n\n1 match(es) in 1 file(s).");
    EXPECT_EQ(Search(R"({"pattern":"hay","case_insensitive":true})"),
              "No matches for (?i)hay." + large + "\nNot searched: vendor/. Name it as the path to search it.");
    EXPECT_THAT(Search(R"({"pattern":"("})"), StartsWith("error: invalid pattern: missing )"));
}

TEST_F(Looking, SearchTellsWhatItCannotLookInto) {
    using namespace std::string_view_literals;
    for (int i = 1; i < 8; i++) Work.Write(fmt::format("bills/{}.pdf", i), "%PDF-1.4\n\0"sv);
    Work.Write("letter.docx", "PK\x03\x04\0"sv);
    Work.Write("budget.xlsx", "PK\x03\x04\0"sv);
    Work.Write("film.mp4", "\0\0\0\x18"sv);
    EXPECT_EQ(Search(R"({"pattern":"Winkler"})"),
              "No matches for Winkler.\nNot searched: letter.docx (use a command, which read names).\nNot "
              "searched: budget.xlsx (use read).\nNot searched: bills/1.pdf, bills/2.pdf, bills/3.pdf, "
              "bills/4.pdf, bills/5.pdf and 2 more (use read_pdf with action=search).");
}

// The complete output of a long test run may have any size.
TEST_F(Looking, SearchReadsTheWholeOfANamedFile) {
    std::string log;
    for (int i = 1; i <= 300'000; i++) log += fmt::format("{} passed\n", i);
    Work.Write("log", log + "FAILED: M\xFCller\n" + std::string(17 << 20, 'x') + "late\nlast");
    EXPECT_EQ(
        Search(R"({"pattern":"FAILED: Müller|^299999 |^last$","path":"log"})"),
        "log:299999: 299999 passed\nlog:300001: FAILED: Müller\nlog:300003: last\n\n3 match(es) in 1 file(s).");
    EXPECT_THAT(Search(R"({"pattern":"late","path":"log"})"), StartsWith("log:300002: "));
}

TEST_F(Looking, SearchTellsOfMailsWhoseWordsAreEncoded) {
    const std::string_view encoding = "Content-Transfer-Encoding: base64\n";
    Work.Write("bill", fmt::format("Subject: a\n\nheating\n--x\nContent-Type: "
                                   "application/pdf\n{}\nJVBE\n--x\nContent-Type: text/plain\n\n",
                                   encoding));
    Work.Write("html", fmt::format("Subject: b\nContent-Type: text/html;\n charset=utf-8\n{}\naGVhdGluZw==\n",
                                   encoding));
    Work.Write("turned", fmt::format("Subject: c\n{}Content-Type: text/plain\n\naGVhdGluZw==\n", encoding));
    EXPECT_EQ(Search(R"({"pattern":"heating"})"),
              "bill:3: heating\n\n1 match(es) in 1 file(s).\nNot searched: html, turned (only as its mails are "
              "stored, encoded: decode them by a command).");
    Work.Write("inbox.mbox", "From a\nSubject: a\n\n" + std::string(3u << 20, '\n') +
                                 "From b\nSubject: =?utf-8?Q?Geb=C3=BChr?=\n\nb\n");
    EXPECT_THAT(Search(R"({"pattern":"Gebühr","path":"inbox.mbox"})"),
                testing::HasSubstr("Not searched: inbox.mbox (only"));
}

TEST_F(Looking, SearchFindsTheLettersOfOtherEncodings) {
    Work.Write("bank.csv", "Datum;Text\n1.12.;Geb\xFChr\n");
    EXPECT_EQ(Search(R"({"pattern":"gebühr$","case_insensitive":true})"),
              "bank.csv:2: 1.12.;Gebühr\n\n1 match(es) in 1 file(s).");
    // "Łódź" as a Polish bank writes it.
    Work.Write("konto.csv", "\xA3\xF3\x64\x9F\n");
    EXPECT_EQ(Search(R"({"pattern":"Łódź","include":"k*"})"),
              "No matches for Łódź.\nNot searched: konto.csv (not in UTF-8: convert it by `iconv` first).");
}

TEST_F(Looking, SearchTakesOneFileOutside) {
    Work.Write("../saved.txt", "hay\nneedle\n");
    Work.Write("../other.txt", "needle\n");
    const auto saved = Work.File("../saved.txt");
    EXPECT_EQ(Search(fmt::format(R"({{"pattern":"needle","path":"{}"}})", saved)),
              saved + ":2: needle\n\n1 match(es) in 1 file(s).");
}

TEST(LineFinder, FindsWhatTryingEachLineWould) {
    const char* patterns[] = {
        "^$",          "bar$",        R"(\Afoo)",         R"(bar\z)", "(?-m)^foo",        R"(foo\s+bar)",
        "foo[^x]*bar", "(?s)foo.bar", "(?i)foo(bar|ask)", "(?i)ASK",  R"(\w+_bar|foo\b)", "(?i)éfoo",
        "x*",          R"(foo\Cbar)", "(foo)?bar",        "foo\nbar"};
    const char* pieces[] = {
        "foo", "bar", "FOO", "_", " ", "\n", "\n", "\r\n", "a\u017F\u212A", "É", "................"};
    std::mt19937 random(1);
    for (const char* pattern : patterns) {
        const LineFinder finder(pattern);
        const RE2 plain(pattern);
        for (int round = 0; round < 500; round++) {
            std::string content;
            for (auto count = random() % 12; count > 0; count--)
                content += pieces[random() % std::size(pieces)];
            std::vector<std::size_t> want, got;
            auto lines = text::Split(content, "\n");
            if (lines.back().empty()) lines.pop_back();
            for (std::size_t i = 0; i < lines.size(); i++)
                if (RE2::PartialMatch(text::TrimAny(lines[i], "\r"), plain)) want.push_back(i + 1);
            finder.Find(content, [&](std::size_t number, std::string_view) {
                got.push_back(number);
                return true;
            });
            ASSERT_EQ(got, want) << pattern << " in " << text::Quote(content);
        }
    }
}

}  // namespace
}  // namespace tools
