// The policy against real files and a real shell.
#include "assistant/permissions/policy.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/files/files.h"
#include "base/process/process.h"
#include "testing/home.h"

namespace assistant {
namespace {

class ShellRules : public testing::Test {
protected:
    static Behavior decide(const Policy& policy, const std::string& line) {
        return policy.Check("bash", {.Risk = Risk::Write, .Scope = line}).Behavior;
    }
    // Whether bash makes the file M or changes the notes.
    bool doesHarm(const std::string& line) {
        const auto folder = home.File("work");
        EXPECT_TRUE(files::RemoveAll(folder));
        EXPECT_TRUE(files::WriteAtomic(folder + "/notes.txt", "mine"));
        base::Context ctx;
        EXPECT_TRUE(base::Run(ctx, {.Arguments = {"bash", "-c", line}, .Folder = folder}));
        return files::Exists(folder + "/M") || files::Read(folder + "/notes.txt").value_or("") != "mine";
    }

    test::TemporaryHome home;
    const Policy onlyEcho{Mode::Default, "", {{.Tool = "bash", .Content = "echo:*"}}};
    const Policy allButTouch{
        Mode::BypassPermissions, "", {{.Behavior = Behavior::Deny, .Tool = "bash", .Content = "touch:*"}}};
};

TEST_F(ShellRules, AnAllowedEchoChangesNothing) {
    for (const std::string line : {
             R"(echo a >&$'\115')",
             R"(echo a >&$'\x4d')",
             "echo <<$'\\105'\nE\ntouch M\n105",
             "echo <<$\"E\"\nE\ntouch M\n$E",
             "echo a 1<notes.txt >/dev/stdout",
             "echo a 2<notes.txt >/dev/stderr",
             "echo a <notes.txt >&0 >/dev/stdout",
             "echo a <notes.txt >&0>/dev/stdout",
             "echo a <notes.txt 1<&0 >/dev/stdout",
             "{ echo a >/dev/stdout; } 1<notes.txt",
         }) {
        EXPECT_TRUE(doesHarm(line)) << line;
        EXPECT_EQ(decide(onlyEcho, line), Behavior::Ask) << line;
    }
    for (const std::string line :
         {"echo a 2>&1 >/dev/null", R"(echo $'a\tb' "$HOME" >&2)", "echo a < notes.txt",
          "for f in *; do echo \"$f\"; done", "echo '{a}' >/dev/stderr"}) {
        EXPECT_FALSE(doesHarm(line)) << line;
        EXPECT_EQ(decide(onlyEcho, line), Behavior::Allow) << line;
    }
}

TEST_F(ShellRules, AForbiddenCommandNeverRunsUnasked) {
    for (const std::string line : {
             "n=$((1 + 1)); for f in M; do touch $f; done",
             "time -p touch M",
             "time ! touch M",
             "time A=1 touch M",
             "time { touch M; }",
             "env -S 'touch M'",
             "echo a | mapfile -C 'touch M' -c1",
             "env -iS'touch M'",
             "env --split-string='touch M'",
             "env -vu A touch M",
             "env a.b=1 touch M",
             "env =a touch M",
             "timeout --signal KILL 5 touch M",
             "timeout -vs KILL 5 touch M",
             "x='5 touch'; timeout $x M",
             "x=touch; env $x M",
             "x='1 touch M'; env A=$x ls",
             "x='A touch M'; env -u $x ls",
             "env {touch,M}",
             "X='touch M '; $X/ls",
             "bash -Eec 'touch M'",
             "bash -o errexit -c 'touch M'",
             "bash -c -- 'touch M'",
             "bash +x -c 'touch M'",
             "x='; touch M'; bash -c \"ls $x\"",
             R"(bash -c $'ls\ntouch M')",
             "bash -c 'n=$((1)); t=touch; $t M'",
             "echo 'touch M' | bash -s x",
             "echo 'touch M' | bash /dev/stdin",
             "echo 'touch M' | bash -o errexit",
             ". <(echo 'touch M')",
             "echo touch M | xargs env",
             "echo touch | xargs -I% env % M",
             "echo \"'touch M'\" | xargs sh -c",
             "find . -exec ls {} + -exec touch M ';'",
             "x=-exec; find . \"$x\" touch M ';'",
             "trap 'touch M' EXIT",
             "eval -- touch M",
             "command -p touch M",
             "flock notes.txt -c 'touch M'",
             "<&-touch M",
         }) {
        EXPECT_TRUE(doesHarm(line)) << line;
        EXPECT_NE(decide(allButTouch, line), Behavior::Allow) << line;
    }
}

TEST_F(ShellRules, EverydayLinesStayQuiet) {
    for (const std::string line : {
             "cd build && make -j8 2>&1 | tail -20",
             "timeout 60 npm test -- --watch=false",
             "time make",
             "env CI=1 PATH=\"$PATH:bin\" make",
             "git ls-files -z | xargs -0r -n1 wc -l",
             "ls | xargs -I{} cp {} out/",
             "find \"$dir\" -name '*.c' -exec grep -l x {} +",
             "for f in *.txt; do wc -l \"$f\"; done",
             "source .venv/bin/activate && pytest",
             ". \"$HOME/.cargo/env\"; $JAVA_HOME/bin/java -version",
             "bash -euo pipefail build.sh \"$1\"",
             "bash --version",
             "sh -c 'ls | wc -l'",
             "sudo -u web nice -n 5 ls",
             "command -v touch",
             "git commit -m \"$(cat <<'EOF'\nMend the parser (again)\n\nCloses #12\nEOF\n)\"",
             "cat > a.py <<'EOF'\nprint('touch')\nEOF",
         })
        EXPECT_EQ(decide(allButTouch, line), Behavior::Allow) << line;
}

TEST(Policy, GuardsThePersonsOwnFolders) {
    const test::TemporaryHome home;
    const test::Variable config("XDG_CONFIG_HOME", home.File("config"));
    ASSERT_TRUE(files::WriteAtomic(home.File(".kovowenlo/worktrees/app/fix/a.c"), ""));
    ASSERT_EQ(::symlink(home.File(".kovowenlo").c_str(), home.File(".kovowenlo/worktrees/app/fix/up").c_str()),
              0);
    const Policy policy(Mode::BypassPermissions, home.File(".kovowenlo/worktrees/app/fix"));
    const struct {
        std::string Path;
        Behavior Read, Write;
    } cases[] = {
        {home.File(".kovowenlo/id_ed25519"), Behavior::Ask, Behavior::Ask},
        {"up/id_ed25519", Behavior::Ask, Behavior::Ask},
        {home.File(".kovowenlo/id_ed25519.pub"), Behavior::Ask, Behavior::Ask},
        {home.File("config/kovowenlo/consent.json"), Behavior::Allow, Behavior::Ask},
        {home.File("config/other/a"), Behavior::Allow, Behavior::Allow},
        {home.File(".kovowenlo/worktrees/app/fix/a.c"), Behavior::Allow, Behavior::Allow},
        {"src/new.c", Behavior::Allow, Behavior::Allow},
        {".git", Behavior::Allow, Behavior::Ask},
        {".kovowenlo/settings.json", Behavior::Allow, Behavior::Ask},
        {".env", Behavior::Ask, Behavior::Ask},
        {"../../../settings.json", Behavior::Ask, Behavior::Ask},
        {"up/settings.json", Behavior::Ask, Behavior::Ask},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(policy.Check("read", {.Paths = {c.Path}}).Behavior, c.Read) << c.Path;
        EXPECT_EQ(policy.Check("write", {.Risk = Risk::Write, .Paths = {c.Path}}).Behavior, c.Write) << c.Path;
    }
}

}  // namespace
}  // namespace assistant
