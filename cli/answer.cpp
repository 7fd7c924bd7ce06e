/*
 * Writes a model's streamed reply to stdout, frame by frame, and keeps between frames what the
 * next one needs: whether a thinking block is open and how full the current line is. A frame's
 * thinking goes first, its text and tool calls after that, and thinking and answer share
 * displayResponse with its wrapping state, so frames have to come in order. On a terminal the text
 * is made visible and can be wrapped; elsewhere it passes unchanged.
 */
#include "cli/answer.h"

#include <fmt/format.h>
#include <unistd.h>

#include <cstdio>

#include "base/console.h"
#include "base/json.h"
#include "base/text.h"

namespace cli {
namespace {

constexpr std::string_view grey = "\x1b[38;5;245m", greyBold = "\x1b[38;5;245m\x1b[1m", reset = "\x1b[0m";

// Each piece is seen at once. A failure stays with stdout, where the program's end finds it.
void print(std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
}

}  // namespace

Answer::Answer(AnswerOptions options) : options(options), terminal(base::IsTerminal(STDOUT_FILENO)) {}

void Answer::Show(const sdk::GenerateResponse& frame) {
    if (!options.HideThinking)
        showThinking(frame.Thinking, !frame.Response.empty() || !frame.ToolCalls.empty());
    displayResponse(frame.Response);
    print(renderToolCalls(frame.ToolCalls));
}

void Answer::Show(const sdk::ChatResponse& frame) {
    const auto& message = frame.Message;
    if (!options.HideThinking)
        showThinking(message.Thinking, !message.Content.empty() || !message.ToolCalls.empty());
    print(renderToolCalls(message.ToolCalls));
    displayResponse(message.Content);
}

// Ends the line of a reply that stops midway. With thinking still open, the styled empty text adds
// a reset unless Plain is set, since the grey would otherwise stay on for whatever is printed
// next.
void Answer::BreakOff() {
    if (!begun || !terminal) return;
    print(thinkingOpen ? styled("", "\n") : "\n");
}

void Answer::showThinking(std::string_view thinking, bool answerBegins) {
    if (!thinking.empty()) {
        // The heading ends with a reset of its own, so grey has to be switched on again for the
        // thoughts behind it.
        if (!thinkingOpen) print(styled(greyBold, "Thinking...\n") + std::string(options.Plain ? "" : grey));
        thinkingOpen = true;
        thinkingEndsLine = thinking.ends_with('\n');
        displayResponse(thinking);
    }
    if (!thinkingOpen || !answerBegins) return;
    print(thinkingEndsLine ? "" : "\n");
    print(styled(greyBold, "...done thinking.\n\n"));
    thinkingOpen = false;
    // The answer starts on a fresh line, so the columns counted for the thoughts must not carry
    // over into its wrapping.
    state = {};
}

void Answer::displayResponse(std::string_view piece) {
    begun = begun || !piece.empty();
    // Into a file or another program goes the answer itself, and nothing but the answer.
    if (!terminal) return print(piece);

    const auto visible = text::Visible(piece);
    const auto size = base::TerminalSize(STDOUT_FILENO);
    const int width = size ? size->Columns : 80;
    if (!options.WordWrap || width < 10) return print(visible);

    std::string out;
    for (std::string_view rest = visible; !rest.empty();) {
        const auto character = text::FirstCharacter(rest);
        const int columns = text::Width(character);
        rest.remove_prefix(character.size());

        // On 80 columns this holds once 75 are used. If "hello" fills the last 5 of them, the
        // cursor goes back 5, the rest of the line is erased, and "hello" with the new character
        // opens the next line, which then counts 6.
        if (state.LineLength + 1 > width - 5) {
            const int word = text::Width(state.WordBuffer);
            if (word > width - 10) {  // too long for any line: it goes on where the terminal breaks it
                out.append(character);
                state = {};
                continue;
            }
            if (word > 0) out += fmt::format("\x1b[{}D", word);
            out.append("\x1b[K\n").append(state.WordBuffer).append(character);
            state.LineLength = columns + word;
            continue;
        }
        out.append(character);
        state.LineLength += columns;
        // A wide character ends a word just as a space does, so text written without spaces can
        // still wrap between two of them.
        if (character == "\n")
            state = {};
        else if (columns >= 2 || character == " " || character == "\t")
            state.WordBuffer.clear();
        else
            state.WordBuffer.append(character);
    }
    print(out);
}

std::string Answer::styled(std::string_view style, std::string_view text) const {
    return options.Plain ? std::string(text) : fmt::format("{}{}{}", style, text, reset);
}

// We offer no tools, so whatever a model calls does not exist.
std::string Answer::renderToolCalls(const std::vector<sdk::ToolCall>& calls) const {
    if (calls.empty()) return {};
    const std::string_view plain = options.Plain ? "" : reset, marked = options.Plain ? "" : greyBold;
    std::string out;
    for (const auto& call : calls) {
        auto name = call.Function.Name, arguments = call.Function.Arguments.String();
        if (terminal) name = text::Visible(name), arguments = text::Visible(arguments);
        out += fmt::format("{}  Model called a non-existent function '{}{}{}()' with arguments: {}{}{}",
                           out.empty() ? "" : "\n", plain, name, marked, plain, arguments, marked);
    }
    return styled(greyBold, out);
}

}  // namespace cli
