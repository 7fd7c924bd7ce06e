#include "assistant/tools/protocol/shared.h"
#include "mcp/auth/sign_in.h"

namespace tools {
namespace {

class authTool : public Described, public Classifier, public AlwaysAsks, public NeverConcurrent {
public:
    authTool(MCPManager manager, mcp::OpenPage openBrowser)
        : Described(
              "mcp_auth",
              "Authorize a remote MCP server that requires login (its calls fail with 401/unauthorized). Opens "
              "the user's browser for the server's OAuth flow; the token is stored locally and used "
              "automatically afterwards, and the server is connected again.",
              {"server"}, {{"server", schema::String("The configured MCP server name to authorize.")}}),
          manager(std::move(manager)),
          openBrowser(std::move(openBrowser)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto server = OptionalString(arguments, "server");
        return {
            .Risk = Risk::Write,
            .Summary = "authorize MCP server " + server + " in the browser",
            .Warning = "Opens the browser for the server's login page and stores the resulting token locally.",
            .Network = true,
            .Scope = server};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto name = TRY(RequiredString(arguments, "server"));
        if (!manager || !openBrowser) return base::Error("authorization is not available in this session");
        const auto server = find(name);
        if (!server || server->Config.URL.empty())
            return base::Error(
                fmt::format("no remote MCP server named {} is configured (stdio servers need no authorization)",
                            text::Quote(name)));
        if (server->Config.Waiting)
            return base::Error(
                fmt::format("the {} server came with this folder and the user has not approved it, so it "
                            "cannot be authorized",
                            name));

        TRY(mcp::Authorize(ctx, manager->SignIns(), server->Config.URL, openBrowser),
            fmt::format("authorization for {} did not complete", name));
        manager->ConnectAgain(ctx, server->Config);
        const auto now = manager->Find(server->Config.Name);
        if (now && now->State == mcp::State::Connected)
            return ToolResult{.Content =
                                  fmt::format("Authorized {}. It is connected, with {} tool(s); if one is not "
                                              "listed, find it with tool_search.",
                                              name, now->Tools.size())};
        return ToolResult{.Content =
                              fmt::format("Authorized {}, but it is not connected yet{}. The token is stored "
                                          "locally and will be used with the next message.",
                                          name, now && now->Err ? ": " + now->Err->Text() : "")};
    }

private:
    // A folder's "Docs" that waits must not hide the person's "docs".
    mcp::ServerRecord find(const std::string& name) const {
        mcp::ServerRecord waiting;
        for (const auto& server : manager->Servers()) {
            if (!text::EqualFold(server->Config.Name, name)) continue;
            if (!server->Config.Waiting) return server;
            waiting = server;
        }
        return waiting;
    }

    const MCPManager manager;
    const mcp::OpenPage openBrowser;
};

}  // namespace

std::shared_ptr<Tool> NewMCPAuthTool(MCPManager manager, mcp::OpenPage openBrowser) {
    return std::make_shared<authTool>(std::move(manager), std::move(openBrowser));
}

}  // namespace tools
