// Questions about source code, answered by real language servers. Begin with Manager.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/turn.h"

namespace lsp {

class Instance;

struct ServerConfig {
    std::string Name;
    std::vector<std::string> Command;
    std::vector<std::string> Env;
    std::vector<std::string> Extensions;  // in lower case, with their dots
    std::string LanguageID;
    std::string Install;  // what the person can run to get it
};

// In a file given by its absolute path; counted from 1, as editors do.
struct Place {
    std::string Path;
    std::int64_t Line = 0, Column = 0;
};

// The language servers of one workspace, each started when a file of its language is first asked about. Safe to
// use from several threads.
class Manager {
public:
    // No servers: the built-in ones.
    explicit Manager(std::string workspace, std::vector<ServerConfig> servers = {});
    ~Manager() { Close(); }

    const std::string& Workspace() const { return workspace; }
    // Of the server that answers about the file; empty when there is none on this computer.
    std::string ServerFor(const std::string& path) const;
    void Close();  // stops all servers, within 5 s; none starts afterwards

    // Each gives a short text for the model (operations.cpp).
    using Answer = base::Result<std::string>;
    Answer GoToDefinition(base::Context& ctx, const Place& at);
    Answer GoToImplementation(base::Context& ctx, const Place& at);
    Answer FindReferences(base::Context& ctx, const Place& at);
    Answer Hover(base::Context& ctx, const Place& at);
    Answer PrepareCallHierarchy(base::Context& ctx, const Place& at);
    Answer IncomingCalls(base::Context& ctx, const Place& at);
    Answer OutgoingCalls(base::Context& ctx, const Place& at);
    Answer DocumentSymbol(base::Context& ctx, const std::string& path);
    Answer WorkspaceSymbol(base::Context& ctx, const std::string& path, const std::string& query);
    Answer FileDiagnostics(base::Context& ctx, const std::string& path);

    base::Result<std::shared_ptr<Instance>> InstanceFor(base::Context& ctx, const std::string& path);

private:
    base::Result<ServerConfig> configFor(const std::string& path) const;

    const std::string workspace;
    const std::vector<ServerConfig> servers;
    base::Context life;  // ends with Close

    // Guarded by turn, which is held while a server starts, so that none starts twice.
    base::Turn turn;
    std::map<std::string, std::shared_ptr<Instance>> instances;
};

}  // namespace lsp
