// Where the running engine listens. It writes that down itself, beside the secret that it wants to see: on the
// usual port there may be a stranger.
#pragma once
#include <optional>
#include <string>
#include <utility>

#include "base/error.h"
#include "net/url.h"

namespace config {

// KOVOWENLO_HOST, else what the engine has noted. None: nobody knows of an engine.
std::optional<net::Url> KnownEngine();

std::string NotedEngine();  // "host:port", also of one that was killed
// For the window, before it starts its own: that one is to take the place of any other.
void ForgetEngine();

// The note holds while this lives.
class EngineNote {
public:
    static base::Result<EngineNote> Write(const std::string& address);  // "host:port", as it listens
    EngineNote(EngineNote&& other) noexcept : address(std::exchange(other.address, {})) {}
    ~EngineNote();

private:
    explicit EngineNote(std::string address) : address(std::move(address)) {}
    std::string address;
};

}  // namespace config
