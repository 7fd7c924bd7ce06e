/*
 * Writes a model's streamed answer to standard output, frame by frame. Both overloads of Show
 * handle thinking first, then text and tool calls. On a terminal, text passes through
 * text::Visible and, with word wrap on, through wrapped, which takes back a word already shown and
 * sets it on the next line. That works because state keeps the column reached and the current word
 * from piece to piece. Output goes through print, which keeps a failure for Show to return.
 */
#include "cli/line/answer.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "base/json/json.h"
#include "base/process/console.h"
#include "base/text.h"

namespace cli {
namespace {

constexpr std::string_view grey = "\x1b[38;5;245m", greyBold = "\x1b[38;5;245m\x1b[1m", reset = "\x1b[0m";

}  // namespace

Answer::Answer(AnswerOptions options) : options(options), terminal(base::IsTerminal(STDOUT_FILENO)) {}

base::Result<> Answer::Show(const sdk::GenerateResponse& frame) {
    if (!options.HideThinking)
        showThinking(frame.Thinking, !frame.Response.empty() || !frame.ToolCalls.empty());
    displayResponse(frame.Response);
    print(renderToolCalls(frame.ToolCalls));
    return printed;
}

base::Result<> Answer::Show(const sdk::ChatResponse& frame) {
    const auto& message = frame.Message;
    if (!options.HideThinking)
        showThinking(message.Thinking, !message.Content.empty() || !message.ToolCalls.empty());
    print(renderToolCalls(message.ToolCalls));
    displayResponse(message.Content);
    return printed;
}

void Answer::BreakOff() {
    if (!begun || !terminal) return;
    // Open thinking has left grey switched on. With an empty style, styled adds just the reset
    // after the newline.
    print(thinkingOpen ? styled("", "\n") : "\n");
}

void Answer::showThinking(std::string_view thinking, bool answerBegins) {
    if (!thinking.empty()) {
        // The heading ends in a reset, so grey is switched on again for the thinking itself and
        // stays on across later pieces.
        if (!thinkingOpen) print(styled(greyBold, "Thinking...\n") + std::string(options.Plain ? "" : grey));
        thinkingOpen = true;
        thinkingEndsLine = thinking.ends_with('\n');
        displayResponse(thinking);
    }
    if (!thinkingOpen || !answerBegins) return;
    print(thinkingEndsLine ? "" : "\n");
    print(styled(greyBold, "...done thinking.\n\n"));
    thinkingOpen = false;
    // The closing lines end in a newline, so the answer counts from column 0 and no word of the
    // thinking can be moved into it.
    state = {};
}

void Answer::displayResponse(std::string_view piece) {
    begun = begun || !piece.empty();
    // Into a file or another program goes the answer itself, and nothing but the answer.
    if (!terminal) return print(piece);

    const auto visible = text::Visible(piece);
    const auto size = base::TerminalSize(STDOUT_FILENO);
    // Asked again for each piece, so a resized window counts from the next one. Below 10 columns
    // the terminal breaks the lines itself.
    const int width = size ? size->Columns : 80;
    print(options.WordWrap && width >= 10 ? wrapped(visible, width) : visible);
}

std::string Answer::wrapped(std::string_view text, int width) {
    std::string out;
    while (!text.empty()) {
        const auto character = text::FirstCharacter(text);
        text.remove_prefix(character.size());
        const bool blank = character == " " || character == "\t";
        const bool full = state.LineLength + 1 > width - 5;
        const int word = full ? text::Width(state.WordBuffer) : 0;
        // A word that is too long for any line stays, and goes on where the terminal breaks it.
        const bool stays = word > width - 10;
        // The newline takes the place of the blank after an overlong word, which at width 20 is
        // one of more than 10 columns.
        if (character == "\n" || (full && stays && blank)) {
            out += '\n';
            state = {};
            continue;
        }
        // At width 20 a line is full from column 15. After "The quick brown" the next blank finds
        // "brown" in WordBuffer: the cursor goes back 5 columns, the rest of the row is erased,
        // and "brown" is written again below, with LineLength 5.
        if (full && !stays) {
            if (word > 0) out += fmt::format("\x1b[{}D", word);
            out.append("\x1b[K\n").append(state.WordBuffer);
            state.LineLength = word;
        }

        out.append(character);
        // A tab runs to the next multiple of 8 but stops in the last column: at width 22 and
        // LineLength 16 it counts 5, not 8.
        const int columns = character == "\t" ? std::min(8 - state.LineLength % 8, width - 1 - state.LineLength)
                                              : text::Width(character);
        state.LineLength += columns;
        // The terminal has broken an overlong word itself: at width 20, column 21 is column 1 of
        // the next row.
        if (state.LineLength > width) state.LineLength -= width;
        if (blank || columns >= 2)
            state.WordBuffer.clear();
        else
            state.WordBuffer.append(character);
    }
    return out;
}

// Each piece is seen at once.
void Answer::print(std::string_view text) {
    const bool taken = std::fwrite(text.data(), 1, text.size(), stdout) == text.size();
    // Later successes don't clear the error, so Show goes on returning one.
    if (!taken || std::fflush(stdout) != 0) printed = base::Error::System("write standard output", errno);
}

std::string Answer::styled(std::string_view style, std::string_view text) const {
    return options.Plain ? std::string(text) : fmt::format("{}{}{}", style, text, reset);
}

// We offer no tools, so whatever a model calls does not exist.
std::string Answer::renderToolCalls(const std::vector<sdk::ToolCall>& calls) const {
    if (calls.empty()) return {};
    // A reset also ends the style around the whole text, so after each name and each list of
    // arguments the full style is set again.
    const std::string_view plain = options.Plain ? "" : reset, marked = options.Plain ? "" : greyBold;
    std::string out;
    for (const auto& call : calls) {
        auto name = call.Function.Name, arguments = call.Function.Arguments.String();
        if (terminal) {
            name = text::Visible(name);
            arguments = text::Visible(arguments);
        }
        out += fmt::format("{}  Model called a non-existent function '{}{}{}()' with arguments: {}{}{}",
                           out.empty() ? "" : "\n", plain, name, marked, plain, arguments, marked);
    }
    return styled(greyBold, out);
}

}  // namespace cli
