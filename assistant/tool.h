// The agent's core. Begin here: whatever the model can do is a Tool, and a new one is one file and one line.
//
//   class pwdTool : public tools::Described, public Classifier {  // assistant/tools/args/schema.h
//   public:
//       pwdTool() : Described("pwd", "Tells the folder you are in.") {}
//       Classification Classify(const ToolContext&, const Arguments&) const override { return {}; }
//       base::Result<ToolResult> Execute(base::Context&, const ToolContext& at, const Arguments&) override {
//           return ToolResult{.Content = at.Shell()};
//       }
//   };
//   std::shared_ptr<Tool> NewPwdTool() { return std::make_shared<pwdTool>(); }
//
//   registry.Register(NewPwdTool());
//
// Whether a call may run is decided in gate.h, from its Classification, the Policy (policy.h), the person's
// hooks (hooks.h) and answers (approvals.h). What a run does is told in events (event.h).
#pragma once
#include <string>
#include <vector>

#include "base/context.h"
#include "base/json/json.h"
#include "sdk/message.h"
#include "sdk/tool.h"

namespace assistant {

// A call's arguments by name, as the model wrote them. A call without any gives an empty object.
using Arguments = json::Object;
Arguments ArgumentsOf(const sdk::ToolCall& call);

enum class Risk { ReadOnly = 0, Write = 1, Destructive = 2 };
std::string_view String(Risk risk);  // "read-only", "write", "destructive"

// What one call would do. The person reads it on the approval card, the Policy decides by it.
struct Classification {
    assistant::Risk Risk = Risk::ReadOnly;
    std::string Summary;             // one line that tells what the call does; empty: the tool's name
    std::string Warning;             // an extra caution
    std::vector<std::string> Paths;  // of the files and folders it reads or writes
    bool Network = false;
    std::string Scope;  // what the contents of permission rules are matched against: a command line, a path
    // `Paths` are only what a command line names, and it may touch others. They can make the call ask, but
    // never allow it, and they are not checkpointed.
    bool PathsOnlyTighten = false;
    bool HidesPaths = false;           // what it names can't all be read: "$X", "{a,b}"
    std::vector<std::string> Sources;  // what a call that changes `Paths` only reads
    // The arguments as the person is to see them, where what they mean is known better than they say. Empty: as
    // given. Those of a tool server always: nothing else tells which files it works on.
    Arguments Shown;
    // What becomes of the `Paths`, for the undo.
    enum class Change {
        Written,   // or removed
        Moved,     // the first becomes the second
        Copied,    // the first comes from the first of the `Sources`
        TakenBack  // by the undo, which notes itself what it does
    } Change = Change::Written;
    // Of a command line's commands, as written, those that do no more than read. Inside the working folders
    // they need no rule that allows them.
    std::vector<std::string> OnlyRead;
};

class Policy;

// Where a call runs.
struct ToolContext {
    std::string WorkingDir;  // the session's
    std::string ShellDir;    // where the shell tools are; empty while they never moved
    // Null: none decides. A tool that looks through a whole folder asks it what to leave out.
    const assistant::Policy* Policy = nullptr;
    std::string Outputs;  // a folder for what is too long for the conversation; empty: there is none

    const std::string& Shell() const { return ShellDir.empty() ? WorkingDir : ShellDir; }
};

// A part of a result that is shortened when the conversation has no room for all of it.
struct Passage {
    std::size_t Begin = 0, Length = 0;  // bytes of the Content
    // Of a file that was read: whole lines are kept from the beginning, and the model is told how to go on. 0:
    // the beginning and the end are kept.
    std::int64_t FirstLine = 0, LastLine = 0;  // the last one that there is, also when the Content lacks it
    std::string File;                          // when there are several
    std::int64_t Missing = 0;                  // characters that the tool itself had no room for, in the middle
};

struct ToolResult {
    std::string Content;                 // what the model reads
    std::string WorkingDir;              // where the shell is after the call; empty: it did not move
    std::vector<sdk::ImageData> Images;  // encoded pictures, for the model and the person
    // The session's working folder and the Policy's workspace from the next call on; empty: they stay.
    std::string Workspace;
    std::vector<Passage> Passages;  // in their order; none: all of the Content is one
    std::string SavedAt;            // a file with the whole output, where the Content is not all of it
    bool SavedWhole = true;         // false: that file holds only its beginning
};

// Something the model can do. Calls may run on several threads at once, when the tool says so below.
class Tool {
public:
    virtual ~Tool() = default;
    virtual std::string Name() const = 0;         // unique; the model calls it by this
    virtual std::string Description() const = 0;  // offered to the model
    virtual sdk::ToolFunction Schema() const = 0;
    // An error's text is what the model reads instead of a result.
    virtual base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                             const Arguments& arguments) = 0;
};

// What a tool may say about a call besides. It derives from those that it answers; each is asked per call.

// Judges the call. `Paths` must be those that Execute will really use, so they are worked out from `at`.
// Also asked on a worker's thread while other calls run.
class Classifier {
public:
    virtual ~Classifier() = default;
    virtual Classification Classify(const ToolContext& at, const Arguments& arguments) const = 0;
};

// Asks for the person's approval where no policy decides. Without it: never.
class ApprovalRequired {
public:
    virtual ~ApprovalRequired() = default;
    virtual bool RequiresApproval(const Arguments& arguments) const = 0;
};

// Narrows what "allow for this session" covers. Without it: every call of the tool.
class ScopedTool {
public:
    virtual ~ScopedTool() = default;
    virtual std::string ApprovalScope(const Arguments& arguments) const = 0;
};

// Tells whether the call may run beside its neighbours. Without it: when it only reads.
class ConcurrencySafe {
public:
    virtual ~ConcurrencySafe() = default;
    virtual bool IsConcurrencySafe(const Arguments& arguments) const = 0;
};

// Calls of one lane run in their order, beside those of other lanes. Empty: in no lane.
class ConcurrencyLane {
public:
    virtual ~ConcurrencyLane() = default;
    virtual std::string Lane(const Arguments& arguments) const = 0;
};

// Keeps the tool from the model until it is searched for.
class Deferred {
public:
    virtual ~Deferred() = default;
    virtual bool IsDeferred() const { return true; }
    virtual std::string SearchHint() const { return {}; }  // more words to find it by
};

// The call as the tool judges it, what it left out filled in; tools that judge nothing are judged by
// RequiresApproval.
Classification Classify(const Tool& tool, const ToolContext& at, const Arguments& arguments);
bool ToolRequiresApproval(const Tool& tool, const Arguments& arguments);
bool IsConcurrencySafe(const Tool* tool, const ToolContext& at, const Arguments& arguments);
std::string SearchHint(const Tool& tool);

// What "allow for this session" covers: the tool's name, and after a NUL the scope that the tool gives. One
// tool's approval therefore never covers another's call. Empty: the call can't be approved for the session.
std::string ApprovalKey(const Tool& tool, const Arguments& arguments);

}  // namespace assistant
