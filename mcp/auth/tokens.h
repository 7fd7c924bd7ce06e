// The person's sign-ins to remote servers. sign_in.h makes one; BearerToken uses it.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/turn.h"
#include "mcp/auth/token_store.h"

namespace mcp {

// One for the whole program, or two could undo each other's changes. Safe to use from several threads. White
// space around an address does not count.
class Tokens {
public:
    explicit Tokens(std::unique_ptr<platform::Keychain> keychain = platform::SystemKeychain())
        : keychain(std::move(keychain)) {}

    // Empty: not signed in there. One that has expired is refreshed first.
    base::Result<std::string> BearerToken(base::Context& ctx, std::string_view url);
    bool HasStoredToken(base::Context& ctx, std::string_view url);  // one that works, or can be refreshed
    base::Result<> ForgetStoredToken(base::Context& ctx, std::string_view url);
    base::Result<> Save(base::Context& ctx, std::string_view url, const OAuthToken& token);

    // What a server asked for when it refused a request that was signed in. The next sign-in there asks for
    // that too.
    void NoteRefusal(std::string_view url, const base::Error& refusal);
    std::string ScopesDemanded(std::string_view url);  // parted by blanks

private:
    // The tokens, which nobody else reads or changes while this lives.
    struct opened {
        base::Turn::Held Held;
        std::unique_ptr<TokenStore> Store;
        TokenSet All;

        base::Result<> Put(base::Context& ctx, const std::string& url, const OAuthToken& token);
    };
    base::Result<opened> open(base::Context& ctx);
    base::Result<std::optional<OAuthToken>> find(base::Context& ctx, const std::string& url);
    base::Turn& refreshOf(const std::string& url);

    // Guarded by access.
    base::Turn access;
    const std::unique_ptr<platform::Keychain> keychain;
    bool migrated = false;

    // Guarded by mutex.
    std::mutex mutex;
    std::map<std::string, base::Turn> refreshes;
    std::map<std::string, std::string> demanded;
};

}  // namespace mcp
