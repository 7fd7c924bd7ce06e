#include "cli/serve.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/files/files.h"
#include "base/process/console.h"
#include "cli/engine/engine.h"
#include "config/environment.h"
#include "config/home.h"
#include "identity/identity.h"
#include "net/server/server.h"
#include "orchestrator/serve.h"

namespace cli {
namespace {

void print(const std::string& text) {
    (void)base::Print(STDOUT_FILENO, text);  // where nobody takes it, the engine starts all the same
}

// The engine signs its requests to the cloud with the device's key. One that exists is never touched.
base::Result<> initializeKeypair() {
    auto path = TRY(identity::PrivateKeyPath());
    if (auto found = files::Stat(path); found || !found.error().Is(base::ErrNotExist)) {
        // No reason not to start: a cloud with an API key needs no other, and signing out makes a new one.
        if (auto whole = identity::EnsureKey(); !whole)
            base::Print(stderr, "warning: {}: {}\n", path, whole.error().Text());
        return {};
    }
    print(fmt::format("Couldn't find '{}'. Generating new private key.\n", path));
    if (auto made = files::MakeFolders(std::string(files::Folder(path)), config::HomeFolderMode); !made)
        return made.error().WithText("could not create directory " + made.error().Text());
    TRY(identity::EnsureKey());
    print(fmt::format("Your new public key is: \n\n{}\n\n", TRY(identity::GetPublicKey())));
    return {};
}

}  // namespace

base::Result<> RunServer() {
    TRY(initializeKeypair());
    files::SweepTemporaries(TRY(config::HomeFolder()));
    auto listener = net::Listener::Open(config::Host().Host);
    if (!listener) {
        base::Context ctx;
        base::Context limited(ctx, engineLimit);
        if (const auto version = engineClient().Version(limited); version && !version->empty())
            return base::Error(fmt::format("Kovo Wenlo's engine runs already, at {}", engineClient().Base.Host));
        return listener.error();
    }
    return orchestrator::Serve(*std::move(listener));
}

}  // namespace cli
