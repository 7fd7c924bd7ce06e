// sleep: waits, once in a round.
#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/team/team.h"
#include "assistant/tools/team/waiting.h"

namespace tools {
namespace {

// The longest wait in seconds, as a 64-bit number so that std::min can compare it with the
// argument. The tool's description, its schema and its answers all quote this one value.
constexpr std::int64_t most = LongestWait.count();
constexpr auto skipped =
    "Skipped: only one sleep runs per turn, and this turn already waited. Check on what you are waiting for "
    "first (a log, bash_output or task_output), then call sleep again in a new turn if it is still worth "
    "waiting.";

// Rounds down, so 70.9 seconds reads as 70. A wait that was cut to exactly the maximum met the
// limit per call; one cut to less met the limit for the turn, because earlier waiting had used up
// part of it.
std::string report(const GrantedWait& waited) {
    const auto seconds = std::chrono::floor<std::chrono::seconds>(waited.Time).count();
    if (!waited.Cut) return fmt::format("Waited {} second(s).", seconds);
    const auto why = seconds == most ? ", the maximum per call"
                                     : fmt::format(": one turn waits at most {} seconds in all", most);
    return fmt::format(
        "Waited {} seconds{}, so your next request stays in the prompt cache. To wait longer, check progress "
        "first (a log, bash_output or task_output), then call sleep again.",
        seconds, why);
}

class sleepTool : public Described, public Classifier, public NeverConcurrent {
public:
    explicit sleepTool(SleepFunction wait)
        : Described("sleep",
                    fmt::format(
                        "Wait for a number of seconds, at most {} per call (longer lets the prompt cache "
                        "expire). One sleep at a time: a second sleep in one turn is skipped. To wait longer, "
                        "check progress between waits (the log, bash_output, task_output). For a background "
                        "task, prefer task_output with wait: it returns the moment the task finishes. Prefer "
                        "this over a shell sleep: it holds no shell.",
                        most),
                    {"seconds"},
                    {{"seconds", schema::Integer(fmt::format(
                                     "How long to wait, in seconds (1 to {0}; more is cut to {0}).", most))}}),
          wait(std::move(wait)) {}

    // Shows the wait as capped, so a request above the maximum isn't announced as longer than it
    // can be.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary = fmt::format("wait {} second(s)", std::min(OptionalInt(arguments, "seconds"), most))};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto seconds = OptionalInt(arguments, "seconds");
        // Must come before the use is counted, so that a refused value doesn't cost the turn its
        // one sleep.
        if (seconds < 1) return base::Error("seconds must be at least 1");
        if (assistant::ToolBatchFrom(ctx)->Use("sleep") > 0) return ToolResult{.Content = skipped};
        const auto granted = GrantWait(ctx, seconds);
        // Too little of the turn's allowance is left to be worth a wait. Stopping here also means
        // that report has at least one whole second to tell of.
        if (granted.Time < std::chrono::seconds(1)) return ToolResult{.Content = skipped};
        if (!wait(ctx, granted.Time)) return ToolResult{.Content = "The wait was interrupted."};
        return ToolResult{.Content = report(granted)};
    }

private:
    // The waiting itself is passed in; a false result means it was interrupted.
    const SleepFunction wait;
};

}  // namespace

std::shared_ptr<Tool> NewSleepTool(SleepFunction wait) { return std::make_shared<sleepTool>(std::move(wait)); }

}  // namespace tools
