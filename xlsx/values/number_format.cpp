#include "xlsx/values/number_format.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "xlsx/values/format_sections.h"

namespace xlsx {
namespace {

using Section = NumberFormat::Section;
using Piece = NumberFormat::Piece;
using enum Piece::Kind;

constexpr std::size_t maxCodeBytes = 1024;

char lower(char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; }

void addBracket(Section& section, std::string_view inside) {
    if (inside.empty()) return;
    if (inside[0] == '$') {
        const auto language = text::Cut(inside.substr(1), "-");
        section.Pieces.push_back({Literal, std::string(language ? language->first : inside.substr(1))});
        if (!language || language->second.empty()) return;
        section.Language = language->second;
        section.Names = DayNamesIn(section.Language);
    } else if (const auto signs = inside.find_first_not_of("<>="); signs > 0 && signs != inside.npos) {
        section.Comparison = inside.substr(0, signs);
        section.Bound = text::Parse<double>(text::Trim(inside.substr(signs))).value_or(0);
    } else if (inside.find_first_not_of("hmsHMS") == inside.npos) {
        section.Pieces.push_back({Elapsed, text::Lower(inside)});
    }
}

// Adds the piece that `code` begins with; answers how many bytes it has.
std::size_t addPiece(Section& section, std::string_view code) {
    const auto add = [&](Piece::Kind kind, std::string_view piece) {
        section.Pieces.push_back({kind, std::string(piece)});
        return piece.size();
    };
    const auto beginsWith = [&](std::string_view word) {
        return text::EqualFold(code.substr(0, word.size()), word);
    };
    const auto next = code.size() > 1 ? code.substr(1, text::FirstRune(code.substr(1)).Size) : "";
    switch (const char c = lower(code[0])) {
    case '"':
        return add(Literal, code.substr(1, code.find('"', 1) - 1)) + 2;
    case '\\':
        return add(Literal, next) + 1;
    case '_':
        return add(Literal, " ") + next.size();
    case '*':
        return 1 + next.size();
    case '[': {
        const auto inside = code.substr(1, code.find(']') - 1);
        addBracket(section, inside);
        return inside.size() + 2;
    }
    case '0':
    case '#':
    case '?':
        return add(Digit, code.substr(0, 1));
    case '.':
        return add(Point, ".");
    case ',':
        return add(Comma, ",");
    case '%':
        return add(Percent, "%");
    case '/':
        return add(Slash, "/");
    case '@':
        return add(Text, "@");
    case 'e':
        if (next == "+" || next == "-") return add(Exponent, code.substr(0, 2));
        return add(Clock, text::Lower(code.substr(0, code.find_first_not_of("eE"))));
    case 'y':
    case 'm':
    case 'd':
    case 'h':
    case 's':
        return add(Clock, text::Lower(code.substr(0, code.find_first_not_of(std::string{c, char(c - 32)}))));
    }
    if (beginsWith("general")) return add(General, "general");
    if (beginsWith("am/pm")) return add(Noon, "AM/PM");
    if (beginsWith("a/p")) return add(Noon, code.substr(0, 3));
    return add(Literal, code.substr(0, text::FirstRune(code).Size));
}

bool meets(const Section& section, double number) {
    return section.Comparison.contains(number < section.Bound ? '<' : number > section.Bound ? '>' : '=');
}

struct choice {
    const Section* Chosen = nullptr;
    bool Signed = true;  // a section for negative numbers alone writes its own sign
};

choice choose(const std::vector<Section>& sections, double number) {
    if (sections.empty()) return {};
    const auto onlyNegative = [](const Section& section) {
        return !section.Comparison.contains('>') &&
               (section.Bound < 0 || (section.Bound == 0 && section.Comparison == "<"));
    };
    const auto& first = sections[0];
    if (!first.Comparison.empty() ? meets(first, number)
                                  : sections.size() == 1 || number > 0 || (number == 0 && sections.size() == 2))
        return {&first, !onlyNegative(first)};
    if (sections.size() == 1) return {};
    const auto& second = sections[1];
    if (second.Comparison.empty()) {
        // As the only other one, it may stand for positive numbers too.
        const bool forBoth = first.Comparison == "=" || (first.Comparison.starts_with('>') && !meets(first, 0));
        if (number < 0 || sections.size() == 2) return {&second, sections.size() == 2 && forBoth};
    } else if (meets(second, number)) {
        return {&second, !onlyNegative(second)};
    }
    return {sections.size() > 2 ? &sections[2] : nullptr};
}

std::string spell(const Section& section, const std::string& plain) {
    std::string shown;
    for (const auto& piece : section.Pieces)
        shown += piece.Is == Text || piece.Is == General ? plain : piece.Code;
    return shown;
}

}  // namespace

bool Section::Has(Piece::Kind kind) const { return std::ranges::count(Pieces, kind, &Piece::Is) > 0; }

NumberFormat::NumberFormat(std::string_view code) {
    if (code.empty() || code.size() > maxCodeBytes || text::EqualFold(code, "general")) return;
    numbers.emplace_back();
    for (std::size_t at = 0; at < code.size();) {
        if (code[at] != ';') {
            at += addPiece(numbers.back(), code.substr(at));
            continue;
        }
        numbers.emplace_back();
        at++;
    }
    if (numbers.size() > 3 || numbers.back().Has(Text)) {
        texts = std::move(numbers.back());
        numbers.pop_back();
    }
}

NumberFormat::Moment NumberFormat::Shows() const {
    Moment shown;
    if (numbers.empty()) return shown;
    for (const auto& [kind, code] : numbers[0].Pieces) {
        if (kind != Clock && kind != Elapsed) continue;
        const bool isHour = kind == Elapsed || code[0] == 'h' || code[0] == 's';
        shown.Hour = shown.Hour || isHour;
        shown.Day = shown.Day || (!isHour && (code[0] != 'm' || code.size() > 2));  // "mm" may be minutes
    }
    return shown;
}

bool NumberFormat::LacksNames() const {
    return std::ranges::any_of(numbers, [](const Section& section) {
        return !section.Language.empty() && !section.Names &&
               std::ranges::any_of(section.Pieces, [](const Piece& piece) {
                   return piece.Is == Clock && piece.Code.size() > 2 &&
                          (piece.Code[0] == 'm' || piece.Code[0] == 'd');
               });
    });
}

std::optional<std::string> NumberFormat::Show(const Value& value, Calendar calendar) const {
    if ((value.IsText() || value.IsBool()) && texts) return spell(*texts, value.Plain());
    if (!value.IsNumber()) return value.Plain();
    const auto number = value.Number();
    const auto [section, isSigned] = choose(numbers, number);
    if (!section) return value.Plain();

    const std::string sign = isSigned && number < 0 ? "-" : "";
    if (section->Has(General)) return sign + spell(*section, GeneralNumber(std::abs(number)));
    if (section->Has(Clock) || section->Has(Elapsed) || section->Has(Noon)) {
        if (!sign.empty() && !calendar.From1904) return std::nullopt;
        const auto date = ShowDate(*section, std::abs(number), calendar);
        return date ? sign + *date : date;
    }
    const auto digits = ShowDigits(*section, std::abs(number));
    const bool roundedAway = section->Has(Digit) && digits.find_first_of("123456789") == digits.npos;
    return roundedAway ? digits : sign + digits;
}

std::string_view BuiltInFormat(int id) {
    static constexpr std::pair<int, std::string_view> formats[] = {
        {1, "0"},
        {2, "0.00"},
        {3, "#,##0"},
        {4, "#,##0.00"},
        {5, "$#,##0_);($#,##0)"},
        {6, "$#,##0_);[Red]($#,##0)"},
        {7, "$#,##0.00_);($#,##0.00)"},
        {8, "$#,##0.00_);[Red]($#,##0.00)"},
        {9, "0%"},
        {10, "0.00%"},
        {11, "0.00E+00"},
        {12, "# ?/?"},
        {13, R"(# ??/??)"},
        {14, "m/d/yyyy"},
        {15, "d-mmm-yy"},
        {16, "d-mmm"},
        {17, "mmm-yy"},
        {18, "h:mm AM/PM"},
        {19, "h:mm:ss AM/PM"},
        {20, "h:mm"},
        {21, "h:mm:ss"},
        {22, "m/d/yyyy h:mm"},
        {37, "#,##0_);(#,##0)"},
        {38, "#,##0_);[Red](#,##0)"},
        {39, "#,##0.00_);(#,##0.00)"},
        {40, "#,##0.00_);[Red](#,##0.00)"},
        {41, R"(_(* #,##0_);_(* \(#,##0\);_(* "-"_);_(@_))"},
        {42, R"(_($* #,##0_);_($* \(#,##0\);_($* "-"_);_(@_))"},
        {43, R"(_(* #,##0.00_);_(* \(#,##0.00\);_(* "-"??_);_(@_))"},
        {44, R"(_($* #,##0.00_);_($* \(#,##0.00\);_($* "-"??_);_(@_))"},
        {45, "mm:ss"},
        {46, "[h]:mm:ss"},
        {47, "mm:ss.0"},
        {48, "##0.0E+0"},
        {49, "@"},
    };
    for (const auto& [number, code] : formats)
        if (number == id) return code;
    // East Asian dates and times, whose look depends on the reader's language.
    if (id == 32 || id == 33) return "h:mm:ss";
    return (id >= 27 && id <= 36) || (id >= 50 && id <= 58) ? "yyyy-mm-dd" : "";
}

}  // namespace xlsx
