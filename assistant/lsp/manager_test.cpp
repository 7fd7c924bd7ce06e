/*
 * Tests the framing and decoding of messages directly, and the Manager against small bash scripts
 * that play the server. Each script handles the handshake, then follows its own lines, and writes
 * what it hears to a file that the tests read. The order of messages is therefore part of each
 * script: one more or one fewer from the client would shift the rest.
 */
#include "assistant/lsp/manager.h"

#include <gmock/gmock.h>

#include "assistant/lsp/instance.h"
#include "base/files/files.h"
#include "testing/home.h"
#include "testing/server.h"

namespace lsp {
namespace {

using testing::HasSubstr;

std::string told(const Manager::Answer& answer) { return answer ? *answer : "error: " + answer.error().Text(); }

TEST(Frames, AreReadWholeOrRefused) {
    const std::pair<std::string, std::string_view> cases[] = {
        {"Content-Length:  2\r\nContent-Type: x\r\n\r\n{}more", "{}"},
        {"Content-Length: 9\nContent-Length: 1\n\n1", "1"},
        {"Content-Length: 3\r\n\r\n{}", "(waits)"},
        {"content-length: 2\r\n\r\n{}", "missing Content-Length header"},
        {"Content-Length: two\r\n", "bad Content-Length: \"two\" is no number"},
        {"Content-Length: 99999999999\r\n\r\n", "bad Content-Length: more than 134217728 bytes"},
        {std::string(100'000, 'x'), "header too long"},
    };
    for (auto [arrived, want] : cases) {
        const auto body = ReadFramedMessage(arrived);
        EXPECT_EQ(body ? body->value_or("(waits)") : body.error().Text(), want);
    }
}

TEST(Answers, AreReadInAllTheirForms) {
    const auto links = DecodeLocations(
        R"([{"targetUri":"file:///a","targetRange":{"start":{"line":1}},"targetSelectionRange":{"start":{"line":4}}},{}])");
    ASSERT_EQ(links.size(), 1u);
    EXPECT_EQ(links[0].Range.Start.Line, 4);
    EXPECT_EQ(DecodeLocations(R"({"uri":"file:///a"})").size(), 1u);
    EXPECT_THAT(DecodeLocations("null"), testing::IsEmpty());
    EXPECT_EQ(HoverText(R"({"contents":["plain","",{"language":"c","value":"int a"}]})"), "plain\n\nint a");
}

// A server that is a shell script. `say` sends a message, `hear` keeps one in the file "heard".
struct scripted {
    // `hear` reads the length line, cuts its carriage return with "${n%?}", skips the blank line
    // and reads that many characters. The fixed answer has ID 1 because "initialize" is the
    // client's first call. The first echo would show the key if the server had been given it.
    explicit scripted(const std::string& script)
        : Servers(Home.File(""), {{.Name = "toy",
                                   .Command = {"bash", "-c", R"(
                say() { printf 'Content-Length: %d\r\n\r\n%s' ${#1} "$1"; }
                hear() { read -r _ n && read -r _ && read -rN "${n%?}" m && echo "$m" >>heard; }
                echo "start$KOVOWENLO_API_KEY" >>heard; hear; say '{"id":1,"result":{}}'; hear
                )" + script},
                                   .Extensions = {".toy"}}}) {
        EXPECT_TRUE(files::Write(File, "text"));
    }
    std::string Heard() const { return files::Read(Home.File("heard")).value_or(""); }

    const test::TemporaryHome Home;
    const std::string File = files::Resolve(Home.File("a.TOY")).value();
    Manager Servers;
    base::Context Ctx;
};

TEST(Manager, AnswersTheServersOwnRequests) {
    const test::Variable key("KOVOWENLO_API_KEY", "secret");
    // The two messages heard first are "didOpen" and the hover request, which has ID 2. The server
    // asks its own question before it answers, so the client must reply while its caller still
    // waits.
    scripted toy(R"(hear; hear
        say '{"id":"c","method":"workspace/configuration","params":{"items":[{},{}]}}'; hear
        say '{"id":2,"error":{"code":1,"message":"no hovering"}}')");
    EXPECT_EQ(told(toy.Servers.Hover(toy.Ctx, {toy.File, 1, 1})),
              "error: textDocument/hover failed: no hovering");
    EXPECT_THAT(toy.Heard(), HasSubstr(R"({"id":"c","jsonrpc":"2.0","result":[null,null]})"));
    EXPECT_THAT(toy.Heard(), testing::Not(HasSubstr("secret")));
}

TEST(Manager, StartsAServerAgainThatDied) {
    // The script ends after "didOpen" and the request, so each round meets a closed connection.
    // The second "didOpen" shows that a new server is told of the file afresh.
    scripted toy("hear; hear");
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(told(toy.Servers.DocumentSymbol(toy.Ctx, toy.File)),
                  "error: textDocument/documentSymbol failed: the language server connection ended: EOF");
    EXPECT_THAT(toy.Heard(), testing::ContainsRegex("didOpen.*start.*didOpen"));
}

TEST(Manager, IsHeldUpByNoSilentServer) {
    scripted toy("sleep 1000");
    EXPECT_EQ(told(toy.Servers.FileDiagnostics(toy.Ctx, toy.File)),
              "The server has not reported on a.TOY yet; ask again in a moment.");
    // Much shorter than the client's own 30 s, so the caller's deadline must come back and not the
    // timeout text.
    base::Context brief(toy.Ctx, std::chrono::milliseconds(20));
    EXPECT_TRUE(toy.Servers.Hover(brief, {toy.File, 1, 1}).error().Is(base::ErrDeadline));
    toy.Servers.Close();
    EXPECT_EQ(told(toy.Servers.Hover(toy.Ctx, {toy.File, 1, 1})),
              "error: the session is closing; no new language servers can start");
}

TEST(Manager, SaysWhatIsMissing) {
    const test::Variable path("PATH", "/nowhere");
    Manager servers("/");
    base::Context ctx;
    // The dot belongs to the folder, so the file has no extension.
    EXPECT_EQ(told(servers.DocumentSymbol(ctx, "/a.b/Makefile")),
              "error: no language server is configured for \"\" files");
    EXPECT_EQ(
        told(servers.DocumentSymbol(ctx, "/a.pyi")),
        "error: pyright-langserver is not installed (needed for .py .pyi files). Install it with: npm install "
        "-g pyright");
}

}  // namespace
}  // namespace lsp
