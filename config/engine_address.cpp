#include "config/engine_address.h"

#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"

namespace config {
namespace {

std::string noted() { return std::string(text::Trim(EngineAddressFile.Read().value_or(""))); }

}  // namespace

std::optional<net::Url> KnownEngine() {
    if (Var("KOVOWENLO_HOST").empty() && noted().empty()) return std::nullopt;
    return ConnectableHost();
}

base::Result<EngineNote> EngineNote::Write(const std::string& address) {
    TRY(EngineAddressFile.Write(address + "\n"));
    return EngineNote(address);
}

EngineNote::~EngineNote() {
    if (address.empty() || noted() != address) return;  // another engine has taken over
    if (const auto path = EngineAddressFile.Path()) (void)files::Remove(*path);  // the next one replaces it
}

}  // namespace config
