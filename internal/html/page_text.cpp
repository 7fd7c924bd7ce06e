#include "internal/html/page_text.h"

#include "base/text.h"
#include "internal/html/tokenizer.h"

namespace html {
namespace {

using Kind = Token::Kind;

constexpr std::string_view unreadElements[] = {"script", "style", "noscript", "svg", "head"};
constexpr std::string_view lineElements[] = {
    "address", "article", "aside",    "blockquote", "caption", "dd",     "details", "dialog", "div",
    "dl",      "dt",      "fieldset", "figcaption", "figure",  "footer", "form",    "h1",     "h2",
    "h3",      "h4",      "h5",       "h6",         "header",  "hr",     "legend",  "li",     "main",
    "menu",    "nav",     "ol",       "option",     "p",       "pre",    "section", "select", "summary",
    "table",   "tbody",   "tfoot",    "thead",      "tr",      "ul",
};
constexpr std::string_view cellElements[] = {"td", "th"};

// Also where an element begins: the end of the one before may be left out.
std::string_view gapAround(std::string_view element) {
    if (text::IsOneOf(element, lineElements)) return "\n";
    return text::IsOneOf(element, cellElements) ? " " : "";
}

// Its character references are still in it.
std::string withoutMarkup(std::string_view page) {
    std::string result;
    // Where an unread element began. Its text is dropped only when it ends: one that never does would take the
    // whole page with it.
    auto unreadFrom = result.npos;
    auto endUnread = [&] {
        if (unreadFrom == result.npos) return;
        result.resize(unreadFrom);
        result += ' ';
        unreadFrom = result.npos;
    };
    Tokenizer tokens(page);
    while (const auto token = tokens.Next()) {
        const auto& name = token->Name;
        if (token->Type == Kind::Text) {
            result += token->Text;
        } else if (token->Type == Kind::StartTag) {
            if (token->SelfClosing || (name != "script" && name != "style")) tokens.ReadContentAsMarkup();
            result += name == "br" ? "\n" : gapAround(name);
            if (name == "body") endUnread();  // "</head>" may be left out
            if (text::IsOneOf(name, unreadElements) && !token->SelfClosing && unreadFrom == result.npos)
                unreadFrom = result.size();
        } else if (token->Type == Kind::EndTag) {
            result += gapAround(name);
            if (text::IsOneOf(name, unreadElements)) endUnread();
        }
    }
    return result;
}

void appendWithSingleBlanks(std::string& to, std::string_view line) {
    for (char c : line) {
        if (c != ' ' && c != '\t')
            to += c;
        else if (!to.ends_with(' '))
            to += ' ';
    }
}

}  // namespace

std::string Title(std::string_view page) {
    Tokenizer tokens(page);
    while (const auto token = tokens.Next()) {
        if (token->Type != Kind::StartTag || token->Name != "title") continue;
        const auto content = tokens.Next();
        if (!content || content->Type != Kind::Text || !tokens.Next()) return "";  // empty, or without an end
        return std::string(text::Trim(Decode(content->Text)));
    }
    return "";
}

std::string PlainText(std::string_view page) {
    const auto decoded = Decode(withoutMarkup(page));
    std::string result;
    for (std::size_t at = 0; at < decoded.size();) {
        const auto end = std::min(decoded.find('\n', at), decoded.size());
        const auto line = text::Trim(std::string_view(decoded).substr(at, end - at));
        if (!line.empty() && !result.empty()) result += '\n';
        appendWithSingleBlanks(result, line);
        at = end + 1;
    }
    return result;
}

}  // namespace html
