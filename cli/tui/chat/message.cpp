#include "cli/tui/chat/message.h"

#include <fmt/format.h>

#include "base/text.h"
#include "cli/internal/filedata/filedata.h"

namespace cli::tui::chat {
namespace {

std::string displayWithAttachments(std::string_view text, std::size_t count) {
    return fmt::format("{}{}[attached {} file{}]", text, text.empty() ? "" : "\n\n", count,
                       count == 1 ? "" : "s");
}

}  // namespace

base::Result<UserMessage> UserMessageFromInput(const std::string& text, const Draft& draft,
                                               const Options& options) {
    sdk::Message message{.Role = "user", .Content = draft.Expand(text), .Images = options.Images};
    for (const auto& attachment : draft.Attachments) message.Images.push_back(*attachment.Data);

    auto display = text;
    if (options.MultiModal) {
        auto found = TRY(filedata::ExtractWithFiles(message.Content));
        message.Content = std::move(found.Text);
        if (!found.Files.empty()) display = message.Content;
        for (auto& file : found.Files) message.Images.push_back(std::move(file.Data));
    }
    // The placeholders tell of the composer's attachments.
    if (message.Images.size() > draft.Attachments.size())
        display = displayWithAttachments(display, message.Images.size());
    else if (!message.Images.empty())
        display = text::Trim(message.Content);
    return UserMessage{std::move(message), std::move(display)};
}

}  // namespace cli::tui::chat
