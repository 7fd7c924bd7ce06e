#include "cli/tui/chat/composer/vim.h"

#include <algorithm>
#include <utility>

namespace cli::tui::chat {
namespace {

bool isBlank(char32_t rune) { return rune == U' ' || rune == U'\t' || rune == U'\n'; }

std::size_t wordEnd(const Draft& draft) {
    auto at = draft.Cursor;
    while (at < draft.Runes.size() && isBlank(draft.Runes[at])) at++;
    while (at < draft.Runes.size() && !isBlank(draft.Runes[at])) at++;
    return at;
}

std::size_t wordStart(const Draft& draft) {
    auto at = draft.Cursor;
    while (at > 0 && isBlank(draft.Runes[at - 1])) at--;
    while (at > 0 && !isBlank(draft.Runes[at - 1])) at--;
    return at;
}

}  // namespace

void Vim::Toggle() {
    enabled = !enabled;
    normal = false;
    pending = 0;
}

std::string Vim::Mode() const {
    if (!normal) return "INSERT";
    return pending ? std::string("NORMAL ") + pending : "NORMAL";
}

bool Vim::Escape() {
    normal = enabled;
    pending = 0;
    return enabled;
}

bool Vim::Type(std::string_view typed, Composer& composer) {
    if (!normal) return false;
    if (!pending) return typed.size() == 1 && command(typed.front(), composer);
    applyOperator(std::exchange(pending, 0), typed, composer);
    return true;
}

bool Vim::command(char key, Composer& composer) {
    const auto& draft = composer.Now();
    if (std::string_view("oOxDC").contains(key)) undo = draft;
    switch (key) {
    case 'h':
        composer.MoveHorizontal(-1);
        break;
    case 'l':
    case 'a':
        composer.MoveHorizontal(1);
        break;
    case 'w':
        composer.MoveWord(1);
        break;
    case 'b':
        composer.MoveWord(-1);
        break;
    case '0':
    case 'I':
        composer.MoveToLineStart();
        break;
    case '$':
    case 'A':
        composer.MoveToLineEnd();
        break;
    case 'i':
        break;
    case 'o':
        composer.MoveToLineEnd();
        composer.Insert("\n");
        break;
    case 'O':
        composer.MoveToLineStart();
        composer.Insert("\n");
        composer.MoveHorizontal(-1);
        break;
    case 'x':
        composer.Replace(draft.Cursor, std::min(draft.Cursor + 1, draft.Runes.size()), "");
        break;
    case 'D':
    case 'C':
        composer.Replace(draft.Cursor, draft.LineEnd(draft.Cursor), "");
        break;
    case 'd':
    case 'c':
        pending = key;
        break;
    case 'u':
        if (undo) composer.Restore(*std::exchange(undo, std::nullopt));
        break;
    default:
        return false;
    }
    normal = !std::string_view("iaAIoOC").contains(key);
    return true;
}

void Vim::applyOperator(char op, std::string_view motion, Composer& composer) {
    const auto& draft = composer.Now();
    const bool wholeLine = motion == std::string_view(&op, 1);
    auto start = draft.Cursor, end = draft.Cursor;
    if (motion == "w" || motion == "e") end = wordEnd(draft);
    if (motion == "b") start = wordStart(draft);
    if (motion == "0" || wholeLine) start = draft.LineStart(draft.Cursor);
    if (motion == "$" || wholeLine) end = draft.LineEnd(draft.Cursor);
    if (start == end) return;
    undo = draft;
    composer.Replace(start, end, "");
    normal = op != 'c';
}

}  // namespace cli::tui::chat
