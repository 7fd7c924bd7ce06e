#include "assistant/permissions/command_pattern.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace assistant {
namespace {

TEST(CommandPattern, FindsTheCommandAmongItsOptions) {
    const struct {
        std::string_view Content;
        std::vector<std::string_view> Are, AreNot;
    } cases[] = {
        {"git push:*",
         {"git push", "git -C . push", "git --no-pager -c a=b push origin", "git --git-dir=a push", "GIT push"},
         {"git", "git pushes", "git commit push", "git --no-pager commit -m push", "push", "gitk push"}},
        {"git push", {"git push", "git push -q", "git -C . push"}, {"git push origin"}},
        {"git push *", {"git -C . push"}, {"git pull"}},
        {"git push *main*", {"git -C . push origin main"}, {"git -C . push", "git pull origin main"}},
        {"git push --force:*",
         {"git push --force", "git push origin main --force", "git push -f", "git push -uf origin"},
         {"git push", "git push --force-with-lease", "git push --follow-tags"}},
        {"git commit -n:*", {"git commit --no-verify -m a"}, {"git commit -m a"}},
        {"rm -rf:*",
         {"rm -rf a", "rm -fr a", "rm -r -f a", "rm a -vrf", "rm --recursive --force a", "rm -Rf a",
          "/bin/rm -rf a"},
         {"rm -r a", "rm a"}},
        {"find -delete:*", {"find . -name a -delete"}, {"find . -type d -newer a"}},
        {"docker compose up:*",
         {"docker compose -f a.yml up -d", "docker --debug compose up"},
         {"docker compose down"}},
        {"make", {"make", "make -j8"}, {"make test", "make -j8 test"}},
        {"*push*", {}, {"git push"}},  // its text is compared elsewhere
        {"", {}, {"git"}},
    };
    for (const auto& c : cases) {
        const CommandPattern pattern(c.Content);
        const auto matches = [&](std::string_view command) {
            const auto words = text::Words(command);
            return pattern.Matches(std::vector<std::string>(words.begin(), words.end()));
        };
        for (const auto command : c.Are) EXPECT_TRUE(matches(command)) << c.Content << ": " << command;
        for (const auto command : c.AreNot) EXPECT_FALSE(matches(command)) << c.Content << ": " << command;
    }
}

// Rules also come with a stranger's folder. Trying each way to read this line would take years.
TEST(CommandPattern, IsQuickWhereManyWaysToReadALineFail) {
    std::string content = "a", line = "a";
    for (int i = 0; i < 40; i++) content += " b";
    for (int i = 0; i < 100; i++) line += " -x b";
    const auto words = text::Words(line);
    const std::vector<std::string> command(words.begin(), words.end());
    EXPECT_TRUE(CommandPattern(content + ":*").Matches(command));
    EXPECT_FALSE(CommandPattern(content + " c:*").Matches(command));
}

}  // namespace
}  // namespace assistant
