#include "identity/identity.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "base/process/process.h"
#include "base/random.h"
#include "base/text.h"
#include "identity/key.h"
#include "identity/workspace.h"
#include "testing/home.h"

namespace identity {
namespace {

class IdentityTest : public testing::Test {
protected:
    std::string file(const std::string& name) { return home.File(".kovowenlo/" + name); }
    // What the program prints; the test fails when it does.
    std::string run(std::vector<std::string> arguments) {
        auto result = base::Run(ctx, {.Arguments = std::move(arguments)});
        if (!result || result->Status != 0)
            ADD_FAILURE() << (result ? result->Output + result->Errors : result.error().Text());
        return result ? result->Output : "";
    }

    test::TemporaryHome home;
    test::Variable noWorkspace{"KOVOWENLO_WORKSPACE_ID", std::nullopt};
    base::Context ctx;
};

TEST_F(IdentityTest, NewKeyIsReadBySshKeygen) {
    ASSERT_TRUE(ReplaceKey());
    auto publicFile = files::Read(file("id_ed25519.pub")).value();
    EXPECT_EQ(GetPublicKey().value() + "\n", publicFile);
    EXPECT_EQ(text::Trim(run({"ssh-keygen", "-y", "-f", file("id_ed25519")})), text::Trim(publicFile));
    EXPECT_EQ(files::Stat(file("id_ed25519"))->Mode, 0600u);
    EXPECT_EQ(files::Stat(file("id_ed25519.pub"))->Mode, 0644u);
    ASSERT_TRUE(ReplaceKey());
    EXPECT_NE(GetPublicKey().value() + "\n", publicFile);
}

TEST_F(IdentityTest, KeyOfSshKeygenSignsWhatOpensslVerifies) {
    ASSERT_TRUE(files::MakeFolders(home.File(".kovowenlo")));
    run({"ssh-keygen", "-q", "-t", "ed25519", "-N", "", "-C", "a comment", "-f", file("id_ed25519")});

    std::string message = "POST,/api/me?ts=1700000000";
    auto signature = Sign(ctx, message);
    ASSERT_TRUE(signature) << signature.error().Text();
    auto parts = text::Cut(*signature, ":");
    ASSERT_TRUE(parts);
    const auto publicFile = files::Read(file("id_ed25519.pub")).value();
    EXPECT_EQ(parts->first, text::Words(publicFile).at(1));

    // The public key as openssl reads it: a fixed beginning, then the last 32 bytes of the SSH form.
    auto der =
        base::FromHex("302a300506032b6570032100").value() + base::FromBase64(parts->first).value().substr(19);
    ASSERT_TRUE(files::Write(file("key.der"), der));
    ASSERT_TRUE(files::Write(file("message"), message));
    ASSERT_TRUE(files::Write(file("signature"), base::FromBase64(parts->second).value()));
    run({"openssl", "pkeyutl", "-verify", "-pubin", "-keyform", "DER", "-inkey", file("key.der"), "-rawin",
         "-in", file("message"), "-sigfile", file("signature")});
}

TEST_F(IdentityTest, RefusesKeysItCannotUse) {
    EXPECT_TRUE(Sign(ctx, "x").error().Is(base::ErrNotExist));
    ASSERT_TRUE(files::MakeFolders(home.File(".kovowenlo")));
    run({"ssh-keygen", "-q", "-t", "ed25519", "-N", "secret", "-f", file("id_ed25519")});
    EXPECT_EQ(GetPublicKey().error().Text(), "the private key is protected by a passphrase");
    run({"ssh-keygen", "-q", "-t", "ecdsa", "-N", "", "-f", file("other")});
    EXPECT_EQ(Key::Parse(files::Read(file("other")).value()).error().Text(),
              "the private key is not an Ed25519 key");
}

TEST(Key, RefusesBrokenFiles) {
    auto pem = Key::Generate().value().PrivatePem();
    auto bodyAt = pem.find('\n') + 1, bodyEnd = pem.rfind("\n-----END");
    auto bytes = base::FromBase64(text::ReplaceAll(pem.substr(bodyAt, bodyEnd - bodyAt), "\n", "")).value();
    auto parse = [&](const std::string& content) {
        return Key::Parse(pem.substr(0, bodyAt) + base::ToBase64(content) + pem.substr(bodyEnd));
    };
    ASSERT_TRUE(parse(bytes));
    for (std::size_t size = 0; size < bytes.size(); size++) EXPECT_FALSE(parse(bytes.substr(0, size))) << size;
    bytes[bytes.size() - 20] ^= 1;  // in the public half of the secret
    EXPECT_FALSE(parse(bytes));
    for (auto text : {"", "x", "-----BEGIN OPENSSH PRIVATE KEY-----", "-----END OPENSSH PRIVATE KEY-----"})
        EXPECT_FALSE(Key::Parse(text)) << text;
}

TEST_F(IdentityTest, WorkspaceIsSharedThroughTheFile) {
    EXPECT_EQ(CloudWorkspaceID(), "");
    SetCloudWorkspaceID(" ws-1 \n");
    EXPECT_EQ(CloudWorkspaceID(), "ws-1");
    EXPECT_EQ(files::Read(file("workspace")).value(), "ws-1\n");
    EXPECT_EQ(files::Stat(file("workspace"))->Mode, 0600u);
    {
        test::Variable variable("KOVOWENLO_WORKSPACE_ID", " ws-2 ");
        EXPECT_EQ(CloudWorkspaceID(), "ws-2");
    }
    SetCloudWorkspaceID("  ");
    EXPECT_FALSE(files::Exists(file("workspace")));
    EXPECT_EQ(CloudWorkspaceID(), "");
    // Another process signs in again.
    ASSERT_TRUE(files::Write(file("workspace"), "ws-3\n"));
    EXPECT_EQ(CloudWorkspaceID(), "ws-3");
}

}  // namespace
}  // namespace identity
