/*
 * Lets the model save a lesson that later sessions start with, and delete one by its title.
 * Neither tool keeps memories itself: Execute reads the arguments and hands them, with the working
 * folder, to the functions of assistant/prompt/memories.h. Classify reads the arguments with the
 * optional readers, so a risk and a scope come out even for a call that Execute then refuses.
 */
#include "assistant/prompt/memories.h"

#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/scoped.h"
#include "assistant/tools/service/knowledge.h"
#include "base/text.h"

namespace tools {
namespace {

// Which of these are required is said in the constructor of rememberTool, not here. The listed
// kinds guide the model but are not enforced by Execute: the test saves the type "own" and reads
// it back unchanged.
std::vector<Property> lessonProperties() {
    return {
        {"title", schema::String(R"(A short name for the lesson, e.g. "Verification command".)")},
        {"content", schema::String("The lesson itself, concise and self-contained.")},
        {"type", schema::OneOf("What kind of lesson this is, so later sessions can filter by kind.",
                               {"convention", "gotcha", "preference", "architecture", "command"})},
        {"tags", schema::Array("Optional labels to help find this later.", schema::String())},
        {"team",
         schema::Boolean("Save to the team's shared memory instead of this workspace's, when the lesson "
                         "is about the team's own conventions rather than this project. Only works "
                         "where a shared directory is configured.")},
    };
}

// This tool and forgetTool both change the memories of the working folder, and both are marked
// NeverConcurrent.
class rememberTool : public Described, public ScopedClassifier, public AlwaysAsks, public NeverConcurrent {
public:
    rememberTool()
        : Described("remember",
                    "Save a durable lesson about this project for future sessions: the command that actually "
                    "runs the tests, a build quirk, a preference the user stated. Every later session in this "
                    "workspace starts with it. Save LESSONS, not transcripts — one focused fact per memory. "
                    "The user asking you to remember something is this tool.",
                    {"title", "content"}, lessonProperties()) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        // The team's memory is read by others: an approval for this workspace's is none for that.
        const auto title = OptionalString(arguments, "title", "a lesson") +
                           (OptionalBool(arguments, "team") ? " (for the whole team)" : "");
        // The suffix is part of the scope: {"title":"a"} gives "a", and with "team":true it gives
        // "a (for the whole team)", so the approval keys differ. A call without a title is shown
        // as "a lesson".
        return {.Risk = Risk::Write, .Summary = "remember: " + title, .Scope = title};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext& at,
                                     const Arguments& arguments) override {
        assistant::Memory memory;
        // TRY leaves Execute with the error of the first argument that is missing or of the wrong
        // type, so a partly valid call saves nothing.
        memory.Title = TRY(RequiredString(arguments, "title"));
        memory.Content = TRY(RequiredString(arguments, "content"));
        // The remaining arguments may be absent, and SaveTypedMemory then gets a memory without a
        // type or tags.
        memory.Type = OptionalString(arguments, "type");
        memory.Tags = OptionalStringSlice(arguments, "tags");
        memory.Team = OptionalBool(arguments, "team");
        // Whether there is a team memory to write to is found out in this call. Its error, such as
        // the one for a missing team memory, becomes the answer, and the success text below is not
        // reached.
        const auto path = TRY(assistant::SaveTypedMemory(at.WorkingDir, memory));
        return ToolResult{.Content = fmt::format(
                              "Remembered {} in {} ({}). Future sessions start with it; forget removes it.",
                              text::Quote(memory.Title),
                              memory.Team ? "the team's shared memory" : "this workspace", path)};
    }
};

// Unlike rememberTool, this one is not marked AlwaysAsks; it declares each call as
// Risk::Destructive instead.
class forgetTool : public Described, public ScopedClassifier, public NeverConcurrent {
public:
    forgetTool()
        : Described("forget",
                    "Remove a saved memory by its title, when it has become wrong or obsolete. A stale memory "
                    "misleads every future session, so pruning matters as much as saving.",
                    {"title"},
                    {{"title", schema::String("The memory's title, as shown in the Memories section.")}}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto title = OptionalString(arguments, "title");
        return {.Risk = Risk::Destructive,
                .Summary = "forget the memory: " + title,
                .Warning = "The memory is deleted; future sessions will not know it.",
                .Scope = title};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext& at,
                                     const Arguments& arguments) override {
        // Outer blanks are dropped before the lookup: " TESTS " is looked up, and quoted in the
        // answer, as "TESTS". Matching it to a memory saved as "Tests" is left to DeleteMemory.
        const auto title = TRY(RequiredTrimmed(arguments, "title"));
        // An unknown title is an error, so "Forgot" is said only after something was deleted.
        TRY(assistant::DeleteMemory(at.WorkingDir, title));
        return ToolResult{.Content = fmt::format("Forgot {}.", text::Quote(title))};
    }
};

}  // namespace

std::shared_ptr<Tool> NewRememberTool() { return std::make_shared<rememberTool>(); }
std::shared_ptr<Tool> NewForgetTool() { return std::make_shared<forgetTool>(); }

}  // namespace tools
