#include "desktop/ui/workspace/files.h"

#include <fmt/format.h>

#include "assistant/prompt/memories.h"
#include "desktop/ui/workspace/changed_files.h"
#include "desktop/ui/workspace/test_folder.h"
#include "testing/opener.h"

namespace ui {
namespace {

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using WorkspaceFiles = WithFolder;

std::string refusal(int status, std::string_view text) {
    return fmt::format(R"({} {{"error":"{}"}})", status, text);
}
std::string missing(const std::string& path) { return refusal(404, path + " does not exist in the workspace"); }
base::Time at(std::int64_t seconds) { return base::Time::Unix(seconds); }

TEST_F(WorkspaceFiles, ListsFoldersFirstAndNothingOutside) {
    EXPECT_EQ(Get("files").Text(), R"(200 {"dir":".","entries":[],"truncated":false})");
    for (const auto* name : {"B.txt", "a.txt", ".hidden", "z/inner.txt"}) Write(name);
    Link("z/.out", "../../outside");
    Pipe(".pipe");
    const auto outside = refusal(400, "that folder is outside the workspace");
    const std::pair<std::string, std::string> cases[] = {
        {"", R"(200 {"dir":".","entries":[{"name":"z","dir":true},{"name":"a.txt","size":1},)"
             R"({"name":"B.txt","size":1}],"truncated":false})"},
        {folder + "/z", R"(200 {"dir":"z","entries":[{"name":"inner.txt","size":1}],"truncated":false})"},
        {"z/../../outside", outside},
        {"/etc", outside},
        {"z/.out", missing("z/.out")},
        {"z/.out/..", missing("z/.out/..")},
        {"none", missing("none")},
        {"a.txt", refusal(400, "that path is not a folder")},
        {".pipe", refusal(400, "that path is not a folder")},
    };
    for (const auto& [dir, want] : cases) EXPECT_EQ(Get("files", "dir=" + dir).Text(), want) << dir;
    EXPECT_EQ(desktop.Get("/api/v1/agent/files").Text(), refusal(400, "workspace is required"));
    EXPECT_EQ(desktop.Get("/api/v1/agent/files?workspace=/none").Text(),
              refusal(400, "workspace is not a directory"));
}

TEST_F(WorkspaceFiles, ListsTheFirstOfALargeFolderAndEveryFolderInIt) {
    for (int i = 0; i < 600; i++) Write((i < 10 ? ".f" : "f") + std::to_string(i));
    for (const auto* name : {"zeta/a", "../outside/b"}) Write(name);
    Link("zlink", "zeta");
    const auto listed = Get("files").As<AgentFilesResponse>();
    ASSERT_EQ(listed.Entries.size(), 500u);
    EXPECT_TRUE(listed.Truncated);
    EXPECT_TRUE(
        std::ranges::any_of(listed.Entries, [](auto& entry) { return entry.Name == "zlink" && entry.Dir; }));
    EXPECT_EQ(listed.Entries.back().Name, "f551");
}

TEST_F(WorkspaceFiles, FindsALooselyNamedFileAndNeverLeaves) {
    for (const auto* name : {"docs/report.txt", "a/same.txt", "b/same.txt", "My Notes.txt", "..odd"})
        Write(name, name);
    Link("out", "../outside");
    Link("leak.txt", desktop.Home.File("outside/secret.txt"));
    Link("inside.txt", "docs/report.txt");
    Pipe("pipe");
    const std::pair<std::string, std::string> cases[] = {
        {"path=report.txt", "200 docs/report.txt"},
        {"path=inside.txt", "200 docs/report.txt"},
        {"path=" + folder + "/docs/report.txt", "200 docs/report.txt"},
        {"path=~" + folder.substr(desktop.Home.Path().size()) + "/docs/report.txt", "200 docs/report.txt"},
        {"path=~/outside/secret.txt", refusal(400, "path is outside the workspace")},
        {"path=my%C2%A0notes.txt", "200 My Notes.txt"},
        {"path=..odd", "200 ..odd"},
        {"path=same.txt&dir=../outside&dir=b&dir=" + folder + "/b", "200 b/same.txt"},
        {"path=same.txt&dir=b&dir=a", refusal(404,
                                              "same.txt matches several files the conversation used "
                                              "(b/same.txt, a/same.txt); ask for the full path")},
        {"path=same.txt", refusal(404,
                                  "same.txt matches several files in the workspace "
                                  "(a/same.txt, b/same.txt); ask for the full path")},
        {"path=../outside/secret.txt", missing("../outside/secret.txt")},
        {"path=out/secret.txt", missing("out/secret.txt")},
        {"path=secret.txt&dir=out&dir=../outside", missing("secret.txt")},
        {"path=leak.txt", missing("leak.txt")},
        {"path=" + desktop.Home.File("outside/secret.txt"), refusal(400, "path is outside the workspace")},
        {"path=pipe", refusal(400, "path is not a regular file")},
        {"path=docs", refusal(400, "path is not a regular file")},
        {"path=+", refusal(400, "workspace and path are required")},
    };
    for (const auto& [query, want] : cases) EXPECT_EQ(Get("file", query).Text(), want) << query;
}

TEST_F(WorkspaceFiles, DocumentsMayBeLargerThanOtherFiles) {
    WriteEmpty("full.txt", 20 << 20);
    WriteEmpty("over.txt", (20 << 20) + 1);
    WriteEmpty("book.PDF", 50 << 20);
    WriteEmpty("huge.pdf", off_t(5) << 30);
    EXPECT_EQ(Get("file", "path=full.txt").Body.size(), 20u << 20);
    EXPECT_EQ(desktop.Ask("HEAD", Address("file", "path=book.PDF")).Headers.Get("Content-Length"), "52428800");
    for (const std::string name : {"over.txt", "huge.pdf"})
        EXPECT_EQ(Get("file", "path=" + name).Text(), refusal(413, "file is too large to preview"));
}

TEST_F(WorkspaceFiles, ServesByContentWithRangesAndConditions) {
    const auto page = Write("page.txt", "<html><script>");
    const timespec times[] = {{784111777, 5}, {784111777, 5}};
    ASSERT_EQ(::utimensat(AT_FDCWD, page.c_str(), times, 0), 0);
    const std::string modified = "Sun, 06 Nov 1994 08:49:37 GMT", earlier = "Sun, 06 Nov 1994 08:49:36 GMT";
    const auto ask = [&](net::Headers headers) {
        headers.Set("Cookie", test::Desktop::Cookie().Get("Cookie"));
        return desktop.AskWith(headers, "GET", Address("file", "path=page.txt"));
    };
    const auto whole = ask({});
    EXPECT_EQ(whole.Headers.Get("Content-Type"), "text/html; charset=utf-8");
    EXPECT_EQ(whole.Headers.Get("Content-Security-Policy"), "sandbox");
    EXPECT_EQ(whole.Headers.Get("Last-Modified"), modified);
    EXPECT_EQ(ask({{"If-Modified-Since", modified}}).Text(), "304");
    EXPECT_EQ(ask({{"If-Modified-Since", earlier}}).Text(), whole.Text());
    EXPECT_EQ(ask({{"Range", "bytes=1-4"}, {"If-Range", modified}}).Text(), "206 html");
    EXPECT_EQ(ask({{"Range", "bytes=1-4"}, {"If-Range", earlier}}).Text(), whole.Text());
    EXPECT_EQ(ask({{"Range", "bytes=99-"}}).Status, 416);
}

TEST_F(WorkspaceFiles, TellsInWhichLettersATextIs) {
    for (const auto& [text, want] :
         {std::pair("J\xFCrgen", "windows-1252"), {"Jürgen", "utf-8"}, {"\xFF\xFEJ", "utf-16le"}}) {
        ASSERT_TRUE(files::Write(Write("bank.csv"), std::string(600, 'a').insert(0, text)));
        EXPECT_EQ(Get("file", "path=bank.csv").Headers.Get("Content-Type"),
                  std::string("text/plain; charset=") + want);
    }
}

TEST_F(WorkspaceFiles, OpensOnlyAFileOfTheWorkspace) {
    const test::Opener opener(desktop.Home);
    const auto path = Write("docs/-r.txt");
    Link("leak.txt", "../outside/secret.txt");
    const auto open = [&](std::string name) {
        return desktop.Post("/api/v1/agent/file-open", json::Write(FileRequest{folder + ' ', name})).Text();
    };
    EXPECT_EQ(open("leak.txt"), refusal(400, "leak.txt does not exist in the workspace"));
    EXPECT_EQ(open("docs"), refusal(400, "path is not a regular file"));
    EXPECT_EQ(open(" -r.txt"), R"(200 {"opened":true})");
    EXPECT_TRUE(opener.WaitFor(path + '\n')) << opener.Opened();
    EXPECT_EQ(desktop.Post("/api/v1/agent/file-open", "{").Text(),
              refusal(400, "that request could not be read"));
}

TEST_F(WorkspaceFiles, ChangedOnesAreThoseOfTheChatsTurns) {
    desktop.Store
        .SetChat({.ID = "c",
                  .Messages = {{.Role = "user", .CreatedAt = at(1000), .UpdatedAt = at(1000)},
                               {.Role = "assistant", .CreatedAt = at(1010), .UpdatedAt = at(1080)},
                               {.Role = "user", .CreatedAt = at(5000), .UpdatedAt = at(5000)}},
                  .CreatedAt = at(1000)})
        .value();
    WriteAt("at-start", 1000);
    WriteAt("a/at-end", 1200);
    WriteAt("between", 1201);
    WriteAt("a/2/3/4/deep", 5001);
    for (const auto* name :
         {"a/2/3/4/5/too-deep", ".env", ".git/index", "node_modules/x", "../outside/secret.txt"})
        WriteAt(name, 1100);
    Link("out", "../outside");

    const std::string both =
        R"(200 {"files":[{"path":"a/2/3/4/deep","size":1,"modified":"1970-01-01T01:23:21Z"},)"
        R"({"path":"a/at-end","size":1,"modified":"1970-01-01T00:20:00Z"}]})";
    for (const std::string dirs : {"", "&dir=../outside", "&dir=.&dir=a/.."})
        EXPECT_EQ(Get("changed-files", "chatId=c" + dirs).Text(), both) << dirs;
    for (const auto* query : {"chatId=c&dir=out", "chatId=unknown"})
        EXPECT_EQ(Get("changed-files", query).Text(), R"(200 {"files":[]})") << query;
    EXPECT_EQ(Get("changed-files").Text(), refusal(400, "workspace and chatId are required"));
}

TEST(TaskWindows, ReachFromTheChatsBeginningUntilNowWhileItRuns) {
    store::Chat chat{.CreatedAt = at(100)};
    EXPECT_TRUE(TaskWindows(chat, false, at(900)).empty());
    EXPECT_TRUE(TaskWindows(chat, true, at(900)).at(0).Holds(at(101)));
    chat.Messages = {{.Role = "user"}, {.Role = "assistant", .CreatedAt = at(200)}};
    EXPECT_EQ(TaskWindows(chat, false, at(900)).at(0).From, at(100));
    EXPECT_EQ(TaskWindows(chat, false, at(900)).at(0).To, at(320));
    EXPECT_EQ(TaskWindows(chat, true, at(900)).at(0).To, at(900));
}

TEST_F(WorkspaceFiles, TellOfCommandsAndMemories) {
    Write("../Desktop/.kovowenlo/commands/tidy.md", "the template");
    const auto commands = desktop.Get("/api/v1/agent/commands").Body;
    EXPECT_THAT(commands, HasSubstr(R"("name":"tidy")"));
    EXPECT_THAT(Get("commands").Body, Not(HasSubstr("tidy")));

    EXPECT_EQ(Get("memories").Text(), R"(200 {"memories":[]})");
    assistant::SaveTypedMemory(folder, {.Title = "Tabs", .Content = "Use tabs."}).value();
    EXPECT_THAT(Get("memories").Text(),
                MatchesRegex(R"(.*"title":"Tabs","content":"Use tabs.","saved":"[^.]+".*)"));
    EXPECT_EQ(desktop.Get("/api/v1/agent/memories?workspace=+").Text(), "400 workspace is required");
}

}  // namespace
}  // namespace ui
