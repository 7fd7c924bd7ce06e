/*
 * Each test runs a real child process as the server and checks what the stdio transport makes of
 * it. Most go through one helper that receives until the first failure and puts that failure's
 * text last, so a single list shows both the messages and how the input ended. The last test
 * speaks to the transport directly, to see the errors of a bad start and of use after Close.
 */
#include "mcp/wire/stdio.h"

#include <gmock/gmock.h>

#include "testing/home.h"
#include "testing/outcome.h"
#include "testing/server.h"

namespace mcp {
namespace {

using test::Failure;
using testing::ElementsAre;

// All that a script says, and how that ends. Long messages are only counted.
std::vector<std::string> heardFrom(const std::string& script,
                                   const std::map<std::string, std::string>& environment = {}) {
    base::Context ctx;
    const auto transport = NewStdioTransport("sh", {"-c", script}, environment).value();
    std::vector<std::string> heard;
    auto message = transport->Receive(ctx);
    for (; message; message = transport->Receive(ctx))
        heard.push_back(message->size() > 100 ? std::to_string(message->size()) : *message);
    heard.push_back(Failure(message));
    return heard;
}

TEST(Stdio, TakesLinesWhateverStandsAroundThem) {
    // Only "one" and "two" come through: the carriage return, the blank lines and the space before
    // "two" are dropped, and what goes to stderr is no message. The last line counts although no
    // newline ends it.
    EXPECT_THAT(heardFrom(R"(echo noise >&2; printf 'one\r\n\n   \n two')"), ElementsAre("one", "two", "EOF"));
}

TEST(Stdio, TakesThirtyTwoMebibytesAndNoMore) {
    // A line one byte short of 32 << 20 arrives and is listed by its length; one of exactly
    // 33554432 bytes ends the receiving.
    EXPECT_THAT(heardFrom("line() { head -c $1 /dev/zero | tr '\\0' a; echo; }; line 33554431; line 33554432"),
                ElementsAre("33554431", "mcp: message exceeded 33554432 bytes"));
}

TEST(Stdio, OurSecretsGoOnlyWhereTheyAreNamed) {
    const test::Variable token("KOVOWENLO_GATEWAY_TOKEN", "ours"), key("KOVOWENLO_API_KEY", "ours");
    // ${NAME-none} prints "none" only for an unset variable, so a secret passed on as empty would
    // show too. echo is built into the shell and works with any PATH.
    const auto script = "echo ${KOVOWENLO_GATEWAY_TOKEN-none} ${KOVOWENLO_API_KEY-none} $PATH";
    EXPECT_THAT(heardFrom(script, {{"PATH", "/nowhere"}}), ElementsAre("none none /nowhere", "EOF"));
    // Naming one secret passes that one, with the given value and not ours; the other stays unset.
    EXPECT_THAT(heardFrom(script, {{"PATH", "/"}, {"KOVOWENLO_API_KEY", "theirs"}}),
                ElementsAre("none theirs /", "EOF"));
}

TEST(Stdio, SaysWhyItCannotBeUsed) {
    // A command of blanks counts as none.
    EXPECT_EQ(Failure(NewStdioTransport(" ", {}, {})), "mcp: stdio server needs a command");
    EXPECT_THAT(Failure(NewStdioTransport("no-such-server", {}, {})),
                testing::StartsWith("mcp: starting no-such-server: "));

    base::Context ctx;
    // cat sends each line back, so one child serves to test both directions.
    const auto transport = NewStdioTransport("cat", {}, {}).value();
    EXPECT_TRUE(transport->Send(ctx, "{}"));
    EXPECT_EQ(transport->Receive(ctx), "{}");
    transport->Close();
    transport->Close();
    EXPECT_EQ(Failure(transport->Send(ctx, "{}")), "mcp: transport is closed");
    EXPECT_EQ(Failure(transport->Receive(ctx)), "mcp: transport is closed");
}

}  // namespace
}  // namespace mcp
