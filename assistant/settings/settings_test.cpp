/*
 * Checks the settings files on a real disk: where they lie, how they add up to a policy, and how
 * saving, consent, links, Git and old spellings are treated. The fixture gives each test its own
 * home folder and sets the environment so that the paths lead there. The usual course is to write
 * a scope's file, call load, which answers with the texts of the errors, and ask the policy that
 * it leaves behind. A file in the workspace loosens nothing until consent is recorded, by
 * RecordConsent or by PersistRule.
 */
#include "assistant/settings/settings.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "base/files/files.h"
#include "base/process/process.h"
#include "testing/home.h"

namespace assistant {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A home folder and a workspace with settings files.
class SettingsFiles : public testing::Test {
protected:
    // The administrator's file is named directly, as the variable below gives it. For the others
    // SettingsPath has to succeed, since its result is taken unchecked.
    std::string pathOf(RuleSource scope) const {
        return scope == RuleSource::PolicySettings ? home.File("policy.json") : *SettingsPath(scope, workspace);
    }
    void write(RuleSource scope, std::string_view text) {
        ASSERT_TRUE(files::WriteAtomic(pathOf(scope), text));
    }
    std::string read(RuleSource scope) { return files::Read(pathOf(scope)).value_or("none"); }
    // Reads as a run would, migrations included, and replaces the fixture's policy.
    std::vector<std::string> load() {
        auto loaded = LoadPolicy(workspace);
        policy = loaded.Value;
        std::vector<std::string> errors;
        for (const auto& error : loaded.Errors) errors.push_back(error.Text());
        return errors;
    }

    test::TemporaryHome home;
    test::Variable config{"XDG_CONFIG_HOME", std::nullopt};
    test::Variable user{"KOVOWENLO_USER_SETTINGS", std::nullopt};
    // The blanks around the path must be cut off, or no administrator's file would be found.
    test::Variable administrator{"KOVOWENLO_POLICY_SETTINGS", " " + home.File("policy.json") + " "};
    const std::string workspace = home.File("work");
    std::shared_ptr<Policy> policy;
};

TEST_F(SettingsFiles, LieWhereTheEnvironmentSays) {
    const auto path = [](RuleSource scope, const std::string& workspace) {
        const auto found = SettingsPath(scope, workspace);
        return found ? *found : "error: " + found.error().Text();
    };
    EXPECT_EQ(path(RuleSource::UserSettings, ""), home.File(".kovowenlo/settings.json"));
    EXPECT_EQ(path(RuleSource::ProjectSettings, "/w"), "/w/.kovowenlo/settings.json");
    EXPECT_EQ(path(RuleSource::LocalSettings, "/w"), "/w/.kovowenlo/settings.local.json");
    EXPECT_EQ(path(RuleSource::ProjectSettings, ""), "error: project settings need a project directory");
    EXPECT_EQ(path(RuleSource::Session, "/w"), "error: scope \"session\" is not persisted");
    {
        test::Variable folder("XDG_CONFIG_HOME", " /etc/x ");
        EXPECT_EQ(path(RuleSource::UserSettings, ""), "/etc/x/kovowenlo/settings.json");
        test::Variable file("KOVOWENLO_USER_SETTINGS", "mine.json");
        EXPECT_EQ(path(RuleSource::UserSettings, ""), *files::Absolute("mine.json"));
        // A blank value means no administrator's file, which is an empty path and no error.
        test::Variable none("KOVOWENLO_POLICY_SETTINGS", " ");
        EXPECT_EQ(path(RuleSource::PolicySettings, ""), "");
    }
}

TEST_F(SettingsFiles, LastScopeDecidesTheMode) {
    // A mode in the folder's file needs consent; without it "acceptEdits" would wait and the
    // user's plan would stay.
    ASSERT_TRUE(RecordConsent(workspace, {ModeEntry("acceptEdits"), ModeEntry("default")}));
    write(RuleSource::UserSettings,
          R"({"defaultMode": "plan", "permissions": {"additionalDirectories": ["/a", " "]}})");
    EXPECT_THAT(load(), IsEmpty());
    EXPECT_EQ(policy->Mode(), Mode::Plan);
    write(RuleSource::LocalSettings, R"({"defaultMode": "acceptEdits"})");
    load();
    EXPECT_EQ(policy->Mode(), Mode::AcceptEdits);
    // Migration leaves this one alone, since "plan" isn't among its old spellings. With the
    // capital it is read as the default mode and, with consent, replaces the user's plan.
    write(RuleSource::LocalSettings, R"({"defaultMode": "Plan"})");
    load();
    EXPECT_EQ(policy->Mode(), Mode::Default);
    write(RuleSource::PolicySettings, R"({"defaultMode": "bypassPermissions"})");
    load();
    EXPECT_EQ(policy->Mode(), Mode::BypassPermissions);
}

// Here the project's path and the user's are the same file. Taken once, as the user's, it gives
// one rule instead of two, and its mode and rule need no consent.
TEST_F(SettingsFiles, InTheHomeFolderAreThePersonsOwn) {
    write(RuleSource::UserSettings,
          R"({"defaultMode": "bypassPermissions", "permissions": {"allow": ["read"]}})");
    const auto loaded = LoadPolicy(home.Path());
    EXPECT_THAT(loaded.Errors, IsEmpty());
    EXPECT_EQ(loaded.Value->Mode(), Mode::BypassPermissions);
    EXPECT_EQ(loaded.Value->Rules().size(), 1u);
}

TEST_F(SettingsFiles, AProjectsLinksReachNothingElse) {
    write(RuleSource::UserSettings, R"({"style": "concise"})");
    write(RuleSource::PolicySettings, R"-({"permissions": {"deny": ["bash(rm:*)"]}})-");
    // Has an old key that migration would rename if it followed the link.
    ASSERT_TRUE(files::WriteAtomic(home.File("editor.json"), R"({"style": "dark"})"));
    ASSERT_TRUE(files::MakeFolders(workspace + "/.kovowenlo"));
    // Asked for before the link is made, because SettingsPath fails once it leads out.
    const auto local = pathOf(RuleSource::LocalSettings);
    for (const auto& target :
         {home.File("editor.json"), pathOf(RuleSource::UserSettings), home.File("policy.json")}) {
        ASSERT_EQ(::symlink(target.c_str(), local.c_str()), 0);
        EXPECT_THAT(load(), ElementsAre(local + " leads out of the project"));
        EXPECT_FALSE(
            PersistRule(policy.get(), workspace, {RuleSource::LocalSettings, Behavior::Allow, "bash"}));
        // The administrator's ban is all there is: the refused save granted nothing.
        ASSERT_EQ(policy->Rules().size(), 1u);
        EXPECT_EQ(policy->Rules()[0].Source, RuleSource::PolicySettings);
        ASSERT_TRUE(files::Remove(local));
    }
    EXPECT_EQ(*files::Read(home.File("editor.json")), R"({"style": "dark"})");

    // Opening a pipe for reading normally blocks until somebody writes. The error comes once,
    // since migrate leaves such a file to ReadSettings.
    ASSERT_EQ(::mkfifo(local.c_str(), 0600), 0);
    EXPECT_THAT(load(), ElementsAre(HasSubstr("not a regular file")));  // and doesn't wait for a writer
}

TEST_F(SettingsFiles, ABadEntryCostsOnlyItself) {
    // The blank allow rule is skipped in silence, "(x)" and 2 each give an error, and the deny
    // rule counts though it is no list. The hook can't be read for its timeout, but "Stop" doesn't
    // guard the tools, so nothing is unclear.
    write(RuleSource::UserSettings,
          R"-({"defaultMode": 1, "permissions": {"allow": ["write", "  ", "(x)", 2], "deny": "bash(rm:*)"},
               "hooks": [{"event": "Stop", "command": "x", "timeout": "5"}]})-");
    // Begins with a UTF-8 byte order mark, which must not spoil the reading. Its deny rule counts
    // without consent.
    write(RuleSource::ProjectSettings, "\xEF\xBB\xBF{\"permissions\": {\"deny\": [\"edit\"]}}");
    const auto path = pathOf(RuleSource::UserSettings);
    EXPECT_THAT(load(), ElementsAre(path + ": defaultMode can't be 1", HasSubstr("\"(x)\" is not of the form"),
                                    path + ": the allow rule 2 is no text"));
    std::vector<std::string> rules;
    for (const auto& rule : policy->Rules()) rules.push_back(rule.String());
    EXPECT_THAT(rules, ElementsAre("edit", "bash(rm:*)", "write"));
    EXPECT_EQ(policy->Unclear(), "");
}

TEST_F(SettingsFiles, NothingIsChangedWhileTheyMayForbidIt) {
    const Classification changes{.Risk = Risk::Write, .Summary = "write a"}, reads{.Summary = "read a"};
    const auto scopes = {RuleSource::UserSettings, RuleSource::ProjectSettings, RuleSource::LocalSettings,
                         RuleSource::PolicySettings};
    // A comma too many, a rule that is a number, a rule without its closing bracket, and a file
    // that is no object.
    for (const auto* text :
         {R"-({"permissions": {"deny": ["bash(rm:*)"],}})-", R"({"permissions": {"ask": [5]}})",
          R"-({"permissions": {"deny": ["bash(rm:*"]}})-", "[]"}) {
        for (const auto scope : scopes) {
            write(scope, text);
            load();
            // Even the mode that bypasses permissions gives way to a reason in Unclear.
            policy->SetMode(Mode::BypassPermissions);
            const auto refused = policy->Check("write", changes);
            EXPECT_EQ(refused.Behavior, Behavior::Deny) << text;
            EXPECT_THAT(refused.Message, HasSubstr(pathOf(scope))) << text;
            EXPECT_EQ(policy->Check("read", reads).Behavior, Behavior::Allow) << text;
            ASSERT_TRUE(files::Remove(pathOf(scope)));
        }
    }
    // So does a hook that guards the tools, unless it came with the folder and never runs unasked.
    const struct {
        // Want is a part of the reason expected from the user's file; empty means that none is
        // given, as for "Stopp", which is no guard.
        std::string Hook, Want;
    } hooks[] = {
        {R"([{"event": "PreToolUse", "command": "guard", "timeout": "5"}])", "a whole number expected"},
        {R"([{"event": "PreToolUse", "comand": "guard"}])", "lacks its command"},
        {R"([{"event": "preToolUse", "command": "guard"}])", "or a known event"},
        {R"({"PreToolUse": [{"command": "guard"}]})", "or a known event"},
        {R"([{"event": "PreToolUse", "command": "guard"}, {"event": "Stopp", "command": "x"}])", ""},
    };
    for (const auto& [hook, want] : hooks) {
        // The same hook in the project's file has to leave Unclear empty, as it wouldn't run
        // without consent anyway.
        write(RuleSource::ProjectSettings, R"({"hooks": )" + hook + "}");
        load();
        EXPECT_EQ(policy->Unclear(), "") << hook;
        write(RuleSource::UserSettings, R"({"hooks": )" + hook + "}");
        load();
        EXPECT_THAT(policy->Unclear(), HasSubstr(want)) << hook;
        EXPECT_EQ(policy->Unclear().empty(), want.empty()) << hook;
        ASSERT_TRUE(files::Remove(pathOf(RuleSource::UserSettings)));
    }
}

TEST_F(SettingsFiles, MayNamePlacesInTheHomeFolder) {
    write(RuleSource::UserSettings,
          R"-({"permissions": {"deny": ["read(~/diary/*)"], "additionalDirectories": ["~/notes"]}})-");
    EXPECT_THAT(load(), IsEmpty());
    const auto reading = [&](const std::string& file) {
        const auto path = home.File(file);
        return policy->Check("read", {.Paths = {path}, .Scope = path}).Behavior;
    };
    EXPECT_EQ(reading("diary/a"), Behavior::Deny);
    EXPECT_EQ(reading("notes/a"), Behavior::Allow);
    EXPECT_EQ(reading("other/a"), Behavior::Ask);
}

// Without a workspace the project's and the private file drop out, which is no error.
TEST_F(SettingsFiles, WorkWithoutAWorkspace) {
    write(RuleSource::UserSettings, R"({"defaultMode": "plan"})");
    const auto loaded = LoadPolicy("");
    EXPECT_THAT(loaded.Errors, IsEmpty());
    EXPECT_EQ(loaded.Value->Mode(), Mode::Plan);
}

TEST_F(SettingsFiles, KeepWhatOthersWroteIntoThem) {
    write(
        RuleSource::LocalSettings,
        R"({"theirs": {"b": 1.0}, "permissions": {"allow": ["read"], "more": [1]}, "outputStyle": "concise"})");
    load();
    ASSERT_TRUE(
        PersistRule(policy.get(), workspace, {RuleSource::LocalSettings, Behavior::Allow, "bash", "make *"}));
    // The second save finds the rule and writes nothing, so it stands in the file once.
    ASSERT_TRUE(
        PersistRule(policy.get(), workspace, {RuleSource::LocalSettings, Behavior::Allow, "bash", "make *"}));
    ASSERT_TRUE(PersistRule(policy.get(), workspace, {RuleSource::LocalSettings, Behavior::Deny, "write", ""}));
    // Known keys come first in the order of JsonFields, then the unknown ones, with their values
    // as written: 1.0 doesn't become 1.
    EXPECT_EQ(read(RuleSource::LocalSettings), R"-({
  "outputStyle": "concise",
  "permissions": {
    "allow": [
      "read",
      "bash(make *)"
    ],
    "deny": [
      "write"
    ],
    "more": [1]
  },
  "theirs": {"b": 1.0}
}
)-");
    EXPECT_EQ(files::Stat(pathOf(RuleSource::LocalSettings))->Mode, 0600u);
    EXPECT_EQ(policy->Rules().size(), 3u);  // granted each time; "read" waits for consent
}

// A colleague who clones the project would be asked to approve them.
// "Always allow" in one task, and a rule that the person writes while another works.
TEST_F(SettingsFiles, ReachARunThatGoesOn) {
    load();
    // Keeps the first policy alive, as the later load puts another into the fixture.
    const auto running = policy;
    running->Grant({{.Source = RuleSource::Session, .Behavior = Behavior::Allow, .Tool = "fetch"}});
    running->SetMode(Mode::AcceptEdits);
    const auto rules = [&] {
        // Makes the policy ask its callback, which reads the files again if their stamp has
        // changed.
        running->Refresh();
        std::vector<std::string> texts;
        for (const auto& rule : running->Rules()) texts.push_back(rule.String());
        return texts;
    };
    load();
    // Saved through the other policy, so it can reach the running one only by the file and the
    // recorded consent.
    ASSERT_TRUE(PersistRule(policy.get(), workspace,
                            {.Source = RuleSource::LocalSettings,
                             .Behavior = Behavior::Allow,
                             .Tool = "bash",
                             .Content = "npm test"}));
    EXPECT_THAT(rules(), ElementsAre("bash(npm test)", "fetch"));
    write(RuleSource::UserSettings, R"({"permissions": {"deny": ["write"]}})");
    EXPECT_THAT(rules(), ElementsAre("bash(npm test)", "fetch", "write"));
    ASSERT_TRUE(files::Remove(pathOf(RuleSource::UserSettings)));
    EXPECT_THAT(rules(), ElementsAre("bash(npm test)", "fetch"));
    // A new reading must not undo the mode set during the run.
    EXPECT_EQ(running->Mode(), Mode::AcceptEdits);
    // Also one that was saved from this task, once the person has deleted it from the file.
    ASSERT_TRUE(PersistRule(running.get(), workspace, {RuleSource::LocalSettings, Behavior::Allow, "write"}));
    EXPECT_THAT(rules(), ElementsAre("bash(npm test)", "write", "fetch"));
    ASSERT_TRUE(files::Remove(pathOf(RuleSource::LocalSettings)));
    // The rule granted through the task goes with its file; the session's own stays.
    EXPECT_THAT(rules(), ElementsAre("fetch"));
}

TEST_F(SettingsFiles, GitSeesTheProjectsButNotThePersons) {
    base::Context ctx;
    const auto filesInGit = [&] {
        return base::Run(ctx, {.Arguments = {"sh", "-c", "git init -q && git add -A && git ls-files"},
                               .Folder = workspace})
            .value()
            .Output;
    };
    write(RuleSource::ProjectSettings, "{}");
    load();
    ASSERT_TRUE(PersistRule(policy.get(), workspace, {RuleSource::LocalSettings, Behavior::Allow, "bash"}));
    // The .gitignore names itself and settings.local.json, so only the shared file shows.
    EXPECT_EQ(filesInGit(), ".kovowenlo/settings.json\n");

    // Where the project has a word on it, that holds.
    const auto ignored = home.File("work/.kovowenlo/.gitignore");
    ASSERT_TRUE(files::Write(ignored, "/other\n"));
    // Makes the private file new again, without which UpdateSettings wouldn't call KeepFromGit.
    ASSERT_TRUE(files::Remove(pathOf(RuleSource::LocalSettings)));
    ASSERT_TRUE(PersistRule(policy.get(), workspace, {RuleSource::LocalSettings, Behavior::Allow, "bash"}));
    EXPECT_EQ(*files::Read(ignored), "/other\n");
}

TEST_F(SettingsFiles, RememberOnlyWhatMayBeWritten) {
    load();
    EXPECT_EQ(PersistRule(policy.get(), workspace, {RuleSource::PolicySettings, Behavior::Allow, "bash"})
                  .error()
                  .Text(),
              "policy settings are administrator-managed and cannot be changed from a session");
    // Can't be parsed, so UpdateSettings stops before it writes and the text stays as it was.
    write(RuleSource::UserSettings, "broken");
    EXPECT_FALSE(PersistRule(policy.get(), workspace, {RuleSource::UserSettings, Behavior::Allow, "bash"}));
    EXPECT_EQ(read(RuleSource::UserSettings), "broken");
    EXPECT_FALSE(PersistRule(policy.get(), "", {RuleSource::LocalSettings, Behavior::Allow, "bash"}));
    // PersistRule grants only after saving, so the three failures left no rule.
    EXPECT_THAT(policy->Rules(), IsEmpty());
    EXPECT_TRUE(PersistRule(policy.get(), "", {RuleSource::Session, Behavior::Allow, "bash"}));
    EXPECT_EQ(policy->Rules().size(), 1u);
    // The folder "new" is made along the way. "permissions" is written even when empty, as its
    // field has no WhenSet.
    ASSERT_TRUE(WriteSettings(home.File("new/settings.json"), {}));
    EXPECT_EQ(*files::Read(home.File("new/settings.json")), "{\n  \"permissions\": {}\n}\n");
}

TEST_F(SettingsFiles, LoseNoRuleOfTwoWhoSaveAtOnce) {
    load();
    {
        // Four threads save ten rules each, numbered 0 to 39 and all different. Reading and
        // writing without one lock around both could lose some.
        std::vector<std::jthread> threads;
        for (int t = 0; t < 4; t++)
            threads.emplace_back([&, t] {
                for (int i = 0; i < 10; i++)
                    EXPECT_TRUE(
                        PersistRule(policy.get(), workspace,
                                    {RuleSource::LocalSettings, Behavior::Allow, std::to_string(t * 10 + i)}));
            });
    }
    // The threads are joined at the end of the block above, so all 40 saves are done.
    EXPECT_EQ(ReadSettings(pathOf(RuleSource::LocalSettings))->Permissions.Allow.size(), 40u);
}

TEST_F(SettingsFiles, AreRewrittenWhenTheirSpellingIsOld) {
    // Where Applied is empty, After has the very text of Before: the file isn't even laid out
    // anew.
    const struct {
        std::string_view Before, After;
        std::vector<std::string> Applied;
    } cases[] = {
        {R"({"defaultMode":" Auto "})", "{\n  \"defaultMode\": \"dontAsk\"\n}\n", {"normalise-default-mode"}},
        {R"({"defaultMode":"acceptEdits"})", R"({"defaultMode":"acceptEdits"})", {}},
        {R"({"defaultMode":"accept_edits"})",
         "{\n  \"defaultMode\": \"acceptEdits\"\n}\n",
         {"normalise-default-mode"}},
        {R"({"defaultMode":7})", R"({"defaultMode":7})", {}},
        {R"({"style":"concise","x":1})",
         "{\n  \"outputStyle\": \"concise\",\n  \"x\": 1\n}\n",
         {"rename-style-to-output-style"}},
        {R"({"style":"concise","outputStyle":"learning"})",
         "{\n  \"outputStyle\": \"learning\"\n}\n",
         {"rename-style-to-output-style"}},
        {R"([{"style":1}])", R"([{"style":1}])", {}},
        {"broken", "broken", {}},
    };
    for (const auto& c : cases) {
        write(RuleSource::UserSettings, c.Before);
        EXPECT_EQ(*MigrateSettingsFile(pathOf(RuleSource::UserSettings)), c.Applied) << c.Before;
        EXPECT_EQ(read(RuleSource::UserSettings), c.After);
        // The mode that the file had is kept, not replaced by the 0600 of writeLocked.
        EXPECT_EQ(files::Stat(pathOf(RuleSource::UserSettings))->Mode, 0644u);
    }
    EXPECT_THAT(*MigrateSettingsFile(home.File("missing.json")), IsEmpty());
    // The user's file still says "broken" from the last case. Migration passes over it without an
    // error, which is left to ReadSettings.
    EXPECT_THAT(MigrateSettings(workspace), IsEmpty());
}

}  // namespace
}  // namespace assistant
