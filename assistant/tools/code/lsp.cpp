// lsp: asks a language server about a file.
#include <fmt/format.h>

#include <mutex>
#include <set>

#include "assistant/lsp/manager.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/code/code.h"
#include "base/text.h"

namespace tools {
namespace {

using lsp::Manager;

const std::vector<std::string> lspOperations = {
    "goToDefinition",     "findReferences",       "hover",         "documentSymbol", "workspaceSymbol",
    "goToImplementation", "prepareCallHierarchy", "incomingCalls", "outgoingCalls",  "diagnostics"};

constexpr struct {
    std::string_view Name;
    Manager::Answer (Manager::*Ask)(base::Context&, const lsp::Place&);
} positionalOperations[] = {
    {"goToDefinition", &Manager::GoToDefinition},
    {"findReferences", &Manager::FindReferences},
    {"hover", &Manager::Hover},
    {"goToImplementation", &Manager::GoToImplementation},
    {"prepareCallHierarchy", &Manager::PrepareCallHierarchy},
    {"incomingCalls", &Manager::IncomingCalls},
    {"outgoingCalls", &Manager::OutgoingCalls},
};

// Links count: the tool runs unasked, and a server quotes from the file that it is given.
base::Result<std::string> resolveWorkspacePath(const std::string& workingDir, const std::string& typed) {
    const auto path = MeantPath(workingDir, typed);
    const auto folder = TRY(WorkingDirAbs(workingDir));
    const auto absolute = path.starts_with('/') ? files::Clean(path) : files::Join(folder, path);
    if (!files::IsInside(folder, absolute)) return base::Error(path + " is outside the working directory");
    const auto info = files::Stat(absolute);
    if (!info || !info->IsRegular) return base::Error(path + " is not a readable file");
    return files::Resolve(absolute);
}

base::Result<lsp::Place> placeOf(const Arguments& arguments, const std::string& operation, std::string path) {
    const auto number = [&](std::string_view key) {
        return IntReadArg(arguments, key).value_or(std::nullopt).value_or(0);
    };
    const lsp::Place place{.Path = std::move(path), .Line = number("line"), .Column = number("character")};
    if (place.Line < 1) return base::Error(operation + " needs a 1-based line number");
    if (place.Column < 1) return base::Error(operation + " needs a 1-based character offset");
    return place;
}

class lspTool : public Described, public Classifier, public NeverConcurrent {
public:
    explicit lspTool(std::shared_ptr<Manager> servers)
        : Described("lsp",
                    "Code intelligence from a language server: " + text::Join(lspOperations, ", ") +
                        ". Positions are 1-based, as editors show them. Much more precise than text search for "
                        "symbol questions.",
                    {"operation", "path"},
                    {{"operation", schema::OneOf("The LSP operation to perform.", lspOperations)},
                     {"path", schema::String("Path to the file, relative to the working directory. Required "
                                             "for every operation (workspaceSymbol uses it to pick the "
                                             "language server).")},
                     {"line", schema::Integer("1-based line number, as shown in editors. Required for "
                                              "positional operations.")},
                     {"character", schema::Integer("1-based character offset, as shown in editors. Required "
                                                   "for positional operations.")},
                     {"query", schema::String("Symbol search text, for workspaceSymbol.")}}),
          servers(std::move(servers)) {}

    // A server loads what the folder brings along: its own copy of the compiler, build scripts, plug-ins. The
    // folder may be a stranger's, so its start is asked for.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto path = OptionalString(arguments, "path");
        Classification call{.Summary =
                                fmt::format("lsp {} {}", OptionalString(arguments, "operation", "lsp"), path)};
        const auto server = servers ? servers->ServerFor(path) : "";
        std::lock_guard lock(mutex);
        if (server.empty() || started.contains(server)) return call;
        call.Risk = Risk::Write;
        call.Warning = fmt::format("This starts {}, which may run programs that lie in this folder.", server);
        return call;
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        if (!servers) return base::Error("code intelligence is not available in this session");
        const auto operation = TRY(RequiredString(arguments, "operation"));
        const auto given = TRY(RequiredString(arguments, "path"));
        TRY(ctx.Check());
        const auto path = TRY(resolveWorkspacePath(at.WorkingDir, given));
        {
            std::lock_guard lock(mutex);
            started.insert(servers->ServerFor(path));
        }
        return ToolResult{.Content = TRY(ask(ctx, operation, path, arguments))};
    }

private:
    Manager::Answer ask(base::Context& ctx, const std::string& operation, const std::string& path,
                        const Arguments& arguments) const {
        for (const auto& [name, ask] : positionalOperations)
            if (operation == name) return (*servers.*ask)(ctx, TRY(placeOf(arguments, operation, path)));
        if (operation == "documentSymbol") return servers->DocumentSymbol(ctx, path);
        if (operation == "diagnostics") return servers->FileDiagnostics(ctx, path);
        if (operation != "workspaceSymbol")
            return base::Error(fmt::format("unknown operation {}; one of: {}", text::Quote(operation),
                                           text::Join(lspOperations, ", ")));
        const auto query = TrimmedString(arguments, "query");
        if (query.empty()) return base::Error("workspaceSymbol needs a query");
        return servers->WorkspaceSymbol(ctx, path, query);
    }

    const std::shared_ptr<Manager> servers;

    mutable std::mutex mutex;
    std::set<std::string> started;  // guarded by mutex
};

}  // namespace

std::shared_ptr<Tool> NewLSPTool(std::shared_ptr<Manager> servers) {
    return std::make_shared<lspTool>(std::move(servers));
}

}  // namespace tools
