#include "config/engine_address.h"

#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"

namespace config {

std::optional<net::Url> KnownEngine() {
    if (Var("KOVOWENLO_HOST").empty() && NotedEngine().empty()) return std::nullopt;
    return ConnectableHost();
}

std::string NotedEngine() { return std::string(text::Trim(EngineAddressFile.Read().value_or(""))); }

void ForgetEngine() {
    if (const auto path = EngineAddressFile.Path()) (void)files::Remove(*path);  // the next one replaces it
}

base::Result<EngineNote> EngineNote::Write(const std::string& address) {
    TRY(EngineAddressFile.Write(address + "\n"));
    return EngineNote(address);
}

EngineNote::~EngineNote() {
    if (!address.empty() && NotedEngine() == address) ForgetEngine();  // else another has taken over
}

}  // namespace config
