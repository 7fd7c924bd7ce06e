#include "desktop/ui/connections/connections.h"

#include <fmt/format.h>

#include "desktop/ui/connections/test_connections.h"
#include "desktop/ui/rooms.h"
#include "testing/opener.h"
#include "testing/peers.h"
#include "testing/tool_server.h"

namespace ui {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// The list is read from this path. One connector is saved or deleted at this path plus a slash and
// its name.
const std::string connectors = "/api/wenlo/mcp/connectors";

// Shortens the calls to the routes. Each test gets a project folder and a remote tool server of
// its own.
class ConnectionRoutes : public WithAccountService {
protected:
    // `members` are the body's, besides the workspace.
    test::Reply Post(const std::string& route, const std::string& members) const {
        // The members are pasted in as raw JSON behind a comma, so they must not be empty.
        // For("/test", "docs") sends the folder as workspace and "name":"docs".
        return desktop.Post("/api/v1/mcp/servers" + route,
                            fmt::format(R"({{"workspace":"{}",{}}})", folder, members));
    }
    // The name is written as JSON, so quotes in it are escaped. With /status the tests pass an
    // empty name to hear of the servers at large.
    test::Reply For(const std::string& route, const std::string& name) const {
        return Post(route, R"("name":)" + json::Write(name));
    }
    // The name goes into the address as it is, so use names that need no escaping there.
    test::Reply Remove(const std::string& name) const {
        return desktop.Ask("DELETE", "/api/v1/mcp/servers?workspace=" + folder + "&name=" + name);
    }
    // Drops the status and keeps the parsed body. Ask the route directly where the status matters.
    McpListResponse List() const {
        return desktop.Get("/api/v1/mcp/servers?workspace=" + folder).As<McpListResponse>();
    }
    // A failed ASSERT leaves only this helper, and the calling test runs on.
    void InstallRemote(const std::string& name) const {
        ASSERT_EQ(Post("", fmt::format(R"("name":"{}","url":"{}")", name, remote.Url())).Status, 200);
    }
    // Replaces the whole file, so a server brought earlier in the same file is gone afterwards.
    void Bring(const std::string& file, const std::string& name, const mcp::ServerConfig& server) const {
        const auto all = fmt::format(R"({{"mcpServers":{{"{}":{}}}}})", name, json::Write(server));
        files::WriteAtomic(files::Join(folder, file), all).value();
    }
    // Refuses whatever token is sent, so even a signed-in client gets 401 until another answer for
    // initialize is set.
    void RefuseStrangers() {
        remote.On("initialize", [](const std::string&, net::ResponseWriter& writer) { writer.Status(401); });
    }

    // Lies below the home, so that the folder's .kovowenlo/mcp.json and the person's own are two
    // different files.
    const std::string folder = desktop.Home.File("project");
    test::ToolServer remote;
};

// Follows one local server through its life. It is saved as "Every", and each later request spells
// the name in another case, so the lookups must ignore case.
TEST_F(ConnectionRoutes, TheReferenceServerFromInstallingToRemoving) {
    const auto changes = desktop.Rooms().ServerChanges.Subscribe();
    const auto command = test::PeerCommand(test::ReferenceToolServer, {"stdio"});
    // The spaces around the name must be trimmed. No workspace is given, as a server saved for the
    // person needs none.
    const McpInstallRequest asked{.Name = " Every ",
                                  .Command = command[0],
                                  .Args = {command.begin() + 1, command.end()},
                                  .Sampling = true};
    EXPECT_EQ(desktop.Post("/api/v1/mcp/servers", json::Write(asked)).Text(),
              R"(200 {"installed":"Every","scope":"user"})");
    EXPECT_TRUE(changes->TryPop());
    EXPECT_EQ(List().Servers.at(0).Target, text::Join(command, " "));

    EXPECT_THAT(For("/test", "every").As<McpTestPassed>().Tools, Contains("echo"));
    EXPECT_EQ(For("/authorize", "every").Text(), "400 Every is a local server; it does not sign in");
    // The notice of the install was taken above, so an empty queue shows that neither the test nor
    // the refused sign-in announced a change.
    EXPECT_FALSE(changes->TryPop());

    // The reply repeats the name as it was asked for, not as it was saved.
    EXPECT_EQ(Post("/toggle", R"("name":"every","disabled":true,"advertise":true)").Text(),
              R"(200 {"name":"every","disabled":true})");
    EXPECT_EQ(For("/status", "").Text(), R"(200 {"servers":[{"name":"Every","status":"off"}]})");
    EXPECT_EQ(For("/test", "every").Text(), R"(502 {"ok":false,"error":"","unauthorized":false})");
    // Only the name is sent. A missing "disabled" counts as false and turns the server on, while
    // Sampling from the install and Advertise from the toggle before must survive.
    For("/toggle", "every");
    const auto listed = List().Servers.at(0);
    EXPECT_TRUE(!listed.Disabled && listed.Sampling && listed.Advertise && listed.Trusted);

    EXPECT_EQ(Remove("EVERY").Text(), R"(200 {"removed":"EVERY"})");
    EXPECT_EQ(Remove("every").Text(), "404 no server named every");
    EXPECT_EQ(For("/status", "").Text(), R"(200 {"servers":[]})");
}

// One good install goes first, and then a row of bad ones must leave the list as it was.
TEST_F(ConnectionRoutes, ARefusedInstallWritesNothing) {
    Manifest(R"({"disabled":["banned"],"catalog":[{"id":"notes","name":"Notes","template":{"command":"notes"},
                 "fields":[{"key":"KEY","label":"A key"}]}]})");
    // The entry is found as "NOTES" though its id is "notes". The server takes the id as its name,
    // the template's command replaces "ignored", and the scope "local" comes out as "user".
    EXPECT_EQ(
        Post("", R"("catalogId":"NOTES","values":{"KEY":"k"},"command":"ignored","scope":"local")").Text(),
        R"(200 {"installed":"notes","scope":"user"})");
    // Each body fails for one reason. The last collides with the installed "notes", since a name
    // that differs only in case counts as taken.
    const std::pair<std::string, std::string> cases[] = {
        {R"("name":1)", "400 invalid request body"},
        {R"("command":"x")", "400 a name is required"},
        {R"("name":"a")", "400 mcp server \"a\" is stdio but has no command"},
        {R"("catalogId":"none")", "404 no catalogue entry none"},
        {R"("catalogId":"notes","name":"a")", "400 A key is required"},
        {R"("name":"banned","command":"x")", "403 this connection is disabled by Kovo Wenlo policy (banned)"},
        {R"("name":"a","command":"x","scope":" Project")",
         "400 connections are saved to your workspace or this device"},
        {R"("name":"Notes","command":"x")", "409 a connection named notes already exists"},
    };
    // Only the start is compared, so a message may go on with details.
    for (const auto& [members, want] : cases) EXPECT_THAT(Post("", members).Text(), StartsWith(want));
    const auto servers = List().Servers;
    ASSERT_EQ(servers.size(), 1u);
    EXPECT_EQ(servers[0].Target, "notes");
    EXPECT_TRUE(servers[0].HasCredentials);
}

// A paste is answered with the names in sorted order: b stands before a in the text, but a comes
// first in the reply and in the list.
TEST_F(ConnectionRoutes, ImportsWhatWasPasted) {
    const auto import = [&](std::string config) {
        return Post("/import", R"("config":)" + json::Write(config));
    };
    EXPECT_EQ(import(R"({"mcpServers":{"b":{"command":"x"},"a":{"url":"https://a.example"}}})").Text(),
              R"(200 {"installed":["a","b"],"scope":"user"})");
    EXPECT_EQ(List().Servers.at(0).Transport, "http");
    EXPECT_EQ(import("{").Status, 400);

    // The paste is good this time, even without mcpServers around it. The person's own file is
    // what cannot be read, hence 500 and not 400. The list still answers and reports the file as a
    // diagnostic.
    files::Write(desktop.Home.File(".kovowenlo/mcp.json"), "{").value();
    EXPECT_EQ(import(R"({"c":{"command":"x"}})").Status, 500);
    EXPECT_THAT(List().Diagnostics, Contains(HasSubstr("is not valid JSON")));
}

// The servers are saved one after another, and b is the one refused. What was saved before it has
// to be taken back.
TEST_F(ConnectionRoutes, OfPastedServersAllAreSavedOrNone) {
    service.Answer("GET", connectors, 200, R"({"connectors":[]})");
    service.Answer("PUT", connectors + "/b", 507, "full");
    for (const auto* name : {"a", "c"}) service.Answer("PUT", connectors + "/" + name, 200, "");
    service.Answer("DELETE", connectors + "/a", 200, "");
    const auto import = [&] {
        return Post("/import",
                    R"("scope":"account","config":)" +
                        json::Write(R"({"a":{"command":"x"},"b":{"command":"x"},"c":{"command":"x"}})"))
            .Text();
    };
    EXPECT_EQ(import(), "502 b: saving to your account failed (507): full");
    EXPECT_EQ(service.Requests(connectors + "/a").back().Method, "DELETE");

    // Now the undo fails too, so a stays in the account and the error has to name it.
    service.Answer("DELETE", connectors + "/a", 503, "");
    EXPECT_EQ(import(), "502 b: saving to your account failed (507): full (saved before it: a)");
}

// A number as the command makes "bad" unreadable. It turns into a diagnostic, and "crm" is listed
// all the same.
TEST_F(ConnectionRoutes, OneBadConnectorOfTheAccountCostsThatOneOnly) {
    service.Answer(
        "GET", connectors, 200,
        R"({"connectors":[{"name":"bad","config":{"command":7}},{"name":"crm","config":{"command":"x"}}]})");
    ASSERT_EQ(List().Servers.size(), 1u);
    EXPECT_EQ(List().Servers[0].Name, "crm");
    EXPECT_THAT(List().Diagnostics, Contains(HasSubstr("bad")));
}

// Runs the same steps for both files a folder can bring servers in. Approval holds for the
// server's definition, not for its name.
TEST_F(ConnectionRoutes, NobodyTalksToAFoldersServerBeforeItIsApproved) {
    for (const std::string file : {".mcp.json", ".kovowenlo/mcp.json"}) {
        SCOPED_TRACE(file);
        // Counted anew in each round, because the approved test further down does send requests.
        const auto before = remote.Http.Requests().size();
        mcp::ServerConfig server{.URL = remote.Url(), .Headers = {{"X-From", file}}};
        Bring(file, "docs", server);
        For("/toggle", "docs");  // is no approval
        EXPECT_TRUE(List().Servers.at(0).NeedsApproval);
        EXPECT_EQ(For("/status", "docs").Text(),
                  R"(200 {"servers":[{"name":"docs","status":"needs-approval"}]})");
        EXPECT_EQ(For("/test", "docs").Text(),
                  R"(502 {"ok":false,"error":"needs-approval","unauthorized":false})");
        EXPECT_EQ(For("/authorize", "docs").Text(), "403 needs-approval");
        // Toggling, listing, status, test and authorize together sent nothing to the server.
        EXPECT_EQ(remote.Http.Requests().size(), before);

        EXPECT_EQ(For("/approve", "Docs").Text(), R"(200 {"approved":"docs"})");
        EXPECT_EQ(For("/test", "docs").Text(), R"(200 {"ok":true,"tools":["echo"]})");
        // One changed header is enough to make the approval lapse.
        server.Headers["X-From"] = "changed";
        Bring(file, "docs", server);
        EXPECT_TRUE(List().Servers.at(0).NeedsApproval);
        EXPECT_EQ(Remove("docs").Status, 200);
    }
}

// Lookups ignore case, but an exact match goes first. Removing "docs" must spare the folder's
// "Docs".
TEST_F(ConnectionRoutes, OfTwoNamesThatDifferInCaseTheExactOneIsMeant) {
    InstallRemote("docs");
    Bring(".mcp.json", "Docs", {.Command = "x"});
    Remove("docs");
    EXPECT_EQ(List().Servers.at(0).Name, "Docs");
}

// Goes through a whole OAuth sign-in, with the tool server also playing the authorization server.
TEST_F(ConnectionRoutes, SignsInThroughTheBrowserAndForgetsItAtRemoval) {
    // Curl stands in for the browser. It has to follow redirects (-L), or the code would not get
    // back to the waiting desktop.
    const test::Opener browser(desktop.Home, R"(curl -sL "$1")");
    auto& http = remote.Http;
    http.Answer("GET", "/.well-known/oauth-authorization-server", 200,
                fmt::format(R"({{"issuer":"{0}","authorization_endpoint":"{0}/ask","token_endpoint":"{0}/token",
                                 "registration_endpoint":"{0}/register"}})",
                            http.Url()));
    http.Answer("POST", "/register", 201, R"({"client_id":"c"})");
    http.Answer("POST", "/token", 200, R"({"access_token":"t","token_type":"Bearer"})");
    // Plays a person who agrees at once. The state has to go back unchanged, because the client
    // uses it to recognise its own request.
    http.On("GET", "/ask", [](net::Request& request, net::ResponseWriter& writer) {
        const auto asked = net::Query::Parse(request.Query);
        writer.Headers().Set("Location",
                             fmt::format("{}?code=x&state={}", asked.Get("redirect_uri"), asked.Get("state")));
        writer.Status(302);
    });
    InstallRemote("docs");
    RefuseStrangers();
    EXPECT_TRUE(For("/test", "docs").As<McpTestFailed>().Unauthorized);
    // The sign-in succeeds, but the server still answers 401 to the check that follows, so the
    // reply tells of both.
    EXPECT_THAT(For("/authorize", "docs").Text(),
                StartsWith("502 signed in, but the connection check failed: "));

    // Replaces the 401. The server declares tools, and the check counts its one tool.
    remote.Answer("initialize", R"({"capabilities":{"tools":{}}})");
    EXPECT_EQ(For("/authorize", "docs").Text(), R"(200 {"authorized":"docs","tools":1})");
    EXPECT_TRUE(List().Servers.at(0).Authorized);
    // The same name and address are installed again. A token left over from before would show up
    // here as Authorized.
    Remove("docs");
    InstallRemote("docs");
    EXPECT_FALSE(List().Servers.at(0).Authorized);
}

TEST_F(ConnectionRoutes, TheAccountsServersAreKeptThereAndRememberedHere) {
    // Set so that the missing X-Workspace-ID header further down proves something: there is an id,
    // and the save to the account does not send it.
    const test::Variable workspace("KOVOWENLO_WORKSPACE_ID", "w");
    service.Answer("GET", connectors, 200,
                   R"({"connectors":[{"name":"crm","config":{"command":"x"},"disabled":true}]})");
    EXPECT_EQ(List().Servers.at(0).Scope, "account");
    EXPECT_TRUE(List().Servers.at(0).Disabled);
    // Two listings made one request, so the second used what was remembered.
    EXPECT_EQ(service.Requests(connectors).size(), 1u);

    service.Answer("PUT", connectors + "/crm", 507, " full\n");
    EXPECT_EQ(For("/toggle", "crm").Text(), "502 saving to your account failed (507): full");
    service.Answer("PUT", connectors + "/crm", 200, "");
    EXPECT_EQ(For("/toggle", "crm").Status, 200);
    // The second PUT is the one that succeeded; the first got the 507.
    const auto saved = service.WaitFor(connectors + "/crm", 2);
    EXPECT_EQ(saved.Body, R"({"config":{"command":"x"},"disabled":false})");
    EXPECT_FALSE(saved.Headers.Has("X-Workspace-ID"));
    List();
    // One more fetch since the first count: after a toggle the remembered list is not relied on
    // any longer.
    EXPECT_EQ(service.Requests(connectors).size(), 2u);
    EXPECT_EQ(Post("", R"("name":"crm","command":"y","scope":"account")").Status, 409);
    EXPECT_EQ(Remove("crm").Status, 200);  // the service's 404 counts as done

    // The service is down and the restart has emptied the memory, so crm can come only from a copy
    // kept on the device.
    service.Answer("GET", connectors, 503, "");
    desktop.Restart();
    EXPECT_EQ(List().Servers.at(0).Name, "crm");
    // Signing out has to drop that copy as well. With the service still at 503, nothing could
    // bring the list back.
    desktop.Engine.Server.Answer("POST", "/api/signout", 200, "{}");
    ASSERT_EQ(desktop.Post("/api/signout").Status, 200);
    EXPECT_THAT(List().Servers, IsEmpty());
}

}  // namespace
}  // namespace ui
