#include "identity/key.h"

#include <openssl/evp.h>

#include <cstdint>
#include <memory>
#include <optional>

#include "base/random.h"
#include "base/text.h"

namespace identity {
namespace {

constexpr std::string_view firstLine = "-----BEGIN OPENSSH PRIVATE KEY-----";
constexpr std::string_view lastLine = "-----END OPENSSH PRIVATE KEY-----";
constexpr std::string_view magic("openssh-key-v1\0", 15);
constexpr std::string_view keyType = "ssh-ed25519";
constexpr std::size_t keySize = 32;
constexpr std::size_t blockSize = 8;  // of the cipher "none"

using pkeyPointer = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;

pkeyPointer newPkey(const std::string& secret) {
    auto bytes = reinterpret_cast<const unsigned char*>(secret.data());
    return {EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, bytes, secret.size()), EVP_PKEY_free};
}

// The wire encoding: numbers have four bytes, the high one first; a text follows its length.
void appendNumber(std::string& to, std::uint32_t number) {
    for (int shift = 24; shift >= 0; shift -= 8) to += static_cast<char>(number >> shift);
}
void appendText(std::string& to, std::string_view text) {
    appendNumber(to, static_cast<std::uint32_t>(text.size()));
    to += text;
}

// Takes the parts of an encoding in turn. After one that is missing everything comes back empty.
class decoder {
public:
    explicit decoder(std::string_view bytes) : rest(bytes) {}

    std::string_view Bytes(std::size_t count) {
        if (count > rest.size()) {
            complete = false;
            rest = {};
            return {};
        }
        auto taken = rest.substr(0, count);
        rest.remove_prefix(count);
        return taken;
    }
    std::uint32_t Number() {
        std::uint32_t number = 0;
        for (unsigned char byte : Bytes(4)) number = number << 8 | byte;
        return number;
    }
    std::string_view Text() { return Bytes(Number()); }
    bool Complete() const { return complete; }

private:
    std::string_view rest;
    bool complete = true;
};

base::Error malformed(std::string_view why) {
    return base::Error("malformed private key: " + std::string(why));
}

base::Result<std::string> decodePem(std::string_view pem) {
    auto begin = text::Cut(pem, firstLine);
    auto body = begin ? text::Cut(begin->second, lastLine) : std::nullopt;
    if (!body) return malformed("not an OpenSSH key");
    std::string encoded;
    for (char c : body->first)
        if (c != '\n' && c != '\r') encoded += c;
    return TRY(base::FromBase64(encoded), "malformed private key");
}

}  // namespace

base::Result<Key> Key::fromSecret(std::string secret) {
    auto pkey = newPkey(secret);
    std::string point(keySize, '\0');
    auto size = point.size();
    if (!pkey ||
        EVP_PKEY_get_raw_public_key(pkey.get(), reinterpret_cast<unsigned char*>(point.data()), &size) != 1)
        return base::Error("could not use the Ed25519 key");
    return Key(std::move(secret), std::move(point));
}

base::Result<Key> Key::Generate() { return fromSecret(base::RandomBytes(keySize)); }

base::Result<Key> Key::Parse(std::string_view pem) {
    auto bytes = TRY(decodePem(pem));
    decoder file(bytes);
    if (file.Bytes(magic.size()) != magic) return malformed("not an OpenSSH key");
    auto cipher = file.Text();
    file.Text();  // how a passphrase becomes the cipher's key, and
    file.Text();  // the settings of that
    auto count = file.Number();
    file.Text();  // the public key, which stands in the private part again
    decoder part(file.Text());
    if (!file.Complete()) return malformed("it ends early");
    if (cipher != "none") return base::Error("the private key is protected by a passphrase");
    if (count != 1) return malformed("it holds several keys");

    auto check = part.Number();
    if (check != part.Number()) return malformed("its check numbers differ");
    if (part.Text() != keyType) return base::Error("the private key is not an Ed25519 key");
    auto point = part.Text();
    auto secretAndPoint = part.Text();
    part.Text();  // the comment
    if (!part.Complete() || secretAndPoint.size() != 2 * keySize) return malformed("it ends early");

    auto key = TRY(fromSecret(std::string(secretAndPoint.substr(0, keySize))));
    if (key.point != point || key.point != secretAndPoint.substr(keySize))
        return malformed("its two halves do not belong together");
    return key;
}

std::string Key::PublicBlob() const {
    std::string blob;
    appendText(blob, keyType);
    appendText(blob, point);
    return blob;
}

std::string Key::AuthorizedKey() const { return std::string(keyType) + " " + base::ToBase64(PublicBlob()); }

std::string Key::PrivatePem() const {
    std::string part = base::RandomBytes(4);
    part += part;  // the check numbers
    appendText(part, keyType);
    appendText(part, point);
    appendText(part, secret + point);
    appendText(part, "");  // no comment
    for (char padding = 1; part.size() % blockSize != 0; padding++) part += padding;

    std::string file(magic);
    appendText(file, "none");
    appendText(file, "none");
    appendText(file, "");
    appendNumber(file, 1);
    appendText(file, PublicBlob());
    appendText(file, part);

    constexpr std::size_t lineLength = 70;
    auto encoded = base::ToBase64(file);
    std::string pem(firstLine);
    for (std::size_t at = 0; at < encoded.size(); at += lineLength)
        pem.append(1, '\n').append(encoded, at, lineLength);
    return pem.append(1, '\n').append(lastLine).append(1, '\n');
}

base::Result<std::string> Key::Sign(std::string_view bytes) const {
    auto pkey = newPkey(secret);
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> signer(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    std::string signature(64, '\0');
    auto size = signature.size();
    if (!pkey || !signer || EVP_DigestSignInit(signer.get(), nullptr, nullptr, nullptr, pkey.get()) != 1 ||
        EVP_DigestSign(signer.get(), reinterpret_cast<unsigned char*>(signature.data()), &size,
                       reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()) != 1)
        return base::Error("could not sign with the Ed25519 key");
    return signature;
}

}  // namespace identity
