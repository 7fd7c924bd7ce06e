#include "xlsx/formula.h"

#include <set>

#include "base/text.h"
#include "xlsx/address.h"
#include "xlsx/texts.h"
#include "xlsx/values/value.h"

namespace xlsx {
namespace {

using enum Token::Kind;

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isWordPart(char c) {
    return ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || isDigit(c) || c == '_' || c == '.' || c == '$' ||
           c == '\\' || (c & 0x80);
}
char charAt(std::string_view text, std::size_t at) { return at < text.size() ? text[at] : '\0'; }

std::size_t wordEnd(std::string_view text, std::size_t at) {
    while (isWordPart(charAt(text, at))) at++;
    return at;
}

// After the quote that closes the one at the start; 0 when there is none.
std::size_t quotedEnd(std::string_view text) {
    for (std::size_t at = 1; at < text.size(); at++)
        if (text[at] == text[0] && charAt(text, ++at) != text[0]) return at;
    return 0;
}

std::size_t bracketEnd(std::string_view text, std::size_t at) {
    for (int depth = 0; at < text.size(); at++) {
        if (text[at] == '\'')
            at++;
        else if (text[at] == '[')
            depth++;
        else if (text[at] == ']' && --depth == 0)
            return at + 1;
    }
    return text.size();
}

std::size_t prefixEnd(std::string_view text) {
    auto end = text[0] == '\'' ? quotedEnd(text) : wordEnd(text, text[0] == '[' ? bracketEnd(text, 0) : 0);
    if (end > 0 && charAt(text, end) == ':' && !ParseArea(text.substr(0, end))) end = wordEnd(text, end + 1);
    return end > 0 && charAt(text, end) == '!' ? end + 1 : 0;
}

std::size_t referenceEnd(std::string_view text) {
    const auto first = wordEnd(text, 0);
    const auto fits = [&](std::size_t end) {
        const char next = charAt(text, end);
        return next != '(' && next != '[' && next != '!' && ParseArea(text.substr(0, end));
    };
    if (charAt(text, first) == ':')
        if (const auto second = wordEnd(text, first + 1); fits(second)) return second;
    return first > 0 && fits(first) ? first : 0;
}

Token firstToken(std::string_view text) {
    const auto prefix = text.substr(0, prefixEnd(text));
    text.remove_prefix(prefix.size());
    const auto token = [&](Token::Kind kind, std::size_t size) {
        return Token{kind, prefix, text.substr(0, size)};
    };
    if (text.empty()) return token(Sign, 0);
    if (const auto end = referenceEnd(text)) return token(Reference, end);
    if (isDigit(text[0]) || (text[0] == '.' && isDigit(charAt(text, 1)))) {
        double number;
        return token(Number, text::FromChars(text.data(), text.data() + text.size(), number).ptr - text.data());
    }
    if (text[0] == '"' && quotedEnd(text)) return token(Text, quotedEnd(text));
    if (text[0] == '#')
        if (const auto fault = FaultAtStart(text)) return token(Error, FaultText(*fault).size());
    const auto word = wordEnd(text, 0);
    if (charAt(text, word) == '[') return token(Table, bracketEnd(text, word));
    if (word > 0) return token(charAt(text, word) == '(' ? Function : Name, word);
    if (const auto blanks = text.find_first_not_of(" \t\r\n")) return token(Space, blanks);
    return token(Sign, text.starts_with("<=") || text.starts_with(">=") || text.starts_with("<>") ? 2 : 1);
}

// Past an edge it comes in at the other, which is how a defined name says "the cell above".
std::string shiftedCorner(std::string_view written, int rows, int columns) {
    const auto [at, fixedColumn, fixedRow] = *ParseCorner(written);
    const auto moved = [](int from, int by, int size) { return (from - 1 + by + size) % size + 1; };
    std::string name;
    if (at.Column)
        name = fixedColumn ? "$" + ColumnName(at.Column) : ColumnName(moved(at.Column, columns, MaxColumn));
    if (at.Row) name += fixedRow ? "$" + std::to_string(at.Row) : std::to_string(moved(at.Row, rows, MaxRow));
    return name;
}

template <typename Change>
std::string rewritten(std::string_view formula, Token::Kind kind, Change change) {
    std::string out;
    for (const auto& token : Tokenize(formula)) {
        out += token.Prefix;
        out += token.Is == kind ? change(token.Body) : std::string(token.Body);
    }
    return out;
}

std::string_view unmarked(std::string_view name) {
    while (name.starts_with("_xlfn.") || name.starts_with("_xlws.") || name.starts_with("_xlpm."))
        name.remove_prefix(6);
    return name;
}

// The names that stand for values within LET(x,1,x+1) and LAMBDA(x,x+1), in small letters.
std::set<std::string> parametersOf(std::string_view formula) {
    struct call {
        std::string Name;
        int Argument = 0;
    };
    std::set<std::string> names;
    std::vector<call> calls;
    std::string_view first, last;  // of the argument at hand, and of the function before a bracket
    for (const auto& token : Tokenize(formula)) {
        const auto sign = token.Is == Sign ? token.Body : "";
        if (token.Is == Space) continue;
        if (sign == "(" || sign == "{") {
            calls.push_back({FunctionName(last)});
            first = last = "";
        } else if ((sign == ")" || sign == "}") && !calls.empty()) {
            calls.pop_back();
            first = last = ")";
        } else if (sign == "," && !calls.empty()) {
            auto& [name, argument] = calls.back();
            const bool defines = name == "LAMBDA" || (name == "LET" && argument % 2 == 0);
            if (defines && !first.empty() && first.data() == last.data())
                names.insert(text::Lower(unmarked(first)));
            argument++;
            first = last = "";
        } else {
            last = token.Is == Name || token.Is == Function ? token.Body : ")";
            if (first.empty()) first = last;
        }
    }
    return names;
}

std::string withThisRow(std::string_view reference) {
    const auto bracket = reference.find('[');
    if (charAt(reference, bracket + 1) != '@' || !reference.ends_with(']')) return std::string(reference);
    const std::string table(reference.substr(0, bracket)),
        columns(reference.substr(bracket + 2, reference.size() - bracket - 3));
    if (columns.empty()) return table + "[#This Row]";
    return table + "[[#This Row]," + (columns.starts_with('[') ? columns : "[" + columns + "]") + "]";
}

// D2# means all that the formula in D2 fills.
std::string withAnchors(std::string_view formula) {
    std::string out;
    std::size_t start = out.npos;  // of a single cell, right before
    for (const auto& token : Tokenize(formula)) {
        if (token.Body == "#" && start != out.npos) {
            out.insert(start, "ANCHORARRAY(");
            out += ')';
            start = out.npos;
            continue;
        }
        start = token.Is == Reference && !token.Body.contains(':') ? out.size() : out.npos;
        out += token.Written();
    }
    return out;
}

std::string withoutAnchors(std::string_view formula) {
    constexpr std::string_view function = "ANCHORARRAY";
    if (!formula.contains(function)) return std::string(formula);
    const auto tokens = Tokenize(formula);
    std::string out;
    for (std::size_t at = 0; at < tokens.size(); at++) {
        const bool isAnchor = tokens[at].Is == Function && tokens[at].Body == function &&
                              at + 3 < tokens.size() && tokens[at + 2].Is == Reference &&
                              tokens[at + 3].Body == ")";
        out += isAnchor ? tokens[at + 2].Written() + "#" : tokens[at].Written();
        at += isAnchor ? 3 : 0;
    }
    return out;
}

std::string escapedColumn(std::string_view name) {
    std::string out;
    for (const char c : name) {
        if (c == '[' || c == ']' || c == '#' || c == '\'' || c == '@') out += '\'';
        out += c;
    }
    return out;
}

std::string withNames(std::string_view reference, const std::map<std::string, std::string>& names) {
    std::string out, word;
    auto start = out.npos;  // of the word in `out`, while the bracket is an innermost one
    for (std::size_t at = 0; at < reference.size(); at++) {
        const char c = reference[at];
        if (c == ']' && start != out.npos)
            if (const auto name = names.find(text::Lower(word)); name != names.end())
                out.replace(start, out.npos, escapedColumn(name->second));
        out += c;
        if (c == '\'' && at + 1 < reference.size()) out += reference[++at];
        word += reference[at];
        if (c != '[' && c != ']') continue;
        word.clear();
        start = c == '[' ? out.size() : out.npos;
    }
    return out;
}

bool isYounger(std::string_view function) {
    static const auto younger = text::Words(texts::younger_functions);
    return text::IsOneOf(function, younger);
}

}  // namespace

std::string WithColumnsRenamed(std::string_view formula, std::string_view table, bool inTable,
                               const std::map<std::string, std::string>& names) {
    return rewritten(formula, Table, [&](std::string_view written) {
        const auto named = written.substr(0, written.find('['));
        const bool meant = named.empty() ? inTable : text::EqualFold(named, table);
        return meant ? withNames(written, names) : std::string(written);
    });
}

std::string Token::SheetName() const {
    if (Prefix.starts_with('\'')) return text::ReplaceAll(Prefix.substr(1, Prefix.size() - 3), "''", "'");
    return std::string(Prefix.substr(0, Prefix.size() - !Prefix.empty()));
}

std::vector<Token> Tokenize(std::string_view formula) {
    std::vector<Token> tokens;
    tokens.reserve(16);
    while (!formula.empty()) {
        const auto& token = tokens.emplace_back(firstToken(formula));
        formula.remove_prefix(token.Prefix.size() + token.Body.size());
    }
    return tokens;
}

std::string WithRangesJoined(std::string_view formula) {
    const auto tokens = Tokenize(formula);
    std::string out;
    for (std::size_t at = 0; at < tokens.size(); at++) {
        const bool besideColon =
            (at > 0 && tokens[at - 1].Body == ":") || (at + 1 < tokens.size() && tokens[at + 1].Body == ":");
        if (tokens[at].Is != Space || !besideColon) out += tokens[at].Written();
    }
    return out;
}

std::string Shifted(std::string_view formula, int rows, int columns) {
    if (rows == 0 && columns == 0) return std::string(formula);
    return rewritten(formula, Reference, [&](std::string_view written) {
        const auto ends = text::Cut(written, ":");
        if (!ends) return shiftedCorner(written, rows, columns);
        return shiftedCorner(ends->first, rows, columns) + ":" + shiftedCorner(ends->second, rows, columns);
    });
}

bool IsExcelFunction(std::string_view name) {
    static const auto older = text::Words(texts::older_functions);
    return isYounger(name) || text::IsOneOf(name, older);
}

std::string AsStored(std::string_view typed) {
    const auto formula = WithRangesJoined(typed);
    const auto parameters = parametersOf(formula);
    const auto marked = [&](std::string_view written) {
        const std::string name(unmarked(written));
        return parameters.contains(text::Lower(name)) ? "_xlpm." + name : std::string(written);
    };
    const auto named = rewritten(rewritten(withAnchors(formula), Table, withThisRow), Name, marked);
    return rewritten(named, Function, [&](std::string_view written) {
        const auto name = FunctionName(written);
        if (name == "FILTER" || name == "SORT") return "_xlfn._xlws." + name;
        return isYounger(name) ? "_xlfn." + name : marked(written);
    });
}

std::string AsTyped(std::string_view formula) {
    if (!formula.contains("_xl")) return std::string(formula);
    const auto plain = [](std::string_view written) { return std::string(unmarked(written)); };
    return withoutAnchors(rewritten(rewritten(formula, Function, plain), Name, plain));
}

std::string FunctionName(std::string_view written) {
    std::string name(unmarked(written));
    for (auto& c : name)
        if (c >= 'a' && c <= 'z') c -= 32;
    return name;
}

}  // namespace xlsx
