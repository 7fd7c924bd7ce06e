// When a turn has its conversation compacted, and how much it keeps. The Compactor does the work.
#pragma once
#include "assistant/run/dispatch.h"
#include "assistant/run/run_state.h"

namespace assistant {

// Works on the turn's transcript. Without a compactor, nothing is ever too large.
class Compaction {
public:
    explicit Compaction(RunState& run) : run(run) {}

    // Before the first round.
    base::Result<> FitPrompt();
    void ClearAfterPause();

    // After a round. That no summary is to be had is no error; a conversation that is too large with one is,
    // and the sinks have been told.
    base::Result<> WhenDue();
    // Makes room for the outputs of the batch that had none, and puts them in.
    base::Result<> ForToolOutput(const sdk::Message& answer, const ToolBatchResult& batch);

    // The model has refused the prompt as too long. `attempts` have been made in a row, and those made here are
    // added. False: nothing is to be gained.
    bool AfterOverflow(int& attempts);
    // Instead of `error`, that a summary was due and why there is none, where it is so.
    base::Error WhyStillTooLong(const base::Error& error) const;

private:
    bool shortenWords();
    CompactionRequest request();
    CompactionRequest forced();
    CompactionResult attempt(const CompactionRequest& request, const std::string& trigger);
    void replace(Messages messages);
    void announce(const std::string& trigger, const std::string& summary);
    bool compact(const CompactionRequest& request, const std::string& trigger);
    bool compactToSummary();
    void tellSkipped(const std::string& trigger, const CompactionResult& result);
    std::optional<Event> clearToolOutput(int keep);
    base::Result<> checkBudget(std::string_view problem, std::string_view advice);
    base::Result<> checkPreflightPromptBudget();
    base::Result<> checkPostCompactionPromptBudget();

    RunState& run;
    bool skipNotified = false;
    std::optional<base::Error> failure;  // of the latest summary
};

}  // namespace assistant
