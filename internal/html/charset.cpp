#include "internal/html/charset.h"

#include <iconv.h>

#include <cerrno>

#include "base/text.h"

namespace html {
namespace {

constexpr std::size_t searched = 1024;  // of the page, for its own word

std::string charsetIn(std::string_view words) {
    const auto lower = text::Lower(words);
    const auto at = lower.find("charset=");
    if (at == lower.npos) return "";
    const auto rest = text::TrimAny(std::string_view(lower).substr(at + 8), "\"' ");
    return std::string(rest.substr(0, rest.find_first_of("\"' ;/>")));
}

// Pages say one name and mean the larger set that Windows made of it, as browsers know.
std::string meant(const std::string& charset) {
    constexpr std::pair<std::string_view, const char*> larger[] = {
        {"iso-8859-1", "windows-1252"},
        {"latin1", "windows-1252"},
        {"us-ascii", "windows-1252"},
        {"iso-8859-9", "windows-1254"},
        {"shift_jis", "cp932"},
        {"gb2312", "gb18030"},
        {"gbk", "gb18030"},
        {"euc-kr", "cp949"},
    };
    for (const auto& [name, set] : larger)
        if (charset == name) return set;
    return charset;
}

std::string charsetOf(std::string_view page, std::string_view contentType) {
    auto charset = charsetIn(contentType);
    // Another text that names one may only write about it.
    if (!charset.empty() || !contentType.contains("html")) return charset;
    charset = charsetIn(page.substr(0, searched));
    return charset.starts_with("utf-16") ? "" : charset;  // or we could not have read its name
}

}  // namespace

std::string ToUtf8(std::string_view page, std::string_view contentType) {
    const auto charset = charsetOf(page, contentType);
    if (charset.empty() || charset.starts_with("utf-8") || charset == "utf8") return text::ToUtf8(page);
    auto* const converter = ::iconv_open("UTF-8", meant(charset).c_str());
    if (converter == reinterpret_cast<iconv_t>(-1)) return text::ToUtf8(page);  // no such set

    std::string out;
    std::string rest(page);
    for (char* from = rest.data(); from != rest.data() + rest.size();) {
        char piece[4096];
        char* to = piece;
        std::size_t left = rest.size() - (from - rest.data()), room = sizeof piece;
        const bool done = ::iconv(converter, &from, &left, &to, &room) != static_cast<std::size_t>(-1);
        const int error = errno;
        out.append(piece, to);
        if (done || error == E2BIG) continue;
        out += "\uFFFD";
        from++;
    }
    ::iconv_close(converter);
    return text::ToUtf8(out);
}

}  // namespace html
