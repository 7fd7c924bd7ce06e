/*
 * Plays a downloaded project against the settings loaders, with a temporary home that holds the
 * person's files, the project "w" and whatever lies outside it. Tests write files or links, then
 * load policy, hooks and consent afresh, so each check sees what is on disk at that moment. They
 * cover what waits for consent, what recording changes, which links are followed, and how a broken
 * administrator's file acts.
 */
#include "assistant/settings/consent.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "assistant/settings/agent_definitions.h"
#include "assistant/settings/hooks.h"
#include "assistant/settings/output_styles.h"
#include "assistant/settings/plugins.h"
#include "base/files/files.h"
#include "testing/home.h"

namespace assistant {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A folder that the person has just downloaded.
class ForeignFolder : public testing::Test {
protected:
    // Paths start at the temporary home: ".kovowenlo/" is the person's configuration,
    // "w/.kovowenlo/" the project's.
    void write(const std::string& path, std::string_view text) {
        ASSERT_TRUE(files::WriteAtomic(home.File(path), text));
    }
    void link(const std::string& path, const std::string& target) {
        // symlink() makes no parent folders, so they have to be there first.
        ASSERT_TRUE(files::MakeFolders(std::string(files::Folder(home.File(path)))));
        ASSERT_EQ(::symlink(home.File(target).c_str(), home.File(path).c_str()), 0);
    }
    // Takes the consent from disk, so entries agreed to only in memory still show up here.
    std::vector<std::string> waiting(const std::string& folder = "w") {
        std::vector<std::string> out;
        for (const auto& entry : WaitingForConsent(home.File(folder), LoadConsent(home.File(folder))))
            out.push_back(entry.Summary());
        return out;
    }
    Decision runs(const std::string& command) {
        return LoadPolicy(workspace).Value->Check("bash",
                                                  {.Risk = Risk::Write, .Summary = command, .Scope = command});
    }

    test::TemporaryHome home;
    // Must stay below home: members are initialized in the order of their declaration, and this
    // one uses home.
    const std::string workspace = home.File("w");
};

TEST_F(ForeignFolder, TightensFreelyAndLoosensOnlyWithConsent) {
    write(".kovowenlo/settings.json", R"({"defaultMode": "acceptEdits"})");
    write("w/.kovowenlo/settings.json", R"-({"permissions": {"allow": ["bash"], "deny": ["bash(rm:*)"]}})-");
    // Holds the same allow rule as settings.local.json below, there with blanks around it; the
    // list must show it once. The deny rule needs no consent.
    write("w/.kovowenlo/settings.local.json", R"({"defaultMode": "yolo",
        "permissions": {"allow": [" bash "], "additionalDirectories": ["/"]},
        "hooks": [{"event": "Stop", "command": "a", "note": "harmless"}]})");
    write("w/.kovowenlo/plugins/p/hooks.json", R"([{"event": "Stop", "command": "b"}])");
    // Entries appear in normal form: "yolo" as dontAsk, and the hook without its "note", which
    // changes nothing about what runs.
    EXPECT_THAT(waiting(), ElementsAre("allow rule: bash", "mode: dontAsk", "working folder: /",
                                       R"(hook: {"event":"Stop","command":"a"})",
                                       R"(hook: {"event":"Stop","command":"b"})"));
    const auto policy = LoadPolicy(workspace).Value;
    // Until there is consent, the mode from the person's own settings holds.
    EXPECT_EQ(policy->Mode(), Mode::AcceptEdits);
    // The folder asked for "/" as a working folder; had that counted already, this read would not
    // ask.
    EXPECT_EQ(policy->Check("read", {.Paths = {"/etc/passwd"}}).Behavior, Behavior::Ask);
    EXPECT_EQ(runs("make").Behavior, Behavior::Ask);
    EXPECT_EQ(runs("rm a").Behavior, Behavior::Deny);
    EXPECT_THAT(LoadHooks(workspace).Hooks, IsEmpty());

    // For one run.
    const auto entries = WaitingForConsent(workspace, {});
    Consent once;
    once.Add(entries);
    EXPECT_EQ(LoadPolicy(workspace, once).Value->Mode(), Mode::DontAsk);
    EXPECT_EQ(LoadHooks(workspace, once).Hooks.size(), 2u);
    // The consent in `once` was never recorded, so all five entries still wait.
    EXPECT_EQ(waiting().size(), 5u);

    ASSERT_TRUE(RecordConsent(workspace, entries));
    EXPECT_THAT(waiting(), IsEmpty());
    EXPECT_EQ(runs("make").Behavior, Behavior::Allow);
    EXPECT_EQ(files::Stat(home.File(".kovowenlo/consent.json"))->Mode, 0600u);

    // One more command in the text makes it another hook, and the consent to "b" doesn't stretch
    // to "b; c".
    write("w/.kovowenlo/plugins/p/hooks.json", R"([{"event": "Stop", "command": "b; c"}])");
    // Plan mode only tightens, so it applies at once and isn't listed. Rewriting the file also
    // removes the hook "a", which leaves one entry.
    write("w/.kovowenlo/settings.local.json", R"({"defaultMode": "plan"})");
    EXPECT_THAT(waiting(), ElementsAre(HasSubstr("b; c")));
    EXPECT_EQ(LoadPolicy(workspace).Value->Mode(), Mode::Plan);
}

TEST_F(ForeignFolder, GetsConsentForTheRuleThatWasSavedAndNoOther) {
    const auto rules = R"-({"permissions": {"allow": ["bash(make:*)", "bash"]}})-";
    write("w/.kovowenlo/settings.local.json", rules);
    write("copy/.kovowenlo/settings.local.json", rules);
    link("alias", "w");
    // Saving a rule on the person's behalf records consent for it, but not for the broader "bash"
    // that was already in the same file.
    ASSERT_TRUE(
        PersistRule(nullptr, workspace, {RuleSource::LocalSettings, Behavior::Allow, "bash", "make:*"}));
    EXPECT_THAT(waiting(), ElementsAre("allow rule: bash"));
    // The alias resolves to "w" and shares its consent. The copy has the same rules under another
    // real path, so both of them wait there.
    EXPECT_THAT(waiting("alias"), ElementsAre("allow rule: bash"));
    EXPECT_EQ(waiting("copy").size(), 2u);

    // Cut off in the middle, the file gives no consent at all, and both rules wait again.
    // Recording must still work on such a file, and brings back only the rule that it is given.
    write(".kovowenlo/consent.json", "{\"folders\": ");
    EXPECT_EQ(waiting().size(), 2u);
    ASSERT_TRUE(RecordConsent(workspace, {AllowRuleEntry("bash")}));
    EXPECT_THAT(waiting(), ElementsAre("allow rule: bash(make:*)"));

    // In the home folder, settings and consent lie side by side under one lock.
    EXPECT_TRUE(PersistRule(nullptr, home.Path(), {RuleSource::LocalSettings, Behavior::Allow, "write"}));
    EXPECT_THAT(waiting("."), IsEmpty());
}

TEST_F(ForeignFolder, ReachesNothingThroughItsLinks) {
    // One text that can serve as a command, an output style and an agent, so that an empty result
    // below comes from the link and not from the format.
    const auto agent = "---\ndescription: d\n---\nsecret";
    write("private/key.md", agent);
    write("private/hooks.json", R"([{"event": "Stop", "command": "a"}])");
    write("private/skills/a/SKILL.md", "secret");
    // Tries links at two levels: a single file inside a real folder, and a plugin's whole folder
    // of that kind.
    for (const std::string kind : {"commands", "output-styles", "agents"}) {
        link("w/.kovowenlo/" + kind + "/key.md", "private/key.md");
        link("w/.kovowenlo/plugins/p/" + kind, "private");
    }
    link("w/.kovowenlo/plugins/p/hooks.json", "private/hooks.json");
    link("w/.kovowenlo/plugins/p/skills", "private/skills");
    // Here the plugin itself is the link. It must not count as a plugin, which leaves only "p" in
    // the size checked below.
    link("w/.kovowenlo/plugins/q", "private");

    EXPECT_FALSE(ExpandSlashCommand(workspace, "/key"));
    EXPECT_THAT(PluginCommands(workspace), IsEmpty());
    EXPECT_EQ(LoadOutputStyle(workspace, "key"), "");
    EXPECT_THAT(LoadAgentDefinitions(workspace).Value, IsEmpty());
    EXPECT_THAT(PluginSkillDirs(workspace), IsEmpty());
    EXPECT_THAT(waiting(), IsEmpty());
    EXPECT_EQ(LoadPlugins(workspace).size(), 1u);

    // Links that stay in the folder are followed, and so are the person's own.
    write("w/docs/near.md", "near");
    link("w/.kovowenlo/commands/near.md", "w/docs/near.md");
    // The person's own folder has no workspace to stay within, so the same private file is reached
    // from here.
    link(".kovowenlo/commands/mine.md", "private/key.md");
    EXPECT_EQ(ExpandSlashCommand(workspace, "/near"), "near");
    EXPECT_EQ(ExpandSlashCommand(workspace, "/mine"), agent);
}

TEST_F(ForeignFolder, NothingChangesWhileTheAdministratorsFileIsUnreadable) {
    // The variable names a file that doesn't exist yet; as the next check shows, a missing one
    // restricts nothing.
    const test::Variable administrator("KOVOWENLO_POLICY_SETTINGS", home.File("policy.json"));
    write(".kovowenlo/settings.json", R"({"defaultMode": "bypassPermissions"})");
    EXPECT_EQ(runs("make").Behavior, Behavior::Allow);
    // Even with bypassPermissions, writing to the administrator's file has to be asked.
    EXPECT_EQ(LoadPolicy(workspace)
                  .Value->Check("write", {.Risk = Risk::Write, .Paths = {home.File("policy.json")}})
                  .Behavior,
              Behavior::Ask);
    // The comma after the list makes this invalid JSON. Its rules can't be known, so commands are
    // refused, whatever the person's mode, while reading goes on.
    write("policy.json", R"({"permissions": {"deny": ["bash"],}})");
    EXPECT_EQ(runs("make").Behavior, Behavior::Deny);
    EXPECT_THAT(runs("make").Message, HasSubstr("policy.json is not valid JSON"));
    EXPECT_EQ(LoadPolicy(workspace).Value->Check("read", {}).Behavior, Behavior::Allow);
}

}  // namespace
}  // namespace assistant
