// Against the protocol's reference server, on each of the three ways.
#include <gmock/gmock.h>

#include "mcp/test_manager.h"
#include "mcp/wire/client.h"
#include "testing/peers.h"

namespace mcp {
namespace {

using testing::HasSubstr;

ManagerHooks hooks() {
    return {
        .RootsProvider =
            [] {
                return std::vector<Root>{{"file:///work", "work"}};
            },
        .SamplingHandler =
            [](base::Context&, const std::string& server, const CreateMessageParams& params) {
                const auto said = server + " asked: " + params.Messages.at(0).Content.Text;
                return CreateMessageResult{"assistant", {.Type = "text", .Text = said}, "model"};
            },
        .ElicitationHandler =
            [](auto&, auto&, auto&) {
                return ElicitResult{"accept", {{"name", "Ada"}}};
            },
    };
}

class ReferenceServer : public WithManager, public testing::WithParamInterface<std::string> {
protected:
    ServerConfig Start() {
        ServerConfig config{.Type = GetParam(), .AllowSampling = true, .Name = "reference"};
        if (GetParam() == "stdio") {
            const auto command = test::PeerCommand(test::ReferenceToolServer, {"stdio"});
            config.Command = command.front();
            config.Args = {command.begin() + 1, command.end()};
        } else {
            const bool older = GetParam() == "sse";
            peer.emplace(test::ReferenceToolServer, std::vector<std::string>{older ? "sse" : "streamableHttp"});
            config.URL = peer->Url() + (older ? "/sse" : "/mcp");
        }
        return config;
    }
    std::string Call(const std::string& tool, const json::Object& arguments = {}) {
        const auto result = manager->CallTool(ctx, "reference", tool, arguments);
        return result ? TextContent(*result) : test::Failure(result);
    }

    std::optional<test::PeerServer> peer;
};

TEST_P(ReferenceServer, UnderstandsUs) {
    manager = std::make_shared<Manager>(tokens, manifest, hooks());
    manager->Reconcile(ctx, {Start()});
    const auto record = manager->Find("reference");
    ASSERT_FALSE(record->Err) << record->Err->Text();
    EXPECT_GT(record->Tools.size(), 10u);
    EXPECT_EQ(manager->Instructions().size(), 1u);
    EXPECT_TRUE(record->Client->Ping(ctx));

    const auto large = "grüße\n" + std::string(80'000, 'a');
    EXPECT_EQ(Call("echo", {{"message", large}}), "Echo: " + large);
    EXPECT_THAT(Call("get-tiny-image"), HasSubstr("[image omitted: image/png, "));
    EXPECT_THAT(Call("get-resource-links"), HasSubstr("[resource demo://"));
    EXPECT_THAT(Call("get-sum", {{"a", "one"}}), HasSubstr("-32602"));
    EXPECT_THAT(Call("trigger-sampling-request", {{"prompt", "why?"}}), HasSubstr("reference asked: "));
    EXPECT_THAT(Call("trigger-elicitation-request"), HasSubstr("Ada"));
    // On the newer way it asks for them on a stream that we don't open.
    if (GetParam() != "http") {
        EXPECT_THAT(Call("get-roots-list"), HasSubstr("file:///work"));
    }

    const auto resource = manager->Resources(ctx).at("reference").at(0);
    EXPECT_FALSE(record->Client->ReadResource(ctx, resource.Uri).value().at(0).Text.empty());
    EXPECT_FALSE(manager->Prompts(ctx).at("reference").empty());
    const auto prompt = record->Client->GetPrompt(ctx, "args-prompt", {{"city", "Oslo"}});
    EXPECT_THAT(prompt.value().Messages.at(0).Content.Text, HasSubstr("Oslo"));
    manager->Close();
}

INSTANTIATE_TEST_SUITE_P(Ways, ReferenceServer, testing::Values("stdio", "http", "sse"));

}  // namespace
}  // namespace mcp
