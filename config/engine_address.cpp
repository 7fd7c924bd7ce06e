#include "config/engine_address.h"

#include <sys/file.h>

#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"

namespace config {
namespace {

base::Descriptor openNote() {
    const auto path = EngineAddressFile.Path();
    return base::Descriptor(path ? ::open(path->c_str(), O_RDONLY | O_CLOEXEC) : -1);
}

}  // namespace

std::optional<net::Url> KnownEngine() {
    if (Var("KOVOWENLO_HOST").empty() && NotedEngine().empty()) return std::nullopt;
    return ConnectableHost();
}

std::string NotedEngine() {
    const auto note = openNote();
    if (!note.IsOpen() || ::flock(note.Number(), LOCK_EX | LOCK_NB) == 0) return "";
    return std::string(text::Trim(EngineAddressFile.Read().value_or("")));
}

void ForgetEngine() {
    if (const auto path = EngineAddressFile.Path()) (void)files::Remove(*path);  // the next one replaces it
}

base::Result<EngineNote> EngineNote::Write(const std::string& address) {
    TRY(EngineAddressFile.Write(address + "\n"));
    auto file = openNote();
    // Shared, or another engine that notes itself in the same moment would wait for our end.
    while (::flock(file.Number(), LOCK_SH) != 0 && errno == EINTR) {
    }
    return EngineNote(address, std::move(file));
}

EngineNote::~EngineNote() {
    if (!address.empty() && NotedEngine() == address) ForgetEngine();  // else another has taken over
}

}  // namespace config
