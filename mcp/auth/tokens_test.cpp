/*
 * Checks the sealing, then Tokens together with its stores, on real files in a temporary home,
 * with a keychain and a token service that the tests control. `secrets` holds the keychain's
 * contents outside of it, so a test can lock, change or empty it under a living Tokens, or give it
 * to a second Tokens as after a restart. Several tests depend on when `tokens` is first used,
 * because the move from the plain file is tried just once.
 */
#include "mcp/auth/tokens.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/files/files.h"
#include "base/random.h"
#include "mcp/auth/seal.h"
#include "testing/home.h"
#include "testing/keychain.h"
#include "testing/outcome.h"
#include "testing/server.h"

namespace mcp {
namespace {

using namespace std::chrono_literals;
using test::Failure;
using testing::HasSubstr;

// The example 14 of "The Galois/Counter Mode of Operation": key, nonce and text are all zeros.
TEST(Seal, OpensWhatOthersSeal) {
    const std::string key(32, '\0');
    // Sealed data begins with the 12 bytes of the nonce. The text follows, and the 16 bytes of the
    // tag come last.
    auto sealed = std::string(12, '\0') +
                  base::FromHex("cea7403d4d606b6e074ec5d3baf39d18d0d1c8a799996bf0265b98b5d48ab919").value();
    EXPECT_EQ(Unseal(key, sealed), std::string(16, '\0'));
    // Byte 13 lies behind the nonce, in the sealed text. A single changed bit there must make the
    // whole fail, not give a changed text.
    sealed[13] ^= 1;
    EXPECT_FALSE(Unseal(key, sealed));
    // Its 11 bytes are one fewer than the nonce alone.
    EXPECT_EQ(Failure(Unseal(key, "eleven byte")), "the sealed data is too short");
    // Each call takes a new nonce. Using one twice with the same key would break GCM.
    EXPECT_NE(Seal(key, "a").value(), Seal(key, "a").value());
}

class TokensTest : public testing::Test {
protected:
    // Gives the token or the error's text, so one comparison covers both.
    std::string Bearer(const std::string& url) {
        const auto token = tokens.BearerToken(ctx, url);
        return token.value_or(Failure(token));
    }
    // 45 seconds lie within the 60 that Expired() allows for, so this token needs a refresh from
    // the start and no test has to wait.
    OAuthToken Expiring(const std::string& refresh) {
        return {.AccessToken = "old",
                .RefreshToken = refresh,
                .Expiry = base::Time::Now() + 45s,
                .ClientID = "us",
                .TokenURL = service.Url() + "/token"};
    }

    test::TemporaryHome home;
    const std::string plain = home.File(".kovowenlo/mcp-tokens.json"),
                      sealed = home.File(".kovowenlo/mcp-tokens.enc");
    const std::string keyItem = "mcp-oauth-file-key", legacyItem = "mcp-oauth-tokens";
    base::Context ctx;
    test::Secrets secrets;
    Tokens tokens{std::make_unique<test::Keychain>(&secrets)};
    test::ScriptedServer service;
};

TEST_F(TokensTest, AreSealedWithAKeyFromTheKeychain) {
    // Forgetting in an empty home succeeds and leaves no trace, neither a file nor a key.
    EXPECT_TRUE(tokens.ForgetStoredToken(ctx, "a"));
    EXPECT_TRUE(files::List(home.Path())->empty() && secrets.ByAccount.empty());

    ASSERT_EQ(Failure(tokens.Save(ctx, " a ", {.AccessToken = "A"})), "");
    // The blanks around the address are gone from the stored key. The expiry is written even when
    // unset, as the zero time, while other empty fields are left out.
    EXPECT_EQ(Unseal(base::FromHex(secrets.ByAccount[keyItem]).value(), files::Read(sealed).value()),
              R"({"a":{"access_token":"A","expiry":"0001-01-01T00:00:00Z"}})");
    EXPECT_EQ(files::Stat(sealed)->Mode, 0600u);
    EXPECT_EQ(Bearer("a\n"), "A");
    EXPECT_TRUE(tokens.ForgetStoredToken(ctx, " a"));
    EXPECT_EQ(Bearer("a"), "");
}

TEST_F(TokensTest, AKeychainThatFailsCostsNoToken) {
    ASSERT_TRUE(tokens.Save(ctx, "a", {.AccessToken = "A"}));
    const auto key = secrets.ByAccount[keyItem];
    // A locked keychain has to show as an error. An empty token would look like being signed out,
    // and the file could be given up for lost.
    secrets.Locked = true;
    EXPECT_EQ(Bearer("a"), "keychain read failed: locked");
    EXPECT_FALSE(tokens.Save(ctx, "b", {.AccessToken = "B"}));
    // Assigning the whole struct also unlocks it. Now the item exists but is no key, and Save must
    // refuse it instead of putting a new key in its place.
    secrets = {.ByAccount = {{keyItem, "no key"}}};
    EXPECT_THAT(Failure(tokens.Save(ctx, "b", {.AccessToken = "B"})), HasSubstr("is no key"));
    // With the old key back the file opens again, so neither failure above has touched it.
    secrets = {.ByAccount = {{keyItem, key}}};
    EXPECT_EQ(Bearer("a"), "A");
}

TEST_F(TokensTest, AFileThatDoesNotOpenIsSetAside) {
    ASSERT_TRUE(tokens.Save(ctx, "a", {.AccessToken = "A"}));
    const auto before = files::Read(sealed).value();
    // Here the key is really gone, not just out of reach. The file can no longer be opened, so it
    // is moved away and the person counts as signed out.
    secrets = {.ReadOnly = true};
    EXPECT_EQ(Bearer("a"), "");
    EXPECT_EQ(files::Read(sealed + ".corrupt"), before);
    EXPECT_EQ(Failure(tokens.Save(ctx, "b", {})),
              "the token could not be saved to the test's keychain: keychain write failed: read-only");

    // From here on the plain file is used, since open asks for this wish each time.
    const test::Variable wanted("KOVOWENLO_MCP_TOKEN_FILE", "1");
    ASSERT_TRUE(files::Write(plain, "{"));
    EXPECT_THAT(Bearer("a"), HasSubstr("the stored tokens could not be read: "));
    // The failed read just before has moved the damaged file away, so this Save starts from an
    // empty set.
    EXPECT_TRUE(tokens.Save(ctx, "a", {.AccessToken = "A"}));
    EXPECT_THAT(files::Read(plain).value(), HasSubstr("\n    \"access_token\": \"A\",\n"));
    EXPECT_EQ(files::Read(plain + ".corrupt"), "{");
}

TEST_F(TokensTest, TakeOverOlderPlacesWithoutReplacingAnything) {
    // Uses another Tokens so that `tokens` itself has not been opened yet and its one try at
    // moving the plain file is still to come.
    ASSERT_TRUE(Tokens(std::make_unique<test::Keychain>(&secrets)).Save(ctx, "b", {.AccessToken = "sealed"}));
    // Without secrets this keychain is not available, so these go to the plain file.
    Tokens withoutKeychain(std::make_unique<test::Keychain>());
    for (const auto* url : {"a", "b"}) ASSERT_TRUE(withoutKeychain.Save(ctx, url, {.AccessToken = "plain"}));
    secrets.ByAccount[legacyItem] = R"({"b":{"access_token":"legacy"},"c":{"access_token":"legacy"}})";

    // a is in the plain file alone and c in the legacy item alone, while b is in all three places
    // and the sealed one wins.
    EXPECT_EQ(Bearer("a") + Bearer("b") + Bearer("c"), "plainsealedlegacy");
    EXPECT_FALSE(files::Exists(plain) || secrets.ByAccount.contains(legacyItem));
}

TEST_F(TokensTest, OlderPlacesStayWhileNothingCanBeSaved) {
    ASSERT_TRUE(Tokens(std::make_unique<test::Keychain>()).Save(ctx, "a", {.AccessToken = "plain"}));
    // The key cannot be stored, so nothing can be sealed. The legacy token still works in this
    // run, and both old places must be left for a later one.
    secrets = {.ByAccount = {{legacyItem, R"({"c":{"access_token":"legacy"}})"}}, .ReadOnly = true};
    EXPECT_EQ(Bearer("c"), "legacy");
    EXPECT_TRUE(files::Exists(plain) && secrets.ByAccount.contains(legacyItem));
}

TEST_F(TokensTest, OneThatExpiresIsRefreshedOnceForEverybody) {
    // The lifetime is the largest 64-bit number. Added to the present time without care it would
    // overflow, and the new token could look expired, which would cause further requests.
    service.Answer("POST", "/token", 200, R"({"access_token":"new","expires_in":9223372036854775807})");
    ASSERT_TRUE(tokens.Save(ctx, "a", Expiring("again")));
    {
        // The threads join at the end of this block, so the requests are counted after all four
        // are done.
        std::vector<std::jthread> users;
        for (int i = 0; i < 4; i++) users.emplace_back([&] { EXPECT_EQ(Bearer("a"), "new"); });
    }
    ASSERT_EQ(service.Requests().size(), 1u);
    EXPECT_EQ(service.Requests()[0].Body,
              "client_id=us&grant_type=refresh_token&refresh_token=again&resource=a");
    test::Keychain keychain(&secrets);
    // The answer had no new refresh token, so the old one must be kept, or the next refresh would
    // be impossible.
    EXPECT_EQ(NewKeychainStore(keychain)->Load(ctx)->at("a").RefreshToken, "again");
}

TEST_F(TokensTest, ARefreshDoesNotUndoASignOut) {
    // Signs out in the middle of the refresh. This would wait forever if BearerToken kept the
    // stored tokens to itself during the request.
    service.On("POST", "/token", [&](net::Request& request, net::ResponseWriter& writer) {
        EXPECT_TRUE(tokens.ForgetStoredToken(request.Ctx, "a"));
        writer.Write(R"({"access_token":"new"})");
    });
    ASSERT_TRUE(tokens.Save(ctx, "a", Expiring("again")));
    // The service did send "new", but it is neither returned nor stored.
    EXPECT_EQ(Bearer("a"), "");
    EXPECT_FALSE(tokens.HasStoredToken(ctx, "a"));
}

TEST_F(TokensTest, SayWhyTheyCannotBeRefreshed) {
    service.Answer("POST", "/token", 400, " revoked\n");
    ASSERT_TRUE(tokens.Save(ctx, "a", Expiring("again")) && tokens.Save(ctx, "b", Expiring("")));
    const std::string expired = "the stored token expired and could not be refreshed: ";
    EXPECT_EQ(Bearer("a"), expired + "token request failed (400 Bad Request): revoked");
    EXPECT_EQ(Bearer("b"), expired + "no refresh token; authorize the server again");
    // The service refused the refresh, yet the token counts as stored, because it still has a
    // refresh token. The one for b has none.
    EXPECT_TRUE(tokens.HasStoredToken(ctx, "a"));
    EXPECT_FALSE(tokens.HasStoredToken(ctx, "b"));
}

}  // namespace
}  // namespace mcp
