// One running language server, and what it has been told of the files.
#pragma once
#include <condition_variable>

#include "assistant/lsp/client.h"
#include "assistant/lsp/manager.h"
#include "assistant/lsp/protocol.h"

namespace lsp {

// Safe to use from several threads.
class Instance {
public:
    static base::Result<std::shared_ptr<Instance>> Start(base::Context& ctx, const std::string& workspace,
                                                         const ServerConfig& config);

    // Announces the file, and what has changed on the disk in those that were announced before.
    base::Result<> OpenFile(base::Context& ctx, const std::string& path);
    base::Result<std::string> Call(base::Context& ctx, std::string_view method, const json::Value& params) {
        return client.Call(ctx, method, params);
    }
    struct Report {
        std::vector<Diagnostic> Found;
        bool BeforeChange = false;  // the server has sent none since; some do so when it would be the same
    };
    // On the file as last announced. None: the server had made no report when `ctx` ended. One that was given
    // out before is given again only then: a file that this one uses may have changed.
    std::optional<Report> Diagnostics(base::Context& ctx, const std::string& path);

    bool Exited() const { return client.Closed(); }
    void Stop();  // asks it to end; after 2 s it is killed

private:
    struct document {
        std::int64_t Version = 0;
        std::size_t Hash = 0;
        std::optional<Instance::Report> Latest;
        bool Told = false;  // this report was given out
    };

    Instance(std::unique_ptr<base::PipedProgram> program, const std::string& workspace,
             const ServerConfig& config);
    base::Result<> tellOfSources(base::Context& ctx);
    base::Result<> announce(base::Context& ctx, const std::string& path);
    base::Result<> askToLookAgain(base::Context& ctx, const std::string& path);
    void onDiagnostics(const json::Raw& params);

    const std::unique_ptr<base::PipedProgram> program;
    const std::string workspace;
    const ServerConfig config;

    base::Turn announcing;                      // a change must not overtake the opening of its file
    std::map<std::string, base::Time> sources;  // in its turn: those of the workspace, as the server was told

    // Guarded by mutex.
    std::mutex mutex;
    std::condition_variable_any reported;
    std::map<std::string, document> opened;

    Client client;  // last: its reader uses the fields above
};

}  // namespace lsp
