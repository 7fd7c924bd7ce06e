#include "desktop/ui/http/file_answer.h"

#include <fmt/format.h>

#include "base/text.h"
#include "net/conventions.h"

namespace ui {
namespace {

constexpr std::uint64_t pieceBytes = 256u << 10;

// "bytes=2-5", "bytes=2-" or "bytes=-5"; empty when nothing of the content lies in it. None for anything else,
// several ranges too: those get the whole.
std::optional<ByteRange> rangeOf(std::string_view header, std::uint64_t size) {
    constexpr std::string_view unit = "bytes=";
    if (!header.starts_with(unit)) return std::nullopt;
    const auto ends = text::Cut(text::Trim(header.substr(unit.size())), "-");
    if (!ends) return std::nullopt;
    const auto first = text::Parse<std::uint64_t>(ends->first), last = text::Parse<std::uint64_t>(ends->second);
    if (ends->first.empty() && last) return ByteRange{size - std::min(*last, size), size};
    if (!first || (!last && !ends->second.empty())) return std::nullopt;
    if (*first >= size || (last && *last < *first)) return ByteRange{};
    return ByteRange{*first, std::min(last.value_or(size), size - 1) + 1};
}

// A part of another version would not fit what the client has.
bool asksForThisVersion(Call& call) {
    const auto version = call.Request.Headers.Get("If-Range");
    const auto& ours = call.Writer.Headers();
    return version.empty() || version == ours.Get("ETag") || version == ours.Get("Last-Modified");
}

}  // namespace

base::Result<> AnswerFile(Call& call, std::string_view contentType, int file, std::uint64_t size,
                          base::Time modified) {
    if (AnsweredNotModified(call, modified)) return {};
    return SendFile(call, contentType, file, TRY(ChooseRange(call, size)));
}

bool AnsweredNotModified(Call& call, base::Time modified) {
    call.Writer.Headers().Set("Last-Modified", net::HttpDate(modified));
    const auto since = base::Time::ParseHttp(call.Request.Headers.Get("If-Modified-Since"));
    if (!since || modified.UnixSeconds() > since->UnixSeconds()) return false;
    call.Writer.Status(304);
    return true;
}

base::Result<ByteRange> ChooseRange(Call& call, std::uint64_t size) {
    auto& headers = call.Writer.Headers();
    headers.Set("Accept-Ranges", "bytes");
    const auto part = rangeOf(call.Request.Headers.Get("Range"), size);
    if (!part || size == 0 || !asksForThisVersion(call)) return ByteRange{0, size};
    if (part->Size() == 0) {
        headers.Set("Content-Range", fmt::format("bytes */{}", size));
        return PlainRefusal(416, "invalid range");
    }
    headers.Set("Content-Range", fmt::format("bytes {}-{}/{}", part->Begin, part->End - 1, size));
    call.Writer.Status(206);
    return *part;
}

base::Result<> SendFile(Call& call, std::string_view contentType, int file, ByteRange part) {
    call.Writer.Headers().Set("Content-Type", contentType);
    call.Writer.Headers().Set("Content-Length", std::to_string(part.Size()));
    if (call.Request.Method == "HEAD") return {};

    std::string piece(std::min(part.Size(), pieceBytes), '\0');
    while (part.Size() > 0) {
        const auto count =
            ::pread(file, piece.data(), std::min(part.Size(), pieceBytes), static_cast<off_t>(part.Begin));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return base::Error::System("read the file", errno);
        if (count == 0) return base::Error("the file changed while it was read");
        call.Writer.Write({piece.data(), static_cast<std::size_t>(count)});
        TRY(call.Writer.Flush());
        part.Begin += static_cast<std::uint64_t>(count);
    }
    return {};
}

}  // namespace ui
