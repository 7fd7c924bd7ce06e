#include "assistant/tools/shell/command.h"

#include <fmt/format.h>

#include <cstdlib>

#include "assistant/tools/shell/classification.h"
#include "assistant/tools/shell/folder_trust.h"
#include "base/files.h"
#include "base/text.h"
#include "config/child_environment.h"

namespace tools {

base::ProcessOptions NewBashCommand(std::string script, const std::string& folder, Approval approval) {
    return {
        .Arguments = {"bash", "-c", std::move(script)},
        .Folder = folder,
        .Environment = approval == Approval::Given ? config::WithoutSecrets()
                                                   : config::WithoutSecrets(CarefulGitEnvironment()),
        .Grace = WaitDelay,
        .KillLate = true,
    };
}

Approval ApprovalOf(std::string_view command) {
    const bool onlyReads = ClassifyCommand(text::Trim(command)).Risk == assistant::Risk::ReadOnly;
    return onlyReads ? Approval::NotNeeded : Approval::Given;
}

base::Result<TemporaryFile> MakeTemporaryFile(std::string_view prefix, std::string_view suffix) {
    auto path =
        TRY(files::Absolute(files::Join(files::TemporaryFolder(), fmt::format("{}XXXXXX{}", prefix, suffix))));
    const int file = ::mkostemps(path.data(), static_cast<int>(suffix.size()), O_CLOEXEC);
    if (file < 0) return base::Error::System("create " + path, errno);
    return TemporaryFile{std::move(path), base::Descriptor(file)};
}

}  // namespace tools
