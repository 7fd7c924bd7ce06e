#include "desktop/ui/http/call.h"

#include <fmt/format.h>

#include "base/text.h"
#include "net/url.h"

namespace ui {
namespace {

struct range {
    std::size_t Begin = 0, End = 0;  // empty: nothing of the content lies in it
};

// "bytes=2-5", "bytes=2-" or "bytes=-5". None for anything else, several ranges too: those get the whole.
std::optional<range> rangeOf(std::string_view header, std::size_t size) {
    constexpr std::string_view unit = "bytes=";
    if (!header.starts_with(unit)) return std::nullopt;
    const auto ends = text::Cut(text::Trim(header.substr(unit.size())), "-");
    if (!ends) return std::nullopt;
    const auto first = text::Parse<std::size_t>(ends->first), last = text::Parse<std::size_t>(ends->second);
    if (ends->first.empty() && last) return range{size - std::min(*last, size), size};
    if (!first || (!last && !ends->second.empty())) return std::nullopt;
    if (*first >= size || (last && *last < *first)) return range{};
    return range{*first, std::min(last.value_or(size), size - 1) + 1};
}

}  // namespace

std::string Call::Query(std::string_view key) const {
    return std::string(net::Query::Parse(Request.Query).Get(key));
}

std::string Call::TrimmedQuery(std::string_view key) const { return std::string(text::Trim(Query(key))); }

base::Result<> Call::AnswerBytes(std::string_view contentType, std::string_view body, int status) {
    Writer.Headers().Set("Content-Type", contentType);
    Writer.Status(status);
    Writer.Write(body);
    return {};
}

base::Result<> Call::AnswerEmpty(int status) {
    Writer.Status(status);
    return {};
}

base::Result<> Call::AnswerContent(std::string_view contentType, std::string_view content) {
    auto& headers = Writer.Headers();
    headers.Set("Accept-Ranges", "bytes");
    const auto& asked = Request.Headers;
    const bool same = !asked.Has("If-Range") || asked.Get("If-Range") == headers.Get("ETag");
    const auto part = same && !content.empty() ? rangeOf(asked.Get("Range"), content.size()) : std::nullopt;
    if (!part) return AnswerBytes(contentType, content);
    if (part->Begin == part->End) {
        headers.Set("Content-Range", fmt::format("bytes */{}", content.size()));
        return PlainRefusal(416, "invalid range");
    }
    headers.Set("Content-Range", fmt::format("bytes {}-{}/{}", part->Begin, part->End - 1, content.size()));
    return AnswerBytes(contentType, content.substr(part->Begin, part->End - part->Begin), 206);
}

base::Error Refusal(int status, std::string text) { return base::Error::Of(Refused{status, std::move(text)}); }

base::Error PlainRefusal(int status, std::string text) {
    return base::Error::Of(Refused{status, std::move(text), true});
}

}  // namespace ui
