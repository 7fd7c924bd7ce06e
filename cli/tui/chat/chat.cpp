/*
 * Runs one chat until its loop ends, then hands back its messages.
 */
#include "cli/tui/chat/chat.h"

#include "cli/tui/chat/state.h"

namespace cli::tui::chat {

base::Result<Result> Run(base::Context& ctx, Options options, int input, int output) {
    // Copied first, because options is moved from below.
    auto chatID = options.ChatID;
    Inbox inbox(InboxCapacity);
    Chat chat(ctx, inbox, std::move(options));
    TRY(RunLoop(ctx, chat, inbox, input, output));
    return Result{std::move(chatID), chat.Messages()};
}

}  // namespace cli::tui::chat
