// Where sign-ins lie between runs. Others begin with tokens.h, which has the lock.
#pragma once
#include <map>
#include <memory>
#include <string>

#include "base/json/json.h"
#include "platform/keychain.h"

namespace mcp {

struct OAuthToken {
    std::string AccessToken;
    std::string RefreshToken;
    std::string TokenType;
    base::Time Expiry;  // unset: never
    std::string ClientID;
    std::string TokenURL;
    std::string Resource;  // what it is for; empty: the server's address

    bool Expired() const;  // a minute early, so that it does not expire on its way
    bool operator==(const OAuthToken&) const = default;
};
constexpr auto JsonFields(const OAuthToken&) {
    return json::Fields{
        json::Field("access_token", &OAuthToken::AccessToken),
        json::Field("refresh_token", &OAuthToken::RefreshToken, json::WhenSet),
        json::Field("token_type", &OAuthToken::TokenType, json::WhenSet),
        json::Field("expiry", &OAuthToken::Expiry),
        json::Field("client_id", &OAuthToken::ClientID, json::WhenSet),
        json::Field("token_url", &OAuthToken::TokenURL, json::WhenSet),
        json::Field("resource", &OAuthToken::Resource, json::WhenSet),
    };
}
using TokenSet = std::map<std::string, OAuthToken>;  // by the server's address

// Keeps nothing in memory.
class TokenStore {
public:
    virtual ~TokenStore() = default;
    virtual std::string Name() const = 0;  // for the person
    virtual base::Result<TokenSet> Load(base::Context& ctx) = 0;
    virtual base::Result<> Save(base::Context& ctx,
                                const TokenSet& tokens) = 0;  // in place of all that were there
};

// A sealed file whose key is in the keychain.
std::unique_ptr<TokenStore> NewKeychainStore(platform::Keychain& keychain);
// A plain file that only the person can read.
std::unique_ptr<TokenStore> NewFileStore();

// Moves the plain file's tokens into the other store. What fails leaves the plain file for the next start.
base::Result<> MigratePlaintextTokens(base::Context& ctx, TokenStore& to);

}  // namespace mcp
