/*
 * Checks what the terminal chat is given at its start and when it changes models, against an
 * engine whose answers the tests write themselves. The fixture sets up a temporary home, that
 * engine and a host joined to it. A test first sets the answers, then calls the host or the model
 * functions and compares tools, prompt, window sizes and warnings. Warnings pile up in the host
 * until they are taken, so their check comes last.
 */
#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/text.h"
#include "cli/agent/host.h"
#include "cli/agent/models.h"
#include "testing/engine.h"

namespace cli {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The host is built from the engine's client, so it has to be declared after the engine.
class Agent : public testing::Test {
protected:
    Agent() { Shows(R"({"capabilities":["tools","thinking","audio"],"details":{"context_length":4096}})"); }
    // A later call replaces the answer of an earlier one, which lets a test change the model
    // halfway.
    void Shows(std::string model, int status = 200) {
        engine.Server.Answer("POST", "/api/show", status, std::move(model));
    }

    base::Context ctx;
    test::TemporaryHome home;
    test::Engine engine;
    agentHost host{engine.Client()};
};

// The skill is named like a built-in slash command, so it is dropped with a warning. The skill
// tool is there all the same, because other skills remain.
TEST_F(Agent, StartsWithWhatTheModelCanDo) {
    ASSERT_TRUE(files::WriteAtomic(home.File(".kovowenlo/skills/help/SKILL.md"),
                                   "---\nname: help\ndescription: d\n---\nx"));
    const auto options = host.StartOptions(ctx, "m").value();
    EXPECT_THAT(options.Tools->Names(), ElementsAre("bash", "bash_input", "bash_kill", "bash_output", "edit",
                                                    "read", "skill", "web_fetch", "web_search"));
    EXPECT_TRUE(options.MultiModal && options.Think.Bool());
    EXPECT_EQ(options.ContextWindowTokens, 4096);
    EXPECT_THAT(options.SystemPrompt,
                testing::ContainsRegex("the model is m.\n\nCurrent date: [A-Za-z]+, [A-Za-z]+ [1-9]"));
    EXPECT_THAT(options.SystemPrompt, HasSubstr("skill-creator"));
    // With the tools switched off the prompt ends before the list of skills.
    EXPECT_THAT(options.SystemPromptForModel(ctx, "m", options.Tools, true),
                testing::Not(HasSubstr("skill-creator")));
    EXPECT_THAT(options.TakeWarnings(), ElementsAre("warning: ignoring agent skill(s): help"));
}

TEST_F(Agent, LeavesOutToolsThatAreSwitchedOffOrCannotWork) {
    // Even the value 0 switches the shell off.
    const test::Variable noShell("KOVOWENLO_AGENT_DISABLE_SHELL", "0");
    engine.Server.Answer("GET", "/api/status", 200, R"({"cloud":{"disabled":true}})");
    const auto options = host.StartOptions(ctx, "m").value();
    EXPECT_THAT(options.Tools->Names(), ElementsAre("edit", "read", "skill"));
    EXPECT_EQ(options.CheckCloudModel(ctx, "m:cloud").error().Text(), "remote inference is unavailable");

    // Both questions below fail with the same text, but the host keeps it once. With the one about
    // web search that makes two warnings.
    Shows(R"({"error":"broken"})", 500);
    EXPECT_EQ(options.ToolRegistryForModel(ctx, "m"), nullptr);
    EXPECT_FALSE(options.MultiModalForModel(ctx, "m"));
    EXPECT_THAT(options.TakeWarnings(), ElementsAre(HasSubstr("web search is unavailable"),
                                                    HasSubstr("could not check model capabilities")));
}

// A 404 leaves the chat without a model, while a 500 stops the start.
TEST_F(Agent, OnlyAnUnknownModelIsForgiven) {
    Shows("{}", 404);
    EXPECT_EQ(host.StartOptions(ctx, "gone").value().Model, "");
    Shows("{}", 500);
    EXPECT_FALSE(host.StartOptions(ctx, "m"));
}

TEST_F(Agent, AnUnlistedModelIsForgottenOnlyAtAnotherCloud) {
    Shows(R"({"remote_host":"https://one.example"})");
    EXPECT_EQ(host.StartOptions(ctx, "m", "https://one.example").value().Model, "m");
    EXPECT_EQ(host.StartOptions(ctx, "m", "https://two.example").value().Model, "");
}

TEST_F(Agent, FindsTheContextWindowWhereverItIsTold) {
    engine.Server.Answer("GET", "/api/experimental/model-recommendations", 200,
                         R"({"recommendations":[{"model":"Big:latest","context_length":999}]})");
    // With 7 as the fallback: 'big:cloud' finds 'Big:latest' among the recommendations, but plain
    // 'big' never asks for them. The general key beats the larger 9000. 4096.5 counts as 4096 and
    // loses to 32768, and 'xcontext_length' lacks the dot. Neither -1 nor 1e30 is usable.
    const struct {
        std::string Model, Info;
        std::int64_t Window;
    } cases[] = {
        {"big:cloud", "{}", 999},
        {"big", "{}", 7},
        {"m", R"({"a.context_length":9000,"general.context_length":" 8192 "})", 8192},
        {"m", R"({"a.context_length":4096.5,"context_length":32768,"xcontext_length":99999})", 32768},
        {"m", R"({"a.context_length":"-1","b.context_length":1e30})", 7},
    };
    for (const auto& c : cases) {
        Shows(R"({"model_info":)" + c.Info + "}");
        EXPECT_EQ(agentContextWindowForModel(ctx, engine.Client(), c.Model, 7), c.Window) << c.Info;
    }
}

// 'plain' names no cloud and is left out, and 'BIG:cloud' repeats a recommendation. The engine's
// own models follow the recommended ones, sorted by name.
TEST_F(Agent, OffersEachModelOnceAndTellsWhoHasToSignIn) {
    engine.Server.Answer(
        "GET", "/api/experimental/model-recommendations", 200,
        R"({"recommendations":[{"model":"big:cloud","context_length":128000},{"model":"plain"}]})");
    engine.Server.Answer("GET", "/api/tags", 200, R"({"models":[{"name":"z:cloud"},{"name":"BIG:cloud"},
        {"name":"atlas:latest","details":{"family":"f","parameter_size":"7000000000","context_length":8000}}]})");
    engine.Server.Answer("POST", "/api/me", 401, R"({"signin_url":"in"})");
    const auto options = agentModelOptions(ctx, engine.Client()).value();
    std::vector<std::string> rows;
    for (const auto& row : options)
        rows.push_back(text::Join({row.Name, row.Description, row.AvailabilityBadge, row.SignInURL}, "|"));
    EXPECT_THAT(rows, ElementsAre("big:cloud|cloud - 128K ctx|Sign in required|in",
                                  "atlas|local - f 7B - 8K ctx||", "z:cloud||Sign in required|in"));
}

}  // namespace
}  // namespace cli
