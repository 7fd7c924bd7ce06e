// Programs that nobody here wrote, from testing/peers/. ./test installs them (scripts/node testing/peers).
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "base/process/piped_program.h"

namespace test {

// The reference server of the Model Context Protocol. Takes "stdio", "sse" or "streamableHttp".
inline constexpr auto ReferenceToolServer =
    "node_modules/@modelcontextprotocol/server-everything/dist/index.js";

std::string PeerFile(const std::string& name);  // its path

// What runs a script of that folder under our Node. Throws when it is not installed.
std::vector<std::string> PeerCommand(const std::string& script, const std::vector<std::string>& arguments = {});

// A script that listens, on a free port of this machine.
class PeerServer {
public:
    PeerServer(const std::string& script, const std::vector<std::string>& arguments);
    const std::string& Url() const { return url; }  // "http://127.0.0.1:PORT"

private:
    std::unique_ptr<base::PipedProgram> program;
    std::string url;
};

}  // namespace test
