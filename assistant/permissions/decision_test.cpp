#include "assistant/permissions/decision.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/text.h"

namespace assistant {
namespace {

Classification run(std::string command, Risk risk = Risk::Write) {
    return {.Risk = risk, .Summary = "run: " + command, .Scope = command};
}
Classification read(std::string path) { return {.Summary = "read " + path, .Paths = {path}, .Scope = path}; }
Classification write(std::string path) {
    return {.Risk = Risk::Write, .Summary = "write " + path, .Paths = {path}, .Scope = path};
}

Classification move(std::string path) {
    return {.Risk = Risk::Write, .Paths = {path, "new"}, .Scope = path + " -> new", .Sources = {path}};
}

Classification copy(std::string path) {
    return {.Risk = Risk::Write,
            .Paths = {"new"},
            .Scope = path + " -> new",
            .Sources = {path},
            .Change = Classification::Change::Copied};
}

// "deny bash(rm:*)", "administrator allow read"
Rule rule(std::string_view text) {
    auto source = RuleSource::UserSettings;
    if (text.starts_with("administrator ")) {
        source = RuleSource::PolicySettings;
        text.remove_prefix(14);
    }
    const auto [behavior, content] = *text::Cut(text, " ");
    return *ParseRule(content, source,
                      behavior == "deny"  ? Behavior::Deny
                      : behavior == "ask" ? Behavior::Ask
                                          : Behavior::Allow);
}

// What was decided and why: "ask: rule write", "allow: risk read-only".
std::string told(const Decision& decision) {
    const auto& why = decision.Reason;
    return fmt::format("{}: {} {}", String(decision.Behavior), why.Kind,
                       why.Rule ? why.Rule->String() : why.Detail);
}

// Links of the imagined disk.
std::string realPath(const std::string& path) {
    const std::pair<std::string_view, std::string_view> links[] = {
        {"/code/app/link", "/etc"},
        {"/code/app/keys", "/home/u/.ssh"},
        {"/code/app/near", "/code/app/src"},
        {"/short", "/code/app"},
        {"/pub", "/disk/pub"},
        {"/disk/pub/out", "/home/u"},
    };
    for (const auto& [from, to] : links)
        if (path == from || path.starts_with(std::string(from) + "/"))
            return realPath(std::string(to) + path.substr(from.size()));
    return path;
}

TEST(Decide, FollowsThePersonsRules) {
    using enum Mode;
    const struct {
        Mode In;
        std::vector<std::string_view> Rules;
        std::string_view Tool;
        Classification Call;
        std::string_view Want;
    } cases[] = {
        // Without rules, the risk decides
        {Default, {}, "read", read("/code/app/a"), "allow: risk read-only"},
        {Default, {}, "read", read("/data/a"), "allow: risk read-only"},
        {Default, {}, "read", read("/home/u/a"), "ask: workspace /home/u/a"},
        {Default, {}, "write", write("/code/app/a"), "ask: risk write"},
        {Default, {}, "bash", run("rm a", Risk::Destructive), "ask: risk destructive"},

        // Deny before ask before allow
        {Default, {"allow bash", "ask bash(git:*)"}, "bash", run("git push"), "ask: rule bash(git:*)"},
        {Default,
         {"allow bash", "ask bash", "deny bash(git:*)"},
         "bash",
         run("git push"),
         "deny: rule bash(git:*)"},
        {Default, {"allow Bash(git push)"}, "bash", run("git push"), "allow: rule Bash(git push)"},
        {Default, {"allow bash(Git push)"}, "bash", run("git push"), "ask: risk write"},
        {Default, {"allow write"}, "bash", run("write"), "ask: risk write"},
        // The administrator's rule is the one that is named
        {Default,
         {"allow write", "administrator allow write(*)"},
         "write",
         write("/x"),
         "allow: rule write(*)"},
        {Default, {"deny write", "administrator allow write"}, "write", write("/x"), "deny: rule write"},

        // Modes
        {Plan, {}, "write", write("/code/app/a"), "deny: mode plan mode refuses mutating calls"},
        {Plan, {"allow write"}, "write", write("/code/app/a"), "allow: rule write"},
        {Plan, {}, "read", read("/home/u/a"), "ask: workspace /home/u/a"},
        {AcceptEdits, {}, "write", write("/code/app/a"), "allow: mode write inside the workspace"},
        {AcceptEdits, {}, "write", write("/home/u/a"), "ask: risk write"},
        {AcceptEdits, {}, "bash", run("make"), "ask: risk write"},
        {AcceptEdits, {}, "write", {Risk::Write, "w", "", {"/code/app/a"}, true}, "ask: risk write"},
        {AcceptEdits,
         {},
         "bash",
         {Risk::Write, "b", "", {"/code/app/a"}, false, "sh a", true},
         "ask: risk write"},
        {AcceptEdits, {}, "delete", {Risk::Destructive, "d", "", {"/code/app/a"}}, "ask: risk destructive"},
        {BypassPermissions, {}, "bash", run("rm -rf x", Risk::Destructive), "allow: mode "},
        {BypassPermissions, {"deny bash(rm:*)"}, "bash", run("rm -rf x"), "deny: rule bash(rm:*)"},
        {BypassPermissions, {"ask bash(rm:*)"}, "bash", run("rm -rf x"), "ask: rule bash(rm:*)"},
        {BypassPermissions, {}, "read", read("/home/u/.ssh/id"), "ask: safety_check /home/u/.ssh/id"},
        {DontAsk, {}, "write", write("/code/app/a"), "deny: mode "},
        {DontAsk, {}, "read", read("/code/app/a"), "allow: risk read-only"},
        {DontAsk, {"ask write"}, "write", write("/code/app/a"), "ask: rule write"},
        {DontAsk, {}, "write", write("/code/app/.env"), "ask: safety_check /code/app/.env"},

        // Sensitive paths ask whatever is allowed
        {Default, {"allow read"}, "read", read("/home/u/.ssh/id"), "ask: safety_check /home/u/.ssh/id"},
        {Default, {}, "write", write("/code/app/.git/config"), "ask: safety_check /code/app/.git/config"},
        {Default, {}, "read", read("/code/app/.git/config"), "allow: risk read-only"},
        {Default, {}, "read", read("/code/app/.envrc"), "allow: risk read-only"},
        {Default, {}, "read", read("/code/app/.ENV.local"), "ask: safety_check /code/app/.ENV.local"},
        {Default, {}, "read", read("/data/.\u017F\u200Dsh/id"), "ask: safety_check /data/.\u017F\u200Dsh/id"},

        // So does whatever is hidden in the home folder
        {AcceptEdits,
         {},
         "write",
         write("/home/u/.config/autostart/a"),
         "ask: safety_check /home/u/.config/autostart/a"},
        {Default, {}, "read", read("/home/u/.git-credentials"), "ask: safety_check /home/u/.git-credentials"},
        {Default, {}, "read", read("/home/u/code/.cache/a"), "ask: workspace /home/u/code/.cache/a"},

        // Contents: a prefix is of whole words, a star of anything, the rest exact
        {Default, {"allow bash(npm test:*)"}, "bash", run("npm test"), "allow: rule bash(npm test:*)"},
        {Default, {"allow bash(npm test:*)"}, "bash", run("npm test -w a"), "allow: rule bash(npm test:*)"},
        {Default, {"allow bash(npm test:*)"}, "bash", run("npm tests"), "ask: risk write"},
        {Default, {"allow bash(npm run *)"}, "bash", run("npm run"), "allow: rule bash(npm run *)"},
        {Default, {"allow bash(npm run *)"}, "bash", run("npm runner"), "ask: risk write"},
        {Default, {"allow bash(npm test)"}, "bash", run("npm test -w a"), "ask: risk write"},

        // A command line is allowed when each of its commands is
        {Default, {"allow bash(make hello:*)"}, "bash", run("make hello; touch x"), "ask: risk write"},
        {Default, {"allow bash(make hello:*)"}, "bash", run("make hello\ntouch x"), "ask: risk write"},
        {Default, {"allow bash(make hello:*)"}, "bash", run("make hello $(touch x)"), "ask: risk write"},
        {Default, {"allow bash(make hello:*)"}, "bash", run("make hello > x"), "ask: risk write"},
        {Default,
         {"allow bash(make hello:*)"},
         "bash",
         run("make hello 2>&1"),
         "allow: rule bash(make hello:*)"},
        {Default, {"allow bash(make hello:*)"}, "bash", run("make hello 'x"), "ask: risk write"},
        {Default, {"allow bash(make:*)"}, "bash", run("make a && make b"), "allow: rule bash(make:*)"},
        {Default,
         {"allow bash(cd:*)", "allow bash(make:*)"},
         "bash",
         run("cd a && make"),
         "allow: rule bash(cd:*)"},
        {Default, {"allow bash(cd *)"}, "bash", run("cd a && make"), "ask: risk write"},
        {Default, {"allow bash(echo * > log)"}, "bash", run("echo hi > log"), "allow: rule bash(echo * > log)"},
        // ...or when the person has allowed just that line, or everything
        {Default,
         {"allow bash(make 'x; rm a)"},
         "bash",
         run("make 'x; rm a"),
         "allow: rule bash(make 'x; rm a)"},
        {Default, {"allow bash"}, "bash", run("f() { rm a; }; f"), "allow: rule bash"},
        {Default, {"allow bash(ls *)"}, "powershell", run("ls a"), "ask: risk write"},
        {Default, {"allow powershell(ls *)"}, "powershell", run("ls a"), "allow: rule powershell(ls *)"},
        {Default, {"allow powershell(ls *)"}, "powershell", run("ls a; rm b"), "ask: risk write"},

        // It is refused when any of them is
        {Default, {"deny bash(rm:*)"}, "bash", run("cd a && rm -rf b"), "deny: rule bash(rm:*)"},
        {Default, {"deny bash(rm:*)"}, "bash", run("echo `rm b`"), "deny: rule bash(rm:*)"},
        {Default, {"deny bash(rm:*)"}, "bash", run("X=1 'rm' b"), "deny: rule bash(rm:*)"},
        {Default, {"deny bash(rm:*)"}, "bash", run("f() { rm b; }; f"), "deny: rule bash(rm:*)"},
        {Default, {"deny bash(rm:*)"}, "bash", run("echo 'do not rm b'"), "ask: risk write"},
        {Default, {"ask bash(git push:*)"}, "bash", run("git add . ; git  push"), "ask: rule bash(git push:*)"},

        // Also when another one starts it, or when the name is written in another way
        {BypassPermissions, {"deny bash(rm:*)"}, "bash", run("sudo -u a rm b"), "deny: rule bash(rm:*)"},
        {BypassPermissions, {"deny bash(rm:*)"}, "bash", run("/bin/RM b"), "deny: rule bash(rm:*)"},
        {BypassPermissions, {"deny bash(rm:*)"}, "bash", run("grep rm b"), "allow: mode "},
        // Whatever options there are, and wherever they stand
        {Default, {"deny bash(git push)"}, "bash", run("git -C . push"), "deny: rule bash(git push)"},
        {Default, {"deny bash(git push)"}, "bash", run("git push origin"), "ask: risk write"},
        {Default, {"allow bash(git push:*)"}, "bash", run("git -C . push"), "ask: risk write"},
        // What can't be seen may be it
        {BypassPermissions, {"deny bash(rm:*)"}, "bash", run("echo 'rm b' | sh"), "ask: rule bash(rm:*)"},
        {BypassPermissions, {"ask bash(rm:*)"}, "bash", run("{rm,b}"), "ask: rule bash(rm:*)"},
        {BypassPermissions, {"deny read(/x/*)"}, "bash", run("$X b"), "allow: mode "},
        {BypassPermissions, {"deny bash(rm:*)", "allow bash"}, "bash", run("$X b"), "ask: rule bash(rm:*)"},
        {Default, {"deny bash(rm:*)", "allow bash(env:*)"}, "bash", run("env $X"), "ask: rule bash(rm:*)"},
        {BypassPermissions, {"deny bash(rm:*)", "allow bash($X b)"}, "bash", run("$X b"), "allow: mode "},
        {BypassPermissions,
         {"deny powershell(Remove-Item:*)"},
         "powershell",
         run("ls; remove-item b"),
         "deny: rule powershell(Remove-Item:*)"},

        // Paths count as they will be used: cleaned, and with their links followed
        {Default, {"allow read(/pub/*)"}, "read", read("/pub/a"), "allow: rule read(/pub/*)"},
        {Default, {"allow read(/pub/*)"}, "read", read("/pub/../home/u/a"), "ask: workspace /pub/../home/u/a"},
        {Default, {"deny read(/home/*)"}, "read", read("/pub/../home/u/a"), "deny: rule read(/home/*)"},
        {Default, {"deny read(/etc/*)"}, "read", read("/code/app/link/a"), "deny: rule read(/etc/*)"},
        {Default, {"deny read(/etc/*)"}, "read", read("../../etc/a"), "deny: rule read(/etc/*)"},
        {Default, {"deny read(src/*)"}, "read", read("/code/app/src/a"), "deny: rule read(src/*)"},
        {Default, {"deny read(src/*)"}, "read", read("../app/src/a"), "deny: rule read(src/*)"},
        {Default, {"deny read(src/*)"}, "read", read("near/a"), "deny: rule read(src/*)"},
        {Default, {"deny read(near/*)"}, "read", read("src/a"), "deny: rule read(near/*)"},
        {Default, {"ask read(./src/a)"}, "read", read("/short/src/a"), "ask: rule read(./src/a)"},
        {Default, {"deny read(../b/k*)"}, "read", read("/code/b/key"), "deny: rule read(../b/k*)"},
        {Default, {"deny read(src/*)"}, "read", read("/data/src/a"), "allow: risk read-only"},
        {Default, {"allow read(src/*)"}, "read", read("src/../link/a"), "ask: workspace src/../link/a"},
        {Default, {"allow write(/pub/*)"}, "write", write("/pub/a"), "allow: rule write(/pub/*)"},
        {Default, {"allow write(/pub/*)"}, "write", write("/pub/out/a"), "ask: risk write"},
        {Default, {"allow write(/pub/out/*)"}, "write", write("/pub/out/a"), "allow: rule write(/pub/out/*)"},
        {Default, {"allow write(/pub/out/a)"}, "write", write("/pub/out/a"), "allow: rule write(/pub/out/a)"},
        {Default, {"deny read(/Data/Pay/*)"}, "read", read("/data/pay/a"), "deny: rule read(/Data/Pay/*)"},
        {Default, {"allow read(/Home/*)"}, "read", read("/home/a"), "ask: workspace /home/a"},
        {Default, {}, "read", read("/code/app/link/a"), "ask: workspace /code/app/link/a"},
        {Default, {}, "read", read("/code/app/near/a"), "allow: risk read-only"},
        {Default, {}, "read", read("/short/a"), "ask: workspace /short/a"},
        {Default, {}, "read", read("/code/app/keys/id"), "ask: safety_check /home/u/.ssh/id"},
        {Default, {}, "read", read("/code/app2/a"), "ask: workspace /code/app2/a"},
        {Default, {}, "read", read("src/a"), "allow: risk read-only"},
        {Default, {}, "read", read("../a"), "ask: workspace ../a"},
        {Default, {}, "read", read("link/../passwd"), "ask: workspace link/../passwd"},
        {Default,
         {"deny fetch(https://a.example/*)"},
         "fetch",
         run("HTTPS://A.Example/b"),
         "deny: rule fetch(https://a.example/*)"},

        // A rule for a path holds for whatever reads or changes it
        {Default, {"deny read(src/*)"}, "view_all", read("near/a"), "deny: rule read(src/*)"},
        {Default, {"ask write(*.lock)"}, "edit", write("src/a.lock"), "ask: rule write(*.lock)"},
        {AcceptEdits, {"deny read(src/*)"}, "write", write("src/a"), "allow: mode write inside the workspace"},
        {BypassPermissions,
         {"deny read(src/*)"},
         "upload",
         {.Risk = Risk::Write, .Sources = {"near/a"}},
         "deny: rule read(src/*)"},
        {Default, {"deny write(src/*)"}, "read", read("src/a"), "allow: risk read-only"},
        {Default, {"deny read"}, "search", read("src/a"), "allow: risk read-only"},
        {Default, {"allow write(src/*)"}, "edit", write("src/a"), "ask: risk write"},
        {Default,
         {"deny read(src/*)"},
         "bash",
         {.Paths = {"src/a"}, .Scope = "cat src/a", .PathsOnlyTighten = true},
         "deny: rule read(src/*)"},
        {BypassPermissions,
         {"deny read(src/*)"},
         "bash",
         {.Risk = Risk::Write, .Paths = {"src/a"}, .Scope = "od src/a", .PathsOnlyTighten = true},
         "ask: rule read(src/*)"},
        {BypassPermissions,
         {"deny write(src/*)"},
         "bash",
         {.Risk = Risk::Write, .Paths = {"src/a"}, .Scope = "tee src/a", .PathsOnlyTighten = true},
         "ask: rule write(src/*)"},

        // A folder takes with it what lies in it
        {BypassPermissions, {"deny read(src/*)"}, "move", move("src"), "deny: rule read(src/*)"},
        {BypassPermissions, {"ask write(near/a/key)"}, "move", move("src/a"), "ask: rule write(near/a/key)"},
        {BypassPermissions, {"deny read(src/a/*)", "deny bash(src/*)"}, "move", move("src/b"), "allow: mode "},
        {BypassPermissions, {"deny read(*.key)"}, "move", move("src"), "allow: mode "},
        // What a copy brings in from elsewhere has to be named
        {Default, {"allow copy"}, "copy", copy("src/a"), "allow: rule copy"},
        {Default, {"allow copy"}, "copy", copy("/home/u/a"), "ask: workspace /home/u/a"},
        {DontAsk, {"allow copy"}, "copy", copy("/home/u/a"), "deny: mode "},
        {AcceptEdits, {}, "copy", copy("/home/u/a"), "ask: workspace /home/u/a"},
        {Default,
         {"allow copy(/home/u/a -> new)"},
         "copy",
         copy("/home/u/a"),
         "allow: rule copy(/home/u/a -> new)"},
        {BypassPermissions, {}, "copy", copy("/home/u/a"), "allow: mode "},
        // A copy only reads it
        {BypassPermissions,
         {"deny write(src/a)"},
         "copy",
         {.Risk = Risk::Write, .Paths = {"new"}, .Sources = {"src/a"}},
         "allow: mode "},

        {Default,
         {"allow fetch(https://a//b)"},
         "fetch",
         run("https://a//b"),
         "allow: rule fetch(https://a//b)"},
    };
    for (const auto& c : cases) {
        Permissions permissions{
            .Mode = c.In, .Workspace = "/code/app", .Folders = {"/data"}, .Home = "/home/u"};
        for (auto text : c.Rules) permissions.Rules.push_back(rule(text));
        EXPECT_EQ(told(Decide(permissions, c.Tool, c.Call, realPath)), c.Want)
            << String(c.In) << ", " << c.Tool << ", " << c.Call.Scope;
    }
}

TEST(Decide, WithoutFoldersReadsEverywhereAndWritesNowhere) {
    EXPECT_EQ(told(Decide({}, "read", read("/home/u/a"), realPath)), "allow: risk read-only");
    EXPECT_EQ(told(Decide({.Mode = Mode::AcceptEdits}, "write", write("/home/u/a"), realPath)),
              "ask: risk write");
}

TEST(Decide, NoFolderTakesThePlaceOfOneWithAHooksScript) {
    const Permissions permissions{
        .Mode = Mode::AcceptEdits, .Workspace = "/code/app", .Started = {"/code/app/tools/hook.sh"}};
    const std::pair<const char*, const char*> cases[] = {
        {"tools/hook.sh", "ask: safety_check tools/hook.sh"},
        {"tools", "ask: safety_check tools"},
        {"tool", "allow: mode write inside the workspace"},
        {"tools/other", "allow: mode write inside the workspace"},
    };
    for (const auto& [path, want] : cases)
        EXPECT_EQ(told(Decide(permissions, "move", move(path), realPath)), want) << path;
}

TEST(Decide, TellsTheModelWhatToDoInstead) {
    const Permissions permissions{.Rules = {rule("deny bash(rm:*)")}, .Workspace = "/code/app"};
    EXPECT_EQ(
        Decide(permissions, "bash", run("rm x"), realPath).Message,
        "Denied by the permission rule bash(rm:*). Do not retry this; tell the user it is blocked and suggest "
        "an alternative.");
    EXPECT_EQ(Decide(permissions, "read", read("/home/u/a"), realPath).Message,
              "read /home/u/a reads outside the working directory (/home/u/a).");
    auto call = run("make");
    call.Warning = "Slow.";
    EXPECT_EQ(Decide(permissions, "bash", call, realPath).Message, "run: make — Slow.");
}

TEST(SuggestRules, OffersTheNarrowestFirst) {
    const struct {
        std::string_view Tool;
        Classification Call;
        std::vector<std::string> Want;
    } cases[] = {
        {"bash", run("npm run test"), {"bash(npm run test)", "bash(npm run:*)", "bash"}},
        {"bash", run("npm run"), {"bash(npm run)", "bash(npm run:*)", "bash"}},
        {"bash", run("ls"), {"bash(ls)", "bash"}},
        {"bash", run(" "), {"bash"}},
        {"write", write("/code/app/notes.txt"), {"write(/code/app/notes.txt)", "write(/code/app/*)", "write"}},
        {"write", write("/notes.txt"), {"write(/notes.txt)", "write"}},
        {"plan", {Risk::Write, "plan", "", {}, false, "plan"}, {"plan"}},
        {"press", {Risk::Write, "", "", {}, false, "\"Keep it all\""}, {"press(\"Keep it all\")", "press"}},
        {"bash", run("rm x", Risk::Destructive), {}},
        // What looks narrow and allows every command
        {"bash", run("timeout 60 make"), {"bash(timeout 60 make)", "bash"}},
        {"bash", run("bash -c make"), {"bash(bash -c make)", "bash"}},
        {"bash", run("A=1 B=2 make"), {"bash(A=1 B=2 make)", "bash"}},
        {"bash", run("nohup nice make"), {"bash(nohup nice make)", "bash"}},
        {"bash", run("find . -name a"), {"bash(find . -name a)", "bash"}},
        {"bash", run("python3 -c pass"), {"bash(python3 -c pass)", "bash"}},
        {"bash", run("/bin/sync"), {"bash(/bin/sync)", "bash"}},
        {"bash", run("bash build.sh a"), {"bash(bash build.sh a)", "bash(bash build.sh:*)", "bash"}},
        // What stands before the program, or before what it is to do, makes the rule no wider
        {"bash", run("CI=1 make a"), {"bash(CI=1 make a)", "bash(CI=1 make a:*)", "bash"}},
        {"bash", run("A=. python3 a.py -n"), {"bash(A=. python3 a.py -n)", "bash(A=. python3 a.py:*)", "bash"}},
        {"bash",
         run("A=b .venv/bin/python -u a -n"),
         {"bash(A=b .venv/bin/python -u a -n)", "bash(A=b .venv/bin/python -u a:*)", "bash"}},
        {"bash", run("time node a.js 1"), {"bash(time node a.js 1)", "bash(time node a.js:*)", "bash"}},
        {"bash", run("nohup python3"), {"bash(nohup python3)", "bash"}},
        {"bash", run("git -C a pull -q"), {"bash(git -C a pull -q)", "bash(git -C a pull:*)", "bash"}},
        {"bash", run("make -C web"), {"bash(make -C web)", "bash"}},
        {"bash", run("awk -F, 1 a b"), {"bash(awk -F, 1 a b)", "bash(awk -F, 1 a:*)", "bash"}},
        {"bash",
         run("python3 -m pytest a b"),
         {"bash(python3 -m pytest a b)", "bash(python3 -m pytest a:*)", "bash"}},
        {"bash", run("grep '>' a b"), {"bash(grep '>' a b)", "bash"}},
        {"bash()", {Risk::Write}, {}},
        // Stars of the command itself are no stars of the rule
        {"bash", run("wc *.txt"), {R"(bash(wc \*.txt))", "bash(wc *.txt:*)", "bash"}},
        // "cd a:*" would not hold for the whole line
        {"bash", run("cd a && make"), {"bash(cd a && make)", "bash"}},
    };
    for (const auto& c : cases) {
        std::vector<std::string> texts;
        for (const auto& suggested : SuggestRules(c.Tool, c.Call)) {
            texts.push_back(suggested.String());
            EXPECT_EQ(suggested.Source, RuleSource::LocalSettings);
            // What was chosen once holds the next time, also after it has been through a file.
            const auto kept = *ParseRule(suggested.String(), RuleSource::LocalSettings, Behavior::Allow);
            EXPECT_EQ(Decide({.Rules = {kept}}, c.Tool, c.Call, realPath).Behavior, Behavior::Allow)
                << texts.back();
        }
        EXPECT_EQ(texts, c.Want) << c.Call.Scope;
    }
}

}  // namespace
}  // namespace assistant
