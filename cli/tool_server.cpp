/*
 * Lets another program list and call a fixed choice of tools over standard input and output.
 * RunToolServer filters the default registry down to that choice, wraps it in a registryBackend,
 * and gives this and the transport to mcp::ServeTools. A call is looked up by name, has its
 * arguments fitted to the tool's schema and its paths compared with the working folder, and only
 * then runs. The folder is settled once at the start, and every call is measured against it.
 */
#include "cli/tool_server.h"

#include <fmt/format.h>
#include <unistd.h>

#include "assistant/fitting.h"
#include "assistant/tool_output.h"
#include "assistant/tools/registry.h"
#include "base/files/confined.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/version.h"
#include "logging/logging.h"
#include "mcp/wire/stdio.h"
#include "mcp/wire/tool_server.h"

namespace cli {
namespace {

// Limits what a tool gives back; the text of an error is sent without it.
constexpr std::int64_t longestAnswer = 200'000;  // characters

class registryBackend : public mcp::ToolBackend {
public:
    registryBackend(assistant::Registry registry, std::string workingDir)
        : registry(std::move(registry)), at{.WorkingDir = std::move(workingDir)} {}

    std::vector<mcp::Tool> ListTools() const override {
        std::vector<mcp::Tool> tools;
        for (const auto& name : registry.Names()) {
            const auto schema = registry.Get(name)->Schema();
            // ReadOnlyHint is set for each tool without asking it, so it holds only while
            // RunToolServer's list names tools that change nothing.
            tools.push_back({.Name = schema.Name,
                             .Description = schema.Description,
                             .InputSchema = {schema.Parameters.String()},
                             .Annotations = mcp::ToolAnnotations{.ReadOnlyHint = true}});
        }
        return tools;
    }

    // An unknown name fails the request itself. A tool that fails still makes a result, with
    // IsError set and the reason as text, so that the caller's model can read it.
    base::Result<mcp::CallToolResult> CallTool(base::Context& ctx, const std::string& name,
                                               const json::Object& arguments) const override {
        auto* tool = registry.Get(name);
        if (!tool) return base::Error(fmt::format("no tool named {} is served", text::Quote(name)));
        const auto result = run(ctx, *tool, assistant::FittedArguments(tool->Schema(), arguments));
        return mcp::CallToolResult{
            .Content = {{.Type = "text",
                         .Text = result ? assistant::ToolOutput(name, *result).Within(longestAnswer)
                                        : "Error: " + result.error().Text()}},
            .IsError = !result,
        };
    }

private:
    // For a path outside, an agent's run would ask the person. Here there is nobody to ask.
    base::Result<assistant::ToolResult> run(base::Context& ctx, assistant::Tool& tool,
                                            const json::Object& arguments) const {
        // Classify and Execute must get the same arguments, or other paths would be checked than
        // are used. One path outside refuses the whole call: read_files with one file inside and
        // one outside returns neither.
        const auto call = assistant::Classify(tool, at, arguments);
        for (const auto& path : call.Paths)
            if (!files::Confined(at.WorkingDir, path))
                return base::Error(fmt::format("{} is outside the working folder {}", path, at.WorkingDir));
        return tool.Execute(ctx, at, arguments);
    }

    const assistant::Registry registry;
    const assistant::ToolContext at;
};

}  // namespace

base::Result<> RunToolServer(base::Context& ctx) {
    logging::Install();
    auto folder = TRY(files::Absolute("."));
    // The filtered registry is all the backend has, so a name added here is both listed and
    // callable.
    const std::vector<std::string> served{"list", "search", "read", "read_files", "web_search", "web_fetch"};
    const registryBackend backend(tools::Default({.NoShell = true}).Filter(served, {}), std::move(folder));
    const auto transport = mcp::NewIOTransport(STDIN_FILENO, STDOUT_FILENO);
    return mcp::ServeTools(ctx, {std::string(mcp::OwnName), ::config::Version()}, backend, *transport);
}

}  // namespace cli
