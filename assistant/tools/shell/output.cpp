#include "assistant/tools/shell/output.h"

#include <re2/re2.h>

#include <algorithm>

#include "assistant/saved_outputs.h"
#include "base/text.h"

namespace tools {
namespace {

// More characters than the conversation ever takes, whatever their size: so it is always between the two parts
// that something is left out.
constexpr std::size_t headBytes = 150'000, tailBytes = 50'000;
constexpr std::size_t longestUnsaved = headBytes + tailBytes;
constexpr std::uint64_t mostSaved = 64u << 20;  // a command that prints without end must not fill the disk
constexpr std::size_t longestLine = 64u << 10;

// Files of old Macs end their lines like that too, and nothing of theirs may be lost. A row of a table is none
// of a progress bar, whatever stands in it.
bool isProgress(std::string_view line) {
    static const RE2 bar(R"(/s\b|--:--|\[[=#> .-]+\]|[\x{2580}-\x{259F}\x{2800}-\x{28FF}\x{2500}-\x{257F}])");
    static const RE2 cells(R"([;\t]|[^\d\s],\S|,[^\d\s])");
    static const RE2 numbers(R"(\d,\d)");  // "2020,5%" may be two cells
    const auto text = text::ToUtf8(line);
    const bool counts = text.contains('%') && !RE2::PartialMatch(text, numbers);
    return text::Trim(line).empty() ||
           ((counts || RE2::PartialMatch(text, bar)) && !RE2::PartialMatch(text, cells));
}

// The states of one progress bar say the same, but for numbers with their units. Empty for a blank line.
std::string wordsOf(std::string_view line) {
    static const RE2 numbers(R"(\d[\d.,:]*(?:\pL{1,3}|\s[kKMGT]?i?B\b)?)"), others(R"(\PL+)");
    auto words = text::ToUtf8(line);
    RE2::GlobalReplace(&words, numbers, " ");
    RE2::GlobalReplace(&words, others, " ");
    return std::string(text::Trim(words));
}

std::string_view withoutBrokenStart(std::string_view text) {
    while (!text.empty() && (static_cast<unsigned char>(text.front()) & 0xC0) == 0x80) text.remove_prefix(1);
    return text;
}

}  // namespace

std::string PlainLines::Take(std::string_view piece) {
    while (!piece.empty()) {
        if (at != place::Text) {
            skipEscape(piece.front());
            piece.remove_prefix(1);
            continue;
        }
        const auto plain = piece.substr(0, piece.find_first_of("\x1b\r\n\b\a"));
        if (!plain.empty()) {
            if (returned) endRewrittenLine();
            line += plain;
            piece.remove_prefix(plain.size());
            if (line.size() > longestLine) out += std::exchange(line, "");
            continue;
        }
        const char next = piece.front();
        piece.remove_prefix(1);
        if (next == '\x1b') {
            at = place::Escape;
        } else if (next == '\r') {
            returned = true;
        } else if (next == '\n') {
            endState();
            out += std::exchange(line, "") + (std::exchange(returned, false) ? "\r\n" : "\n");
        } else if (next == '\b') {
            while (!line.empty() && (static_cast<unsigned char>(line.back()) & 0xC0) == 0x80) line.pop_back();
            if (!line.empty()) line.pop_back();
        }
    }
    return std::exchange(out, "");
}

std::string PlainLines::End() {
    endState();
    return std::exchange(out, "") + std::exchange(line, "") + (std::exchange(returned, false) ? "\r" : "");
}

void PlainLines::endRewrittenLine() {
    returned = false;
    endState();
    if (isProgress(line))
        state = line;
    else
        out += line + "\n";
    line.clear();
}

// Only its next state, or a blank line, may take its place.
void PlainLines::endState() {
    const auto earlier = std::exchange(state, "");
    if (!text::Trim(earlier).empty() && !text::Trim(line).empty() && wordsOf(earlier) != wordsOf(line))
        out += earlier + "\n";
}

void PlainLines::skipEscape(char next) {
    const auto before = std::exchange(at, place::Text);
    if (before == place::Escape) {
        if (next == '[') at = place::Sequence;
        if (next == ']' || next == 'P' || next == '_' || next == '^') at = place::Title;
        if (next == '(' || next == ')' || next == '#') at = place::Character;
    } else if (before == place::Sequence) {
        if (next >= 0x20 && next < 0x40) at = place::Sequence;
    } else if (before == place::Title) {
        if (next == '\x1b')
            at = place::Character;              // the "\" that ends it
        else if (next != '\a' && next != '\n')  // one that is never closed must not hide all that follows
            at = place::Title;
    }
}

std::string PlainText(std::string_view printed) {
    PlainLines lines;
    auto text = lines.Take(printed);
    return text::ReplaceAll(text + lines.End(), "\r\n", "\n");
}

void CommandOutput::stream::keep(CommandOutput& all, std::string_view text) {
    all.save(text);
    length += text.size();
    const auto first = text.substr(0, headBytes - head.size());
    head += first;
    tail += text.substr(first.size());
    if (tail.size() > 2 * tailBytes) tail.erase(0, tail.size() - tailBytes);
}

void CommandOutput::stream::AddTo(assistant::ToolResult& result) const {
    const auto begin = result.Content.size();
    const auto last = std::string_view(tail).substr(tail.size() - std::min(tail.size(), tailBytes));
    const auto missing = length - head.size() - last.size();
    if (missing == 0) {
        result.Content += text::ToUtf8(head + std::string(last));
    } else {
        result.Content += text::ToUtf8(text::CutBytes(head, head.size() - 3));
        result.Content += "\n[…]\n" + text::ToUtf8(withoutBrokenStart(last));
    }
    result.Passages.push_back({.Begin = begin,
                               .Length = result.Content.size() - begin,
                               .Missing = static_cast<std::int64_t>(missing)});
}

assistant::ToolResult CommandOutput::Result(const std::string& end) {
    output.End(*this);
    errors.End(*this);
    assistant::ToolResult result;
    if (output.length > 0) output.AddTo(result);
    if (errors.length > 0) {
        result.Content += result.Content.empty() ? "stderr:\n" : "\nstderr:\n";
        errors.AddTo(result);
    }
    if (!end.empty()) result.Content += (result.Content.empty() ? "" : "\n\n") + end;
    if (result.Content.empty()) result.Content = "(no output)";
    if (file) result.SavedAt = file->Path;
    result.SavedWhole = savedWhole;
    return result;
}

void CommandOutput::save(std::string_view text) {
    length += text.size();
    if (!file && length <= longestUnsaved) {
        unsaved += text;
        return;
    }
    if (!file && savedWhole && !folder.empty()) {
        if (auto made = assistant::NewSavedOutput(folder, "bash")) file = *std::move(made);
        if (file) savedWhole = files::WriteAll(file->File.Number(), file->Path, unsaved).has_value();
    }
    unsaved.clear();
    if (!file || !savedWhole) {
        savedWhole = false;
        return;
    }
    savedWhole = length <= mostSaved && files::WriteAll(file->File.Number(), file->Path, text);
}

}  // namespace tools
