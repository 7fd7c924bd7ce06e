/*
 * Computes SHA-256 of bytes that come in pieces, with OpenSSL. The constructor begins the sum, Add
 * may be called any number of times, and Finish ends it, so it is called once and last.
 * DigestOfFile takes a file through these steps.
 */
#include "desktop/updater/digest.h"

#include <openssl/evp.h>

#include "base/descriptor.h"
#include "base/random.h"

namespace updater {

Digest::Digest() : state(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    EVP_DigestInit_ex(state.get(), EVP_sha256(), nullptr);
}

void Digest::Add(std::string_view bytes) { EVP_DigestUpdate(state.get(), bytes.data(), bytes.size()); }

std::string Digest::Finish() {
    // 256 bits are 32 bytes, which become 64 digits.
    std::string sum(32, '\0');
    EVP_DigestFinal_ex(state.get(), reinterpret_cast<unsigned char*>(sum.data()), nullptr);
    return base::Hex(sum);
}

base::Result<std::string> DigestOfFile(const std::string& path) {
    // With O_NONBLOCK, opening a pipe that has no writer does not wait for one.
    const base::Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file.IsOpen()) return base::Error::System("open " + path, errno);
    Digest digest;
    char buffer[64 << 10];
    while (const auto count = ::read(file.Number(), buffer, sizeof buffer)) {
        if (count < 0) return base::Error::System("read " + path, errno);
        digest.Add({buffer, static_cast<std::size_t>(count)});
    }
    return digest.Finish();
}

}  // namespace updater
