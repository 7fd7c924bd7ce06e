#include "assistant/lsp/protocol.h"

#include <span>

#include "base/text.h"
#include "net/url.h"

namespace lsp {
namespace {

constexpr std::string_view scheme = "file://";
constexpr std::string_view severityNames[] = {"error", "warning", "info", "hint"};
constexpr std::string_view symbolKindNames[] = {
    "file",        "module",      "namespace", "package",   "class",         "method",   "property",
    "field",       "constructor", "enum",      "interface", "function",      "variable", "constant",
    "string",      "number",      "boolean",   "array",     "object",        "key",      "null",
    "enum member", "struct",      "event",     "operator",  "type parameter"};

std::string_view nameOf(std::int64_t number, std::span<const std::string_view> names, std::string_view other) {
    return number >= 1 && number <= std::ssize(names) ? names[static_cast<std::size_t>(number - 1)] : other;
}

struct locationLink {
    std::string Uri;
    Range Name;
};
constexpr auto JsonFields(const locationLink&) {
    return json::Fields{json::Field("targetUri", &locationLink::Uri),
                        json::Field("targetSelectionRange", &locationLink::Name)};
}

std::string textOf(const json::Value& contents) {
    if (!contents.is_array())
        return std::string(json::Text(contents.is_object() ? json::Find(contents, "value") : &contents));
    std::vector<std::string> texts;
    for (const auto& part : contents.get_array())
        if (auto text = textOf(part); !text.empty()) texts.push_back(std::move(text));
    return text::Join(texts, "\n\n");
}

}  // namespace

std::string UriOf(std::string_view path) {
    std::string uri(scheme);
    for (const auto name : text::Split(path, "/"))
        if (!name.empty()) uri += "/" + net::EscapePath(name);
    return uri == scheme ? uri + "/" : uri;
}

std::string PathOf(std::string_view uri) {
    if (!uri.starts_with(scheme)) return std::string(uri);
    uri.remove_prefix(scheme.size());
    return net::Unescape(uri).value_or(std::string(uri));
}

std::string_view SeverityName(std::int64_t severity) { return nameOf(severity, severityNames, "note"); }

std::string_view KindName(std::int64_t kind) { return nameOf(kind, symbolKindNames, "symbol"); }

std::vector<Location> DecodeLocations(std::string_view answer) {
    if (const auto one = json::Read<Location>(answer); one && !one->Uri.empty()) return {*one};
    if (const auto all = json::Read<std::vector<Location>>(answer);
        all && !all->empty() && !all->front().Uri.empty())
        return *all;
    std::vector<Location> locations;
    for (const auto& link : json::Read<std::vector<locationLink>>(answer).value_or(std::vector<locationLink>()))
        if (!link.Uri.empty()) locations.push_back({link.Uri, link.Name});
    return locations;
}

std::string HoverText(std::string_view answer) {
    const auto hover = json::Parse(answer).value_or(nullptr);
    const auto* contents = json::Find(hover, "contents");
    return contents ? textOf(*contents) : "";
}

}  // namespace lsp
