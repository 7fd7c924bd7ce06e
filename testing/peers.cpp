#include "testing/peers.h"

#include <stdexcept>

#include "base/files/files.h"
#include "base/text.h"

namespace test {
namespace {

// Node reads hundreds of files first, on a machine that other tests keep busy.
constexpr std::chrono::seconds timeToStart{60};

std::string inPeers(const std::string& name) { return KOVOWENLO_TREE "/testing/peers/" + name; }

std::string nodeProgram() {
    const std::string packages = KOVOWENLO_TREE "/app/node/node_modules/";
    const auto installed = files::List(packages);
    const auto lock = files::Read(inPeers("package-lock.json"));
    const auto peers = files::Read(inPeers("node_modules/.installed"));  // that file as it was then
    if (installed && lock && peers && *lock == *peers)
        for (const auto& entry : *installed)
            if (entry.Name.starts_with("node-")) return packages + entry.Name + "/bin/node";
    throw std::runtime_error("the peers are not installed as locked: run scripts/node testing/peers");
}

}  // namespace

std::string PeerFile(const std::string& name) { return inPeers(name); }

std::vector<std::string> PeerCommand(const std::string& script, const std::vector<std::string>& arguments) {
    std::vector command{nodeProgram(), inPeers(script)};
    command.insert(command.end(), arguments.begin(), arguments.end());
    return command;
}

PeerServer::PeerServer(const std::string& script, const std::vector<std::string>& arguments) {
    auto command = PeerCommand(script, arguments);
    command.insert(command.begin() + 1, {"--import", inPeers("loopback.js")});
    program = base::PipedProgram::Start({.Arguments = command}).value();

    base::Context root;
    base::Context ctx(root, timeToStart);
    for (std::string said = "\n"; url.empty();) {
        const auto piece = program->Read(ctx).value_or("");
        if (piece.empty()) throw std::runtime_error(script + " did not begin to listen:" + said);
        said += piece;
        if (const auto line = text::Cut(said, "\nport "))
            if (const auto port = text::Cut(line->second, "\n"))
                url = "http://127.0.0.1:" + std::string(port->first);
    }
}

}  // namespace test
