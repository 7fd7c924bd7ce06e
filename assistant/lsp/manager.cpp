/*
 * Picks the language server for a file by its extension and keeps one running instance of each.
 * InstanceFor starts a server on first use and replaces one that has exited; Close stops them and
 * bars new starts. Both take the same turn, and Close cancels the shared life first, so a slow
 * start cannot hold it up.
 */
#include "assistant/lsp/manager.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/lsp/instance.h"
#include "base/files/files.h"
#include "base/text.h"

namespace lsp {
namespace {

std::vector<ServerConfig> defaultServers() {
    return {
        {.Name = "gopls",
         .Command = {"gopls"},
         .Extensions = {".go"},
         .LanguageID = "go",
         .Install = "go install golang.org/x/tools/gopls@latest"},
        {.Name = "typescript-language-server",
         .Command = {"typescript-language-server", "--stdio"},
         .Extensions = {".ts", ".tsx", ".js", ".jsx", ".mjs", ".cjs"},
         .LanguageID = "typescript",
         .Install = "npm install -g typescript-language-server typescript"},
        {.Name = "pyright",
         .Command = {"pyright-langserver", "--stdio"},
         .Extensions = {".py", ".pyi"},
         .LanguageID = "python",
         .Install = "npm install -g pyright"},
        {.Name = "rust-analyzer",
         .Command = {"rust-analyzer"},
         .Extensions = {".rs"},
         .LanguageID = "rust",
         .Install = "rustup component add rust-analyzer"},
        {.Name = "clangd",
         .Command = {"clangd"},
         .Extensions = {".c", ".h", ".cc", ".cpp", ".hpp"},
         .LanguageID = "cpp",
         .Install = "brew install llvm (or your platform's clangd package)"},
    };
}

}  // namespace

// Resolved, as the paths are that it is asked about.
Manager::Manager(std::string folder, std::vector<ServerConfig> chosen)
    : workspace(files::Resolve(folder).value_or(folder)),
      servers(chosen.empty() ? defaultServers() : std::move(chosen)) {}

// The first server that lists the extension wins, so the order of a chosen list matters. "A.PY" is
// looked up as ".py".
base::Result<ServerConfig> Manager::configFor(const std::string& path) const {
    const auto extension = text::Lower(files::Extension(path));
    for (const auto& server : servers)
        if (std::ranges::count(server.Extensions, extension) > 0) return server;
    return base::Error(fmt::format("no language server is configured for {} files", text::Quote(extension)));
}

std::string Manager::ServerFor(const std::string& path) const {
    const auto config = configFor(path);
    return config && base::FindProgram(config->Command[0]) ? config->Name : "";
}

base::Result<std::shared_ptr<Instance>> Manager::InstanceFor(base::Context& ctx, const std::string& path) {
    const auto config = TRY(configFor(path));
    const auto held = TRY(turn.Take(ctx));
    // Asked only once the turn is held: a caller that queued behind Close must not start a server
    // that nobody would stop.
    if (life.Cancelled()) return base::Error("the session is closing; no new language servers can start");
    // A reference into the map, null for a new name. If the start fails, the entry stays as it was
    // and the next call tries again.
    auto& instance = instances[config.Name];
    if (instance && !instance->Exited()) return instance;
    if (!base::FindProgram(config.Command[0]))
        return base::Error(fmt::format("{} is not installed (needed for {} files). Install it with: {}",
                                       config.Command[0], text::Join(config.Extensions, " "), config.Install));
    // Ends with the caller's context or with Close, whichever is first.
    base::Context starting(ctx);
    const auto link = life.OnCancel([&] { starting.Cancel(); });
    instance = TRY(Instance::Start(starting, workspace, config));
    return instance;
}

void Manager::Close() {
    life.Cancel();
    base::Context background;
    const auto held = turn.Take(background);
    std::vector<std::jthread> stopping;
    // The map is emptied, so a second Close, as from the destructor, finds nothing to stop.
    // Servers stop side by side, and the threads are joined before the turn is given back.
    for (const auto& [name, instance] : std::exchange(instances, {}))
        if (instance) stopping.emplace_back([instance] { instance->Stop(); });
}

}  // namespace lsp
