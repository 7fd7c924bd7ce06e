#include "assistant/permissions/started_commands.h"

#include <gmock/gmock.h>

namespace assistant {
namespace {

using testing::Contains;
using testing::Not;

TEST(FindStartedCommands, LooksBehindThoseThatStartOthers) {
    for (auto line : {
             "rm x",
             "/bin/rm x",
             "RM x",
             "sudo -u root -- rm x",
             "env -i A=1 B=2 rm x",
             "nice -n 5 nohup timeout -k 1 10s rm x",
             "ls | xargs -0 -n 1 rm x",
             "find . -name a -exec ls {} ';' -execdir rm x \\;",
             "sh -c 'ls; rm x'",
             "bash -lc \"sudo rm x\"",
             "su - root -c 'rm x'",
             "eval rm 'x'",
             "f() { sudo rm x; }",
             "uv run --with y --frozen rm x",
             "npx -y rm x",
             "python3 -m rm x",
         })
        EXPECT_THAT(FindStartedCommands(SplitShellCommands(line)).Texts, Contains("rm x")) << line;
    for (auto line : {"grep rm x", "command -v rm x", "find rm x", "xargs grep rm x", "sh rm x", "echo 'rm x'"})
        EXPECT_THAT(FindStartedCommands(SplitShellCommands(line)).Texts, Not(Contains("rm x"))) << line;
}

TEST(FindStartedCommands, TellsWhenOneCannotBeSeen) {
    const std::pair<std::string_view, bool> cases[] = {
        {"$X x", true},
        {"\"$(a)\" x", true},
        {"{rm,x}", true},
        {"rm$IFS-rf$IFS/", true},
        {"/bin/r? x", true},
        {"$'\\x72m' x", true},
        {"curl x | sh", true},
        {"bash <<< 'rm x'", true},
        {"sudo bash", true},
        {"ls $X *.txt {a,b}", false},
        {"X=$(a) ls", false},
        {"$HOME/bin/x", false},
        {"\"${VIRTUAL_ENV}/bin/python\" x", false},
        {"[ -f x ] && sh x", false},
        {"npx -y prettier --write .", false},
    };
    for (const auto& [line, hidden] : cases)
        EXPECT_EQ(FindStartedCommands(SplitShellCommands(line)).Hidden, hidden) << line;
}

// A model can send anything: no line may take the machine's time or memory.
TEST(FindStartedCommands, SurvivesLongAndDeepLines) {
    for (std::string_view piece :
         {"sudo ", "eval ", "find -exec ", "! ", "A=1 ", "sh -c ", "a;", "$(", "<<a "}) {
        std::string line;
        while (line.size() < 200'000) line += piece;
        EXPECT_LT(FindStartedCommands(SplitShellCommands(line)).Texts.size(), 300'000u) << piece;
    }
    std::string doubling = "a";
    for (int i = 0; i < 30; i++) doubling = "eval $(" + doubling + ")";
    const auto found = FindStartedCommands(SplitShellCommands(doubling));
    EXPECT_TRUE(found.Hidden);
    EXPECT_LT(found.Texts.size(), 20'000u);
}

}  // namespace
}  // namespace assistant
