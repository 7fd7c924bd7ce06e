// Strangers' HTML as a row of tags and texts. No tree is built and nothing is repaired, so the time is linear
// in the page's length, however it nests. Begin with Tokenizer::Next.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace html {

struct Attribute {
    std::string Name;        // lower case
    std::string_view Value;  // as written: see DecodeAttribute
};

struct Token {
    enum class Kind {
        Text,     // its character references count: see Decode
        RawText,  // the content of script, style, xmp and their like, where "&" is just a sign
        StartTag,
        EndTag,
    };
    Kind Type = Kind::Text;
    std::string_view Text{};  // as written
    std::string Name{};       // a tag's, in lower case
    // Of those with one name the first, as in browsers; what follows the 256th is passed over.
    std::vector<Attribute> Attributes{};
    bool SelfClosing = false;
};

// Cuts as the HTML standard does. Comments and declarations are passed over, as is a tag that never ends. The
// content of script, style, title, textarea, xmp, iframe, noembed, noframes and plaintext comes as one token.
class Tokenizer {
public:
    explicit Tokenizer(std::string_view page) : rest(page) {}  // `page` must outlive it and its tokens

    std::optional<Token> Next();  // none at the end
    // After a start tag of the above: its content is read as tags and texts after all.
    void ReadContentAsMarkup() { textElement.clear(); }

private:
    Token takeElementText();
    std::optional<Token> takeTag();
    void takeAttribute(Token& tag);
    void skipComment();
    std::string_view take(std::size_t size);
    std::string_view takeUntil(std::string_view ends);
    void skipSpace();

    std::string_view rest;
    std::string textElement;  // whose content comes next, if it holds no markup
};

// With "&amp;", "&#8364;" and the other character references replaced by what they stand for.
std::string Decode(std::string_view text);
// The same, but "?a=1&copy=2" stays.
std::string DecodeAttribute(std::string_view value);

}  // namespace html
