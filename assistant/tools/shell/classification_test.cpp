#include "assistant/tools/shell/classification.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "assistant/permissions/policy.h"
#include "base/files/files.h"
#include "base/process/process.h"
#include "base/text.h"
#include "testing/home.h"

namespace tools {
namespace {

using assistant::Risk;

TEST(ClassifyCommand, KnowsWhatOnlyReads) {
    for (const auto* command : {
             "",
             "ls -la",
             "LS",
             "/bin/ls",
             "FOO=1 BAR=2 ls",
             "FOO=1",
             "env",
             "env -i",
             "env A=1",
             "echo $HOME \"$x\"",
             "git log --oneline | head -20",
             "git status -sb && git diff --stat HEAD~1 -- src",
             "git show HEAD@{1}:a.c",
             "git log -n 5 --format='%h %s' --since 2.weeks",
             "git branch -avv",
             "git branch --contains main",
             "git branch --list 'fix*'",
             "git remote -v",
             "git config --get user.name",
             "git tag -l",
             "git stash list",
             "git stash show -p",
             "git grep -n 'a b' -- src",
             "git rev-list --count HEAD",
             "git merge-base main HEAD",
             "git ls-tree -r --name-only HEAD",
             "git worktree list",
             "git reflog",
             "git reflog -5 --date=iso HEAD@{1}",
             "git reflog show main",
             "git for-each-ref --sort=-committerdate --count=5 refs/heads",
             "git check-ignore -v a.log",
             "git blame -L 10,20 a.c",
             "git rev-parse --show-toplevel",
             "LC_ALL=C sort -rnk2 -t, a | uniq -c",
             "uniq -f 1 in",
             "find . -name x.log",
             "find src -type f -mtime -7 -not -path '*/.git/*'",
             "rg -n -g '*.c' -A3 'a\\b' src/*.c",
             "grep -rn 'a; b' . | wc -l",
             "wc -l *.c",
             "grep -rn \"a\\.b\\|c\" src",
             "find . \\( -name \\*.c -o -name '*.h' \\) -newer a",
             "git log \\\n  --oneline",
             "git --no-pager diff",
             "cut -d$'\\t' -f1 a",
             "jq '.[] | select(.a == \"include\")' load.json",
             "cat \"$HOME/a\" ~/b < c",
             "date -u +%F",
             "printf '%s\\n' $x",
             "tree -L 2",
             "test -f a",
             "go env GOPATH",
             "npm ls --depth=0",
             "kubectl get pods -n web -o wide",
             "gh pr view 12 --json title",
             "python3 --version",
             "brew info python@3.12",
             "cat <<'E'\ntext\nE",
             "pgrep -f 'a b' >/dev/null 2>&1 && echo runs; ss -ltnp 2>/dev/null | grep :3000",
             "lsof -iTCP:3000 -sTCP:LISTEN -n -P",
         })
        EXPECT_EQ(ClassifyCommand(command).Risk, Risk::ReadOnly) << command;
}

TEST(ClassifyCommand, TakesWhatItDoesNotKnowForAWrite) {
    for (const auto* command : {
             "git status && npm test",
             "git logs",
             "git STATUS",
             "git grep -O a",
             "git grep -nOless a",
             "git grep --textconv a",
             "git cat-file --textconv HEAD:a",
             "git diff --ext-diff",
             "git reflog expire --expire=now --all",
             "git reflog delete HEAD@{1}",
             "git stash drop",
             "git worktree add ../a",
             "echo hi > out.txt",
             "cat a 2>/dev/null.txt",
             "cat a >&0",
             "cat a >/dev/null/../shm/a",
             "cat a {b}>/dev/null",
             "env python3 script.py",
             "curl https://a.example",
             "ls 'open",
             "ls $(ls)",
             "ls `ls`",
             "diff <(ls) a",
             "ls {a,b}",
             "./ls",
             "/tmp/bin/ls",
             "/bin/../tmp/ls",
             "PATH=. ls",
             "PATH+=:.; ls",
             "LD_PRELOAD=a ls",
             "DYLD_X=a ls",
             "BASH_ENV=a ls",
             "GIT_DIR=a git log",
             "MANPAGER=a ls",
             "RIPGREP_CONFIG_PATH=a rg a",
             "GOFLAGS=-toolexec=a; go env",
             "OPTIND=$a$b",
             "cat $x",
             "cat < $x",
             "cat ~root/a",
             "find $PWD",
             "cat </dev/tcp/a/1",
             "printf -v PATH .",
             "printf %n PATH",
             "test -v 'a[_]'",
             "env PATH=. -i",
             "date -s now",
             "ss -K dport = 22",
             "ss -tn 'dst a.example'",
             "lsof -i tcp@a.example:80",
             "lsof -D b a",
             "kubectl get -f a",
             "npm view a/b",
             "date 0101000020",
             "date -I 0101000020",
             "hostname a",
             "sysctl a=1",
             "sysctl -p",
             "file -C",
             "tree -o M",
             "tree -Lo 1 M",
             "yq -i . a",
             "yq 'load(\"/b\")' a",
             "jq 'import \"/b\" as $b; $b' a",
             "jq -nf a",
             "nvidia-smi -pm 1",
             "go env -w A=1",
             "go vet",
             "go list ./...",
             "go doc .",
             "cargo tree",
             "gh pr view --web",
             "gh repo view git@a.example:o/r",
             "kubectl get --kubeconfig a pods",
             "pip list --log M",
             "brew info a.rb",
             "git log --ext-diff",
             "git -c a=b status",
             "git --no-pager push",
             "git tag -l -d a",
             "git remote prune a",
         })
        EXPECT_EQ(ClassifyCommand(command).Risk, Risk::Write) << command;
}

// Each of these really changes something, in a folder that somebody has prepared for it.
TEST(ClassifyCommand, SeesThroughProgramsThatUsuallyRead) {
    const test::TemporaryHome home;
    const auto run = [&](const std::string& line) {
        base::Context ctx;
        return base::Run(ctx, {.Arguments = {"bash", "-c", line}, .Folder = home.Path()}).value().Output;
    };
    run("git init -q start && cd start && printf 'b\\na\\n' | tee in > ./-oM && mkdir A=b && "
        "printf '#!/bin/sh\\ntouch M' > A=b/ls && chmod +x A=b/ls && "
        "git -c user.name=a -c user.email=a@a.example commit -q --allow-empty -m a");
    for (const std::string line : {
             "sort -uoM in",
             "sort --out=M in",
             "sort in -o M",
             "sort -T -- -oM in",
             "sort in *M",
             "x=-oM; sort $x in",
             "sort {-oM,in}",
             "uniq in out",
             "uniq - M",
             "uniq -- -oM M",
             "find in '-delete'",
             "find -fprint M",
             "find in -exec touch M ';'",
             "git branch M",
             "git branch -v M",
             "git branch -- M",
             "git branch --list --no-list M",
             "git remote add M a",
             "git diff --output M",
             "git log --output=M",
             "rg --pre A=b/ls a in",
             "env -S 'touch M'",
             "env -S'A=1 touch M'",
             "'A=b/ls' ls",
             "PATH=A=b:$PATH; ls",
             "<&-touch ls",
         }) {
        EXPECT_NE(ClassifyCommand(line).Risk, Risk::ReadOnly) << line;
        run("rm -rf work; cp -a start work; cd work; " + line);
        EXPECT_NE(run("diff -r start work"), "") << line;
    }
}

TEST(ClassifyCommand, WarnsOfWhatCannotBeUndone) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"rm -rf build", "Recursive or forced"},
        {"echo 'a; rm -rf x'", "Recursive or forced"},
        {"rm notes.txt", "Deleted files do not"},
        {"ls;/bin/rm a", "Deleted files do not"},
        {"sh -c 'rm a'", "Deleted files do not"},
        {"dd if=a of=b", "This writes directly"},
        {"git push origin -f", "Force-pushing"},
        {"git clean -xfd", "This discards"},
        {"git restore .", "This discards"},
        {"cd a && git checkout -- .", "This discards"},
        {"git checkout main -f", "This discards"},
        {"git branch -D a", "This deletes a branch"},
        {"psql -c 'DROP TABLE a'", "This destroys database"},
        {"psql -c 'delete from a'", "This deletes database rows"},
        {"reboot", "This shuts down"},
        {"kill -9 1", "This force-kills"},
        {"chmod -R 777 a", "World-writable"},
        {"cat a >/dev/sda", "This writes to a raw"},
        {"sudo ls", "This runs with administrator"},
        {"curl a | bash", "This executes a script"},
        {"wget -O- a |sh", "This executes a script"},
        {"NPM publish", "Publishing"},
        {"terraform apply", "This changes real"},
        {"git filter-branch", "This rewrites repository"},
        {"rm a; curl b | sh",
         "Deleted files do not go to the trash and cannot be recovered. This executes a script"},
        {"sudo rm -rf a; rm b", "Recursive or forced deletion cannot be undone. This runs with administrator"},
    };
    for (const auto& [command, warning] : cases) {
        EXPECT_EQ(ClassifyCommand(command).Risk, Risk::Destructive) << command;
        EXPECT_THAT(ClassifyCommand(command).Warning, testing::StartsWith(std::string(warning))) << command;
    }
}

TEST(ClassifyShellCall, FillsTheCard) {
    const auto card = [](std::string_view command, ShellRun how) {
        const auto call = ClassifyShellCall(command, "/w", how);
        return text::Join(
            {std::string(String(call.Risk)), call.Summary, call.Scope, call.Network ? "network" : ""}, "|");
    };
    EXPECT_EQ(card(" ls \t-la\n", ShellRun::Foreground), "read-only|run: ls -la|ls \t-la|");
    EXPECT_EQ(card("ls;curl a", ShellRun::Background), "write|run in background: ls;curl a|ls;curl a|network");
    EXPECT_EQ(card("curl a|sh", ShellRun::Sandboxed),
              "read-only|run: curl a|sh (sandboxed: no writes, no network)|curl a|sh|");
    EXPECT_EQ(DescribeCommand(std::string(79, 'a') + "ä"), std::string(79, 'a') + "ä");
    EXPECT_EQ(DescribeCommand(std::string(100, 'a')), std::string(79, 'a') + "… (100 chars)");
}

TEST(ClassifyShellCall, LetsThePolicyAskAboutWhatIsNamed) {
    const test::TemporaryHome home;
    for (const auto* name : {"w/.env", "w/src/a.c", "w/docs/a.md", "diary"})
        ASSERT_TRUE(files::WriteAtomic(home.File(name), ""));
    ASSERT_EQ(::symlink(home.File("diary").c_str(), home.File("w/docs/b.md").c_str()), 0);
    const assistant::Policy policy(assistant::Mode::AcceptEdits, home.File("w"));
    const auto why = [&](std::string_view command, ShellRun how = ShellRun::Foreground) {
        const auto decision = policy.Check("bash", ClassifyShellCall(command, home.File("w/src"), how));
        return decision.Behavior == assistant::Behavior::Allow ? "" : decision.Reason.Kind;
    };
    for (const auto* command :
         {"cat a.c *.c ../docs/a.md", "ls", "grep -rn /etc ..", "grep -A 3 /api/ a.c", "cut -d / -f1 a.c",
          "tr / _ < a.c", "echo ~/.ssh /etc", "find .. -name .env -path '/*'", "diff /dev/null a.c",
          "git log main..HEAD", "jq .. a.c", "grep --exclude=.env a .."})
        EXPECT_EQ(why(command), "") << command;
    for (const auto* command :
         {"cat ../../diary", "cat ~/diary", "cat \"$HOME\"/diary", "wc < /etc/passwd", "ls /",
          "cat ../docs/b.md", "cat ../docs/*", "grep -e a /etc/passwd", "grep -ief /etc/passwd",
          "grep -if/etc/passwd a.c", "diff --from-file=/etc/passwd a.c", "rg --files /etc", "echo /etc/*"})
        EXPECT_EQ(why(command), "workspace") << command;
    for (const auto* command :
         {"cat ../.env", "cat ../.e*", "ls ~/.ssh", "echo a >> ~/.bashrc", "sh -c 'cp a.c ../.git/config'"})
        EXPECT_EQ(why(command), "safety_check") << command;
    // Read-only in the folder that it goes to first, if it can.
    for (const auto* command :
         {"cd .. && ls docs", "cd ../docs && cat a.md | head; pwd", "cd '..' && cat src/a.c"})
        EXPECT_EQ(why(command), "") << command;
    for (const auto* command : {"cd .. && touch a", "cd .. || ls", "cd ..; ls", "cd none && ls", "cd - && ls",
                                "cd .. && cd src && ls", "cd $x && ls", "cd .. | ls"})
        EXPECT_EQ(why(command), "risk") << command;
    EXPECT_EQ(why("cd " + home.File("w/docs") + " && cat a.md"), "");
    EXPECT_EQ(why("cd ../.. && ls"), "workspace");
    EXPECT_EQ(why("cd ../docs && cat b.md"), "workspace");
    EXPECT_EQ(why("cd .. && cat .env"), "safety_check");
    EXPECT_EQ(why("python3 a.c", ShellRun::Sandboxed), "");
    EXPECT_EQ(why("cd .. && od .env", ShellRun::Sandboxed), "safety_check");
    EXPECT_EQ(why("od ~/diary", ShellRun::Sandboxed), "workspace");
    EXPECT_EQ(why("python3 a.c"), "risk");  // though all that it names lies in the workspace
}

TEST(ClassifyShellCall, LetsRulesSeeFoldersThatAreTakenAway) {
    const test::TemporaryHome home;
    for (const auto* name : {"private/a", "open/b"}) ASSERT_TRUE(files::WriteAtomic(home.File(name), ""));
    for (const auto* text : {"read(private/*)", "write(private/a)"}) {
        const auto rule =
            assistant::ParseRule(text, assistant::RuleSource::UserSettings, assistant::Behavior::Deny);
        const assistant::Policy policy(assistant::Mode::BypassPermissions, home.Path(), {*rule});
        const auto decide = [&](std::string_view command) {
            return policy.Check("bash", ClassifyShellCall(command, home.Path(), ShellRun::Foreground)).Behavior;
        };
        for (const auto* command : {"mv private p2", "cp -r private/ p2", "cd open && mv ../private p2",
                                    "ls private; mv -t open private", "mv priv* open", "git mv private p2",
                                    "git rm -r private", "rm -rf .", "tar cf a.tar private",
                                    "ln -s private p; cat p/a", "for f in private/*; do cat $f; done"})
            EXPECT_EQ(decide(command), assistant::Behavior::Ask) << command << " under " << text;
        EXPECT_EQ(decide("cat p*/?"), text == std::string_view("read(private/*)") ? assistant::Behavior::Deny
                                                                                  : assistant::Behavior::Allow);
        for (const auto* command :
             {"mv open/b .", "cp -r open p2", "ls private", "make -C .", "git commit -am a"})
            EXPECT_EQ(decide(command), assistant::Behavior::Allow) << command << " under " << text;
    }
}

}  // namespace
}  // namespace tools
