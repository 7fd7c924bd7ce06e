// Character references. The parser library knows their two thousand names; it is shown one element that holds
// the text, and never a stranger's markup.
#include <gumbo.h>

#include <charconv>
#include <cstdint>
#include <memory>

#include "internal/html/tokenizer.h"

namespace html {
namespace {

// The length of the "&#…;" that `text` begins with, when its number is beyond all characters; else 0.
std::size_t oversizedReference(std::string_view text) {
    if (!text.starts_with("&#")) return 0;
    const bool hexadecimal = text.starts_with("&#x") || text.starts_with("&#X");
    const auto* const last = text.data() + text.size();
    std::uint32_t number = 0;
    const auto [end, error] =
        std::from_chars(text.data() + (hexadecimal ? 3 : 2), last, number, hexadecimal ? 16 : 10);
    if (error != std::errc::result_out_of_range && number <= 0x10FFFF) return 0;
    return static_cast<std::size_t>(end - text.data()) + (end != last && *end == ';');
}

// Without anything that would end the element, or overflow the library's counting.
std::string defused(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    while (!text.empty()) {
        const auto oversized = oversizedReference(text);
        if (oversized)
            result += "\uFFFD";
        else if (text[0] == '<')
            result += "&lt;";
        else if (text[0] == '"')
            result += "&quot;";
        else
            result += text[0];
        text.remove_prefix(oversized ? oversized : 1);
    }
    return result;
}

const GumboElement& elementAt(const GumboElement& parent, unsigned index) {
    return static_cast<const GumboNode*>(parent.children.data[index])->v.element;
}

// What `read` finds in the first element of the page's body.
template <typename Read>
std::string readElement(const std::string& page, Read read) {
    auto options = kGumboDefaultOptions;
    options.max_errors = 0;  // it would keep a record of each
    auto destroy = [&](GumboOutput* output) { gumbo_destroy_output(&options, output); };
    const std::unique_ptr<GumboOutput, decltype(destroy)> parsed(
        gumbo_parse_with_options(&options, page.data(), page.size()), destroy);
    const auto& body = elementAt(parsed->root->v.element, 1);
    return read(elementAt(body, 0));
}

}  // namespace

std::string Decode(std::string_view text) {
    if (!text.contains('&')) return std::string(text);
    // The "." keeps a leading line feed, and makes sure that there is a text.
    return readElement("<textarea>." + defused(text), [](const GumboElement& element) {
        return static_cast<const GumboNode*>(element.children.data[0])->v.text.text + 1;
    });
}

std::string DecodeAttribute(std::string_view value) {
    if (!value.contains('&')) return std::string(value);
    return readElement("<p v=\"" + defused(value) + "\">", [](const GumboElement& element) {
        return gumbo_get_attribute(&element.attributes, "v")->value;
    });
}

}  // namespace html
