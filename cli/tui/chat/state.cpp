#include "cli/tui/chat/state.h"

#include "base/text.h"

namespace cli::tui::chat {

Chat::Chat(base::Context& parent, Inbox& inbox, Options given)
    : life(parent),
      inbox(inbox),
      setup(std::move(given)),
      conversation(options().Messages),
      composer(options().Messages) {
    transcript.Replace(EntriesFromMessages(options().Messages));
    if (options().OpenModelPicker || (text::Trim(options().Model).empty() && options().ModelOptions))
        openModelPicker(life, "", true);
    else
        checkCloudModel();
}

std::vector<sdk::Message> Chat::Messages() const {
    auto settled = conversation;
    if (busy && busy->Heard) settled.DropUnfinishedRound();
    return settled.Messages();
}

std::shared_ptr<Job> Chat::start(std::function<void(const std::shared_ptr<Job>&)> body) {
    auto job = std::make_shared<Job>(life, inbox);
    const auto started = threads.Start([job, body = std::move(body)] { body(job); });
    if (started) return job;
    fail(started.error().Text());
    return nullptr;
}

void Chat::fail(std::string text) {
    transcript.Add(Role::Error, std::move(text));
    status = "error";
}

}  // namespace cli::tui::chat
