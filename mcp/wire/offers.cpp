/*
 * Flattens the result of a tool into one text and writes content items as JSON. TextContent asks
 * textOf about each item, skips those that yield nothing and joins the rest by line feeds. Encoded
 * data is replaced by a note from Omitted.
 */
#include "mcp/wire/offers.h"

#include <fmt/format.h>

#include "base/text.h"

namespace mcp {
namespace {

std::optional<std::string> textOf(const Content& item) {
    if (item.Type == "text") return item.Text;
    if (item.Type == "image" || item.Type == "audio") return Omitted(item.Type, item.MimeType, item.Data);
    if (item.Type == "resource") {
        if (!item.Resource) return std::nullopt;
        const auto& resource = *item.Resource;
        // Text wins over a blob. With neither, the note speaks of 0 bytes.
        if (!resource.Text.empty()) return resource.Uri + ":\n" + resource.Text;
        return Omitted("resource " + resource.Uri, resource.MimeType, resource.Blob);
    }
    if (item.Type == "resource_link") {
        std::vector<std::string> words{item.Uri, item.Name, item.Description};
        // Without this, a missing name would leave two dashes in a row.
        std::erase(words, "");
        return "[resource " + text::Join(words, " — ") + "]";
    }
    // An item of another type is still shown if it has a text.
    if (item.Text.empty()) return std::nullopt;
    return item.Text;
}

}  // namespace

void WriteJson(json::Writer& out, const Content& content) {
    if (content.Type != "text") return json::WriteFields(out, content);
    out.BeginObject();
    out.PlainKey("type");
    out.Write(std::string_view(content.Type));
    out.PlainKey("text");
    out.Write(std::string_view(content.Text));
    out.EndObject();
}

std::string Omitted(std::string_view what, std::string_view mimeType, std::string_view base64) {
    // The size is that of the encoded text: 6 raw bytes count as 8.
    return fmt::format("[{} omitted: {}, {} base64 bytes]", what, mimeType.empty() ? "unknown type" : mimeType,
                       base64.size());
}

std::string TextContent(const CallToolResult& result) {
    std::vector<std::string> pieces;
    for (const auto& item : result.Content)
        if (auto piece = textOf(item)) pieces.push_back(*std::move(piece));
    auto joined = text::Join(pieces, "\n");
    if (joined.empty() && !result.StructuredContent.empty()) return json::Write(result.StructuredContent);
    return joined;
}

}  // namespace mcp
