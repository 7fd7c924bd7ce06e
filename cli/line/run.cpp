#include "cli/line/run.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>

#include "base/process/console.h"
#include "base/process/signals.h"
#include "base/text.h"
#include "cli/config/settings.h"
#include "cli/engine/engine.h"
#include "cli/internal/filedata/filedata.h"
#include "cli/line/answer.h"
#include "cli/line/interactive.h"
#include "cli/progress/progress.h"
#include "config/environment.h"
#include "config/own_cloud.h"
#include "config/services.h"
#include "sdk/chat_failure.h"

namespace cli {
namespace {

base::Result<sdk::ThinkValue> parseThink(const std::string& text) {
    if (text.empty() || text == "true") return sdk::ThinkValue(true);
    if (text == "false") return sdk::ThinkValue(false);
    sdk::ThinkValue effort(text);
    if (effort.IsValid()) return effort;
    return base::Error("invalid value for --think: " + text::Quote(text) +
                       " (must be true, false, high, medium, low, or max)");
}

base::Result<std::string> readInput() {
    std::string out;
    char buffer[65536];
    for (;;) {
        const auto count = ::read(STDIN_FILENO, buffer, sizeof buffer);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return base::Error::System("read standard input", errno);
        if (count == 0) return out;
        out.append(buffer, static_cast<std::size_t>(count));
    }
}

base::Result<> checkFormat(const std::string& format) {
    if (format.empty() || format == "json" || json::Parse(format)) return {};
    return base::Error("invalid value for --format: " + text::Quote(format) +
                       " (must be json or a JSON schema)");
}

// A terminal that shows every escape sequence, as a shell inside an editor does.
bool isDumb() { return ::config::TerminalType() == "dumb"; }

json::Raw formatOf(const runOptions& options) {
    return {options.Format == "json" ? "\"json\"" : options.Format};
}

// What was piped in: a picture goes along as one, and a text stands before the words.
base::Result<> takeInput(runOptions& options, std::string input) {
    if (input.empty()) return {};
    if (auto attached = filedata::FromBytes(input)) {
        if (!options.MultiModal) return base::Error(options.Model + " takes no pictures or sounds");
        options.Images.push_back(*std::move(attached));
        return {};
    }
    auto words = TRY(filedata::TextOf(std::move(input)), "standard input");
    options.Prompt = std::move(words) + (options.Prompt.empty() ? "" : " ") + options.Prompt;
    return {};
}

// By what the engine says: the variables may be set for it alone.
std::string_view cloudOf(const sdk::ShowResponse& model) {
    const auto address = net::Url::Parse(model.RemoteHost);
    const bool elsewhere =
        address && !address->HostName().empty() && address->HostName() != ::config::CloudHost;
    return ::config::CloudName(elsewhere);
}

// One request while a spinner turns, ended by the person's Ctrl+C.
class request {
public:
    explicit request(base::Context& parent) : Ctx(parent), interrupt({SIGINT}, [this](int) { Ctx.Cancel(); }) {
        if (isDumb() || !base::IsTerminal(STDERR_FILENO)) return;
        waiting.emplace(STDERR_FILENO);
        waiting->Add(std::make_shared<progress::Spinner>());
    }

    // The answer takes the spinner's place.
    void AnswerBegins() {
        if (waiting && !std::exchange(begun, true)) waiting->StopAndClear();
    }

    base::Context Ctx;

private:
    bool begun = false;
    base::SignalWatch interrupt;
    std::optional<progress::Progress> waiting;
};

// Below the answer, and not in it: it may go to a file.
void tellOfCut(std::string_view doneReason) {
    if (doneReason == "length")
        base::Print(stderr, "warning: the answer was cut off: it has reached the model's length limit\n");
}

base::Result<> generate(base::Context& ctx, const runOptions& options) {
    const bool toFile = !base::IsTerminal(STDOUT_FILENO);
    const bool hideThinking = options.HideThinking || toFile;  // a file gets the answer alone
    sdk::GenerateResponse latest;
    std::string said;
    {
        request asking(ctx);
        Answer answer(
            {.WordWrap = options.WordWrap, .Plain = toFile || isDumb(), .HideThinking = hideThinking});
        const sdk::GenerateRequest body{
            .Model = options.Model,
            .Prompt = options.Prompt,
            .System = options.System,
            .Format = formatOf(options),
            .Images = options.Images,
            .Options = options.Options,
            .Think = options.Think.value_or(sdk::ThinkValue()),
        };
        auto done = engineClient().Generate(asking.Ctx, body,
                                            [&](const sdk::GenerateResponse& frame) -> base::Result<> {
                                                if (!frame.Response.empty() || !hideThinking)
                                                    asking.AnswerBegins();
                                                latest = frame;
                                                said += frame.Response;
                                                return answer.Show(frame);
                                            });
        if (!done) {
            asking.AnswerBegins();
            answer.BreakOff();
        }
        if (!done && done.error().Is(base::ErrCancelled)) return ErrInterrupted;
        TRY(done);
        if (said.empty()) return base::Error("the model gave an empty answer");
    }
    if (!options.Prompt.empty()) base::Print(stdout, "\n\n");
    tellOfCut(latest.DoneReason);
    if (latest.Done && options.Verbose) latest.Metrics.Summary();
    // Some providers ignore the format, and a script would take anything.
    if (!options.Format.empty() && !json::Parse(said))
        return base::Error("the answer is not the JSON that was asked for");
    return {};
}

}  // namespace

std::vector<sdk::ImageData> attachNamed(std::string_view text) {
    auto named = filedata::FilesNamedIn(text);
    for (const auto& problem : named.Problems) base::Print(stderr, "warning: {}\n", problem);
    std::vector<sdk::ImageData> attached;
    for (auto& file : named.Files) {
        base::Print(stderr, "Added {} '{}'\n", filedata::Kind(file.Path), file.Path);
        attached.push_back(std::move(file.Data));
    }
    return attached;
}

bool hasCapability(const std::vector<schema::model::Capability>& capabilities, std::string_view word) {
    return std::ranges::any_of(capabilities, [&](const auto& capability) { return capability == word; });
}

base::Result<> checkTerminal() {
    if (!isDumb()) return {};
    return base::Error(
        "a conversation can't be shown on this terminal (TERM is \"dumb\"); ask for one answer: "
        "kovowenlo run MODEL \"a question\"");
}

base::Result<> RunHandler(base::Context& ctx, const runArguments& arguments) {
    TRY(checkFormat(arguments.Format));
    runOptions options{.Model = arguments.Model,
                       .WordWrap = !isDumb(),
                       .Format = arguments.Format,
                       .HideThinking = arguments.HideThinking,
                       .Verbose = arguments.Verbose};
    if (arguments.Think) options.Think = TRY(parseThink(*arguments.Think));

    std::string input;
    if (!base::IsTerminal(STDIN_FILENO)) {
        input = TRY(readInput());
        options.ShowConnect = options.WordWrap = false;
    }
    const bool interactive =
        arguments.Words.empty() && base::IsTerminal(STDIN_FILENO) && base::IsTerminal(STDOUT_FILENO);
    if (arguments.NoWordWrap) options.WordWrap = false;

    const auto model = TRY(describeModel(ctx, {.Model = options.Model}));
    options.Think = inferThinkingOption(model.Capabilities, options, arguments.Think.has_value());
    options.MultiModal =
        hasCapability(model.Capabilities, "vision") || hasCapability(model.Capabilities, "audio");
    if (hasCapability(model.Capabilities, "image"))
        return base::Error("image generation models are not currently supported");
    if (!interactive) {
        options.Prompt = text::Join(arguments.Words, " ");
        if (options.MultiModal) options.Images = attachNamed(options.Prompt);
        // Only now: what another program wrote names no files that we would read.
        TRY(takeInput(options, std::move(input)));
        if (text::Trim(options.Prompt).empty() && options.Images.empty())
            return base::Error("there is nothing to ask: write a question behind the model, or pipe one in");
        return generate(ctx, options);
    }
    TRY(checkTerminal());
    TRY(loadOrUnloadModel(ctx, options));
    return generateInteractive(ctx, options);
}

base::Result<std::optional<sdk::Message>> chat(base::Context& ctx, const runOptions& options) {
    sdk::ChatResponse latest;
    sdk::Message out{.Role = "assistant"};
    {
        request asking(ctx);
        Answer answer({.WordWrap = options.WordWrap, .HideThinking = options.HideThinking});
        const sdk::ChatRequest body{
            .Model = options.Model,
            .Messages = options.Messages,
            .Format = formatOf(options),
            .Options = options.Options,
            .Think = options.Think.value_or(sdk::ThinkValue()),
        };
        auto done =
            engineClient().Chat(asking.Ctx, body, [&](const sdk::ChatResponse& frame) -> base::Result<> {
                if (!frame.Message.Content.empty() || !options.HideThinking) asking.AnswerBegins();
                out.Role = frame.Message.Role;
                out.Thinking += frame.Message.Thinking;
                out.Content += frame.Message.Content;
                latest = frame;
                return answer.Show(frame);
            });
        if (!done) {
            asking.AnswerBegins();
            answer.BreakOff();
        }
        if (!done && done.error().Is(base::ErrCancelled)) {
            if (text::Trim(out.Content).empty()) return std::nullopt;
            return out;
        }
        if (!done && done.error().Is(sdk::ErrAnswerCutOff))  // the caller tells the reason
            base::Print(stdout, "An error occurred while processing your message. Please try again.\n\n");
        TRY(done);
    }
    if (!options.Messages.empty()) base::Print(stdout, "\n\n");
    tellOfCut(latest.DoneReason);
    if (options.Verbose) latest.Metrics.Summary();
    return out;
}

base::Result<> loadOrUnloadModel(base::Context& ctx, const runOptions& options) {
    const auto model = TRY(engineClient().Show(ctx, {.Model = options.Model}));
    TRY(checkSignedIn(ctx));
    if (options.ShowConnect)
        base::Print(stderr, "Connecting to '{}' on {} ⚡\n",
                    model.RemoteModel.empty() ? options.Model : model.RemoteModel, cloudOf(model));
    if (auto saved = config::SetLastModel(options.Model, model.RemoteHost); !saved)
        base::Print(stderr, "warning: the next conversation will not start with this model: {}\n",
                    saved.error().Text());
    return {};
}

void ensureThinkingSupport(base::Context& ctx, const std::string& model) {
    if (model.empty()) return;
    const auto shown = engineClient().Show(ctx, {.Model = model});
    if (!shown || hasCapability(shown->Capabilities, "thinking")) return;
    base::Print(stderr, "warning: model {} does not support thinking output\n", text::Quote(model));
}

std::optional<sdk::ThinkValue> inferThinkingOption(const std::vector<schema::model::Capability>& capabilities,
                                                   const runOptions& options, bool chosen) {
    if (chosen) return options.Think;
    if (hasCapability(capabilities, "thinking")) return sdk::ThinkValue(true);
    return std::nullopt;
}

}  // namespace cli
