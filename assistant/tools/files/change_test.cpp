// edit, write, move, copy and delete.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <thread>

#include "assistant/permissions/policy.h"
#include "assistant/prechecked.h"
#include "assistant/tool_batch.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/files/diff.h"
#include "assistant/tools/files/tools.h"
#include "base/text.h"
#include "testing/full_disk.h"
#include "testing/home.h"

namespace tools {
namespace {

using assistant::Risk;
using testing::EndsWith;
using testing::StartsWith;

struct Changing : testing::Test {
    void Link(const char* name, const char* target) {
        ASSERT_EQ(::symlink(target, Work.File(name).c_str()), 0);
    }
    std::string Transfer(assistant::Tool& tool, const char* from, const char* to, bool overwrite = true) {
        return Work.Call(tool, {{"from", from}, {"to", to}, {"overwrite", overwrite}});
    }
    mode_t Mode(const char* name) { return files::Stat(Work.File(name))->Mode; }

    test::Workspace Work;
    const std::shared_ptr<assistant::Tool> Edit = NewEditTool(), Write = NewWriteTool(), Move = NewMoveTool(),
                                           Copy = NewCopyTool(), Delete = NewDeleteTool();
};

TEST_F(Changing, EditAppliesAllOrNothing) {
    const struct {
        std::string Arguments, Told, After = "abcde banana";
    } cases[] = {
        {R"("edits":[{"old_text":"cd","new_text":"ab"},{"oldText":"ab","newText":""}])",
         "Updated f (2 edits, 2 replacements).\n\n--- f\n+++ f\n@@ -1,1 +1,1 @@\n-abcde banana\n+abe banana",
         "abe banana"},
        {R"("old_text":"an","new_text":"anan","replace_all":true)", "Updated f (1 edit, 2 replacements).",
         "abcde banananana"},
        {R"("edits":"[{\"old_text\":\"e\",\"new_text\":\"E\"}]")", "Updated f (1 edit, 1 replacement).",
         "abcdE banana"},
        {R"("old_text":"a","new_text":"o")", "error: old_text matched 4 times in f; set replace_all"},
        {R"("old_text":"z","new_text":"o","replace_all":true)", "error: old_text was not found in f"},
        {R"("edits":[{"old_text":"e","new_text":""}],"old_text":"b","new_text":"")",
         "error: edits[1].old_text matched 2 times"},
        {R"("edits":[{"old_text":"cde","new_text":""}],"old_text":"abc","new_text":"")",
         "error: edits[1] and edits[0] overlap in f"},
        {R"("old_text":"e","new_text":"e")", "error: edit produced no changes in f"},
        {R"("old_text":"","new_text":"e")", "error: old_text parameter is required"},
        {R"("old_text":"e")", "error: new_text parameter is required"},
        {R"("edits":[])", "error: edits parameter is required"},
        {R"("edits":"[")", "error: edits must be an array"},
        {R"("edits":[1])", "error: edits[0] must be an object"},
        {R"("old_text":"a","replace_all":true,"new_text":")" + std::string(50'000, 'x') + '"',
         "error: edited content is too large (200008 bytes)"},
    };
    for (const auto& c : cases) {
        Work.Write("f", "abcde banana");
        EXPECT_THAT(Work.Call(*Edit, R"({"path":"f",)" + c.Arguments + "}"), StartsWith(c.Told));
        EXPECT_EQ(Work.Read("f"), c.After) << c.Told;
    }
}

TEST(UnifiedDiff, ShowsThreeLinesAroundEachChange) {
    EXPECT_EQ(UnifiedDiff("f", "1\n2\n3\n4\n5\n6\n7\n8", "1\nB\nb\n3\n4\n5\n6\n8"),
              "--- f\n+++ f\n@@ -1,5 +1,6 @@\n 1\n-2\n+B\n+b\n 3\n 4\n 5\n@@ -4,5 +5,4 @@\n 4\n 5\n 6\n-7\n 8");
    const auto cut = UnifiedDiff("f", "", std::string(300, '\n'));
    EXPECT_THAT(cut, EndsWith("+\n... (diff truncated; read f to see the rest)"));
    EXPECT_EQ(std::ranges::count(cut, '\n'), 243);
    EXPECT_EQ(UnifiedDiff("f", "", std::string(4000, '\n')),
              "(f is too large to diff here: 1 lines before, 4001 after)");
}

// Six tasks in one folder once lost 27 of 60 changes, each told as "Updated".
TEST_F(Changing, EditsAtTheSameMomentAllCount) {
    std::string text;
    for (int i = 10; i < 70; i++) text += fmt::format("line {}\n", i);
    Work.Write("f", text);
    {
        std::vector<std::jthread> agents;
        for (int agent = 0; agent < 6; agent++)
            agents.emplace_back([&, agent] {
                for (int i = 10 + agent; i < 70; i += 6)
                    EXPECT_THAT(Work.Call(*Edit, {{"path", "f"},
                                                  {"old_text", fmt::format("line {}", i)},
                                                  {"new_text", fmt::format("done {}", i)}}),
                                StartsWith("Updated"));
            });
    }
    EXPECT_EQ(Work.Read("f"), text::ReplaceAll(text, "line", "done"));
}

TEST_F(Changing, EditKeepsAFilesLineEnds) {
    const std::pair<const char*, const char*> cases[] = {
        {"a\r\nb\r\nc", "a\r\nB\r\nC\r\nc"}, {"a\nb\nc", "a\nB\nC\nc"}, {"\na\nb\r\n", "\na\nB\nC\r\n"}};
    for (const auto& [before, after] : cases) {
        Work.Write("f", before);
        EXPECT_THAT(Work.Call(*Edit, R"({"path":"f","old_text":"a\nb","new_text":"a\nB\nC"})"),
                    StartsWith("Updated f"));
        EXPECT_EQ(Work.Read("f"), after);
    }
    Work.Write("f", "a\r\nb\r\n");
    EXPECT_THAT(Work.Call(*Edit, R"({"path":"f","old_text":"\r\n","new_text":"\n","replace_all":true})"),
                StartsWith("Updated f"));
    EXPECT_EQ(Work.Read("f"), "a\nb\n");
}

// What a bank or Outlook has exported.
TEST_F(Changing, AFileKeepsItsLetters) {
    using namespace std::string_view_literals;
    const auto edit = R"({"path":"f","old_text":"Jürgen","new_text":"Jörg"})";
    const auto write = R"({"path":"f","content":"Jörg"})";
    for (const auto& [before, after] : {std::pair("J\xFCrgen"sv, "J\xF6rg"sv),
                                        {"\xFF\xFEJ\0\xFC\0r\0g\0e\0n\0"sv, "\xFF\xFEJ\0\xF6\0r\0g\0"sv},
                                        {"\xEF\xBB\xBFJürgen"sv, "\xEF\xBB\xBFJörg"sv}}) {
        Work.Write("f", before);
        EXPECT_THAT(Work.Call(*Edit, edit), StartsWith("Updated f"));
        EXPECT_EQ(Work.Read("f"), after);
        Work.Write("f", before);
        const auto told = Work.Call(*Write, write);
        EXPECT_THAT(told, EndsWith("-Jürgen\n+Jörg"));
        EXPECT_EQ(told.contains("as it was"), !before.starts_with("\xEF"));
        EXPECT_EQ(told.contains("still begins with a byte order mark"), before.starts_with("\xEF"));
        EXPECT_EQ(Work.Read("f"), after);
    }

    Work.Write("f", "J\xFCrgen");
    for (const auto& told : {Work.Call(*Write, R"({"path":"f","content":"Łukasz"})"),
                             Work.Call(*Edit, R"({"path":"f","old_text":"J","new_text":"Ł"})")})
        EXPECT_THAT(told,
                    StartsWith("error: f was not changed: it is not in UTF-8, and Windows-1252 has no \"Ł\""));
    EXPECT_EQ(Work.Read("f"), "J\xFCrgen");
    // A page that is written anew says itself in which letters.
    EXPECT_THAT(Work.Call(*Write, R"({"path":"f","content":"<meta charset='utf-8'>Jörg"})"),
                StartsWith("Wrote"));
    EXPECT_EQ(Work.Read("f"), "<meta charset='utf-8'>Jörg");
    const struct {
        std::string_view Added;
        bool NamesItsOwn;
    } cases[] = {{"<?xml version='1.0' encoding='UTF-8'?>", true},
                 {"<meta http-equiv='Content-Type' content='text/html; charset=utf-8'>", true},
                 {"@charset \"utf-8\";", true},
                 {"#!/bin/python\n# -*- coding: utf-8 -*-", true},
                 {"open(path, encoding='utf-8')", false},
                 {"new PDO('mysql:host=localhost;charset=utf8mb4')", false}};
    for (const auto& [added, namesItsOwn] : cases) {
        Work.Write("f", "J\xFCrgen");
        Work.Call(*Edit, {{"path", "f"}, {"old_text", "J"}, {"new_text", std::string(added) + "\nJ"}});
        EXPECT_THAT(Work.Read("f"), EndsWith(namesItsOwn ? "\nJürgen" : "\nJ\xFCrgen")) << added;
    }
    // Python and readers of JSON refuse other letters than their own.
    for (const auto& [path, content, kept] : {std::tuple("a.py", "print('ü')", false),
                                              {"a.json", "[\"ü\"]", false},
                                              {"a.csv", "ü", true},
                                              {"b.py", "#!/bin/python\n# coding: cp1252\nprint('ü')", true}}) {
        Work.Write(path, "J\xFCrgen");
        Work.Call(*Write, {{"path", path}, {"content", content}});
        EXPECT_EQ(Work.Read(path).contains("\xFC"), kept) << path;
    }
    Work.Write("f", "\x89tool\0\xFC"sv);
    EXPECT_THAT(Work.Call(*Write, write), StartsWith("Wrote"));
    EXPECT_EQ(Work.Read("f"), "Jörg");
}

// The person's own programs take no lock.
TEST_F(Changing, WhatIsSavedMeanwhileStays) {
    Work.Write("a", "old");
    const FileThen then(Work.Path(), "a"), none(Work.Path(), "b");
    for (const auto* name : {"a", "b"}) Work.Write(name, "new");
    for (const auto& done :
         {WriteFileAtomic(Work.Path(), "a", "mine", then), WriteFileAtomic(Work.Path(), "b", "mine", none)})
        EXPECT_THAT(done.error().Text(), testing::HasSubstr("was changed just now"));
    EXPECT_EQ(Work.Read("a") + Work.Read("b"), "newnew");
    EXPECT_EQ(files::List(Work.Path())->size(), 2u);
}

TEST_F(Changing, AFileThatIsOpenElsewhereIsNamed) {
    for (const auto* sign : {".~lock.a.csv#", "~$a.csv"}) {
        Work.Write(sign, "");
        EXPECT_THAT(Work.Call(*Write, R"({"path":"a.csv","content":"1"})"),
                    testing::HasSubstr("open in another program"));
        ASSERT_TRUE(files::Remove(Work.File(sign)));
    }
    EXPECT_EQ(Work.Call(*Edit, R"({"path":"a.csv","old_text":"1","new_text":"2"})"),
              "Updated a.csv (1 edit, 1 replacement).\n\n--- a.csv\n+++ a.csv\n@@ -1,1 +1,1 @@\n-1\n+2");
}

TEST_F(Changing, EditShowsTheTextThatWasTypedALittleDifferently) {
    Work.Write("f", "one\n\tsay(\u201cyes \u2013 no\u201d)\n  end\nlast\n");
    const std::string missing = "error: old_text was not found in f";
    const std::pair<const char*, std::string> cases[] = {
        {R"(    say(\"yes - no\")\nend)",
         missing + ". It differs from lines 2 to 3 only in blanks, quotes or dashes. Their exact text:\n"
                   "\tsay(\u201cyes \u2013 no\u201d)\n  end"},
        {"o ne", missing + ". It differs from line 1 only in blanks, quotes or dashes. Their exact text:\none"},
        {"  \\n  ", missing},
        {"two", missing},
    };
    for (const auto& [typed, want] : cases)
        EXPECT_EQ(Work.Call(*Edit, fmt::format(R"({{"path":"f","old_text":"{}","new_text":""}})", typed)),
                  want);
}

TEST_F(Changing, WriteTakesTheFileThatReadWouldShow) {
    const test::TemporaryHome home;
    Work.Write("README.md", "old");
    constexpr auto call = R"({"path":"readme.md","content":"new"})";
    EXPECT_EQ(Work.Classify(*Write, call).Summary, "replace README.md");
    EXPECT_THAT(Work.Call(*Write, call), StartsWith("Wrote README.md (1 lines, 3 bytes)."));
    EXPECT_EQ(Work.Read("README.md"), "new");
    EXPECT_THAT(Work.Call(*Write, R"({"path":"~/Desktop/report.md","content":"x"})"),
                StartsWith("error: " + home.File("Desktop/report.md") + " is outside the working directory"));
    EXPECT_EQ(files::List(Work.Path())->size(), 1u);
    Work.Write("Gebu\u0308hr.txt", "");  // as a Mac spells it, which looks the same
    EXPECT_EQ(Work.Call(*Write, R"({"path":"Gebühr.txt","content":""})"),
              "Wrote Gebu\u0308hr.txt (0 lines, 0 bytes).");
    const auto respelled = Work.Classify(*Move, R"({"from":"README.md","to":"readme.md","overwrite":true})");
    EXPECT_EQ(respelled.Risk, Risk::Write);  // nothing is replaced
    EXPECT_EQ(Transfer(*Move, "README.md", "readme.md"), "Moved README.md to readme.md.");
}

// "write src/Button.tsx" and "delete src/button.tsx" in one answer, where both are the same file.
TEST_F(Changing, WhatWasJustWrittenIsNotDeletedByItsOldName) {
    for (const auto& old :
         {std::string("src/button.tsx"), std::string("./src/button.tsx"), Work.File("src/button.tsx")}) {
        Work.Write("src/button.tsx", "old");
        base::Context ctx;
        assistant::WithToolBatch(ctx, std::make_shared<assistant::ToolBatch>());
        ASSERT_TRUE(Write->Execute(ctx, Work.At, {{"path", "src/Button.tsx"}, {"content", "new"}}));
        EXPECT_FALSE(Delete->Execute(ctx, Work.At, {{"path", old}})) << old;
        EXPECT_EQ(Work.Read("src/button.tsx"), "new");
        EXPECT_TRUE(Delete->Execute(ctx, Work.At, {{"path", "src/Button.tsx"}})) << "as it was written";
    }
}

TEST_F(Changing, WhatCannotWorkIsRefusedBeforeThePersonIsAsked) {
    const std::pair<std::shared_ptr<assistant::Tool>, const char*> calls[] = {
        {Edit, R"({"path":"/etc/hosts","edits":[{"old_text":"a","new_text":"b"}]})"},
        {Write, R"({"path":"/etc/hosts","content":"a"})"},
        {Delete, R"({"path":"../x"})"},
        {Move, R"({"from":"f","to":"/tmp/f"})"},
        {Copy, R"({"from":"f","to":"/tmp/f"})"},
        {Copy, R"({"from":"../x","to":"f"})"},
        {Edit, R"({"path":"a/b"})"},
        {Write, R"({"path":"a/b"})"},
    };
    for (const auto& [tool, arguments] : calls)
        EXPECT_FALSE(dynamic_cast<assistant::Prechecked&>(*tool).Precheck(Work.At, test::Args(arguments)))
            << tool->Name();
    EXPECT_TRUE(dynamic_cast<assistant::Prechecked&>(*Write).Precheck(
        Work.At, test::Args(R"({"path":"a/b","content":""})")));
}

TEST_F(Changing, NobodyIsAskedAboutAFileThatIsNotThere) {
    for (const auto* name : {"f", "g", "folder/inner"}) Work.Write(name, "a");
    const struct {
        std::shared_ptr<assistant::Tool> Tool;
        std::string_view Arguments;
        bool IsPossible;
    } calls[] = {
        {Edit, R"({"path":"f","old_text":"b","new_text":"c"})", true},
        {Edit, R"({"path":"none","old_text":"b","new_text":"c"})", false},
        {Delete, R"({"path":"f"})", true},
        {Delete, R"({"path":"none"})", false},
        {Delete, R"({"path":"folder"})", false},
        {Move, R"({"from":"f","to":"new/f"})", true},
        {Move, R"({"from":"none","to":"h"})", false},
        {Move, R"({"from":"f","to":"g"})", false},
        {Move, R"({"from":"f","to":"folder","overwrite":true})", false},
        {Copy, R"({"from":"f","to":"g","overwrite":true})", true},
        {Copy, R"({"from":"f","to":"folder","overwrite":true})", false},
        {Copy, R"({"from":"folder","to":"h"})", false},
    };
    for (const auto& c : calls)
        EXPECT_EQ(
            dynamic_cast<assistant::Prechecked&>(*c.Tool).Foresee(Work.At, test::Args(c.Arguments)).has_value(),
            c.IsPossible)
            << c.Tool->Name() << c.Arguments;
    EXPECT_EQ(files::List(Work.Path())->size(), 3u);
}

TEST_F(Changing, WriteWarnsBeforeItReplaces) {
    constexpr auto call = R"({"path":"sub/f","content":"a\nb"})";
    EXPECT_EQ(Work.Classify(*Write, call).Summary, "create sub/f");
    EXPECT_EQ(Work.Call(*Write, call), "Wrote sub/f (2 lines, 3 bytes).");
    EXPECT_EQ(Work.Classify(*Write, call).Risk, Risk::Destructive);
    EXPECT_EQ(Work.Classify(*Write, R"({"path":" none/../sub/f"})").Risk, Risk::Destructive);
    EXPECT_EQ(Work.Call(*Write, R"({"path":"sub/f","content":"a\n"})"),
              "Wrote sub/f (1 lines, 2 bytes).\n\n--- sub/f\n+++ sub/f\n@@ -1,2 +1,2 @@\n a\n-b\n+");
    EXPECT_EQ(Work.Call(*Write, R"({"path":"sub/f"})"), "error: content must be a string");
}

// Under another name, what may not be read could be read.
TEST_F(Changing, ACopyIsJudgedByWhatItReadsToo) {
    for (const auto* name : {"notes", ".env", "private/a"}) Work.Write(name, "KEY=1");
    ASSERT_EQ(::symlink(".env", files::Join(Work.Path(), "link").c_str()), 0);
    const assistant::Policy policy(
        assistant::Mode::AcceptEdits, Work.Path(),
        {{.Behavior = assistant::Behavior::Deny, .Tool = "read", .Content = "private/*"}});
    const auto judged = [&](const std::string& from) {
        const auto call = Work.Classify(*Copy, R"({"to":"new","from":")" + from + R"("})");
        return String(policy.Check("copy", call).Behavior);
    };
    EXPECT_EQ(judged("notes"), "allow");
    EXPECT_EQ(judged(".env"), "ask");
    EXPECT_EQ(judged("link"), "ask");
    EXPECT_EQ(judged("private/a"), "deny");
    Work.Write("../report.csv", "a,b");
    const auto download = files::Join(files::Folder(Work.Path()), "report.csv");
    EXPECT_EQ(judged(download), "ask");
    EXPECT_EQ(Transfer(*Copy, download.c_str(), "report.csv"),
              "Copied " + download + " to report.csv (3 bytes).");
    const auto replaced = Work.Classify(*Write, R"({"path":"private/a","content":""})");
    EXPECT_EQ(String(policy.Check("write", replaced).Behavior), "deny") << "it would show the old lines";
}

TEST_F(Changing, AFullDiskLeavesTheOldFileWhole) {
    Work.Write("f", "old");
    Work.Write("g", "new");
    std::vector<std::string> told;
    {
        const test::FullDisk full;
        told = {Work.Call(*Write, R"({"path":"f","content":"new"})"),
                Work.Call(*Edit, R"({"path":"f","old_text":"old","new_text":"new"})"),
                Transfer(*Copy, "g", "f")};
    }
    EXPECT_THAT(told, testing::Each(StartsWith("error: write f: ")));
    EXPECT_EQ(Work.Read("f"), "old");
    EXPECT_EQ(files::List(Work.Path())->size(), 2u);
}

TEST_F(Changing, OneFileIsNeverPutOntoItself) {
    Work.Write("f", "data");
    Link("soft", "f");
    Link("here", ".");
    ASSERT_EQ(::link(Work.File("f").c_str(), Work.File("hard").c_str()), 0);
    for (const auto& tool : {Move, Copy}) {
        EXPECT_EQ(Transfer(*tool, "f", "./f"), "error: from and to are the same path");
        for (auto from : {"soft", "hard", "here/f"})
            EXPECT_EQ(Transfer(*tool, from, "f"), fmt::format("error: {} and f are the same file", from));
    }
    EXPECT_EQ(Work.Read("f"), "data");
}

TEST_F(Changing, CopyKeepsModesAndTakesOnlyFiles) {
    Work.Write("run", "new");
    Work.Write("private", "old");
    ::chmod(Work.File("run").c_str(), 0700);
    ::chmod(Work.File("private").c_str(), 0600);
    ASSERT_EQ(::mkfifo(Work.File("pipe").c_str(), 0600), 0);
    Link("here", ".");

    EXPECT_EQ(Transfer(*Copy, "run", "private", false),
              "error: private already exists; pass overwrite: true to replace it");
    EXPECT_EQ(Transfer(*Copy, "run", "private"), "Copied run to private (3 bytes).");
    EXPECT_EQ(Transfer(*Copy, "run", "second", false), "Copied run to second (3 bytes).");
    EXPECT_EQ(Work.Read("private"), "new");
    EXPECT_EQ(Mode("private"), 0600u);
    EXPECT_EQ(Mode("second"), 0700u);
    EXPECT_EQ(Transfer(*Copy, "pipe", "x"), "error: pipe is not a regular file");
    EXPECT_EQ(Transfer(*Copy, "run", "pipe"), "error: pipe is not a regular file");
    EXPECT_EQ(Transfer(*Copy, "here", "x"), "error: here is a directory; copy files individually");
}

TEST_F(Changing, NothingReachesThroughALinkToTheOutside) {
    Work.Write("../theirs", "theirs");
    Work.Write("ours", "ours");
    Link("up", "..");
    Link("link", "../theirs");
    const std::string refused = "error: path escapes working directory";
    for (const auto& tool : {Move, Copy}) {
        EXPECT_EQ(Transfer(*tool, "up/theirs", "x"), refused);
        EXPECT_EQ(Transfer(*tool, "ours", "up/theirs"), refused);
    }
    EXPECT_EQ(Transfer(*Copy, "link", "x"), refused);
    EXPECT_EQ(Transfer(*Copy, "ours", "link"), refused);
    EXPECT_EQ(Work.Call(*Delete, R"({"path":"up/theirs"})"), refused);
    EXPECT_EQ(Work.Call(*Delete, R"({"path":"link"})"), "Deleted link.");
    EXPECT_EQ(Work.Read("../theirs"), "theirs");
}

TEST_F(Changing, MissingFoldersAreMade) {
    Work.Write("notes", "text");
    EXPECT_THAT(Transfer(*Copy, "notes", "Copies/2026/notes"), StartsWith("Copied"));
    EXPECT_THAT(Transfer(*Move, "notes", "Notes/old/notes"), StartsWith("Moved"));
    EXPECT_EQ(Work.Read("Copies/2026/notes") + Work.Read("Notes/old/notes"), "texttext");
    EXPECT_THAT(Transfer(*Move, "missing", "New/missing"), StartsWith("error: "));
    EXPECT_THAT(Transfer(*Copy, "Notes", "New/Notes"), StartsWith("error: Notes is a directory"));
    EXPECT_FALSE(files::Exists(Work.File("New")));
    EXPECT_EQ(Transfer(*Move, "Notes", "Notes/new/Notes"), "error: Notes can't be moved into itself");
    EXPECT_FALSE(files::Exists(Work.File("Notes/new")));
}

TEST_F(Changing, AFolderMovesWholeButIsDeletedOnlyWhenEmpty) {
    Work.Write("a/.hidden", "x");
    EXPECT_EQ(Transfer(*Move, "a", "b"), "Moved a to b.");
    EXPECT_THAT(Work.Call(*Delete, R"({"path":"b"})"),
                StartsWith("error: b is not empty; delete its 1 entries first"));
    EXPECT_EQ(Work.Call(*Delete, R"({"path":"b/.hidden"})"), "Deleted b/.hidden.");
    EXPECT_EQ(Work.Call(*Delete, R"({"path":"b"})"), "Deleted b.");
    EXPECT_TRUE(files::List(Work.Path())->empty());
}

}  // namespace
}  // namespace tools
