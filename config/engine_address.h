// Where the running engine listens. It writes that down itself, beside the secret that it wants to see: on the
// usual port there may be a stranger.
#pragma once
#include <optional>
#include <string>
#include <utility>

#include "base/descriptor.h"
#include "net/url.h"

namespace config {

// KOVOWENLO_HOST, else what the engine has noted. None: nobody knows of an engine.
std::optional<net::Url> KnownEngine();

// "host:port". Empty once the engine has ended, or was killed: whoever has its port now must not get the
// secret.
std::string NotedEngine();
// For the window, before it starts its own: that one is to take the place of any other.
void ForgetEngine();

// The note holds while this lives.
class EngineNote {
public:
    static base::Result<EngineNote> Write(const std::string& address);  // "host:port", as it listens
    EngineNote(EngineNote&& other) noexcept
        : address(std::exchange(other.address, {})), file(std::move(other.file)) {}
    ~EngineNote();

private:
    EngineNote(std::string address, base::Descriptor file)
        : address(std::move(address)), file(std::move(file)) {}
    std::string address;
    base::Descriptor file;  // whose lock tells that we live: the system releases it, however we end
};

}  // namespace config
