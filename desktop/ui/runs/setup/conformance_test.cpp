// The protocol's public conformance suite, which plays the server, against the client that our runs use.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/files/files.h"
#include "base/process/console.h"
#include "base/text.h"
#include "desktop/ui/runs/setup/bridge.h"
#include "mcp/auth/sign_in.h"
#include "mcp/test_manager.h"
#include "mcp/wire/endpoint.h"
#include "testing/peers.h"

namespace ui {
namespace {

// Knows one answer, and skips what else it is asked.
struct brief : tools::Asker {
    base::Result<std::vector<tools::Answer>> AskUser(base::Context&,
                                                     const std::vector<tools::Question>& questions) override {
        std::vector<tools::Answer> answers(questions.size(), {.Skipped = true});
        answers.front() = {{"30"}};
        return answers;
    }
};

class Conformance : public mcp::WithManager, public testing::WithParamInterface<std::string> {
protected:
    // The suite starts a command for the client under test. Ours only tells where the server is, and waits for
    // us.
    std::string ServerUrl() {
        for (const auto* name : {"url", "done"}) EXPECT_EQ(::mkfifo(home.File(name).c_str(), 0600), 0);
        EXPECT_TRUE(files::Write(home.File("client"), "echo \"$1\" >$HOME/url; read done <$HOME/done\n"));
        const auto command =
            test::PeerCommand("node_modules/@modelcontextprotocol/conformance/dist/index.js",
                              {"client", "--command", "sh " + home.File("client"), "--scenario", GetParam()});
        const auto listen = [this](std::string_view piece) {
            std::lock_guard lock(mutex);
            said += piece;
            if (piece.empty()) ended.Close();
        };
        suite = base::PipedProgram::Start({.Arguments = command, .OnErrors = listen}).value();
        const base::Descriptor url(::open(home.File("url").c_str(), O_RDWR | O_CLOEXEC));  // waits for nobody
        return std::string(text::Trim(base::ReadSome(ctx, url.Number()).value_or("")));
    }
    // What the suite says in the end.
    std::string Verdict() {
        const base::Descriptor done(::open(home.File("done").c_str(), O_RDWR | O_CLOEXEC));
        EXPECT_TRUE(base::Print(done.Number(), "\n"));
        EXPECT_TRUE(ended.Pop(ctx).error().Is(base::ErrClosed));
        std::lock_guard lock(mutex);
        return said;
    }
    // The browser of a person who agrees at once.
    static base::Result<> Agree(const std::string& page) {
        base::Context root;
        base::Context limited(root, test::Limit);
        TRY(net::Client().Do(limited, {.Url = page}));
        return {};
    }

    base::Queue<bool> ended{0};  // only ever closed
    std::mutex mutex;
    std::string said;                           // guarded by mutex
    std::unique_ptr<base::PipedProgram> suite;  // last: it uses the rest
};

TEST_P(Conformance, IsKept) {
    manager = std::make_shared<mcp::Manager>(tokens, manifest,
                                             WireMCPBridge("/work", "", nullptr, std::make_shared<brief>()));
    const mcp::ServerConfig config{.URL = ServerUrl(), .Name = "suite"};
    ASSERT_NE(config.URL, "") << "the suite started no server";
    manager->Reconcile(ctx, {config});
    // As the model does it with mcp_auth: signs in when the server wants it, and calls again.
    for (int attempt = 0; attempt < 3; attempt++) {
        auto refused = manager->Find("suite")->Err;
        for (const auto& tool : manager->Find("suite")->Tools) {
            const json::Object arguments =
                tool.Name == "add_numbers" ? json::Object{{"a", 2}, {"b", 3}} : json::Object();
            if (const auto result = manager->CallTool(ctx, "suite", tool.Name, arguments); !result)
                refused = result.error();
        }
        if (!refused || !mcp::IsAuthError(*refused)) break;
        const auto signedIn = mcp::Authorize(ctx, tokens, config.URL, Agree);
        if (!signedIn) ADD_FAILURE() << signedIn.error().Text();
        manager->ConnectAgain(ctx, config);
    }
    manager->Close();
    const auto verdict = Verdict();
    EXPECT_THAT(verdict, testing::HasSubstr(", 0 failed, 0 warnings")) << verdict;
}

// The others want what we don't have: a client's secret, an id that is given by hand or lies on the web,
// addresses without any metadata, and resuming a stream that broke off.
INSTANTIATE_TEST_SUITE_P(, Conformance,
                         testing::Values("initialize", "tools_call", "elicitation-sep1034-client-defaults",
                                         "auth/metadata-default", "auth/metadata-var1", "auth/metadata-var2",
                                         "auth/metadata-var3", "auth/scope-from-www-authenticate",
                                         "auth/scope-from-scopes-supported",
                                         "auth/scope-omitted-when-undefined", "auth/scope-step-up",
                                         "auth/scope-retry-limit", "auth/token-endpoint-auth-none",
                                         "auth/2025-03-26-oauth-metadata-backcompat"),
                         [](const auto& given) {
                             auto name = given.param;
                             std::erase_if(name, [](char c) { return !std::isalnum(c); });
                             return name;
                         });

}  // namespace
}  // namespace ui
