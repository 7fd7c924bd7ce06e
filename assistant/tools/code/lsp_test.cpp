#include <fmt/format.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include "assistant/lsp/manager.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/code/code.h"
#include "testing/server.h"

namespace tools {
namespace {

using testing::HasSubstr;

struct project {
    // As the model does, asks again while the server is still reading.
    std::string Ask(std::string_view operation, std::string_view more = "") const {
        std::string answer;
        test::Eventually([&] {
            answer =
                Work.Call(*Tool, fmt::format(R"({{"operation":"{}","path":"{}"{}}})", operation, File, more));
            return !answer.contains("has not reported") && answer != "No symbols match.";
        });
        return answer;
    }

    test::Workspace Work;
    std::string File = "my #1 ü+.cpp";
    std::shared_ptr<assistant::Tool> Tool = NewLSPTool(std::make_shared<lsp::Manager>(Work.Path()));
};

TEST(LSP, AsksARealServer) {
    const project code;
    code.Work.Write(code.File,
                    "struct Shape { virtual int Area(); };\n"
                    "struct Square : Shape { int Area() override; };\n"
                    "int twice(int n) { return 2 * n; }\n"
                    "int main() { return twice(1); }\n");
    const auto risk = [&] {
        return code.Work.Classify(*code.Tool, fmt::format(R"({{"operation":"hover","path":"{}"}})", code.File))
            .Risk;
    };
    EXPECT_EQ(risk(), assistant::Risk::Write);  // it starts a program
    const auto atCall = R"(,"line":"4","character":21.0)";
    EXPECT_EQ(code.Ask("diagnostics"), "No diagnostics — the server reports the file clean.");
    EXPECT_EQ(risk(), assistant::Risk::ReadOnly);
    EXPECT_EQ(code.Ask("goToDefinition", atCall), "Definitions (1):\n  my #1 ü+.cpp:3:5");
    EXPECT_EQ(code.Ask("findReferences", atCall), "References (2):\n  my #1 ü+.cpp:3:5\n  my #1 ü+.cpp:4:21");
    EXPECT_THAT(code.Ask("hover", atCall), HasSubstr("int twice(int n)"));
    EXPECT_EQ(code.Ask("prepareCallHierarchy", atCall), "function twice — my #1 ü+.cpp:3");
    EXPECT_EQ(code.Ask("incomingCalls", atCall), "Callers of twice (1):\n  function main — my #1 ü+.cpp:4");
    EXPECT_EQ(code.Ask("goToImplementation", R"(,"line":1,"character":28)"),
              "Implementations (1):\n  my #1 ü+.cpp:2:29");
    EXPECT_THAT(code.Ask("documentSymbol"), HasSubstr(" Square :2\n    method Area :2\n  function twice :3\n"));
    EXPECT_EQ(code.Ask("workspaceSymbol", R"(,"query":" twice ")"),
              "Workspace symbols matching \"twice\" (1):\n  function twice — my #1 ü+.cpp:3");

    code.Work.Write(code.File, "\nint main() { return unheard; }\n");
    EXPECT_EQ(
        code.Ask("diagnostics"),
        "Diagnostics for my #1 ü+.cpp (1):\n  2:21 error [clang]: Use of undeclared identifier 'unheard'");
}

TEST(LSP, SeesAChangeInAFileThatItWasNeverAskedAbout) {
    const project code;
    code.Work.Write("a.h", "int twice(int n);\n");
    code.Work.Write(code.File, "#include \"a.h\"\nint main() { return twice(1); }\n");
    EXPECT_THAT(code.Ask("diagnostics"), HasSubstr("clean"));
    code.Work.Write("a.h", "int doubled(int n);\n");
    EXPECT_TRUE(test::Eventually([&] { return code.Ask("diagnostics").contains("undeclared identifier"); }));
}

TEST(LSP, RefusesWhatItCannotAsk) {
    project code;
    code.Work.Write(code.File, "");
    EXPECT_EQ(code.Ask("hover", R"(,"line":2.5,"character":1)"), "error: hover needs a 1-based line number");
    EXPECT_EQ(code.Ask("hover", R"(,"line":1)"), "error: hover needs a 1-based character offset");
    EXPECT_EQ(code.Ask("workspaceSymbol"), "error: workspaceSymbol needs a query");
    EXPECT_THAT(code.Ask("hover "), HasSubstr("unknown operation \"hover \"; one of: goToDefinition, "));
    code.File = "gone.c";
    EXPECT_EQ(code.Ask("diagnostics"), "error: gone.c is not a readable file");
    code.Work.Write("../secret", "key");
    ASSERT_EQ(::symlink("../secret", code.Work.File("gone.c").c_str()), 0);
    EXPECT_EQ(code.Ask("diagnostics"), "error: gone.c is outside the working directory");
}

}  // namespace
}  // namespace tools
