#include "cli/tui/chat/chat.h"

#include "cli/tui/chat/model.h"

namespace cli::tui::chat {

base::Result<Result> Run(base::Context& ctx, Options options, int input, int output) {
    auto chatID = options.ChatID;
    Inbox inbox(InboxCapacity);
    Model model(ctx, inbox, std::move(options));
    TRY(RunLoop(ctx, model, inbox, input, output));
    return Result{std::move(chatID), model.Messages()};
}

}  // namespace cli::tui::chat
