// bash_output, bash_input and bash_kill.
#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/shell/background_shells.h"
#include "assistant/tools/shell/classification.h"
#include "assistant/tools/shell/output.h"
#include "assistant/tools/shell/refusal.h"
#include "assistant/tools/shell/tools.h"
#include "base/text.h"

namespace tools {
namespace {

class bashOutputTool : public Described, public Classifier, public AlwaysConcurrent {
public:
    explicit bashOutputTool(std::shared_ptr<BackgroundShells> shells)
        : Described("bash_output",
                    "Read the output a background shell produced since the last read, and whether it is still "
                    "running. Poll this after starting a command with run_in_background.",
                    {"id"},
                    {{"id", schema::String("The background shell id returned when the command was started.")}}),
          shells(std::move(shells)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto id = OptionalString(arguments, "id");
        return {.Summary = fmt::format("read background shell output ({})", id), .Scope = id};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        const auto read = TRY(shells->Read(TRY(RequiredString(arguments, "id"))));
        auto shown = PlainText(read.Text);
        if (text::Trim(shown).empty()) shown = "(no new output)";
        ToolResult result{.Content = fmt::format("Status: {}\n\n", read.State),
                          .SavedAt = read.LogPath,
                          .SavedWhole = read.LogComplete};
        result.Passages.push_back({.Begin = result.Content.size(), .Length = shown.size()});
        result.Content += shown;
        return result;
    }

private:
    const std::shared_ptr<BackgroundShells> shells;
};

class bashInputTool : public Described, public Classifier, public assistant::ScopedTool {
public:
    explicit bashInputTool(std::shared_ptr<BackgroundShells> shells)
        : Described(
              "bash_input",
              "Send a line of input to a background shell started with run_in_background — answer a prompt, "
              "drive a REPL. A newline is appended (pressing Enter). Set eof to close the input afterwards, "
              "for programs that read until end-of-input. Check bash_output first so you answer the question "
              "actually being asked.",
              {"id"},
              {
                  {"id", schema::String("The background shell id to type into.")},
                  {"input", schema::String("The text to send. A trailing newline is added when missing. An "
                                           "empty text presses Enter alone.")},
                  {"eof", schema::Boolean("Close the input after sending, signalling end-of-input.")},
              }),
          shells(std::move(shells)) {}

    // What reads it may be a shell, so one line says nothing of the next.
    std::string ApprovalScope(const Arguments& arguments) const override {
        return Name() + '\0' + OptionalString(arguments, "id") + '\0' + OptionalString(arguments, "input");
    }

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto id = OptionalString(arguments, "id"), input = OptionalString(arguments, "input");
        const auto* without = OptionalBool(arguments, "eof") ? "(close input)" : "(Enter)";
        return {
            .Risk = Risk::Destructive,
            .Summary = fmt::format("type into {}: {}", id, input.empty() ? without : DescribeCommand(input)),
            .Scope = id,
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        using enum BackgroundShells::AfterInput;
        const auto id = TRY(RequiredString(arguments, "id"));
        const auto typed = AnyString(arguments, "input");
        const bool eof = OptionalBool(arguments, "eof");
        if (!typed && !eof) return base::Error("provide input to send, eof to close the stream, or both");
        const auto input = typed.value_or("").empty() && !eof ? "\n" : typed.value_or("");
        TRY(RejectUnsafeShellCommand(input));  // what reads it may be a shell
        TRY(shells->SendInput(ctx, id, input, eof ? End : KeepOpen));
        return ToolResult{.Content = fmt::format("{} {}. Poll bash_output for the program's response.",
                                                 eof ? "Sent and closed input for" : "Sent", id)};
    }

private:
    const std::shared_ptr<BackgroundShells> shells;
};

class bashKillTool : public Described, public Classifier {
public:
    explicit bashKillTool(std::shared_ptr<BackgroundShells> shells)
        : Described("bash_kill",
                    "Stop a background shell started with run_in_background. Use it when the command has "
                    "served its purpose or is misbehaving.",
                    {"id"}, {{"id", schema::String("The background shell id to stop.")}}),
          shells(std::move(shells)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto id = OptionalString(arguments, "id");
        return {.Summary = "stop background shell " + id, .Scope = id};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        return ToolResult{.Content = TRY(shells->Kill(TRY(RequiredString(arguments, "id"))))};
    }

private:
    const std::shared_ptr<BackgroundShells> shells;
};

}  // namespace

std::shared_ptr<Tool> NewBashOutputTool(std::shared_ptr<BackgroundShells> shells) {
    return std::make_shared<bashOutputTool>(std::move(shells));
}
std::shared_ptr<Tool> NewBashInputTool(std::shared_ptr<BackgroundShells> shells) {
    return std::make_shared<bashInputTool>(std::move(shells));
}
std::shared_ptr<Tool> NewBashKillTool(std::shared_ptr<BackgroundShells> shells) {
    return std::make_shared<bashKillTool>(std::move(shells));
}

}  // namespace tools
