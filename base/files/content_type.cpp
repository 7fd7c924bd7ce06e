// The table of the WHATWG's MIME Sniffing standard, for what a file's first bytes say it is.
#include <algorithm>

#include "base/files/files.h"
#include "base/text.h"

namespace base::files {
namespace {

constexpr std::size_t looksAt = 512;  // more bytes are never taken into account

struct signature {
    std::string_view Bytes;  // a "?" stands for any byte where `Any` is set
    std::string_view Type;
    bool Any = false;
};
using namespace std::string_view_literals;

// In capitals, because isHtml raises the letters of the data before it compares.
constexpr std::string_view htmlTags[] = {
    "<!DOCTYPE HTML", "<HTML",  "<HEAD", "<SCRIPT", "<IFRAME", "<H1", "<DIV", "<FONT", "<TABLE", "<A",
    "<STYLE",         "<TITLE", "<B",    "<BODY",   "<BR",     "<P",  "<!--",
};

// Tried from top to bottom, and the first match wins. The sv suffix keeps zero bytes, where a view
// made from a plain literal would end at the first of them.
constexpr signature signatures[] = {
    {"%PDF-"sv, "application/pdf"},
    {"%!PS-Adobe-"sv, "application/postscript"},
    {"\xFE\xFF??"sv, "text/plain; charset=utf-16be", true},
    {"\xFF\xFE??"sv, "text/plain; charset=utf-16le", true},
    {"\xEF\xBB\xBF?"sv, "text/plain; charset=utf-8", true},
    {"\x00\x00\x01\x00"sv, "image/x-icon"},
    {"\x00\x00\x02\x00"sv, "image/x-icon"},
    {"BM"sv, "image/bmp"},
    {"GIF87a"sv, "image/gif"},
    {"GIF89a"sv, "image/gif"},
    {"RIFF????WEBPVP"sv, "image/webp", true},
    {"\x89PNG\r\n\x1A\n"sv, "image/png"},
    {"\xFF\xD8\xFF"sv, "image/jpeg"},
    {"FORM????AIFF"sv, "audio/aiff", true},
    {"ID3"sv, "audio/mpeg"},
    {"OggS\x00"sv, "application/ogg"},
    {"MThd\x00\x00\x00\x06"sv, "audio/midi"},
    {"RIFF????AVI "sv, "video/avi", true},
    {"RIFF????WAVE"sv, "audio/wave", true},
    {"\x1A\x45\xDF\xA3"sv, "video/webm"},
    {"\x00\x01\x00\x00"sv, "font/ttf"},
    {"OTTO"sv, "font/otf"},
    {"ttcf"sv, "font/collection"},
    {"wOFF"sv, "font/woff"},
    {"wOF2"sv, "font/woff2"},
    {"\x1F\x8B\x08"sv, "application/x-gzip"},
    {"PK\x03\x04"sv, "application/zip"},
    {"Rar!\x1A\x07\x00"sv, "application/x-rar-compressed"},
    {"Rar!\x1A\x07\x01\x00"sv, "application/x-rar-compressed"},
    {"\x00\x61\x73\x6D"sv, "application/wasm"},
};

// Compares the beginning only; data shorter than the signature doesn't match.
bool matches(std::string_view data, const signature& wanted) {
    if (data.size() < wanted.Bytes.size()) return false;
    for (std::size_t i = 0; i < wanted.Bytes.size(); i++)
        if (data[i] != wanted.Bytes[i] && !(wanted.Any && wanted.Bytes[i] == '?')) return false;
    return true;
}

// Expects leading white space to be cut off already. A space or ">" must follow the tag, so "<a>"
// counts and "<address>" doesn't; that is also why text no longer than the tag is refused first.
bool isHtml(std::string_view text) {
    auto startsWith = [&](std::string_view tag) {
        if (text.size() <= tag.size()) return false;
        for (std::size_t i = 0; i < tag.size(); i++) {
            auto c = text[i] >= 'a' && text[i] <= 'z' ? text[i] - 32 : text[i];
            if (c != tag[i]) return false;
        }
        return text[tag.size()] == ' ' || text[tag.size()] == '>';
    };
    return std::ranges::any_of(htmlTags, startsWith);
}

// An ISO media file whose box of compatible brands names an MP4 form.
bool isMp4(std::string_view data) {
    if (data.size() < 12 || data.substr(4, 4) != "ftyp") return false;
    // By way of unsigned char: where char is signed, a byte from 0x80 on would otherwise turn into
    // a huge number.
    auto byte = [&](std::size_t i) { return static_cast<std::size_t>(static_cast<unsigned char>(data[i])); };
    // The length of the box, highest byte first: 00 00 00 18 gives 24.
    auto size = byte(0) << 24 | byte(1) << 16 | byte(2) << 8 | byte(3);
    // The whole box must lie within the data, which ContentType has cut to `looksAt`. With a
    // length of 24, brands are compared at 8, 16 and 20.
    if (size % 4 != 0 || data.size() < size) return false;
    for (std::size_t at = 8; at + 3 <= size; at += 4)
        if (at != 12 && data.substr(at, 3) == "mp4") return true;  // at 12 stands a version, not a brand
    return false;
}

// Tab, line feed, form feed, carriage return and escape (0x1B) are left out, as they occur in
// text. Bytes from 0x80 on don't count either, so UTF-8 passes.
bool isBinary(unsigned char c) {
    return c <= 0x08 || c == 0x0B || (c >= 0x0E && c <= 0x1A) || (c >= 0x1C && c <= 0x1F);
}

}  // namespace

// Markup is looked for behind leading white space, signatures at the very first byte. Whether the
// data is text or binary is asked last, when nothing more exact fits.
std::string_view ContentType(std::string_view data) {
    data = data.substr(0, looksAt);
    // For data that is empty or all white space the search gives npos; min makes that the size,
    // since substr throws when it starts beyond the end.
    auto text = data.substr(std::min(data.find_first_not_of("\t\n\f\r "), data.size()));
    if (isHtml(text)) return "text/html; charset=utf-8";
    if (text.starts_with("<?xml")) return "text/xml; charset=utf-8";
    for (const auto& each : signatures)
        if (matches(data, each)) return each.Type;
    // An Embedded OpenType font has its mark behind 34 bytes of sizes and flags.
    if (data.size() >= 36 && data.substr(34, 2) == "LP") return "application/vnd.ms-fontobject";
    if (isMp4(data)) return "video/mp4";
    // Empty data has no binary byte and so counts as text.
    return std::ranges::any_of(text, isBinary) ? "application/octet-stream" : "text/plain; charset=utf-8";
}

}  // namespace base::files
