// `kovowenlo mcp` as other programs start it.
#include <gmock/gmock.h>
#include <unistd.h>

#include "assistant/tools/args/test_workspace.h"
#include "base/text.h"
#include "platform/system.h"
#include "testing/peers.h"

namespace cli {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class ToolServerTest : public testing::Test {
protected:
    // Runs a command to its end in the workspace. The output is trimmed before it is split, so the
    // last line feed makes no empty line.
    std::vector<std::string> LinesOf(const std::vector<std::string>& command, const std::string& input = {}) {
        base::Context ctx;
        const auto ran =
            base::Run(ctx, {.Arguments = command, .Folder = workspace.Path(), .Input = input}).value();
        EXPECT_EQ(ran.Status, 0) << ran.Errors;
        const auto lines = text::Split(text::Trim(ran.Output), "\n");
        return {lines.begin(), lines.end()};
    }
    // `arguments` is JSON and goes into the request as it stands. The input ends after this one
    // request, which also ends the server, and the first line is its answer.
    std::string Call(const std::string& tool, const std::string& arguments) {
        const auto params = R"({"name":")" + tool + R"(","arguments":)" + arguments + "}";
        return LinesOf({program, "mcp"}, R"({"id":1,"method":"tools/call","params":)" + params + "}").at(0);
    }

    // The program is looked for in the bin folder beside this test's own executable.
    const std::string program = std::string(files::Folder(platform::OwnPath().value())) + "/bin/kovowenlo";
    test::Workspace workspace;
};

// The client prints the server's name, the tools, and then a line for each call. A read without
// its path is a failed result, while bash, which isn't served, is an error of the protocol.
TEST_F(ToolServerTest, ServesTheProtocolsOwnClient) {
    workspace.Write("notes.txt", "grüße\n");
    const auto command =
        test::PeerCommand("mcp_client.js", {program, R"({"name":"read","arguments":{"path":"notes.txt"}})",
                                            R"({"name":"search","arguments":{"pattern":"grü"}})",
                                            R"({"name":"list"})", R"({"name":"read"})", R"({"name":"bash"})"});
    EXPECT_THAT(LinesOf(command),
                testing::ElementsAre("kovo-wenlo", "list read read_files search web_fetch web_search",
                                     AllOf(StartsWith("ok"), HasSubstr("grüße")),
                                     AllOf(StartsWith("ok"), HasSubstr("notes.txt")),
                                     AllOf(StartsWith("ok"), HasSubstr("notes.txt")),
                                     R"(failed "Error: path parameter is required")",
                                     HasSubstr(R"(-32603: no tool named "bash" is served)")));
}

// Nine lines go in and five answers come out: the rubbish, the empty line, the notification and
// the null id get none, but an id of 0 does. The order is left open. A known protocol version is
// echoed, and for 1999-01-01 the server offers its own.
TEST_F(ToolServerTest, AnswersEveryRequestAndNothingElse) {
    const auto input = R"(rubbish

{"method":"notifications/initialized"}
{"id":null,"method":"ping"}
{"id":0,"method":"ping"}
{"id":"a","method":"initialize","params":{"protocolVersion":"2024-11-05"}}
{"id":2,"method":"initialize","params":{"protocolVersion":"1999-01-01"}}
{"id":3,"method":"tools/call"}
{"id":4,"method":"dance"})";
    EXPECT_THAT(
        LinesOf({program, "mcp"}, input),
        testing::UnorderedElementsAre(
            R"({"jsonrpc":"2.0","id":0,"result":{}})",
            HasSubstr(R"("id":"a","result":{"protocolVersion":"2024-11-05","capabilities":{"tools":{}},)"),
            HasSubstr(R"("id":2,"result":{"protocolVersion":"2025-06-18",)"),
            HasSubstr(R"("id":3,"error":{"code":-32602,"message":"invalid tool call params: )"),
            HasSubstr(R"("id":4,"error":{"code":-32601,"message":"method \"dance\" is not supported"})")));
}

TEST_F(ToolServerTest, ServesNothingOutsideTheFolder) {
    workspace.Write("../private/key.txt", "the secret");
    workspace.Write("own.txt", "public");
    ASSERT_EQ(::symlink("../private", workspace.File("link").c_str()), 0);
    // The same folder, written in five ways. Taken as mere text, link/../private lies within the
    // workspace; followed through the link, it is the private folder beside it.
    for (const auto& folder : {workspace.File("../private"), workspace.File("link"), std::string("../private"),
                               std::string("link"), workspace.Path() + "/link/../private"}) {
        const auto refused = AllOf(HasSubstr(R"("isError":true)"), Not(HasSubstr("the secret")));
        EXPECT_THAT(Call("read", R"({"path":" )" + folder + "/key.txt\"}"), refused);
        // own.txt may be read, but the path next to it makes the whole call fail.
        EXPECT_THAT(Call("read_files", R"({"paths":["own.txt",")" + folder + "/key.txt\"]}"), refused);
        EXPECT_THAT(Call("list", R"({"path":")" + folder + "\"}"), refused);
        EXPECT_THAT(Call("search", R"({"pattern":"secret","path":")" + folder + "\"}"), refused);
    }
    // A search of the whole folder may succeed, as long as it doesn't follow the link to the key.
    EXPECT_THAT(Call("search", R"({"pattern":"secret"})"), Not(HasSubstr("the secret")));
    // An absolute path is fine when it leads inside, so the refusals above are not for its form.
    EXPECT_THAT(Call("read", R"({"path":")" + workspace.File("own.txt") + "\"}"), HasSubstr("public"));
}

}  // namespace
}  // namespace cli
