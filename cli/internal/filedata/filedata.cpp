#include "cli/internal/filedata/filedata.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <array>
#include <optional>
#include <set>

#include "base/files/files.h"
#include "base/text.h"
#include "net/url.h"
#include "picture/picture.h"

namespace cli::filedata {
namespace {

constexpr std::uint64_t maxSize = 100 << 20;
constexpr std::size_t sniffedSize = 512;
constexpr std::array<std::string_view, 5> acceptedTypes{"image/jpeg", "image/jpg", "image/png", "image/webp",
                                                        "audio/wave"};

bool startsWithDrive(std::string_view path) {
    return path.size() >= 2 && path[1] == ':' && (path[0] | 0x20) >= 'a' && (path[0] | 0x20) <= 'z';
}

std::string_view withoutSlashBeforeDrive(std::string_view path) {
    return path.starts_with('/') && startsWithDrive(path.substr(1)) ? path.substr(1) : path;
}

std::string decoded(std::string_view text) { return net::Unescape(text).value_or(std::string(text)); }

std::string normalizeFileURL(const net::Url& url) {
    const auto host = decoded(url.Host), path = decoded(url.Path);
    if (startsWithDrive(host)) return files::Clean(host + path);
    const std::string local(withoutSlashBeforeDrive(path));
    if (host.empty() || text::EqualFold(host, "localhost")) return local;
    return "\\\\" + host + local;
}

// Some programs write a drive's path behind "file://" as it is.
std::optional<std::string> normalizeMalformedFileURL(std::string_view text) {
    constexpr std::string_view scheme = "file://", localhost = "localhost";
    if (text::Lower(text.substr(0, scheme.size())) != scheme) return std::nullopt;
    const auto whole = decoded(text.substr(scheme.size()));
    std::string_view path = whole;
    if (path.starts_with(localhost)) path.remove_prefix(localhost.size());
    path = withoutSlashBeforeDrive(path);
    if (!startsWithDrive(path)) return std::nullopt;
    return files::Clean(path);
}

// Without the backslashes that a shell, or a terminal that a file was dropped on, puts in.
std::string shellUnescape(std::string_view path) {
    constexpr std::string_view special = " ()[]{}$&;'\\*?~";
    std::string out;
    for (std::size_t at = 0; at < path.size(); at++) {
        if (path[at] == '\\' && at + 1 < path.size() && special.contains(path[at + 1])) at++;
        out += path[at];
    }
    return out;
}

// Where a path may begin: at a word, or behind what opens one.
bool mayBegin(std::string_view text, std::size_t at) {
    constexpr std::string_view openers = " \t\"'`(<[{=,";
    if (text[at] == ' ' || text[at] == '\t') return false;
    return at == 0 || text[at - 1] == '\n' || openers.contains(text[at - 1]);
}

bool isFile(const std::string& path) {
    const auto found = files::Stat(path);
    return found && !found->IsFolder;
}

// The file whose name ends at `end`. Blanks may be part of it, so the longest name that exists is meant; where
// none does, the last word.
Mention mentionEnding(std::string_view text, std::size_t from, std::size_t end) {
    constexpr std::size_t longest = 1000;
    if (end > longest) from = std::max(from, end - longest);
    if (const auto line = text.substr(0, end).find_last_of("\r\n"); line != text.npos)
        from = std::max(from, line + 1);
    Mention last{.Begin = end, .End = end};
    for (auto at = from; at < end; at++) {
        if (!mayBegin(text, at)) continue;
        last = {.Begin = at, .End = end, .Path = NormalizePath(text.substr(at, end - at))};
        last.Exists = isFile(last.Path);
        if (last.Exists) break;
    }
    const bool quoted = last.Begin > from && end < text.size() && text[last.Begin - 1] == text[end] &&
                        (text[end] == '"' || text[end] == '\'');
    if (quoted) last = {last.Begin - 1, end + 1, last.Path, last.Exists};
    return last;
}

base::Result<> checkKind(std::string start) {
    if (start.empty()) return base::Error("EOF");
    start.resize(sniffedSize);  // what a shorter file lacks counts as zeros
    const auto type = files::ContentType(start);
    if (!text::IsOneOf(type, acceptedTypes)) return base::Error(fmt::format("invalid file type: {}", type));
    return {};
}

// Two bytes a character, the lower one first or last.
std::string fromUtf16(std::string_view bytes, bool lowFirst) {
    std::string out;
    char32_t high = 0;
    for (std::size_t at = 0; at + 1 < bytes.size(); at += 2) {
        const auto first = static_cast<unsigned char>(bytes[at]),
                   second = static_cast<unsigned char>(bytes[at + 1]);
        const char32_t unit = lowFirst ? first | second << 8 : first << 8 | second;
        if (unit >= 0xD800 && unit < 0xDC00) {
            high = unit;
        } else if (unit >= 0xDC00 && unit < 0xE000) {
            text::AppendRune(out, 0x10000 + ((high & 0x3FF) << 10) + (unit & 0x3FF));
        } else {
            text::AppendRune(out, unit);
        }
    }
    return out;
}

// What Western systems wrote before UTF-8; these are the signs that differ from their numbers in Unicode.
std::string fromWindows1252(std::string_view bytes) {
    constexpr char32_t signs[32] = {0x20AC, 0x81,   0x201A, 0x192,  0x201E, 0x2026, 0x2020, 0x2021,
                                    0x2C6,  0x2030, 0x160,  0x2039, 0x152,  0x8D,   0x17D,  0x8F,
                                    0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                    0x2DC,  0x2122, 0x161,  0x203A, 0x153,  0x9D,   0x17E,  0x178};
    std::string out;
    for (const unsigned char c : bytes) text::AppendRune(out, c >= 0x80 && c < 0xA0 ? signs[c - 0x80] : c);
    return out;
}

}  // namespace

base::Result<sdk::ImageData> FromBytes(const std::string& bytes) {
    TRY(checkKind(bytes.substr(0, sniffedSize)));
    return sdk::ImageData{picture::Upright(bytes)};
}

base::Result<std::string> TextOf(std::string bytes) {
    if (bytes.starts_with("\xFF\xFE")) return fromUtf16(std::string_view(bytes).substr(2), true);
    if (bytes.starts_with("\xFE\xFF")) return fromUtf16(std::string_view(bytes).substr(2), false);
    if (bytes.contains('\0') || bytes.starts_with("%PDF-")) {
        const auto type = files::ContentType(bytes.substr(0, sniffedSize));
        return base::Error(fmt::format("this is no text but {}", type));
    }
    if (text::IsUtf8(bytes)) return bytes;
    // What was cut in the midst of a letter is still UTF-8: others of its letters are sound.
    auto mended = text::ToUtf8(bytes);
    const auto rest = text::ReplaceAll(mended, text::ToUtf8("\xFF"), "");
    const bool isSound =
        std::ranges::any_of(rest, [](char c) { return static_cast<unsigned char>(c) >= 0x80; });
    return isSound ? std::move(mended) : fromWindows1252(bytes);
}

std::vector<Mention> MentionsIn(std::string_view text) {
    static const re2::RE2 ending(R"((?i)([^\s/\\]\.(?:jpg|jpeg|png|webp|wav))\b)");
    std::vector<Mention> mentions;
    re2::StringPiece rest(text.data(), text.size());
    std::size_t from = 0;
    for (re2::StringPiece found; re2::RE2::FindAndConsume(&rest, ending, &found);) {
        const auto end = static_cast<std::size_t>(found.data() + found.size() - text.data());
        auto mention = mentionEnding(text, from, end);
        // A page's picture is no file here.
        const bool elsewhere = !mention.Exists && mention.Path.contains("://");
        if (mention.Begin == mention.End || elsewhere) continue;
        from = mention.End;
        mentions.push_back(std::move(mention));
    }
    return mentions;
}

Named FilesNamedIn(std::string_view text) {
    Named named;
    std::set<std::string> seen;
    for (auto& [begin, end, path, exists] : MentionsIn(text)) {
        if (!seen.insert(path).second) continue;
        if (auto data = GetData(path))
            named.Files.push_back({path, *std::move(data)});
        else if (data.error().Is(base::ErrNotExist))
            named.Problems.push_back(fmt::format("there is no file '{}'", path));
        else
            named.Problems.push_back(fmt::format("'{}' was not attached: {}", path, data.error().Text()));
    }
    return named;
}

std::string NormalizePath(std::string_view reference) {
    auto path = shellUnescape(text::TrimAny(reference, "\""));
    if (path.starts_with("~/"))
        if (const auto home = files::Home()) return files::Join(*home, path.substr(2));
    if (const auto url = net::Url::Parse(path); url && url->Scheme == "file") return normalizeFileURL(*url);
    return normalizeMalformedFileURL(path).value_or(path);
}

base::Result<sdk::ImageData> GetData(const std::string& path) {
    const auto info = files::Stat(path);
    // A sentence between a slash and ".png" may be too long for a name, or lead through a file.
    if (!info)
        return info.error().Is(base::ErrPermission) ? info.error() : info.error().WithKind(base::ErrNotExist);
    if (!info->IsRegular && !info->IsFolder) return base::Error("not a regular file");  // a pipe never ends

    // Its kind comes first: it says more about a large file of the wrong kind than its size.
    TRY(checkKind(TRY(files::ReadStart(path, sniffedSize))));
    if (info->Size > maxSize) return base::Error("file size exceeds maximum limit (100MB)");
    return sdk::ImageData{picture::Upright(TRY(files::Read(path, maxSize)))};
}

std::string_view Kind(std::string_view path) {
    return text::Lower(files::Extension(path)) == ".wav" ? "audio" : "image";
}

}  // namespace cli::filedata
