/*
 * Looks up the keys of a shortcut in two constant tables, one for words and one for single
 * characters. A row gives the Mac's virtual key and the X keysym of the same key, so one lookup
 * serves both systems. The pointers handed out lead into these tables, which last as long as the
 * program.
 */
#include "assistant/screen/ports/keys.h"

#include <algorithm>
#include <span>

namespace screen {
namespace {

// "delete" deletes backwards, as the Mac's key of that name does.
constexpr KeyCode namedKeys[] = {
    {"return", 36, 0xff0d}, {"enter", 36, 0xff0d},     {"tab", 48, 0xff09},     {"space", 49, 0x0020},
    {"delete", 51, 0xff08}, {"backspace", 51, 0xff08}, {"escape", 53, 0xff1b},  {"esc", 53, 0xff1b},
    {"left", 123, 0xff51},  {"right", 124, 0xff53},    {"down", 125, 0xff54},   {"up", 126, 0xff52},
    {"home", 115, 0xff50},  {"end", 119, 0xff57},      {"pageup", 116, 0xff55}, {"pagedown", 121, 0xff56},
    {"f1", 122, 0xffbe},    {"f2", 120, 0xffbf},       {"f3", 99, 0xffc0},      {"f4", 118, 0xffc1},
    {"f5", 96, 0xffc2},     {"f6", 97, 0xffc3},        {"f7", 98, 0xffc4},      {"f8", 100, 0xffc5},
    {"f9", 101, 0xffc6},    {"f10", 109, 0xffc7},      {"f11", 103, 0xffc8},    {"f12", 111, 0xffc9},
};

// For these characters the X keysym is the character's own code, while the Mac number is a place
// on the keyboard and follows no order: "5" is 23 and "6" is 22. Letters stand in lower case only,
// and signs that need Shift, such as "?", have no row.
constexpr KeyCode characterKeys[] = {
    {"a", 0, 'a'},  {"s", 1, 's'},  {"d", 2, 'd'},  {"f", 3, 'f'},    {"h", 4, 'h'},   {"g", 5, 'g'},
    {"z", 6, 'z'},  {"x", 7, 'x'},  {"c", 8, 'c'},  {"v", 9, 'v'},    {"b", 11, 'b'},  {"q", 12, 'q'},
    {"w", 13, 'w'}, {"e", 14, 'e'}, {"r", 15, 'r'}, {"y", 16, 'y'},   {"t", 17, 't'},  {"1", 18, '1'},
    {"2", 19, '2'}, {"3", 20, '3'}, {"4", 21, '4'}, {"6", 22, '6'},   {"5", 23, '5'},  {"9", 25, '9'},
    {"7", 26, '7'}, {"8", 28, '8'}, {"0", 29, '0'}, {"o", 31, 'o'},   {"u", 32, 'u'},  {"i", 34, 'i'},
    {"p", 35, 'p'}, {"l", 37, 'l'}, {"j", 38, 'j'}, {"k", 40, 'k'},   {"n", 45, 'n'},  {"m", 46, 'm'},
    {",", 43, ','}, {".", 47, '.'}, {"/", 44, '/'}, {";", 41, ';'},   {"'", 39, '\''}, {"[", 33, '['},
    {"]", 30, ']'}, {"-", 27, '-'}, {"=", 24, '='}, {"\\", 42, '\\'}, {"`", 50, '`'},
};

// Compares exactly, without trimming or folding case: "f5" gives the row with 96, "F5" gives null.
// The span is only a view, so the address returned is that of the table's row and outlives this
// call.
const KeyCode* find(std::span<const KeyCode> keys, std::string_view word) {
    auto found = std::ranges::find(keys, word, &KeyCode::Word);
    return found == keys.end() ? nullptr : &*found;
}

}  // namespace

const KeyCode* FindNamedKey(std::string_view word) { return find(namedKeys, word); }
// A blank finds nothing here; it is the named key "space".
const KeyCode* FindCharacterKey(std::string_view character) { return find(characterKeys, character); }

}  // namespace screen
