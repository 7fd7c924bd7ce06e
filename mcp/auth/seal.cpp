#include "mcp/auth/seal.h"

#include <openssl/evp.h>

#include <memory>

#include "base/random.h"

namespace mcp {
namespace {

constexpr std::size_t nonceSize = 12, tagSize = 16;

enum class direction { Open = 0, Seal = 1 };

const unsigned char* bytesOf(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

// Sealing writes `tag`; opening checks it.
base::Result<std::string> cipher(direction way, std::string_view key, std::string_view nonce,
                                 std::string_view input, std::string& tag) {
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> owned(EVP_CIPHER_CTX_new(),
                                                                                EVP_CIPHER_CTX_free);
    auto* state = owned.get();
    std::string output(input.size(), '\0');
    auto* out = reinterpret_cast<unsigned char*>(output.data());
    int size = 0;
    const bool done =
        state && key.size() == SealKeySize && std::in_range<int>(input.size()) &&
        EVP_CipherInit_ex(state, EVP_aes_256_gcm(), nullptr, bytesOf(key), bytesOf(nonce),
                          std::to_underlying(way)) &&
        EVP_CipherUpdate(state, out, &size, bytesOf(input), static_cast<int>(input.size())) &&
        (way == direction::Seal || EVP_CIPHER_CTX_ctrl(state, EVP_CTRL_GCM_SET_TAG, tagSize, tag.data())) &&
        EVP_CipherFinal_ex(state, out + size, &size) &&
        (way == direction::Open || EVP_CIPHER_CTX_ctrl(state, EVP_CTRL_GCM_GET_TAG, tagSize, tag.data()));
    if (done) return output;
    return base::Error(way == direction::Seal ? "the data could not be sealed"
                                              : "the sealed data is damaged, or has another key");
}

}  // namespace

base::Result<std::string> Seal(std::string_view key, std::string_view text) {
    const auto nonce = base::RandomBytes(nonceSize);
    std::string tag(tagSize, '\0');
    const auto enciphered = TRY(cipher(direction::Seal, key, nonce, text, tag));
    return nonce + enciphered + tag;
}

base::Result<std::string> Unseal(std::string_view key, std::string_view sealed) {
    if (sealed.size() < nonceSize + tagSize) return base::Error("the sealed data is too short");
    const auto enciphered = sealed.substr(nonceSize, sealed.size() - nonceSize - tagSize);
    std::string tag(sealed.substr(sealed.size() - tagSize));
    return cipher(direction::Open, key, sealed.substr(0, nonceSize), enciphered, tag);
}

}  // namespace mcp
