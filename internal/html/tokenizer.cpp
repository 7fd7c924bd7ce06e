#include "internal/html/tokenizer.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "base/text_forms.h"

namespace html {
namespace {

constexpr std::size_t mostAttributes = 256;
constexpr std::string_view space = " \t\n\f\r";
constexpr std::string_view nameEnds = " \t\n\f\r/>";
constexpr std::string_view rawElements[] = {"script",  "style",    "xmp",      "iframe",
                                            "noembed", "noframes", "plaintext"};
constexpr std::string_view textElements[] = {"title", "textarea"};

char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
bool isLetter(char c) { return lower(c) >= 'a' && lower(c) <= 'z'; }

// `opening` is "<name" or "</name", in lower case.
bool startsWithTag(std::string_view text, std::string_view opening) {
    return text.size() > opening.size() && nameEnds.contains(text[opening.size()]) &&
           std::ranges::equal(text.substr(0, opening.size()), opening, {}, lower);
}

// The "<" of "a < b" begins nothing.
bool startsWithMarkup(std::string_view text) {
    if (text.size() < 2 || text[0] != '<') return false;
    return isLetter(text[1]) || text[1] == '!' || text[1] == '?' || (text[1] == '/' && text.size() > 2);
}

// Between "<!--" and "-->" a script may write a whole script element, whose end is not its own.
std::size_t endOfScript(std::string_view text) {
    bool commented = false, nested = false;
    for (auto at = text.find_first_of("<-"); at != text.npos; at = text.find_first_of("<-", at + 1)) {
        const auto here = text.substr(at);
        if (here.starts_with("<!--")) {
            commented = true;
        } else if (here.starts_with("-->")) {
            commented = nested = false;
        } else if (commented && startsWithTag(here, "<script")) {
            nested = true;
        } else if (startsWithTag(here, "</script") && !std::exchange(nested, false)) {
            return at;
        }
    }
    return text.npos;
}

std::size_t endOfContent(std::string_view text, const std::string& element) {
    if (element == "plaintext") return text.npos;
    if (element == "script") return endOfScript(text);
    const auto closing = "</" + element;
    auto at = text.find('<');
    while (at != text.npos && !startsWithTag(text.substr(at), closing)) at = text.find('<', at + 1);
    return at;
}

}  // namespace

std::optional<Token> Tokenizer::Next() {
    if (!textElement.empty()) {
        if (auto content = takeElementText(); !content.Text.empty()) return content;
    }
    while (startsWithMarkup(rest)) {
        if (isLetter(rest[1]) || (rest[1] == '/' && isLetter(rest[2]))) return takeTag();
        skipComment();
    }
    if (rest.empty()) return std::nullopt;
    auto end = rest.find('<', 1);
    while (end != rest.npos && !startsWithMarkup(rest.substr(end))) end = rest.find('<', end + 1);
    return Token{.Text = take(end)};
}

Token Tokenizer::takeElementText() {
    const auto element = std::exchange(textElement, {});
    return {.Type = text::IsOneOf(element, rawElements) ? Token::Kind::RawText : Token::Kind::Text,
            .Text = take(endOfContent(rest, element))};
}

std::optional<Token> Tokenizer::takeTag() {
    const bool closes = rest[1] == '/';
    take(closes ? 2 : 1);
    Token tag{.Type = closes ? Token::Kind::EndTag : Token::Kind::StartTag,
              .Name = text::LowerAscii(takeUntil(nameEnds))};
    for (skipSpace(); !rest.starts_with('>'); skipSpace()) {
        if (rest.empty()) return std::nullopt;
        if (rest[0] == '/') {
            take(1);
            tag.SelfClosing = rest.starts_with('>');
        } else {
            takeAttribute(tag);
        }
    }
    take(1);
    if (closes) return Token{.Type = Token::Kind::EndTag, .Name = std::move(tag.Name)};
    if (text::IsOneOf(tag.Name, rawElements) || text::IsOneOf(tag.Name, textElements)) textElement = tag.Name;
    return tag;
}

void Tokenizer::takeAttribute(Token& tag) {
    // From the second sign on: a name may begin with "=".
    Attribute attribute{.Name = text::LowerAscii(take(rest.find_first_of(" \t\n\f\r/>=", 1)))};
    skipSpace();
    if (rest.starts_with('=')) {
        take(1);
        skipSpace();
        if (rest.starts_with('"') || rest.starts_with('\'')) {
            const auto quote = take(1);
            attribute.Value = takeUntil(quote);
            take(1);
        } else {
            attribute.Value = takeUntil(" \t\n\f\r>");
        }
    }
    auto& all = tag.Attributes;
    if (all.size() < mostAttributes && std::ranges::find(all, attribute.Name, &Attribute::Name) == all.end())
        all.push_back(std::move(attribute));
}

// Also "<!DOCTYPE …>", "<?…>" and "</ …>", which end at the first ">".
void Tokenizer::skipComment() {
    const bool real = rest.starts_with("<!--");
    auto endsAt = [&](std::size_t at) {
        const auto before = rest.substr(0, at);
        return !real || before.ends_with("--") || (before.size() >= 7 && before.ends_with("--!"));
    };
    auto end = rest.find('>');
    while (end != rest.npos && !endsAt(end)) end = rest.find('>', end + 1);
    take(end);
    take(1);
}

// All that is left, when that is less.
std::string_view Tokenizer::take(std::size_t size) {
    const auto taken = rest.substr(0, size);
    rest.remove_prefix(taken.size());
    return taken;
}

std::string_view Tokenizer::takeUntil(std::string_view ends) { return take(rest.find_first_of(ends)); }

void Tokenizer::skipSpace() { take(rest.find_first_not_of(space)); }

}  // namespace html
