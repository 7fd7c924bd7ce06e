/*
 * Splits the body of a multipart/form-data request into its parts. Of takes the boundary from the
 * content type and gives no reader when that doesn't fit. The constructor moves to just behind the
 * first delimiter, and each Next returns one part and moves behind the delimiter that ends it.
 * Next gives nullopt at the closing mark and ErrBrokenForm when the body breaks off.
 */
#include "net/server/multipart.h"

#include "base/text.h"

namespace net {
namespace {

constexpr std::size_t longestBoundary = 70, longestHeaders = 16u << 10;

// Takes the value from the front of `rest`. Browsers write a backslash in a name as it is.
std::string takeValue(std::string_view& rest) {
    if (!rest.starts_with('"')) {
        const auto value = rest.substr(0, rest.find(';'));
        rest.remove_prefix(value.size());
        return std::string(text::Trim(value));
    }
    std::string value;
    for (rest.remove_prefix(1); !rest.empty() && rest.front() != '"'; rest.remove_prefix(1)) {
        if (rest.starts_with("\\\"") || rest.starts_with("\\\\")) rest.remove_prefix(1);
        value += rest.front();
    }
    // The closing quote stays in `rest`; parameterOf skips it when it cuts at the next semicolon.
    return value;
}

// Of a header such as `form-data; name="file"; filename="a.txt"`. Empty when it is not there.
std::string parameterOf(std::string_view header, std::string_view wanted) {
    // Cutting first drops the leading word, such as form-data. Since takeValue consumes quoted
    // text whole, the semicolon in name="a;b" doesn't start a new parameter.
    while (const auto next = text::Cut(header, ";")) {
        const auto pair = text::Cut(next->second, "=");
        if (!pair) break;
        header = pair->second;
        auto value = takeValue(header);
        if (text::EqualFold(text::Trim(pair->first), wanted)) return value;
    }
    return "";
}

std::string fileNameOf(std::string_view headers) {
    for (const auto line : text::Split(headers, "\r\n"))
        if (const auto header = text::Cut(line, ":");
            header && text::EqualFold(header->first, "Content-Disposition"))
            return parameterOf(header->second, "filename");
    return "";
}

}  // namespace

std::optional<FormReader> FormReader::Of(std::string_view contentType, std::string_view body) {
    const auto type = text::Trim(contentType.substr(0, contentType.find(';')));
    const auto boundary = parameterOf(contentType, "boundary");
    if (!text::EqualFold(type, "multipart/form-data") || boundary.empty() || boundary.size() > longestBoundary)
        return std::nullopt;
    return FormReader(boundary, body);
}

FormReader::FormReader(std::string_view boundary, std::string_view body)
    : delimiter("\r\n--" + std::string(boundary)) {
    const auto first = std::string_view(delimiter).substr(2);  // at the very start, no line ends before it
    if (body.starts_with(first))
        rest = body.substr(first.size());
    else if (const auto preamble = text::Cut(body, delimiter))
        rest = preamble->second;
}

base::Result<std::optional<FormPart>> FormReader::Next() {
    // No delimiter was found, neither at the start nor later.
    if (!rest) return ErrBrokenForm;
    if (rest->starts_with("--")) return std::nullopt;
    // `rest` begins with the line end that follows the delimiter, so a part without headers still
    // has its blank line found. The headers and that blank line must fit into the limit.
    const auto headers = text::Cut(rest->substr(0, longestHeaders), "\r\n\r\n");
    if (!headers) return ErrBrokenForm;
    // The 4 skips the blank line. The line end before the next boundary belongs to the delimiter,
    // so it doesn't end up in the content.
    const auto content = text::Cut(rest->substr(headers->first.size() + 4), delimiter);
    if (!content) return ErrBrokenForm;
    rest = content->second;
    return FormPart{fileNameOf(headers->first), content->first};
}

}  // namespace net
