/*
 * Builds the message for the model and the text that the transcript shows for it. Pictures go in a
 * fixed order: those from the options, the draft's attachments, then files named in the text.
 */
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

UserMessage UserMessageFromInput(const std::string& text, const Draft& draft, const Options& options) {
    sdk::Message message{.Role = "user", .Content = draft.Expand(text), .Images = options.Images};
    for (const auto& attachment : draft.Attachments) message.Images.push_back(*attachment.Data);

    // Two attachments alone show the expanded text, trimmed. With one more picture from elsewhere,
    // it is the text as given and "[attached 3 files]". Without pictures it is the text unchanged.
    auto display = text;
    filedata::Named named;
    if (options.MultiModal) named = filedata::FilesNamedIn(text);
    for (auto& file : named.Files) message.Images.push_back(std::move(file.Data));
    // The placeholders tell of the composer's attachments.
    if (message.Images.size() > draft.Attachments.size())
        display = displayWithAttachments(display, message.Images.size());
    else if (!message.Images.empty())
        display = text::Trim(message.Content);
    return {std::move(message), std::move(display), std::move(named.Problems)};
}

}  // namespace cli::tui::chat
