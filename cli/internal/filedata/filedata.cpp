#include "cli/internal/filedata/filedata.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <array>
#include <optional>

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

}  // namespace

std::vector<std::string> References(std::string_view text) {
    // Blanks may be part of a path, so that it runs to the first ending that we know.
    static const re2::RE2 pattern(
        R"(((?:file://\S+?\.(?i:jpg|jpeg|png|webp|wav)\b)|)"
        R"((?:(?:[a-zA-Z]:)?(?:\./|\.\\|/|\\)[\S\\ ]+?\.(?i:jpg|jpeg|png|webp|wav)\b)))");
    std::vector<std::string> references;
    re2::StringPiece rest(text.data(), text.size());
    for (std::string found; re2::RE2::FindAndConsume(&rest, pattern, &found);) references.push_back(found);
    return references;
}

std::string ShellUnescape(std::string_view path) {
    constexpr std::string_view special = " ()[]{}$&;'\\*?~";
    std::string out;
    for (std::size_t at = 0; at < path.size(); at++) {
        if (path[at] == '\\' && at + 1 < path.size() && special.contains(path[at + 1])) at++;
        out += path[at];
    }
    return out;
}

std::string NormalizePath(std::string_view reference) {
    const auto path = ShellUnescape(text::TrimAny(reference, "\""));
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
    auto start = TRY(files::ReadStart(path, sniffedSize));
    if (start.empty()) return base::Error("EOF");
    start.resize(sniffedSize);  // what a shorter file lacks counts as zeros
    const auto type = files::ContentType(start);
    if (!text::IsOneOf(type, acceptedTypes)) return base::Error(fmt::format("invalid file type: {}", type));
    if (info->Size > maxSize) return base::Error("file size exceeds maximum limit (100MB)");
    return sdk::ImageData{picture::Upright(TRY(files::Read(path, maxSize)))};
}

std::string_view Kind(std::string_view path) {
    return text::Lower(files::Extension(path)) == ".wav" ? "audio" : "image";
}

base::Result<Extracted> ExtractWithFiles(std::string_view text) {
    Extracted out;
    std::string rest(text);
    for (const auto& reference : References(text)) {
        const auto path = NormalizePath(reference);
        auto data = GetData(path);
        if (!data && data.error().Is(base::ErrNotExist)) continue;
        if (!data) return data.error().Wrap("couldn't process file " + text::Quote(path));
        for (const auto& written :
             {"'" + path + "'", "'" + reference + "'", '"' + path + '"', '"' + reference + '"', reference})
            rest = text::ReplaceAll(rest, written, "");
        out.Files.push_back({path, *std::move(data)});
    }
    out.Text = text::Trim(rest);
    return out;
}

}  // namespace cli::filedata
