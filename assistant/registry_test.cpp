#include "assistant/registry.h"

#include <gmock/gmock.h>
#include <re2/re2.h>

namespace assistant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class namedTool : public Tool {
public:
    explicit namedTool(std::string name, std::string description = "does something")
        : name(std::move(name)), description(std::move(description)) {}
    std::string Name() const override { return name; }
    std::string Description() const override { return description; }
    sdk::ToolFunction Schema() const override { return {.Name = name, .Description = description}; }
    base::Result<ToolResult> Execute(base::Context&, const ToolContext& at,
                                     const Arguments& arguments) override {
        return ToolResult{.Content = at.Shell() + " " + json::Write(arguments)};
    }

private:
    const std::string name, description;
};

class hiddenTool : public namedTool, public Deferred {
public:
    hiddenTool(std::string name, std::string hint) : namedTool(std::move(name)), hint(std::move(hint)) {}
    std::string SearchHint() const override { return hint; }

private:
    const std::string hint;
};

template <typename T = namedTool, typename... Args>
std::shared_ptr<Tool> make(Args... args) {
    return std::make_shared<T>(args...);
}

Registry someTools() {
    Registry tools;
    tools.Register(make("write"));
    tools.Register(make("read"));
    tools.Register(make("browse"));
    tools.Register(make<hiddenTool>("monitor", "watch from the SHELL"));
    tools.Register(make<hiddenTool>("quiet", ""));
    tools.DefineGroup({.Name = "web", .Summary = "Shell windows and pages"}, {"browse", "unknown"});
    return tools;
}

TEST(Registry, KeepsTheLastToolOfAName) {
    Registry tools;
    tools.Register(make("read", "old"));
    tools.Register(make("read", "new"));
    tools.Register(nullptr);
    ASSERT_THAT(tools.Names(), ElementsAre("read"));
    EXPECT_EQ(tools.Get("read")->Description(), "new");
    EXPECT_EQ(tools.Get("Read"), nullptr);
    EXPECT_EQ(json::Write(tools.Tools()),
              R"([{"type":"function","function":{"name":"read","description":"new",)"
              R"("parameters":{"type":"","properties":null}}}])");
}

TEST(Registry, TellsWhatItHoldsBack) {
    auto tools = someTools();
    tools.DefineGroup({.Name = "empty"}, {"unknown"});
    const auto held = tools.HeldBack({});
    ASSERT_EQ(held.Groups.size(), 1);
    EXPECT_EQ(held.Groups[0].Summary, "Shell windows and pages");
    EXPECT_THAT(held.Groups[0].Tools, ElementsAre("browse"));
    EXPECT_THAT(tools.HeldBack({"web"}).Groups, IsEmpty());
    ASSERT_EQ(held.Deferred.size(), 2);
    EXPECT_EQ(held.Deferred[0].Name + ": " + held.Deferred[0].Hint, "monitor: does something");
}

TEST(Registry, FiltersToolsWithTheirGroups) {
    const auto tools = someTools();
    EXPECT_THAT(tools.Filter({" read "}, {}).Names(), ElementsAre("read"));
    EXPECT_THAT(tools.Filter({"read"}, {"read"}).Names(), IsEmpty());
    EXPECT_THAT(tools.Filter({}, {"browse"}).GroupNames(), IsEmpty());
    const auto all = tools.Filter({}, {});
    EXPECT_EQ(all.Names(), tools.Names());
    EXPECT_EQ(all.GroupOf("browse"), "web");
}

TEST(Registry, OffersWhatIsNotHeldBack) {
    const auto tools = someTools();
    EXPECT_THAT(tools.OfferedNames({}, {}), ElementsAre("read", "write"));
    EXPECT_THAT(tools.OfferedNames({"web"}, {"quiet"}), ElementsAre("browse", "quiet", "read", "write"));
    EXPECT_EQ(tools.Advertised({}).size(), 3u);
}

TEST(Registry, FindsOnlyToolsThatAreHeldBack) {
    const auto tools = someTools();
    const auto found = tools.Search({"SHELL", ""});
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0].Name + "/" + found[0].Hint + "/" + found[0].Group, "browse/does something/web");
    EXPECT_EQ(found[1].Name + "/" + found[1].Hint + "/" + found[1].Group, "monitor/watch from the SHELL/");
    EXPECT_EQ(tools.Search({}).size(), 3u);
    EXPECT_EQ(tools.Search({"quiet"})[0].Hint, "does something");

    auto more = tools;
    more.Register(make<hiddenTool>("quiet", "needs no web"));
    ASSERT_EQ(more.Search({" Web "}).size(), 1u);  // the group of that name, not all that mention the word
    EXPECT_EQ(more.Search({" Web "})[0].Name, "browse");
    EXPECT_EQ(more.Search({"we"}).size(), 2u);
    const auto isOffered = [](const std::string& name) { return name == "browse"; };
    EXPECT_EQ(more.Search({"web"}, isOffered).at(0).Name, "quiet");  // "code" once found only "lsp", which was there
}

TEST(Registry, RunsACall) {
    base::Context ctx;
    const auto tools = someTools();
    sdk::ToolCall call{.Function = {.Name = "read"}};
    EXPECT_EQ(tools.Execute(ctx, {.WorkingDir = "/w"}, call)->Content, "/w {}");
    call.Function.Arguments.Set("path", "a");
    EXPECT_EQ(tools.Execute(ctx, {"/w", "/w/src"}, call)->Content, R"(/w/src {"path":"a"})");
    call.Function.Name = "fly";
    EXPECT_EQ(tools.Execute(ctx, {}, call).error().Text(), "unknown tool: fly");
}

class laneTool : public namedTool, public ConcurrencyLane, public ConcurrencySafe {
public:
    laneTool() : namedTool("lane") {}
    std::string Lane(const Arguments& arguments) const override {
        return arguments.contains("app") ? "app:x" : "";
    }
    bool IsConcurrencySafe(const Arguments&) const override { return false; }
};

class judgingTool : public namedTool, public Classifier, public ScopedTool {
public:
    judgingTool() : namedTool("judge") {}
    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        return {.Risk = arguments.empty() ? Risk::ReadOnly : Risk::Write, .Paths = {at.WorkingDir + "/x"}};
    }
    std::string ApprovalScope(const Arguments& arguments) const override {
        return arguments.empty() ? "" : " all ";
    }
};

class askingTool : public namedTool, public ApprovalRequired {
public:
    askingTool() : namedTool(" ask ") {}
    bool RequiresApproval(const Arguments&) const override { return true; }
};

TEST(Tool, SaysItselfWhetherItRunsBesideOthers) {
    const Arguments none, some{{"app", "x"}};
    EXPECT_TRUE(IsConcurrencySafe(make<laneTool>().get(), {}, some));
    EXPECT_FALSE(IsConcurrencySafe(make<laneTool>().get(), {}, none));
    EXPECT_TRUE(IsConcurrencySafe(make<judgingTool>().get(), {}, none));
    EXPECT_FALSE(IsConcurrencySafe(make<judgingTool>().get(), {}, some));
    EXPECT_FALSE(IsConcurrencySafe(make("read").get(), {}, none));
    EXPECT_FALSE(IsConcurrencySafe(nullptr, {}, none));
}

TEST(Tool, IsJudgedEvenWhenItJudgesNothing) {
    auto call = Classify(judgingTool(), {.WorkingDir = "/w"}, {{"a", 1}});
    EXPECT_EQ(call.Summary, "judge");
    EXPECT_EQ(call.Scope, " all ");
    EXPECT_THAT(call.Paths, ElementsAre("/w/x"));

    call = Classify(askingTool(), {}, {});
    EXPECT_EQ(String(call.Risk), "write");
    EXPECT_EQ(call.Scope, "ask");
    EXPECT_EQ(String(Classify(namedTool("read"), {}, {}).Risk), "read-only");
}

TEST(Tool, ApprovalsOfOneToolNeverCoverAnother) {
    EXPECT_EQ(ApprovalKey(judgingTool(), {{"a", 1}}), std::string("judge\0all", 9));
    EXPECT_EQ(ApprovalKey(judgingTool(), {}), "");
    EXPECT_EQ(ApprovalKey(askingTool(), {}), "ask");
}

}  // namespace
}  // namespace assistant
