#include "config/gateway_token.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <future>

#include "base/files/files.h"
#include "config/engine_address.h"
#include "config/environment.h"
#include "testing/home.h"

namespace {

class GatewayToken : public testing::Test {
protected:
    test::TemporaryHome home;
    const std::string folder = home.File(".kovowenlo"), path = folder + "/gateway.token";

    void Holds(const std::string& content, mode_t mode = 0600) {
        ASSERT_TRUE(files::WriteAtomic(path, content, {.Mode = mode}));
        ASSERT_EQ(::chmod(path.c_str(), mode), 0);
    }
    mode_t Mode(const std::string& of) { return files::Stat(of)->Mode; }
    std::size_t FilesInFolder() {
        return std::distance(std::filesystem::directory_iterator(folder),
                             std::filesystem::directory_iterator());
    }
};

const std::string lower(64, 'a'), upper(64, 'F');

}  // namespace

TEST_F(GatewayToken, IsMadeOnceAndForItsOwnerOnly) {
    EXPECT_EQ(config::GatewayToken(), "");
    EXPECT_FALSE(files::Exists(folder));

    auto token = config::EnsureGatewayToken();
    ASSERT_TRUE(token) << token.error().Text();
    EXPECT_EQ(*files::Read(path), *token + "\n");
    EXPECT_EQ(token->size(), 64u);
    EXPECT_EQ(token->find_first_not_of("0123456789abcdef"), token->npos);
    EXPECT_EQ(Mode(path), 0600u);
    EXPECT_EQ(Mode(folder), 0700u);
    EXPECT_EQ(FilesInFolder(), 1u);
    EXPECT_EQ(config::GatewayToken(), *token);
    EXPECT_EQ(config::EnsureGatewayToken().value(), *token);
}

TEST_F(GatewayToken, OnlyAProperOneIsKept) {
    const struct {
        std::string content;
        bool kept;
    } cases[] = {
        {lower + "\r\n", true}, {upper, true}, {lower.substr(1), false},
        {lower + "a", false},   {"", false},   {lower.substr(1) + "g\n", false},
    };
    for (const auto& c : cases) {
        Holds(c.content, 0644);
        auto token = config::EnsureGatewayToken();
        ASSERT_TRUE(token);
        EXPECT_EQ(*token == c.content.substr(0, 64), c.kept) << c.content;
        EXPECT_EQ(Mode(path), 0600u) << c.content;
    }
}

TEST_F(GatewayToken, ClientsReadWithoutChangingTheFile) {
    Holds("  short\n", 0644);
    EXPECT_EQ(config::GatewayToken(), "short");
    EXPECT_EQ(Mode(path), 0644u);
}

TEST_F(GatewayToken, TheVariableWinsAndTouchesNoFile) {
    test::Variable variable("KOVOWENLO_GATEWAY_TOKEN", "'x'");
    EXPECT_EQ(config::GatewayToken(), "x");
    EXPECT_EQ(config::EnsureGatewayToken().value(), "x");
    EXPECT_FALSE(files::Exists(folder));
}

TEST_F(GatewayToken, WhatCannotBeReadIsNotReplaced) {
    ASSERT_TRUE(files::MakeFolders(path));  // a folder in the file's place: unreadable for root too
    EXPECT_FALSE(config::EnsureGatewayToken());
    EXPECT_TRUE(files::Stat(path)->IsFolder);
}

TEST_F(GatewayToken, GoesToTheEngineOnly) {
    Holds(lower);
    const struct {
        const char *host, *noted, *given, *url;
        std::string_view sent;
    } cases[] = {
        {"", "127.0.0.1:11434", "", "http://127.0.0.1:11434/api/chat", lower},
        {"", "0.0.0.0:11434", "", "http://LocalHost.:11434/", lower},
        {"", "127.0.0.1:20001", "", "http://127.0.0.1:11434/", ""},  // a stranger has the usual port
        {"", "", "", "http://127.0.0.1:11434/", ""},
        {"", "127.0.0.1:11434", "", "http://x.localhost:11434/", ""},
        {"", "127.0.0.1:11434", "", "http://127.0.0.1:11434@other.example/", ""},
        {"", "127.0.0.1:11434", "", "not an address", ""},
        {"127.0.0.1:12", "127.0.0.1:11434", "", "http://[::1]:12/", lower},
        {"127.0.0.1:12", "127.0.0.1:11434", "", "http://127.0.0.1:11434/", ""},
        {"engine.example:12", "", "", "http://engine.example:12/", ""},
        {"engine.example:12", "", "mine", "http://Engine.example:12/api/chat", "mine"},
        {"engine.example:12", "", "mine", "http://other.example:12/", ""},
        {"https://engine.example", "", "mine", "https://engine.example/", "mine"},
    };
    for (const auto& c : cases) {
        const test::Variable host("KOVOWENLO_HOST", c.host), given("KOVOWENLO_GATEWAY_TOKEN", c.given);
        const auto note = config::EngineNote::Write(c.noted);
        net::ClientRequest request{.Url = c.url};
        config::AddGatewayToken(request);
        EXPECT_EQ(request.Headers.Get(config::GatewayTokenHeader), c.sent)
            << c.url << " with " << c.host << " " << c.noted;
    }
}

TEST_F(GatewayToken, TheEnginesNoteEndsWithIt) {
    const test::Variable host("KOVOWENLO_HOST", "");
    {
        const auto first = config::EngineNote::Write("0.0.0.0:20001");
        ASSERT_TRUE(first);
        EXPECT_EQ(config::ConnectableHost().Host, "127.0.0.1:20001");
        const auto second = config::EngineNote::Write("127.0.0.1:20002");
    }
    EXPECT_FALSE(config::KnownEngine());
    EXPECT_EQ(config::ConnectableHost().Host, "127.0.0.1:11434");
}

// Another program may have got its port.
TEST_F(GatewayToken, AKilledEnginesNoteHoldsNoMore) {
    const test::Variable host("KOVOWENLO_HOST", "");
    Holds(lower);
    ASSERT_TRUE(files::Write(folder + "/engine.address", "127.0.0.1:20001\n"));
    net::ClientRequest request{.Url = "http://127.0.0.1:20001/api/chat"};
    config::AddGatewayToken(request);
    EXPECT_EQ(request.Headers.Get(config::GatewayTokenHeader), "");
    EXPECT_EQ(config::ConnectableHost().Host, "127.0.0.1:11434");

    const auto look = [] {
        for (int i = 0; i < 2000; i++)
            if (!config::NotedEngine().empty()) return false;
        return true;
    };
    auto another = std::async(std::launch::async, look);
    EXPECT_TRUE(look()) << "while another looks too";
    EXPECT_TRUE(another.get());
}

TEST(LocalHost, Addresses) {
    for (auto host : {"LocalHost.", "127.0.0.2", "0.0.0.0", "::", "[::1]", "::ffff:127.0.0.1"})
        EXPECT_TRUE(config::IsLocalHost(host)) << host;
    for (auto host : {"192.168.1.10", "a.localhost", "", ".", "127.0.0.1.example", "128.0.0.1"})
        EXPECT_FALSE(config::IsLocalHost(host)) << host;
}
