// Keeps a conversation inside the model's context window. Begin here: a Compactor has the model summarise the
// older part. Cheaper ways are in pruning.h and tool_output.h, the figures in estimate.h and window.h.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "assistant/chat_client.h"
#include "assistant/retries.h"
#include "assistant/run/context/estimate.h"
#include "assistant/run/context/window.h"

namespace assistant {

struct CompactionProgress {
    std::int64_t Tokens = 0;  // of the summary so far
};

struct CompactionRequest {
    std::string ChatID;
    std::string Model;
    std::string SystemPrompt;
    MessageSpan Messages;  // borrowed
    sdk::Tools Tools;      // these two only count for the size
    std::string Format;
    sdk::ChatResponse Latest;  // the last frame of the last answer: it tells how large that prompt was
    ModelOptions Options;
    sdk::ThinkValue Think;
    bool Force = false;                // also when it is not due
    bool ContinueTask = false;         // the summary ends by telling the model to carry on
    std::optional<int> KeepUserTurns;  // none: as many as the compactor keeps
    std::int64_t KeepTokens = 0;       // of recent messages; 0: as the compactor chooses; negative: none
    std::function<void(const CompactionProgress&)> Progress;
    std::optional<std::int64_t> Estimate;  // of all this, from a caller that keeps count
};

struct CompactionResult {
    assistant::Messages Messages;  // the conversation from now on
    bool Compacted = false;
    bool Due = false;  // or forced
    std::string Summary;
    std::string Reason;  // why nothing was compacted although it was due
};

// Used from several threads at once: sub-agents share their parent's.
class Compactor {
public:
    virtual ~Compactor() = default;
    // Why it is due, as a compaction_trigger; empty: it is not.
    virtual std::string ShouldCompact(const CompactionRequest& request) const = 0;
    // An error: it was due, and the model could not be asked.
    virtual base::Result<CompactionResult> MaybeCompact(base::Context& ctx,
                                                        const CompactionRequest& request) = 0;

    virtual ContextWindow ResolvedContextWindow(const ModelOptions& options) const = 0;
    virtual double Threshold() const = 0;
    virtual ObservedWindows& Observed() const = 0;

    std::int64_t ContextWindowTokens(const ModelOptions& options) const {
        return ResolvedContextWindow(options).Tokens;
    }
    // With what the model has been seen to accept.
    std::int64_t EffectiveContextWindow(std::string_view model, const ModelOptions& options) const {
        return Observed().EffectiveContextWindow(model, ResolvedContextWindow(options));
    }
};

struct CompactionOptions {
    std::int64_t ContextWindowTokens = 0;  // 0: not known
    int KeepUserTurns = 0;                 // that stay word for word; 0: three
    double Threshold = 0;                  // the share of the room for input at which it is due; 0: 0.9
    std::shared_ptr<ObservedWindows> Observed = std::make_shared<ObservedWindows>();  // never null
    WaitFunction Wait = WaitForRetry;
};

class SimpleCompactor : public Compactor {
public:
    // Without a client it knows the window, but can't compact.
    explicit SimpleCompactor(std::shared_ptr<ChatClient> client, CompactionOptions options = {});
    void SetContextWindowTokens(std::int64_t tokens) { window = tokens; }  // when the model is changed

    std::string ShouldCompact(const CompactionRequest& request) const override;
    base::Result<CompactionResult> MaybeCompact(base::Context& ctx, const CompactionRequest& request) override;
    ContextWindow ResolvedContextWindow(const ModelOptions& model) const override;
    double Threshold() const override { return ResolveCompactionThreshold(options.Threshold); }
    ObservedWindows& Observed() const override { return *options.Observed; }

private:
    const std::shared_ptr<ChatClient> client;
    const CompactionOptions options;
    std::atomic<std::int64_t> window;
};

// A summary stands in a conversation as a call of this tool and its result.
inline constexpr auto CompactionToolName = "summary", CompactionToolCallID = "kovowenlo_compaction";
Messages CompactionSummaryMessages(std::string_view summary, bool continueTask);
bool IsCompactionToolCall(const sdk::Message& message);
bool IsCompactionSummary(const sdk::Message& message);
std::string CompactionSummaryText(std::string_view content);  // the summary in such a message
std::optional<std::string> CompactionSummaryContent(const sdk::Message& message);  // none: it is no summary

}  // namespace assistant
