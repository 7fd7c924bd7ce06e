/*
 * Keeps the sign-ins on disk in one of two forms: plain JSON, or a sealed file whose key lies in
 * the keychain. Both stores read and write the whole set at once, so whoever changes one token
 * must load, change and save without another writer in between. A file that cannot be understood
 * is set aside under another name, while a failure to read it or to reach the keychain is returned
 * and leaves it in place. Tokens from older places are merged in behind the newer ones, and the
 * old place is cleared once the merged set is saved.
 */
#include "mcp/auth/token_store.h"

#include <fmt/format.h>

#include "base/files/state_file.h"
#include "base/random.h"
#include "base/text.h"
#include "config/home.h"
#include "mcp/auth/seal.h"

namespace mcp {
namespace {

const platform::KeychainItem keyItem{"KovoWenlo MCP", "mcp-oauth-file-key"};
const platform::KeychainItem legacyItem{"KovoWenlo MCP",
                                        "mcp-oauth-tokens"};  // once held the tokens themselves

// Blank text is an empty set and no error, so an empty file is not taken for a damaged one.
base::Result<TokenSet> decodeTokens(std::string_view text) {
    if (text::Trim(text).empty()) return TokenSet();
    return TRY(json::Read<TokenSet>(text), "the stored tokens could not be read");
}

// Those that are there win. False when there was nothing to add.
bool addMissing(TokenSet& tokens, const TokenSet& more) {
    // Insert leaves a key that is already there alone, so a change in size is enough to tell.
    // Adding b and c to a set with b keeps the old b, adds c and gives true.
    const auto before = tokens.size();
    tokens.insert(more.begin(), more.end());
    return tokens.size() != before;
}

class fileStore : public TokenStore {
public:
    std::string Name() const override { return "a protected file"; }

    base::Result<TokenSet> Load(base::Context&) override {
        // A missing file means no sign-ins. Other read errors return at the next TRY, before
        // anything is moved, since the file may be good.
        const auto text = config::PlainTokenFile.Read();
        if (!text && text.error().Is(base::ErrNotExist)) return TokenSet();
        auto tokens = decodeTokens(TRY(text));
        // Else no sign-in could ever be saved again.
        if (!tokens) TRY(files::SetAside(TRY(config::PlainTokenFile.Path()), tokens.error()));
        // After setting the file aside this still returns the decoding error, so the person learns
        // of it once. The next Load finds no file and starts empty.
        return tokens;
    }

    base::Result<> Save(base::Context&, const TokenSet& tokens) override {
        return config::PlainTokenFile.Write(json::Write(tokens, {.Indent = 2}));
    }
};

class keychainStore : public TokenStore {
public:
    explicit keychainStore(platform::Keychain& keychain) : keychain(keychain) {}
    std::string Name() const override { return keychain.Name(); }

    base::Result<TokenSet> Load(base::Context& ctx) override {
        auto tokens = TRY(loadSealed(ctx));
        // A legacy item that cannot be decoded counts as empty: it adds nothing and is removed. If
        // the merged set cannot be saved the item stays, but the caller gets its tokens all the
        // same.
        if (const auto legacy = TRY(find(ctx, legacyItem))) {
            const bool added = addMissing(tokens, decodeTokens(*legacy).value_or(TokenSet()));
            if (!added || saveSealed(ctx, tokens)) (void)keychain.Remove(ctx, legacyItem);  // else next time
        }
        return tokens;
    }

    base::Result<> Save(base::Context& ctx, const TokenSet& tokens) override {
        TRY(saveSealed(ctx, tokens));
        // Reads back what was written and compares the number of tokens, not their contents. A
        // file that does not open counts as 0 here, because loadSealed sets it aside and returns
        // an empty set.
        const auto stored = TRY(loadSealed(ctx), "keychain write could not be verified");
        if (stored.size() == tokens.size()) return {};
        return base::Error(fmt::format("the keychain accepted the write but stored {} of {} tokens",
                                       stored.size(), tokens.size()));
    }

private:
    base::Result<std::optional<std::string>> find(base::Context& ctx, const platform::KeychainItem& item) {
        return TRY(keychain.Find(ctx, item), "keychain read failed");
    }

    // Tells three outcomes apart: a key, no item, and an item that is no key. The last must be an
    // error. Reported as absent, it would have findOrMakeKey store a new key over it and
    // loadSealed set aside a file that the right key could still open.
    base::Result<std::optional<std::string>> findKey(base::Context& ctx) {
        const auto stored = TRY(find(ctx, keyItem));
        if (!stored) return std::nullopt;
        const auto key = base::FromHex(text::Trim(*stored));
        if (key && key->size() == SealKeySize) return *key;
        return base::Error(fmt::format("the item {} of {} in {} is no key; delete it there and sign in again",
                                       text::Quote(keyItem.Account), text::Quote(keyItem.Service), Name()));
    }

    // The key is read back before anything is sealed with it. Otherwise a keychain that drops what
    // it accepts would leave a file nobody can open. A failed read back turns into no value, which
    // differs from `key` and so ends in the same error.
    base::Result<std::string> findOrMakeKey(base::Context& ctx) {
        if (const auto known = TRY(findKey(ctx))) return *known;
        auto key = base::RandomBytes(SealKeySize);
        TRY(keychain.Store(ctx, keyItem, base::Hex(key)), "keychain write failed");
        if (findKey(ctx).value_or(std::nullopt) != key)
            return base::Error("keychain write could not be verified: the key did not read back");
        return key;
    }

    // The file is looked at first, so without one the keychain is not asked at all. A keychain
    // that fails, for example while locked, returns at findKey and leaves the file where it is.
    // Just a missing key or a failed Unseal sets it aside.
    base::Result<TokenSet> loadSealed(base::Context& ctx) {
        const auto sealed = config::SealedTokenFile.Read();
        if (!sealed && sealed.error().Is(base::ErrNotExist)) return TokenSet();
        if (!sealed) return sealed.error();
        const auto key = TRY(findKey(ctx));
        const auto opened = key ? Unseal(*key, *sealed) : base::Error("its key is gone");
        if (opened) return decodeTokens(*opened);
        TRY(files::SetAside(TRY(config::SealedTokenFile.Path()), opened.error()));
        return TokenSet();
    }

    base::Result<> saveSealed(base::Context& ctx, const TokenSet& tokens) {
        const auto key = TRY(findOrMakeKey(ctx));
        return config::SealedTokenFile.Write(TRY(Seal(key, json::Write(tokens))));
    }

    // Not owned: the keychain must outlive the store.
    platform::Keychain& keychain;
};

}  // namespace

// With an expiry of 12:00:00 this is true from 11:59:00 on.
bool OAuthToken::Expired() const {
    return !Expiry.IsZero() && base::Time::Now() + std::chrono::seconds(60) >= Expiry;
}

std::unique_ptr<TokenStore> NewKeychainStore(platform::Keychain& keychain) {
    return std::make_unique<keychainStore>(keychain);
}

std::unique_ptr<TokenStore> NewFileStore() { return std::make_unique<fileStore>(); }

// The plain file goes last, after Save has succeeded, so a failure at any step before leaves the
// tokens in at least one place. Repeating the move does no harm, since tokens already in `to` win.
// A file with no tokens is just removed.
base::Result<> MigratePlaintextTokens(base::Context& ctx, TokenStore& to) {
    const auto text = config::PlainTokenFile.Read();
    if (!text && text.error().Is(base::ErrNotExist)) return {};
    const auto plain = TRY(decodeTokens(TRY(text)));
    if (!plain.empty()) {
        auto tokens = TRY(to.Load(ctx));
        addMissing(tokens, plain);
        TRY(to.Save(ctx, tokens));
    }
    return files::Remove(TRY(config::PlainTokenFile.Path()));
}

}  // namespace mcp
