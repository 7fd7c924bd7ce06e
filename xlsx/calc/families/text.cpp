/*
 * Answers the worksheet's text functions. Positions and lengths count characters while the strings
 * are stored as bytes, so length, head and after translate between the two and other functions
 * build on them. Arguments are read through Call, which notes a fault and lets the function run
 * on; atLeast does the same for numbers that are too small. Loops that build up a text, as in
 * repeat and join, stop near tooManyBytes.
 */
#include "base/text.h"

#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

// Building stops here; the result is refused anyway.
constexpr std::size_t tooManyBytes = 4 * MaxTextLength + 1;

// What CHAR and CODE mean by 128 to 159: the letters of Windows' western code page.
constexpr std::u32string_view western = U"€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ";

int length(std::string_view whole) { return text::CountRunes(whole); }
std::string head(std::string_view whole, int runes) { return std::string(text::CutRunes(whole, runes)); }
// The counterpart of head: for the same count, both together give the whole text again.
std::string after(std::string_view whole, int runes) {
    return std::string(whole.substr(text::CutRunes(whole, runes).size()));
}

// Too small a number fails the call but comes back raised to `least`, so that callers can
// calculate with it without a check.
int atLeast(Call& c, int at, int least, int fallback = 1) {
    const int number = c.Whole(at, fallback);
    if (number < least) c.Fail(Fault::Value);
    return std::max(number, least);
}

Operand right(Call& c) {
    const auto whole = c.Text(0);
    // Turns the count to keep into a count to drop: 2 of 5 characters drops 3. Asking for 9 of 5
    // would drop -4, which max makes 0, the whole text.
    return after(whole, std::max(length(whole) - atLeast(c, 1, 0), 0));
}

Operand replace(Call& c) {
    const auto whole = c.Text(0);
    const int start = atLeast(c, 1, 1) - 1;
    // For "abcdef", position 2, count 3 and "X" this is "a" + "X" + "ef". The sum of start and
    // count fits an int because Whole limits both.
    return head(whole, start) + c.Text(3) + after(whole, start + atLeast(c, 2, 0));
}

template <bool Exact>
Operand find(Call& c) {
    const auto wanted = Exact ? c.Text(0) : Folded(c.Text(0)), whole = Exact ? c.Text(1) : Folded(c.Text(1));
    const int start = atLeast(c, 2, 1);
    // One past the end is still allowed, as an empty text can be found there.
    if (start > length(whole) + 1) return Fault::Value;
    auto at = text::CutRunes(whole, start - 1).size();
    if (Exact || !HasWildcards(wanted)) {
        // The search runs in bytes; the characters before the match are counted to give a
        // position.
        at = whole.find(wanted, at);
        return at == whole.npos ? Value(Fault::Value) : Value(length(whole.substr(0, at)) + 1);
    }
    // The added star lets the pattern match at a place whatever follows. After a single final
    // tilde the star would be taken literally, so that tilde is doubled first: "a?~" becomes
    // "a?~~*".
    const auto pattern = wanted + (wanted.ends_with('~') && !wanted.ends_with("~~") ? "~*" : "*");
    for (int place = start; c.In.GoesOn(); place++) {
        const auto rest = std::string_view(whole).substr(at);
        if (MatchesPattern(pattern, rest)) return place;
        // Comes after the match, so that the empty rest at the very end is tried too.
        if (rest.empty()) break;
        at += text::FirstRune(rest).Size;
    }
    return Fault::Value;
}

Operand substitute(Call& c) {
    const auto whole = c.Text(0), old = c.Text(1), replacement = c.Text(2);
    const int only = c.Count() > 3 ? atLeast(c, 3, 1) : 0;
    if (old.empty()) return whole;
    std::string out;
    int seen = 0;
    for (const auto part : text::Split(whole, old)) {
        // Before each part but the first stood one occurrence, numbered by `seen`. In "a-b-c" with
        // "+" for the second "-", b gets the old text back and c the new, giving "a-b+c".
        if (seen > 0) out += only == 0 || only == seen ? replacement : old;
        out += part;
        seen++;
        if (out.size() > tooManyBytes) break;
    }
    return out;
}

Operand repeat(Call& c) {
    const auto piece = c.Text(0);
    std::string out;
    // An empty piece would never reach the size limit and would loop for the full count to no
    // effect.
    for (int left = atLeast(c, 1, 0); left > 0 && !piece.empty() && out.size() < tooManyBytes; left--)
        out += piece;
    return out;
}

Operand trim(Call& c) {
    const auto whole = c.Text(0);
    std::string out;
    // Outer spaces go first; within, a space is dropped when one was just written, so runs shrink
    // to one. Other white space stays.
    for (const char byte : text::TrimAny(whole, " "))
        if (byte != ' ' || !out.ends_with(' ')) out += byte;
    return out;
}

Operand clean(Call& c) {
    auto whole = c.Text(0);
    // The byte must be unsigned: as a signed char, each byte of a non-ASCII letter would be
    // negative and be erased.
    std::erase_if(whole, [](unsigned char byte) { return byte < ' '; });
    return whole;
}

Operand proper(Call& c) {
    const auto whole = c.Text(0);
    std::string out;
    bool inWord = false;
    for (std::string_view rest = whole; !rest.empty();) {
        const auto letter = rest.substr(0, text::FirstRune(rest).Size);
        const auto small = text::Lower(letter), capital = text::Upper(letter);
        out += inWord ? small : capital;
        // What has no separate small and capital form ends a word, digits and apostrophes
        // included: "o'neil 2nd" becomes "O'Neil 2Nd".
        inWord = small != capital;
        rest.remove_prefix(letter.size());
    }
    return out;
}

Operand character(Call& c) {
    const int code = c.Whole(0);
    if (code < 1 || code > 255) return Fault::Value;
    std::string out;
    // Outside 128 to 159 the code is the Unicode value itself.
    text::AppendRune(out, code >= 128 && code < 160 ? western[code - 128] : char32_t(code));
    return out;
}

Operand code(Call& c) {
    const auto whole = c.Text(0);
    if (whole.empty()) return Fault::Value;
    const auto rune = text::FirstRune(whole).Value;
    // The reverse of character: "€" gives 128, "é" its own 233, and a letter in neither set, such
    // as "Ω", gives a question mark.
    if (western.contains(rune)) return 128 + int(western.find(rune));
    return rune < 256 ? int(rune) : int('?');
}

// "TT.MM.JJJJ": a formula holds the letters of the language in which it was typed.
bool isForeignFormat(std::string_view format) {
    std::string last;
    while (!format.empty()) {
        const char c = format[0];
        // How far to move so as to stand on the closing quote or bracket, or on the escaped
        // character, which is then dropped without counting as a letter. Without a closing mark,
        // min moves to the last character.
        const auto skipped = c == '"'   ? format.find('"', 1)
                             : c == '[' ? format.find(']')
                                        : std::size_t(c == '\\');
        format.remove_prefix(std::min(skipped, format.size() - 1));
        const auto letter = format.substr(0, text::FirstRune(format).Size);
        const auto small = text::Lower(letter);
        const bool isLetter = skipped == 0 && small != text::Upper(letter);
        // A doubled letter gives the language away, unless it is one that English formats repeat.
        if (isLetter && small == last && !std::string_view("ymdhse").contains(small)) return true;
        last = isLetter ? small : "";
        format.remove_prefix(letter.size());
    }
    return false;
}

Operand formatted(Call& c) {
    auto value = c.Sound(0);
    // A text that reads as a number is formatted as one. TRUE and FALSE would convert too, but
    // must remain words.
    if (const auto number = ToNumber(value, c.Dates()); number.IsNumber() && !value.IsBool()) value = number;
    const auto format = c.Text(1);
    if (format.empty() && value.IsNumber()) return "";
    // Takes the argument as it came, not the converted value, so that "007" keeps its zeros.
    if (format == "@") return c.Any(0).Plain();
    if (value.IsNumber() && isForeignFormat(format))
        return c.In.Refuse("its format has the letters of another language than English; Excel knows them");
    const NumberFormat parsed(format);
    if (value.IsNumber() && parsed.IsGeneral()) return GeneralNumber(value.Number());
    if (value.IsNumber() && parsed.LacksNames())
        return c.In.Refuse(
            "it names months or days in a language that this system does not have; Excel knows it");
    const auto shown = parsed.Show(value, c.Dates());
    return shown ? Value(*shown) : Value(Fault::Value);
}

// Row by row, as one reads.
Operand join(Call& c, int from, const std::vector<std::string>& separators, bool skipEmpty) {
    std::string out;
    std::size_t joined = 0;
    for (int at = from; at < c.Count(); at++) {
        const auto grid = c.Table(at);
        // When empty cells are skipped, rows after the last used one add nothing. Otherwise each
        // may add a separator, so the loop goes further, but by no more rows than it takes to fill
        // the limit.
        const int height = grid.Source
                               ? std::min(grid.Height, c.In.Values.LastRow + int(tooManyBytes) * !skipEmpty)
                               : grid.Height;
        for (int row = 0; row < height && out.size() < tooManyBytes && c.In.GoesOn(); row++)
            for (int column = 0; column < grid.Width && out.size() < tooManyBytes; column++) {
                const auto& value = grid.At(row, column);
                if (value.IsFault()) return value;
                const auto piece = value.Plain();
                if (skipEmpty && piece.empty()) continue;
                // The separators take turns: with "," and ";" four pieces become "a,b;c,d". The
                // list must not be empty, which textsOf ensures.
                if (joined++ > 0) out += separators[(joined - 2) % separators.size()];
                out += piece;
            }
    }
    return out;
}

std::vector<std::string> textsOf(Call& c, int at) {
    std::vector<std::string> all;
    c.Each(at, at + 1, [&](const Value& value, bool) {
        if (value.IsFault()) c.Fail(value.Fault());
        if (all.size() < Many) all.push_back(value.Plain());
    });
    if (all.empty()) all.emplace_back();
    return all;
}

// Where the marks begin and end, in characters.
std::vector<std::pair<int, int>> occurrences(std::string_view whole, const std::vector<std::string>& marks) {
    std::vector<std::pair<int, int>> found;
    for (int place = 0; !whole.empty();) {
        // The first fitting mark in the list wins, not the longest. Empty marks are passed over,
        // since they fit everywhere and would never move the scan forward.
        const auto mark = std::ranges::find_if(
            marks, [&](const auto& one) { return !one.empty() && whole.starts_with(one); });
        const int runes = mark == marks.end() ? 1 : length(*mark);
        if (mark != marks.end()) found.emplace_back(place, place + runes);
        whole.remove_prefix(text::CutRunes(whole, runes).size());
        place += runes;
    }
    return found;
}

template <bool Before>
Operand beside(Call& c) {
    const auto whole = c.Text(0);
    auto marks = textsOf(c, 1);
    const int which = c.Has(2) ? c.Whole(2) : 1, size = length(whole);
    if (which == 0 || (size > 0 && std::abs(which) > size)) return Fault::Value;
    if (marks[0].empty()) return Before == (which > 0) ? "" : whole;
    if (c.Bool(3)) std::ranges::transform(marks, marks.begin(), Folded);
    // The positions found in the folded text are applied to the original, which relies on folding
    // to keep the number of characters.
    auto found = occurrences(c.Bool(3) ? Folded(whole) : whole, marks);
    if (which < 0) std::ranges::reverse(found);
    // The end of the text, or its start when counting backwards, serves as one more mark. It is
    // added after the reversal so that it comes last.
    if (c.Bool(4)) found.emplace_back(which > 0 ? size : 0, which > 0 ? size : 0);
    if (std::abs(which) > std::ssize(found)) return c.Count() > 5 ? c.Any(5) : Value(Fault::NotAvailable);
    // In "a-b-c" the marks are at 1 to 2 and 3 to 4: before the second is "a-b", and after number
    // -1 is "c".
    const auto [start, end] = found[std::abs(which) - 1];
    return Before ? head(whole, start) : after(whole, end);
}

Operand middle(Call& c) {
    const auto whole = c.Text(0);
    const auto rest = after(whole, atLeast(c, 1, 1) - 1);
    return head(rest, atLeast(c, 2, 0));
}

// CONCAT and CONCATENATE skip empty pieces, which changes nothing with an empty separator but lets
// join stop at the last used row.
constexpr Function functions[] = {
    {"CHAR", 1, 1, "v", character},
    {"CLEAN", 1, 1, "v", clean},
    {"CODE", 1, 1, "v", code},
    {"CONCAT", 1, Many, "a", [](Call& c) { return join(c, 0, {""}, true); }},
    {"CONCATENATE", 1, Many, "v", [](Call& c) { return join(c, 0, {""}, true); }},
    {"EXACT", 2, 2, "v", [](Call& c) -> Operand { return c.Text(0) == c.Text(1); }},
    {"FIND", 2, 3, "v", find<true>},
    {"LEFT", 1, 2, "v", [](Call& c) -> Operand { return head(c.Text(0), atLeast(c, 1, 0)); }},
    {"LEN", 1, 1, "v", [](Call& c) -> Operand { return length(c.Text(0)); }},
    {"LOWER", 1, 1, "v", [](Call& c) -> Operand { return text::Lower(c.Text(0)); }},
    {"MID", 3, 3, "v", middle},
    {"PROPER", 1, 1, "v", proper},
    {"REPLACE", 4, 4, "v", replace},
    {"REPT", 2, 2, "v", repeat},
    {"RIGHT", 1, 2, "v", right},
    {"SEARCH", 2, 3, "v", find<false>},
    {"SUBSTITUTE", 3, 4, "v", substitute},
    {"TEXT", 2, 2, "v", formatted},
    {"TEXTAFTER", 2, 6, "vrv", beside<false>},
    {"TEXTBEFORE", 2, 6, "vrv", beside<true>},
    {"TEXTJOIN", 3, Many, "rva", [](Call& c) { return join(c, 2, textsOf(c, 0), !c.Has(1) || c.Bool(1)); }},
    {"TRIM", 1, 1, "v", trim},
    {"UPPER", 1, 1, "v", [](Call& c) -> Operand { return text::Upper(c.Text(0)); }},
    {"VALUE", 1, 1, "v",
     [](Call& c) -> Operand { return c.Any(0).IsBool() ? Value(Fault::Value) : Value(c.Number(0)); }},
};

}  // namespace

std::span<const Function> TextFunctions() { return functions; }

}  // namespace xlsx
