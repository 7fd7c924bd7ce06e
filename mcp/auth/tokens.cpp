/*
 * Hands out access tokens for remote servers and refreshes those about to expire. Each call that
 * touches stored tokens goes through open, which waits for its turn, picks the store and reads the
 * whole set anew; the turn ends when the result goes out of scope. A refresh also holds a turn of
 * its own for that server, taken before the other one, so that requests to the network do not
 * block the rest. The scopes from refusals stay in memory, under the mutex.
 */
#include "mcp/auth/tokens.h"

#include "base/log.h"
#include "base/text.h"
#include "config/tool_servers.h"
#include "mcp/auth/oauth.h"
#include "mcp/wire/endpoint.h"

namespace mcp {
namespace {

constexpr std::chrono::seconds timeToSave{30};

std::string keyOf(std::string_view url) { return std::string(text::Trim(url)); }

}  // namespace

// The turn is taken first because what follows reads the keychain, the file and `migrated`. It
// moves out with the result, so a caller that loads and then saves is not interrupted.
base::Result<Tokens::opened> Tokens::open(base::Context& ctx) {
    opened tokens{.Held = TRY(access.Take(ctx))};
    const bool sealed = !config::WantsPlainTokenFile() && keychain->Available(ctx);
    TRY(ctx.Check());  // a question that was cut short is no reason to write them in the clear
    tokens.Store = sealed ? NewKeychainStore(*keychain) : NewFileStore();
    // Tried once per Tokens, even if it fails. While the plain file is in use the flag stays
    // unset, as && stops before the exchange. A failure is just logged, since the sealed tokens
    // can be used without it.
    if (sealed && !std::exchange(migrated, true))
        if (const auto moved = MigratePlaintextTokens(ctx, *tokens.Store); !moved)
            base::log::Debug("mcp: the plain token file stays", {{"error", moved.error()}});
    tokens.All = TRY(tokens.Store->Load(ctx));
    return tokens;
}

base::Result<> Tokens::opened::Put(base::Context& ctx, const std::string& url, const OAuthToken& token) {
    All[url] = token;
    TRY(Store->Save(ctx, All), "the token could not be saved to " + Store->Name());
    return {};
}

// Returns a copy, and the turn is over by then, so the stored token may have changed when the
// caller looks at it.
base::Result<std::optional<OAuthToken>> Tokens::find(base::Context& ctx, const std::string& url) {
    const auto tokens = TRY(open(ctx));
    const auto found = tokens.All.find(url);
    if (found == tokens.All.end()) return std::nullopt;
    return found->second;
}

// The reference stays good after the mutex is released: a std::map does not move its elements, and
// none is erased here. Waiting for the turn happens outside the mutex.
base::Turn& Tokens::refreshOf(const std::string& url) {
    std::lock_guard lock(mutex);
    return refreshes[url];
}

base::Result<std::string> Tokens::BearerToken(base::Context& ctx, std::string_view url) {
    const auto key = keyOf(url);
    // Many refresh tokens work only once, and a second use ends the whole sign-in.
    const auto held = TRY(refreshOf(key).Take(ctx));
    // Read after waiting, so a caller that stood behind a refresh finds the fresh token here and
    // sends no second request.
    const auto stored = TRY(find(ctx, key));
    if (!stored || stored->AccessToken.empty()) return std::string();
    if (!stored->Expired()) return stored->AccessToken;
    const auto fresh =
        TRY(RefreshOAuthToken(ctx, *stored, key), "the stored token expired and could not be refreshed");

    // The old one is spent now, whether or not the caller still waits.
    base::Context root;
    base::Context saving(root, timeToSave);
    auto tokens = TRY(open(saving));
    // The store was open to others during the request, so it is read again, and the fresh token is
    // written only if the old one is still there unchanged.
    const auto now = tokens.All.find(key);
    if (now == tokens.All.end()) return std::string();           // signed out meanwhile
    if (now->second != *stored) return now->second.AccessToken;  // signed in anew
    TRY(tokens.Put(saving, key, fresh));
    return fresh.AccessToken;
}

// Counts only if the error holds an HTTP status whose challenge names a scope. Other refusals
// leave the earlier note as it is, and a new scope replaces it.
void Tokens::NoteRefusal(std::string_view url, const base::Error& refusal) {
    const auto* status = refusal.As<HTTPStatusError>();
    const auto scope = status ? ChallengeParameter(status->Challenge, "scope") : "";
    if (scope.empty()) return;
    std::lock_guard lock(mutex);
    demanded[keyOf(url)] = scope;
}

std::string Tokens::ScopesDemanded(std::string_view url) {
    std::lock_guard lock(mutex);
    const auto found = demanded.find(keyOf(url));
    return found == demanded.end() ? "" : found->second;
}

// Sends no request: an expired token counts if it has a refresh token, though the service may
// reject that. A store that cannot be read counts as no token.
bool Tokens::HasStoredToken(base::Context& ctx, std::string_view url) {
    if (keyOf(url).empty()) return false;
    const auto stored = find(ctx, keyOf(url)).value_or(std::nullopt);
    return stored && (!stored->Expired() || !text::Trim(stored->RefreshToken).empty());
}

// Where there is nothing to erase nothing is saved, so signing out of an unknown server creates
// neither a file nor a key.
base::Result<> Tokens::ForgetStoredToken(base::Context& ctx, std::string_view url) {
    if (keyOf(url).empty()) return {};
    auto tokens = TRY(open(ctx));
    if (!tokens.All.erase(keyOf(url))) return {};
    return tokens.Store->Save(ctx, tokens.All);
}

base::Result<> Tokens::Save(base::Context& ctx, std::string_view url, const OAuthToken& token) {
    auto tokens = TRY(open(ctx));
    return tokens.Put(ctx, keyOf(url), token);
}

}  // namespace mcp
