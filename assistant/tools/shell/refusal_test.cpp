#include "assistant/tools/shell/refusal.h"

#include <gtest/gtest.h>

namespace tools {
namespace {

std::string refusal(std::string_view command) {
    const auto checked = RejectUnsafeShellCommand(command);
    return checked ? "" : checked.error().Text();
}

TEST(RejectUnsafeShellCommand, RefusesBroadDeletes) {
    for (const auto* command :
         {"rm -rf ~/Downloads/old", "rm -fr /", "rm -rf ~/*", "rm -r -f -- \"$HOME\"", "echo 'rm -rf /'",
          "ls;/bin/RM -Rf .", "sudo rm -rf /usr/local/lib", "rm --force ~/notes.txt", "rm -rf a *",
          R"(Remove-Item C:\Windows -Recurse -Force)", "cat ~/.netrc\nrm -rf /*"})
        EXPECT_EQ(refusal(command), "refusing to run unsafe command: recursive delete target is too broad")
            << command;
}

TEST(RejectUnsafeShellCommand, RefusesPrintingCredentials) {
    for (const auto* command :
         {"cat ~/.ssh/id_ed25519", "grep token ~/.netrc", R"(Get-Content $HOME\.aws\credentials)",
          "sort ~/.ssh/id_ed25519", "/usr/bin/base64 ~/.s'sh'/id_rsa", "\\cat /etc/shadow", "cat<~/.npmrc",
          "echo \"$(<~/.kube/config)\"", "cp ~/.ssh/id_rsa /dev/stdout", "f=~/.gnupg/key; od $f"})
        EXPECT_EQ(refusal(command), "refusing to run unsafe command: credential file reads are not allowed")
            << command;
}

TEST(RejectUnsafeShellCommand, LeavesTheRestToThePerson) {
    for (const auto* command :
         {"", "rm -rf build ./out /tmp/x /etcetera", "rm / -rf", "rm -r ~/x", "rm -rf a; ls /",
          R"(Remove-Item -Recurse C:\Windows)", "ls ~/.ssh", "cp ~/.ssh/id_rsa /tmp/x",
          "ssh -i ~/.ssh/id_rsa host ls src/sort < input", "cat notes.txt"})
        EXPECT_EQ(refusal(command), "") << command;
}

}  // namespace
}  // namespace tools
