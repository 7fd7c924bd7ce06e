// How each kind of entry looks.
#pragma once
#include "cli/term/row.h"
#include "cli/tui/chat/transcript/entry.h"

namespace cli::tui::chat {

inline constexpr int MarkWidth = 2;  // the text hangs behind it

// `details`: with what was thought, and each call with its arguments and its result.
term::Rows EntryRows(const Entry& entry, int width, bool details);
// Rows of an answer behind its mark, which only its first row has.
term::Rows AnswerRows(const term::Rows& rows, bool first);

// All that a call would do, nothing cut: a shell's command line, an edit's texts, or the arguments.
term::Rows CallRows(std::string_view tool, const assistant::Arguments& arguments, int width);
// The lines that an edit takes out and puts in. None for one that the tool will refuse.
term::Rows ReplacementRows(const assistant::Arguments& arguments, int width);

std::string WithTokens(std::string_view label, std::int64_t tokens);  // "Thinking ↓ 412 tokens"

}  // namespace cli::tui::chat
