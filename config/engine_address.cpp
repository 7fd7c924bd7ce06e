#include "config/engine_address.h"

#include <sys/file.h>

#include "base/files/file_lock.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"

namespace config {
namespace {

base::Descriptor openNote(int access) {
    const auto path = EngineAddressFile.Path();
    return base::Descriptor(path ? ::open(path->c_str(), access | O_CLOEXEC) : -1);
}

}  // namespace

std::optional<net::Url> KnownEngine() {
    if (Var("KOVOWENLO_HOST").empty() && NotedEngine().empty()) return std::nullopt;
    return ConnectableHost();
}

std::string NotedEngine() {
    const auto note = openNote(O_RDONLY);
    // Shared, or of two who look at the same moment one would take the other for the engine.
    if (!note.IsOpen() || ::flock(note.Number(), LOCK_SH | LOCK_NB) == 0) return "";
    return std::string(text::Trim(EngineAddressFile.Read().value_or("")));
}

void ForgetEngine() {
    if (const auto path = EngineAddressFile.Path()) (void)files::Remove(*path);  // the next one replaces it
}

base::Result<EngineNote> EngineNote::Write(const std::string& address) {
    // Or an engine that notes itself in the same moment would lock our note, and we would wait for its end.
    const auto turn = TRY(base::FolderLock::TakeFor(TRY(EngineAddressFile.Path()), HomeFolderMode));
    TRY(EngineAddressFile.Write(address + "\n"));
    auto file = openNote(O_RDWR);  // some network file systems lock only what may be written
    while (::flock(file.Number(), LOCK_EX) != 0 && errno == EINTR) {
    }
    return EngineNote(address, std::move(file));
}

EngineNote::~EngineNote() {
    if (!address.empty() && NotedEngine() == address) ForgetEngine();  // else another has taken over
}

}  // namespace config
