// Work that the chat has going on in the background: a run, a compaction, a sign-in.
#pragma once
#include <functional>
#include <memory>

#include "cli/tui/loop.h"

namespace cli::tui::chat {

// Shared by its thread and the loop's. The thread changes the chat only through Post.
class Job : public std::enable_shared_from_this<Job> {
public:
    Job(base::Context& chat, Inbox& inbox) : Ctx(chat), chat(chat), inbox(inbox) {}

    // Has the loop's thread call `change`, waiting while the inbox is full. What a job says after it was
    // stopped arrives too: that is how the chat learns of its end.
    base::Result<> Post(std::function<void(base::Context&)> change) {
        return inbox.Push(chat, [job = shared_from_this(), change = std::move(change)](base::Context& ctx) {
            if (!job->abandoned) change(ctx);
        });
    }

    // For the loop's thread: stops the job, and drops whatever it has posted or will.
    void Abandon() {
        abandoned = true;
        Ctx.Cancel();
    }

    base::Context Ctx;

private:
    base::Context& chat;
    Inbox& inbox;
    bool abandoned = false;  // the loop's own
};

}  // namespace cli::tui::chat
