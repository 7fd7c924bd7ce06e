#include "assistant/tools/protocol/shared.h"
#include "mcp/wire/client.h"

namespace tools {
namespace {

class readResourceTool : public Described,
                         public Classifier,
                         public AlwaysConcurrent,
                         public assistant::Deferred {
public:
    explicit readResourceTool(MCPManager manager)
        : Described(
              "read_mcp_resource",
              "Read a resource from an MCP server by URI. Use list_mcp_resources first if you do not know the "
              "URI.",
              {"server", "uri"},
              {{"server", schema::String("Name of the MCP server holding the resource.")},
               {"uri", schema::String("URI of the resource to read.")}}),
          manager(std::move(manager)) {}

    std::string SearchHint() const override { return "mcp resource read uri schema document"; }

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto uri = OptionalString(arguments, "uri");
        return {.Summary =
                    fmt::format("read {} from {}", uri, OptionalString(arguments, "server", "an MCP server")),
                .Network = true,
                .Scope = uri};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        if (!manager) return ErrNoServers;
        const auto server = TRY(RequiredString(arguments, "server"));
        const auto uri = TRY(RequiredString(arguments, "uri"));
        const auto client = TRY(ClientOf(*manager, server));
        const auto contents = TRY(client->ReadResource(ctx, uri), server);
        if (contents.empty())
            return ToolResult{.Content = fmt::format("{} returned no content for {}.", server, uri)};

        std::string whole;
        for (const auto& item : contents)
            whole += (item.Text.empty() ? mcp::Omitted(item.Uri, item.MimeType, item.Blob) : item.Text) + "\n";
        const auto note = fmt::format("\n\n[truncated at {} characters]", MostServerCharacters);
        whole.pop_back();  // the last line feed is ours, and no reason to say that something is missing
        const bool fits = text::CountRunes(whole) <= MostServerCharacters;
        return ToolResult{.Content = fits ? whole + "\n" : CapServerText(std::move(whole), note)};
    }

private:
    const MCPManager manager;
};

}  // namespace

std::shared_ptr<Tool> NewReadMCPResourceTool(MCPManager manager) {
    return std::make_shared<readResourceTool>(std::move(manager));
}

}  // namespace tools
