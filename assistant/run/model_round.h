// Gets the next answer out of the model, however many rounds that takes.
#pragma once
#include "assistant/run/compaction.h"
#include "assistant/run/model_request.h"
#include "assistant/run/new_content.h"

namespace assistant {

// What a turn has cost.
struct RunUsage {
    std::int64_t OutputTokens = 0;
    std::int64_t InputTokens = 0;
    std::int64_t CachedTokens = 0;
    std::int64_t Rounds = 0;
    std::int64_t ToolCalls = 0;
};

// What is wrong with an answer that can be asked for again.
enum class Fault { None, CutByConnection, CutWork, Lost, CutOff, TooLong, Empty, WrittenCall };

// The rounds of one turn.
class ModelRounds {
public:
    ModelRounds(RunState& run, Compaction& compaction)
        : run(run), compaction(compaction), requests(run), news(run) {}

    // An answer that calls tools, ends the turn or was cancelled; it is in the transcript. One that is cut off,
    // empty or premature is asked for again; after three that can't be used, the last comes with its error. Of
    // an error in place of a reply the sinks have been told, unless it is the end of a pause.
    base::Result<Reply> NextAnswer();
    const RunUsage& Usage() const { return usage; }
    void Say(std::string text);  // to the model, in the program's name

private:
    void deliverNews();
    Reply askModel();
    void tellContextUsage();
    struct tries;
    tries triesAfter(const Reply& reply, Fault fault);
    bool retryIncomplete(const Reply& reply, Fault fault);
    bool repairConversation(const Reply& reply, Fault fault, const std::string& why);
    bool recover(const Reply& reply);
    std::string smallerCallsAdvice() const;
    void accept(const Reply& reply);
    base::Error whyUnusable(Fault fault) const;
    bool nudgeOutstandingWork();
    void pass(std::string text);  // what others say, and have told the host of

    RunState& run;
    Compaction& compaction;
    ModelRequests requests;
    NewContent news;
    RunUsage usage;

    // The last prompt that the model has measured; only what came since has to be estimated.
    struct {
        std::int64_t PromptTokens = 0;
        std::size_t MessageCount = 0;
    } anchor;

    // Since the last round without an error.
    struct {
        int Interrupted = 0;  // by the server, in mid-answer
        int Overflows = 0;
    } errors;

    // Since the last whole answer with anything in it.
    struct {
        std::int64_t ConnectionCuts = 0;
        std::int64_t EarlyCuts = 0;  // after a few words
        std::int64_t Others = 0;
        std::chrono::nanoseconds Waited{0};  // for the others
    } incomplete;

    // Since the last long call that arrived whole: who only looks something up in between sends the same again.
    struct {
        std::int64_t Cut = 0;  // by the connection
        std::int64_t Lost = 0;
        std::int64_t TooLong = 0;
        int Renewals = 0;    // of the tries for other incomplete answers
        int SoundSince = 0;  // whole answers in a row
    } inVain;

    struct {
        int InARow = 0;  // since the model last called a tool
        int Total = 0;   // since it last got something done
        std::size_t Outstanding = 0;
    } nudges;
};

}  // namespace assistant
