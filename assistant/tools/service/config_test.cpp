/*
 * Calls the config tool in a temporary home and workspace, then checks its answers, the files on
 * disk and the policy that is loaded from them. The home holds the user's settings, the workspace
 * those of the project and the local ones. Besides plain changes, the tests hold the tool to its
 * limits: a refused change writes nothing, and an approval covers one value only.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include "assistant/settings/settings.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/service/service.h"
#include "testing/home.h"

namespace tools {
namespace {

using assistant::Risk;
using testing::HasSubstr;
using testing::StartsWith;

constexpr auto folders = "permissions.additionalDirectories";
constexpr auto localFile = ".kovowenlo/settings.local.json", projectFile = ".kovowenlo/settings.json";

class Config : public testing::Test {
protected:
    // An empty scope counts as none given, so these calls change the local settings.
    std::string call(std::string operation, std::string setting, std::string value, std::string scope = "") {
        return at.Call(*NewConfigTool(),
                       {{"operation", operation}, {"setting", setting}, {"value", value}, {"scope", scope}});
    }
    std::string get() { return at.Call(*NewConfigTool(), R"({"operation":"get"})"); }

    test::TemporaryHome home;
    test::Workspace at;
};

TEST_F(Config, ChangesSettingsAndReportsThem) {
    // "DEFAULT" is stored in the mode's own spelling, as the report below shows, and " Project" is
    // trimmed and lowered before it is matched.
    EXPECT_THAT(call("set", "defaultMode", "DEFAULT", " Project"),
                StartsWith("Updated defaultMode in the projectSettings settings (" + at.File(projectFile) + "). "));
    call("set", "outputStyle", "concise");
    for (const auto* folder : {"/a", "/b", "/c"}) call("add", folders, folder);
    EXPECT_EQ(call("add", folders, "/a"), "/a is already listed.");
    call("remove", folders, "/b");
    // The user's file has the same relative name as the project's but lies under the home. It
    // stays without settings throughout, so this heading serves both reports.
    const auto heading = "Configuration (per scope; later scopes win for defaultMode):\n- userSettings (" +
                         home.File(projectFile) + "): no supported settings set";
    EXPECT_EQ(get(), heading + "\n- projectSettings (" + at.File(projectFile) +
                         "):\n    defaultMode: default\n- localSettings (" + at.File(localFile) +
                         "):\n    outputStyle: concise\n    permissions.additionalDirectories: /a, /c");
    // Without a working directory only the user scope has a path: the report shrinks to the
    // heading, and a local change is refused.
    at.At.WorkingDir = "";
    EXPECT_EQ(get(), heading);
    EXPECT_EQ(call("add", folders, "/a"), "error: local settings need a project directory");
}

TEST_F(Config, AnApprovalIsForOneValue) {
    // The two calls differ in nothing but the folder, so unequal keys prove that the value is part
    // of what is approved.
    const auto key = [](const std::string& folder) {
        return assistant::ApprovalKey(*NewConfigTool(),
                                      {{"operation", "add"}, {"setting", folders}, {"value", folder}});
    };
    EXPECT_EQ(key("/srv"), key("/srv"));
    EXPECT_NE(key("/srv"), key("/"));
}

TEST_F(Config, WritesNothingForAChangeThatItRefuses) {
    // The cases fail at different steps: the name of the setting, the blank value, the scope, then
    // the value or the operation in applyTo. "get " with its space is not taken for a read and
    // fails as an operation.
    const struct {
        const char *Operation, *Setting, *Value, *Scope, *Want;
    } cases[] = {
        {"set", "hooks", "x", "", "manages only: defaultMode, outputStyle, permissions.additionalDirectories"},
        {"set", "defaultMode", " ", "", "value parameter is required"},
        {"set", "defaultMode", "plan", "policy", "scope \"policy\" is not writable"},
        {"set", "defaultMode", "Plan", "", "\"Plan\" is not a mode"},
        {"set", "defaultMode", "plan ", "", "\"plan \" is not a mode"},
        {"set", "defaultMode", "bypassPermissions", "", "bypass cannot be set through the config tool"},
        {"set", "outputStyle", "loud", "", "\"loud\" is not a known style; available: concise"},
        {"remove", folders, "/a", "", "/a is not in the localSettings additionalDirectories"},
        {"set", folders, "/a", "", "operation \"set\" does not apply to permissions.additionalDirectories"},
        {"get ", "defaultMode", "plan", "", "operation \"get \" does not apply to defaultMode"},
    };
    for (const auto& c : cases) EXPECT_THAT(call(c.Operation, c.Setting, c.Value, c.Scope), HasSubstr(c.Want));
    // Not even the settings folder may appear, in the workspace or in the home.
    EXPECT_FALSE(files::Exists(at.File(".kovowenlo")));
    EXPECT_FALSE(files::Exists(home.File(".kovowenlo")));
}

TEST_F(Config, LeavesABrokenFileAsItIs) {
    at.Write(localFile, "{broken");
    EXPECT_THAT(
        call("set", "defaultMode", "plan"),
        StartsWith("error: the localSettings settings could not be read (fix or remove " + at.File(localFile)));
    // The report still succeeds and mentions the broken file in its line, while a change to that
    // scope is an error.
    EXPECT_THAT(get(), HasSubstr("- localSettings: unreadable ("));
    EXPECT_EQ(at.Read(localFile), "{broken");
}

TEST_F(Config, ConsentCoversOnlyWhatWasApproved) {
    // The file arrives with a rule and a folder that nobody has approved. Setting the mode
    // consents to the mode alone. Adding /a changes nothing in the list but records consent to it,
    // so only the bash rule is left waiting. The unknown key must survive the rewriting of the
    // file.
    at.Write(projectFile, R"({"later":[1],"permissions":{"allow":["bash"],"additionalDirectories":["/a"]}})");
    call("set", "defaultMode", "acceptEdits", "project");
    EXPECT_EQ(call("add", folders, "/a", "project"), "/a is already listed.");
    const auto loaded = assistant::LoadPolicy(at.Path());
    EXPECT_EQ(loaded.Value->Mode(), assistant::Mode::AcceptEdits);
    EXPECT_THAT(loaded.Waiting, testing::ElementsAre(assistant::AllowRuleEntry("bash")));
    EXPECT_THAT(at.Read(projectFile), HasSubstr("\"later\""));
}

TEST_F(Config, FollowsNoLinkOutOfTheFolder) {
    at.Write("../elsewhere/settings.json", "{}");
    // The link's target is relative to the workspace that holds it, so it leads to the folder
    // written just above.
    ASSERT_EQ(::symlink("../elsewhere", at.File(".kovowenlo").c_str()), 0);
    EXPECT_THAT(call("set", "defaultMode", "plan", "project"), StartsWith("error: "));
    EXPECT_EQ(at.Read("../elsewhere/settings.json"), "{}");
}

TEST_F(Config, WhateverIsNotExactlyAReadIsAChange) {
    EXPECT_EQ(at.Classify(*NewConfigTool(), R"({"operation":"get"})").Risk, Risk::ReadOnly);
    const auto change =
        at.Classify(*NewConfigTool(), R"({"operation":"get ","setting":"defaultMode","value":"plan"})");
    EXPECT_EQ(change.Risk, Risk::Write);
    // The two spaces after "get" are the operation's own and the one from the format, so the
    // person sees the operation as it was given.
    EXPECT_EQ(change.Summary, "get  defaultMode = plan in local settings");
}

}  // namespace
}  // namespace tools
