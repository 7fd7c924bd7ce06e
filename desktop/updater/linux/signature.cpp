// A bundle's signature, as scripts/package makes it: a list with a line for every file and link, signed with
// Ed25519. The key that checks it comes from the running bundle, never from the download.
#include <fmt/format.h>
#include <openssl/evp.h>
#include <openssl/pem.h>

#include <filesystem>
#include <set>

#include "base/files/files.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "desktop/updater/bundle.h"
#include "desktop/updater/digest.h"

namespace updater {
namespace {

// These names are relative to a bundle's root. readKey joins the first to the running bundle,
// check joins the other two to the bundle under test.
const std::string keyFile = "Contents/Resources/update-key.pem";
const std::string listFile = "Contents/_Signature/files";
const std::string signatureFile = "Contents/_Signature/files.sig";
// 16u << 20 is 16,777,216 bytes. The limit matters because the list is read before anything has
// vouched for it.
constexpr std::uint64_t largestList = 16u << 20;

using key = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;

base::Result<key> readKey(const std::string& running) {
    const auto pem = TRY(files::ReadRegular(files::Join(running, keyFile), 4096));
    // The BIO reads the text in place and takes no copy, so `pem` has to outlive it. The limit of
    // 4096 bytes above keeps the cast to int exact.
    const std::unique_ptr<BIO, decltype(&BIO_free)> in(
        BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free);
    key found(PEM_read_bio_PUBKEY(in.get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
    // The null test comes first because EVP_PKEY_id needs a key. Keys of other kinds, such as RSA,
    // parse as well and are turned away here, since isSigned names no digest, as Ed25519 requires.
    if (!found || EVP_PKEY_id(found.get()) != EVP_PKEY_ED25519) return base::Error("not an Ed25519 public key");
    return found;
}

bool isSigned(const key& by, const std::string& list, const std::string& signature) {
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> check(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    const auto bytes = [](const std::string& text) {
        return reinterpret_cast<const unsigned char*>(text.data());
    };
    // Ed25519 does its own hashing, so no digest is named and the whole list goes in at once.
    // OpenSSL reports failures as 0 or as a negative number, hence the comparison with 1.
    return EVP_DigestVerifyInit(check.get(), nullptr, nullptr, nullptr, by.get()) == 1 &&
           EVP_DigestVerify(check.get(), bytes(signature), signature.size(), bytes(list), list.size()) == 1;
}

// "file DIGEST NAME", or "link DIGEST NAME" with the digest of its target's text.
base::Result<std::string> lineOf(const std::string& bundle, const std::string& name, bool isLink) {
    const auto path = files::Join(bundle, name);
    if (!isLink) return fmt::format("file {} {}", TRY(DigestOfFile(path)), name);
    std::error_code failed;
    // The link is read, not followed: a link to ../MacOS gives the SHA-256 of the text "../MacOS",
    // whatever lies there.
    const auto target = std::filesystem::read_symlink(path, failed);
    if (failed) return base::Error::System("read link " + path, failed.value());
    return fmt::format("link {} {}", base::Hex(base::Sha256(target.native())), name);
}

// Takes the line of everything in `folder` out of `listed`.
base::Result<> tickOff(const std::string& bundle, const std::string& folder,
                       std::set<std::string_view>& listed) {
    for (const auto& entry : TRY(files::List(files::Join(bundle, folder)))) {
        // The root is passed as "", so its entries get no leading slash: "Contents" first, then
        // "Contents/MacOS".
        const auto name = folder.empty() ? entry.Name : folder + "/" + entry.Name;
        if (entry.IsFolder) {
            TRY(tickOff(bundle, name, listed));
        } else if (entry.IsLink || (name != listFile && name != signatureFile)) {
            // The list and its signature can't be listed in themselves, so they are passed over,
            // but a link with either name still needs a line. Kind, digest and name are all in the
            // text, so a difference in one of them makes erase return 0.
            if (listed.erase(TRY(lineOf(bundle, name, entry.IsLink))) == 0)
                return base::Error(text::Quote(name) + " was added or changed");
        }
    }
    return {};
}

base::Result<> check(const std::string& bundle, const key& signer) {
    const auto list = TRY(files::ReadRegular(files::Join(bundle, listFile), largestList));
    const auto signature = TRY(files::ReadRegular(files::Join(bundle, signatureFile), 64));
    // The signature is checked before the list is split, so no line counts until the whole text
    // has proved to be signed.
    if (!isSigned(signer, list, signature)) return base::Error("its list of files is not signed with our key");
    const auto lines = text::Split(text::TrimAny(list, "\n"), "\n");
    // The set holds views, so `list` and `lines` must stay unchanged until tickOff is done.
    std::set<std::string_view> listed(lines.begin(), lines.end());
    TRY(tickOff(bundle, "", listed));
    // What is left names files or links that the walk didn't meet.
    if (!listed.empty()) return base::Error(fmt::format("it lacks {}", *listed.begin()));
    return {};
}

}  // namespace

base::Result<> VerifyExtractedBundle(const std::string& bundle, const std::string& running) {
    base::log::Debug("verifyExtractedBundle: " + bundle);
    TRY(files::Stat(bundle), "Failed to get static code for bundle");
    const auto signer = TRY(readKey(running), "Kovo Wenlo could not read the signature an update must have");
    TRY(check(bundle, signer), "Signatures did not verify on bundle");
    base::log::Debug("bundle passed verification");
    return {};
}

}  // namespace updater
