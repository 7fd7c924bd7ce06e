#include "desktop/ui/connections/registry.h"

#include <fmt/format.h>

#include "desktop/ui/connections/test_connections.h"
#include "net/url.h"

namespace ui {
namespace {

constexpr auto servers = "/v0/servers";

class RegistrySearch : public WithAccountService {
protected:
    RegistrySearch() { Manifest(R"({"registryUrl":")" + service.Url() + R"(/"})"); }

    test::Reply Search(const std::string& query = {}) const {
        return desktop.Get("/api/v1/mcp/registry?" + query);
    }
    RegistryServerView Suggestion(const std::string& members) {
        service.Answer("GET", servers, 200, R"({"servers":[{"server":{)" + members + "}}]}");
        return Search().As<McpRegistryResponse>().Servers.at(0);
    }
};

TEST_F(RegistrySearch, SuggestsAName) {
    const std::pair<std::string, std::string> cases[] = {
        {R"("title":" Weather Tools! ","name":"a/b")", "weather-tools"},
        {R"("title":"天気","name":"io.github.example/My_Files")", "my-files"},
        {R"("name":"io.github.example/mcp-server")", "example"},
        {R"("name":"a./mcp")", "a-mcp"},
        {R"("name":"")", ""},
    };
    for (const auto& [members, want] : cases) EXPECT_EQ(Suggestion(members).Name, want) << members;
}

TEST_F(RegistrySearch, OffersOnlyWhatIsSafeToRun) {
    const auto package = [](std::string_view type, std::string_view name, std::string_view version) {
        return fmt::format(R"("packages":[{{"registryType":"{}","identifier":"{}","version":"{}"}}])", type,
                           name, version);
    };
    const std::pair<std::string, std::string> cases[] = {
        {R"("remotes":[{"type":"ws","url":"https://a"},{"type":"streamable-http","url":"https://b"},
                       {"type":"sse","url":"https://c"}],)" +
             package("npm", "p", ""),
         "http https://b"},
        {R"("remotes":[{"type":"http","url":"http://a"}],)" + package("npm", "@s/p", "1.0+b"),
         "stdio npx -y @s/p@1.0+b"},
        {package("npm", "p", "latest"), "stdio npx -y p"},
        {package("pypi", "p", "2"), "stdio uvx p==2"},
        {package("oci", "p", "2"), ""},
        {package("npm", "--call", ""), ""},
        {package("npm", "", ""), ""},
        {package("npm", "p", "-1"), ""},
        {package("npm", "p", "github:a/b"), ""},
        {package("pypi", "p\\n", ""), ""},
    };
    for (const auto& [members, want] : cases) {
        const auto view = Suggestion(members);
        auto way = view.Installable ? view.Transport + ' ' : view.Transport;
        way += view.URL + view.Command;
        for (const auto& argument : view.Args) way += ' ' + argument;
        EXPECT_EQ(way, want) << members;
    }
    const auto needs = Suggestion(R"("packages":[{"registryType":"npm","identifier":"p",
                                     "environmentVariables":[{"name":"K","isSecret":true}]}])");
    EXPECT_EQ(json::Write(needs.EnvVars), R"([{"name":"K","required":false,"secret":true}])");
}

TEST_F(RegistrySearch, MergesTheTermsInTheirOrder) {
    service.On("GET", servers, [](net::Request& request, net::ResponseWriter& writer) {
        writer.Write(fmt::format(R"({{"servers":[{{"server":{{"name":"{}"}}}},{{"server":{{"name":"both"}}}}],
                                     "metadata":{{"nextCursor":"more"}}}})",
                                 request.Query));
    });
    const auto found = [&](const std::string& query) {
        const auto answer = Search(query).As<McpRegistryResponse>();
        std::string names;
        for (const auto& server : answer.Servers) names += server.FullName + ' ';
        return names + answer.NextCursor;
    };
    EXPECT_EQ(found("search=+a&cursor=c&limit=50"), "cursor=c&limit=50&search=a&version=latest both more");
    EXPECT_EQ(found("search=b,+,a&cursor=c&limit=51"),
              "limit=20&search=b&version=latest both limit=20&search=a&version=latest ");
    EXPECT_EQ(found("search=,"), "");
    EXPECT_EQ(Search("search=1,2,3,4,5,6,7,8,9").As<McpRegistryResponse>().Servers.size(), 8u + 1);

    service.Answer("GET", servers, 503, " later\n");
    EXPECT_EQ(Search("search=a,b").Text(), "502 the MCP registry answered 503 Service Unavailable: later");
    service.Answer("GET", servers, 200, "<html>");
    EXPECT_EQ(Search().Text(), "502 the MCP registry sent an unreadable response");
}

}  // namespace
}  // namespace ui
