#include "assistant/tools/protocol/shared.h"

namespace tools {
namespace {

std::string lineOf(const mcp::Resource& resource) {
    auto line = "- " + resource.Uri;
    if (const auto& name = resource.Name.empty() ? resource.Title : resource.Name; !name.empty())
        line += " — " + name;
    if (!resource.Description.empty()) line += ": " + resource.Description;
    return line + "\n";
}

class listResourcesTool : public Described,
                          public Classifier,
                          public AlwaysConcurrent,
                          public assistant::Deferred {
public:
    explicit listResourcesTool(MCPManager manager)
        : Described("list_mcp_resources",
                    "List the resources connected MCP servers expose — schemas, documents and other context "
                    "addressed by URI. Use this before read_mcp_resource when you do not already know a URI.",
                    {},
                    {{"server",
                      schema::String("Optional server name to list. Omit to list every connected server.")}}),
          manager(std::move(manager)) {}

    std::string SearchHint() const override { return "mcp resources schemas documents context uri"; }

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary = "list MCP resources", .Network = true, .Scope = OptionalString(arguments, "server")};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        if (!manager) return ErrNoServers;
        const auto filter = TrimmedString(arguments, "server");
        std::string list;
        for (const auto& [server, resources] : manager->Resources(ctx)) {
            if (!filter.empty() && server != filter) continue;
            list += fmt::format("## {}\n", server);
            for (const auto& resource : resources) list += lineOf(resource);
            list += "\n";
        }
        TRY(ctx.Check());
        if (!list.empty()) return ToolResult{.Content = list};
        if (filter.empty()) return ToolResult{.Content = "No connected MCP server exposes resources."};
        return ToolResult{.Content =
                              fmt::format("The {} server exposes no resources, or is not connected.", filter)};
    }

private:
    const MCPManager manager;
};

}  // namespace

std::shared_ptr<Tool> NewListMCPResourcesTool(MCPManager manager) {
    return std::make_shared<listResourcesTool>(std::move(manager));
}

}  // namespace tools
