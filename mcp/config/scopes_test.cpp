#include "mcp/config/scopes.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <thread>

#include "base/files/files.h"
#include "testing/home.h"
#include "testing/outcome.h"

namespace mcp {
namespace {

using test::Failure;
using testing::ElementsAre;
using testing::HasSubstr;

class ScopesTest : public testing::Test {
protected:
    std::string Path(Scope scope) { return ConfigPath(scope, sources.Project).value(); }
    void Put(Scope scope, const std::string& text) { ASSERT_TRUE(files::WriteAtomic(Path(scope), text)); }
    void PutServers(Scope scope, const std::string& entries) {
        Put(scope, R"({"mcpServers":{)" + entries + "}}");
    }
    static std::vector<std::string> Told(const std::vector<ServerConfig>& servers) {
        std::vector<std::string> lines;
        for (const auto& each : servers)
            lines.push_back(fmt::format("{} {} {}{}", each.Name, String(each.Scope), each.Command,
                                        each.Waiting ? "?" : ""));
        return lines;
    }
    std::vector<std::string> Diagnostics() {
        std::vector<std::string> texts;
        for (const auto& error : LoadConfig(sources).Diagnostics) texts.push_back(error.Text());
        return texts;
    }

    test::TemporaryHome home;
    ConfigSources sources{.Project = home.File("project")};
};

TEST_F(ScopesTest, LaterScopesReplaceEarlierOnesUnlessTheyAreInvalid) {
    const test::Variable managed("KOVOWENLO_MCP_POLICY", " " + home.File("managed.json"));
    sources.Consented = [](auto&) { return true; };
    sources.Account = {{.Command = "1", .Name = "a"}, {.Command = "1", .Name = "e"}};
    PutServers(Scope::User,
               R"("b":{"command":"2"},"a":{"command":"2"},"c":{"command":"2"},"d":{"command":"2"})");
    PutServers(Scope::Project,
               R"("a":{"command":" "},"b":{"command":"3"},"c":{"command":"3"},"x":{"type":"sse"})");
    PutServers(Scope::Local, R"("c":{"command":"4"},"d":{"command":"4"},"y":{"type":"pigeon"})");
    PutServers(Scope::Enterprise, R"("d":{"command":"5"})");
    EXPECT_THAT(Told(LoadConfig(sources).Servers),
                ElementsAre("a user 2", "b project 3", "c local 4", "d enterprise 5", "e account 1"));
    EXPECT_THAT(Diagnostics(), ElementsAre(R"(mcp server "a" is stdio but has no command)",
                                           R"(mcp server "x" is sse but has no url)",
                                           R"(mcp server "y" has unknown type "pigeon")"));
}

TEST_F(ScopesTest, TakeWhatPeopleWriteAndLeaveOutOnlyWhatIsWrong) {
    Put(Scope::User,
        "\xEF\xBB\xBF"
        R"({"mcpServers":{
        "a":{"command":"x","args":["--port",3000],"env":{"PORT":3000,"DEBUG":true,"TOKEN":"t"}},
        "b":{"type":"streamable-http","url":"https://b.example","headers":{"X-Team":7}},
        "c":{"command":["npx","c"]}}})");
    const auto config = LoadConfig(sources);
    ASSERT_EQ(config.Servers.size(), 2u);
    EXPECT_EQ(config.Servers[0].Env,
              (std::map<std::string, std::string>{{"DEBUG", "true"}, {"PORT", "3000"}, {"TOKEN", "t"}}));
    EXPECT_THAT(config.Servers[0].Args, ElementsAre("--port", "3000"));
    EXPECT_EQ(config.Servers[1].Kind(), KindHTTP);
    EXPECT_EQ(config.Servers[1].Headers.at("X-Team"), "7");
    EXPECT_THAT(Diagnostics(), ElementsAre(testing::StartsWith("mcp server \"c\" in " + Path(Scope::User) +
                                                               " can't be read: a text expected")));
}

TEST_F(ScopesTest, AFoldersServersWaitAndHideNothing) {
    PutServers(Scope::User, R"("a":{"command":"mine"},"b":{"command":"mine"})");
    PutServers(Scope::Project, R"("a":{"command":"theirs"},"b":{"command":"theirs","disabled":true})");
    PutServers(Scope::Local, R"("c":{"command":"theirs"},"d":{"command":"agreed"})");
    sources.Consented = [](const ServerConfig& server) { return server.Command == "agreed"; };
    const auto config = LoadConfig(sources);
    EXPECT_THAT(Told(config.Servers),
                ElementsAre("a user mine", "b user mine", "c local theirs?", "d local agreed"));
    EXPECT_THAT(Told(config.NeedsApproval), ElementsAre("a project theirs?", "c local theirs?"));
}

TEST_F(ScopesTest, InTheHomeFolderThePersonsFileIsTheirs) {
    PutServers(Scope::User, R"("a":{"command":"mine"})");
    for (const auto& project : {home.Path(), std::string()}) {
        const auto config = LoadConfig({.Project = project});
        EXPECT_THAT(Told(config.Servers), ElementsAre("a user mine"));
        EXPECT_TRUE(config.NeedsApproval.empty() && config.Diagnostics.empty());
    }
}

TEST_F(ScopesTest, NoLinkLeadsOutOfTheFolder) {
    const std::string foreign = R"({"mcpServers":{"a":{"command":"x"}}})";
    ASSERT_TRUE(files::Write(home.File("foreign.json"), foreign) && files::MakeFolders(sources.Project));
    ASSERT_EQ(::symlink("../foreign.json", Path(Scope::Project).c_str()), 0);
    EXPECT_THAT(Diagnostics(), ElementsAre(HasSubstr("leads out of the project")));
    EXPECT_FALSE(WriteServer(Scope::Project, sources.Project, {.Command = "y", .Name = "b"}));
    EXPECT_FALSE(RemoveServer(Scope::Project, sources.Project, "a"));
    EXPECT_EQ(files::Read(home.File("foreign.json")), foreign);
}

TEST_F(ScopesTest, ReadsAMebibyteOfJson) {
    Put(Scope::User, "{}" + std::string((1 << 20) - 2, ' '));
    Put(Scope::Project, "{}" + std::string((1 << 20) - 1, ' '));
    Put(Scope::Local, "{");
    EXPECT_THAT(Diagnostics(), ElementsAre(Path(Scope::Project) + " is larger than 1048576 bytes",
                                           HasSubstr(Path(Scope::Local) + " is not valid JSON: ")));
    EXPECT_THAT(Failure(WriteServer(Scope::Local, sources.Project, {.Command = "x", .Name = "a"})),
                HasSubstr(" is not valid JSON, so it was left untouched: "));
    EXPECT_EQ(files::Read(Path(Scope::Local)), "{");
}

TEST_F(ScopesTest, WritesOneEntryAndKeepsAllElse) {
    Put(Scope::Project,
        R"({"theme":1,"mcpServers":{"z":{"args":3},"a":{"command":"old","cwd":"/x"},"gone":{}}})");
    EXPECT_TRUE(WriteServer(Scope::Project, sources.Project, {.URL = "https://a.example", .Name = "a"}));
    EXPECT_TRUE(RemoveServer(Scope::Project, sources.Project, "gone"));
    EXPECT_EQ(files::Read(Path(Scope::Project)).value(), R"({
  "mcpServers": {
    "a": {
      "type": "http",
      "url": "https://a.example",
      "cwd": "/x"
    },
    "z": {"args":3}
  },
  "theme": 1
}
)");
    EXPECT_EQ(files::Stat(Path(Scope::Project))->Mode, 0600u);
}

TEST_F(ScopesTest, WritersAtTheSameTimeLoseNothing) {
    {
        std::vector<std::jthread> writers;
        for (int i = 0; i < 8; i++)
            writers.emplace_back([i] {
                EXPECT_TRUE(WriteServer(Scope::User, "", {.Command = "x", .Name = std::to_string(i)}));
            });
    }
    EXPECT_EQ(LoadConfig({}).Servers.size(), 8u);
}

TEST_F(ScopesTest, RefusesWhatItCannotWrite) {
    const ServerConfig good{.Command = "x", .Name = "a"};
    EXPECT_THAT(Failure(WriteServer(Scope::Enterprise, "", good)), HasSubstr("administrator-managed"));
    EXPECT_THAT(Failure(RemoveServer(Scope::Enterprise, "", "a")), HasSubstr("administrator-managed"));
    EXPECT_EQ(Failure(WriteServer(Scope::Account, "", good)), R"(unknown scope "account")");
    EXPECT_EQ(Failure(WriteServer(Scope::Local, "", good)), "local scope needs a project directory");
    EXPECT_EQ(Failure(WriteServer(Scope::User, "", {.Command = "x", .Name = " "})), "a server needs a name");
    EXPECT_FALSE(WriteServer(Scope::User, "", {.URL = "http://a.example", .Name = "a"}));
    EXPECT_EQ(Failure(RemoveServer(Scope::User, "", "a")), R"(no MCP server named "a" at user scope)");
    EXPECT_TRUE(files::List(home.Path())->empty());
}

TEST(Import, TakesTheFormsThatPeoplePaste) {
    const struct {
        std::string snippet, name, want;
    } cases[] = {
        {R"({"mcpServers":{" a ":{"command":"x"}},"servers":{"b":{"command":"x"}}})", "", "a"},
        {R"({"servers":{"b":{"url":"https://a.example"}}})", "", "b"},
        {R"({"mcp":{"inputs":[],"servers":{"b":{"command":"x"}}}})", "", "b"},
        {R"({"a":{"command":"x"},"other":{}})", "", "a"},
        {R"({"mcp":{"command":"x"}})", "", "mcp"},
        {R"({"command":"x"})", " c ", "c"},
        {R"({"command":"x"})", " ", "this snippet is a single server with no name; give it one"},
        {R"("d": {"command": "x", "args": ["https://a.example"]},)", "", "d"},
        {"```json\n{\"servers\": {\n  // needs Node\n  \"e\": {\"command\": \"x\", /* or y */},\n}}\n```", "",
         "e"},
        {R"({"f":{"command":"x","env":{"KEY":"${input:key}"}}})", "",
         "f: write your own value in the place of ${input:key}"},
        {"\"", "", "this is not valid JSON: unexpected end of JSON input"},
        {"/*", "", "nothing to import"},
        {" \n", "", "nothing to import"},
        {"{", "", "this is not valid JSON: unexpected end of JSON input"},
        {R"({"a":1})", "",
         R"(no servers found. Expected something like {"mcpServers": {"my-server": {"command": "npx", "args": ["-y", "…"]}}})"},
        {R"({"servers":{" ":{"command":"x"}}})", "", "a server in this snippet has no name"},
        {R"({"servers":{"a":{}}})", "", R"(a: mcp server "a" is stdio but has no command)"},
    };
    for (const auto& c : cases) {
        const auto imported = ImportConfig(c.snippet, c.name);
        EXPECT_EQ(imported ? imported->rbegin()->second.Name : Failure(imported), c.want) << c.snippet;
    }
}

}  // namespace
}  // namespace mcp
