#include "internal/html/page_text.h"

#include "base/text.h"
#include "internal/html/tokenizer.h"

namespace html {
namespace {

using Kind = Token::Kind;

constexpr std::string_view unreadElements[] = {"script", "style", "noscript", "svg", "head"};
constexpr std::string_view lineElements[] = {"p", "div", "li", "tr", "h1", "h2", "h3", "h4"};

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
            if (name == "br") result += '\n';
            if (name == "body") endUnread();  // "</head>" may be left out
            if (text::IsOneOf(name, unreadElements) && !token->SelfClosing && unreadFrom == result.npos)
                unreadFrom = result.size();
        } else if (token->Type == Kind::EndTag) {
            if (text::IsOneOf(name, lineElements)) result += '\n';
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
