// A real Session for tests, between a scripted model and a scripted person.
#pragma once
#include <gmock/gmock.h>

#include <algorithm>
#include <mutex>

#include "assistant/run/session.h"
#include "base/files/files.h"
#include "testing/home.h"
#include "testing/model.h"
#include "testing/server.h"

namespace test {

using Texts = std::vector<std::string>;

// Says its argument "say", unless it is given something else to do. The argument "path" is what it touches.
struct ScriptedTool : assistant::Tool, assistant::Classifier, assistant::ConcurrencyLane {
    using Arguments = assistant::Arguments;
    using Context = assistant::ToolContext;
    using Result = base::Result<assistant::ToolResult>;

    std::string Called;
    assistant::Risk Risk = assistant::Risk::ReadOnly;
    // While this is empty, Execute answers with "say". Setting it leaves Classify and Lane as they
    // are.
    std::function<Result(base::Context&, const Context&, const Arguments&)> Does;

    static std::string Text(const Arguments& arguments, std::string_view name) {
        return std::string(json::Text(arguments.if_contains(name)));
    }
    std::string Name() const override { return Called; }
    std::string Description() const override { return "For tests."; }
    sdk::ToolFunction Schema() const override { return {.Name = Called, .Description = Description()}; }
    // Read from the call and not from the tool, so calls to one tool in the same batch can name
    // different lanes.
    std::string Lane(const Arguments& arguments) const override { return Text(arguments, "lane"); }
    // A call without "path" reports a risk but touches nothing. With one, the path is joined to
    // at.Shell(), so it follows the place of the call and not the fixture's Workspace.
    assistant::Classification Classify(const Context& at, const Arguments& arguments) const override {
        if (!arguments.contains("path")) return {.Risk = Risk};
        return {.Risk = Risk, .Paths = {files::Join(at.Shell(), Text(arguments, "path"))}};
    }
    Result Execute(base::Context& ctx, const Context& at, const Arguments& arguments) override {
        return Does ? Does(ctx, at, arguments) : assistant::ToolResult{Text(arguments, "say")};
    }
};

struct Person : assistant::ApprovalPrompter {
    // Approves one call at a time unless a test replaces it. It gets the Context, so a replacement
    // can cancel it or wait for its end, and it may return an error.
    std::function<base::Result<assistant::Approval>(base::Context&)> Answer = [](base::Context&) {
        return assistant::Approval{.Decision = assistant::ApprovalDecision::Once};
    };
    std::vector<assistant::ApprovalRequest> Asked;

    base::Result<assistant::Approval> PromptApproval(base::Context& ctx,
                                                     const assistant::ApprovalRequest& request) override {
        // Noted before the answer, so a request is on record even when Answer fails.
        Asked.push_back(request);
        return Answer(ctx);
    }
};

class EventLog : public assistant::EventSink {
public:
    // Sees each event first, and may refuse it.
    std::function<base::Result<>(const assistant::Event&)> Watch;

    base::Result<> Emit(const assistant::Event& event) override {
        // Runs before the lock is taken, so Watch may itself call Of or Story; the mutex isn't
        // recursive. An event it refuses returns its error to the emitter and is not logged.
        if (Watch) TRY(Watch(event));
        std::lock_guard lock(mutex);
        events.push_back(event);
        return {};
    }
    std::vector<assistant::Event> Of(std::string_view type) const {
        std::lock_guard lock(mutex);
        // Works on a copy, so the caller holds nothing that a later Emit could move.
        auto some = events;
        std::erase_if(some, [&](const auto& event) { return event.Type != type; });
        return some;
    }
    // Picks one string member of each event, as in Of("tool_finished", &Event::Content). It takes
    // no lock itself: the other Of does, and locking twice would hang.
    Texts Of(std::string_view type, std::string assistant::Event::*field) const {
        Texts texts;
        for (const auto& event : Of(type)) texts.push_back(event.*field);
        return texts;
    }
    // "tool_finished done", without the events that come by the word.
    Texts Story() const {
        std::lock_guard lock(mutex);
        Texts story;
        for (const auto& event : events) {
            if (event.Type.ends_with("_delta") || event.Type.ends_with("_progress")) continue;
            // Joined without a separator: an event that has both Status and ToolStatus, as when a
            // cancel came during a tool, shows them as one word with Status first.
            const auto detail = event.Status + event.ToolStatus + event.CompactionTrigger;
            story.push_back(detail.empty() ? event.Type : event.Type + " " + detail);
        }
        return story;
    }

private:
    mutable std::mutex mutex;
    std::vector<assistant::Event> events;
};

// An empty role takes the messages of every role.
inline Texts Contents(const assistant::Messages& messages, std::string_view role = "") {
    Texts contents;
    for (const auto& message : messages)
        if (role.empty() || message.Role == role) contents.push_back(message.Content);
    return contents;
}

// Change Options and Turn, script the model, then Say something. The tools "read" and "write" are there.
class AgentTest : public testing::Test {
protected:
    AgentTest() {
        EXPECT_TRUE(files::MakeFolders(Workspace));
        AddTool("read");
        AddTool("write", assistant::Risk::Write);
    }

    // The local pointer ends with this function, so the reference relies on the share that the
    // registry keeps. Tests use it to set Does or Risk later.
    ScriptedTool& AddTool(std::string name, assistant::Risk risk = assistant::Risk::ReadOnly) {
        const auto tool = std::make_shared<ScriptedTool>();
        tool->Called = std::move(name);
        tool->Risk = risk;
        Tools->Register(tool);
        return *tool;
    }
    // Options.Hooks stays unset until the first call, so a test without hooks runs without a
    // HookRunner. Further calls add to the same one.
    void AddHook(std::string_view event, std::string command) {
        hooks->Hooks.push_back({.Event = std::string(event), .Command = std::move(command)});
        Options.Hooks = hooks;
    }
    // Replaces the whole policy: rules of an earlier call are gone, not added to.
    void UsePolicy(std::vector<assistant::Rule> rules = {}) {
        Options.Policy = std::make_shared<assistant::Policy>(assistant::Mode::Default, Workspace, rules);
    }
    // Gives the script of the summaries.
    test::Model& UseCompactor(std::int64_t window) {
        // Summaries are asked of the same Model as the conversation and told apart by the words
        // below, hence the separate script. Options.Wait is read here, so a test that changes it
        // must do so before this call.
        Options.Compactor = std::make_shared<assistant::SimpleCompactor>(
            Model, assistant::CompactionOptions{.ContextWindowTokens = window, .Wait = Options.Wait});
        return Model->When("Conversation to summarise");
    }

    // Built at the first use, which is why Options must be set before the first Say, Try or
    // Failure. Later calls give the same Session; after EndSession the next one is built from
    // Options as they are then, as if the program had been started anew.
    assistant::Session& Session() { return session ? *session : session.emplace(Options); }
    void EndSession() { session.reset(); }
    assistant::RunOutcome Try(std::string words = "Go.") {
        // A copy, so the words of one turn don't pile up in Turn and come again with the next.
        auto turn = Turn;
        turn.NewMessages.push_back({"user", std::move(words)});
        return Session().Run(Ctx, std::move(turn));
    }
    // The conversation afterwards.
    assistant::Messages Say(std::string words = "Go.") {
        auto outcome = Try(std::move(words));
        // An Error fails the test even when the outcome has a Result beside it.
        EXPECT_FALSE(outcome.Error) << outcome.Error->Text();
        return outcome.Result.value().Messages;
    }
    // The error of a turn that has no result.
    std::string Failure(std::string words = "Go.") {
        const auto outcome = Try(std::move(words));
        EXPECT_FALSE(outcome.Result);
        return outcome.Error.value().Text();
    }

    // The order of the members matters: Temporary and Workspace are made from Home, and Options
    // from Workspace, Model, Events, Tools and Person, so each must stand after what it uses.
    TemporaryHome Home;
    Variable Temporary{"TMPDIR", Home.Path()};
    const std::string Workspace = files::Resolve(Home.File("project")).value();
    base::Context Ctx;
    const std::shared_ptr<test::Model> Model = std::make_shared<test::Model>();
    const std::shared_ptr<test::Person> Person = std::make_shared<test::Person>();
    const std::shared_ptr<EventLog> Events = std::make_shared<EventLog>();
    const std::shared_ptr<assistant::Registry> Tools = std::make_shared<assistant::Registry>();
    // Wait returns at once whatever pause is asked for, so tests lose no time on it. It gives
    // false once the Context is cancelled, as a pause that was cut short would.
    assistant::SessionOptions Options{
        .Client = Model,
        .EventSinks = {Events},
        .Tools = Tools,
        .ApprovalPrompter = Person,
        .WorkingDir = Workspace,
        .Wait = [](base::Context& ctx, std::chrono::nanoseconds) { return !ctx.Cancelled(); }};
    assistant::RunOptions Turn{.ChatID = "chat", .Model = "large:cloud"};

private:
    const std::shared_ptr<assistant::HookRunner> hooks = std::make_shared<assistant::HookRunner>();
    // Last, so it is destroyed first, while the hooks, the Context and the temporary home still
    // exist.
    std::optional<assistant::Session> session;
};

}  // namespace test
