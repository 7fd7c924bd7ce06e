// What the tool calls of one answer of the model share. A tool finds it with ToolBatchFrom.
#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"

namespace assistant {

// How long the tools of one answer may wait for something: the next request must still find the prompt in the
// cloud's cache.
inline constexpr std::chrono::seconds LongestWait{280};

// Safe to use from several threads.
class ToolBatch {
public:
    using Clock = base::Context::Clock;
    using Revealer = std::function<void(const std::vector<std::string>& tools)>;

    explicit ToolBatch(std::vector<std::string> offered = {}, Revealer reveal = {})
        : offered(std::move(offered)), reveal(std::move(reveal)) {}

    // How often the key was used in this batch before.
    int Use(const std::string& key);
    // How much of `want` may be waited: all waits of a batch end `most` after the first one began.
    Clock::duration Wait(Clock::duration want, Clock::duration most, Clock::time_point now = Clock::now());

    // A command has run and ended with an error: a result for the model, but none that brings it on.
    void NoteFailedCommand() { commandFailed = true; }
    bool CommandFailed() const { return commandFailed; }

    // Something that was to be changed was not, or not all of it. The calls behind it were written, and
    // allowed, in the belief that it would be: what can't be taken back has to wait for the next answer.
    void NoteUndone() { undone = true; }
    bool Undone() const { return undone; }

    // Something was typed that takes a password or the like, which no name had told before.
    void NoteSecret(const std::string& text);
    std::vector<std::string> Secrets() const;

    // Whether the model saw the tool when it answered.
    bool Offered(std::string_view tool) const;
    // Offers the tools from the next request on, to the agent that made the calls: that may be a sub-agent,
    // which uses its parent's tools and can outlive it.
    void Reveal(const std::vector<std::string>& tools) const;

private:
    const std::vector<std::string> offered;
    const Revealer reveal;
    std::atomic<bool> commandFailed = false, undone = false;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::map<std::string, int> uses;
    std::vector<std::string> secrets;
    std::optional<Clock::time_point> waitEnd;
};

// Before others get to see the Context.
void WithToolBatch(base::Context& ctx, std::shared_ptr<ToolBatch> batch);
// Never null: a call outside a run is a batch of its own.
std::shared_ptr<ToolBatch> ToolBatchFrom(const base::Context& ctx);

}  // namespace assistant
