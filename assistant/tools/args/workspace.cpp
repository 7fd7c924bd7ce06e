#include "assistant/tools/args/workspace.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>

#include "base/files/open_file.h"
#include "base/text.h"
#include "internal/pathmatch/pathmatch.h"

namespace tools {
namespace {

constexpr mode_t newFileMode = 0644;

// Both are clean and absolute.
std::optional<std::string> relativeTo(const std::string& folder, const std::string& path) {
    if (path == folder) return ".";
    const auto prefix = folder == "/" ? folder : folder + "/";
    if (!path.starts_with(prefix)) return std::nullopt;
    return path.substr(prefix.size());
}

std::string resolved(const std::string& path) { return files::Resolve(path).value_or(path); }

base::Result<> rejectUnreadable(std::string_view path, const files::Info& info) {
    if (info.IsLink) return base::Error(fmt::format("{} is a symlink; read the target file directly", path));
    return RejectNonRegularFile(path, info);
}

base::Result<base::Descriptor> openAnywhere(std::string_view path) {
    const auto clean = files::Clean(path);
    if (clean.contains('\0')) return base::Error::System("open " + clean, EINVAL);
    TRY(rejectUnreadable(path, TRY(files::LStat(clean))));
    base::Descriptor file(::open(clean.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!file.IsOpen()) return base::Error::System("open " + clean, errno);
    return file;
}

base::Result<base::Descriptor> openInside(const std::string& workingDir, std::string_view path) {
    const auto relative = TRY(CleanWorkspacePath(workingDir, path));
    const auto root = TRY(OpenWorkingRoot(workingDir));
    TRY(rejectUnreadable(path, TRY(root.LStat(relative))));
    return root.OpenFile(relative);
}

// What a write would replace; none when there is nothing yet.
base::Result<std::optional<files::Info>> writeTarget(const Root& root, const std::string& relative,
                                                     std::string_view path) {
    const auto info = root.LStat(relative);
    if (!info && info.error().Is(base::ErrNotExist)) return std::nullopt;
    if (TRY(info).IsLink)
        return base::Error(fmt::format("{} is a symlink; edit the target file directly", path));
    return *info;
}

bool isNamed(const std::string& workingDir, std::string_view path) {
    const bool standsAlone = path.starts_with('/') || workingDir.empty();
    return files::LStat(standsAlone ? std::string(path) : files::Join(workingDir, path)).has_value();
}

// Taken as a file's name, these would make a new file somewhere that nobody looks.
base::Result<> rejectForeign(const std::string& workingDir, std::string_view path) {
    const bool isAddress = text::EqualFold(path.substr(0, 7), "file://");
    const bool isDrive = path.size() > 2 && std::isalpha(static_cast<unsigned char>(path[0])) &&
                         path[1] == ':' && (path[2] == '\\' || path[2] == '/');
    if ((!isAddress && !isDrive) || isNamed(workingDir, path)) return {};
    if (isAddress) return base::Error(fmt::format("{} is an address; give the file's path", path));
    return base::Error(fmt::format(
        "{} is a path of another system, and this computer has no drives; use a path relative to the working "
        "directory",
        path));
}

// Of what isn't there yet the folder: a new file in "SRC" belongs into "src".
std::optional<std::string> corrected(const std::string& base, const std::string& path) {
    if (auto whole = pathmatch::Correct(base, path)) return whole;
    const std::string folder(files::Folder(path));
    if (folder == "." || folder == "/") return std::nullopt;
    const auto known = corrected(base, folder);
    if (!known) return std::nullopt;
    return files::Join(*known, files::Base(path));
}

}  // namespace

std::string OutsideWorkspaceError::Text() const {
    return fmt::format(
        "{} is outside the working directory ({}), so it cannot be modified. Ask the user to start a task "
        "in that directory if the work belongs there",
        Path, WorkingDir);
}

base::Result<std::string> CleanWorkspacePath(const std::string& workingDir, std::string_view path) {
    path = text::Trim(path);
    if (path.empty()) return base::Error("path parameter is required");
    if (!path.starts_with('/')) {
        TRY(rejectForeign(workingDir, path));
        auto clean = files::Clean(path);
        if (clean == "." || clean == ".." || clean.starts_with("../")) return ErrEscapes;
        return clean;
    }
    if (text::Trim(workingDir).empty())
        return base::Error(
            "absolute paths cannot be resolved without a working directory; use a relative path");
    auto relative = RelativeIfInside(workingDir, path);
    if (!relative) return base::Error::Of(OutsideWorkspaceError{std::string(path), workingDir});
    if (*relative == ".")
        return base::Error(fmt::format("{} is the working directory itself, not a file", path));
    return *std::move(relative);
}

std::optional<std::string> RelativeIfInside(const std::string& workingDir, std::string_view absolutePath) {
    const auto folder = files::Absolute(workingDir);
    if (!folder) return std::nullopt;
    const auto path = files::Clean(absolutePath);
    if (auto relative = relativeTo(*folder, path)) return relative;
    // The last element first stays as it is: who deletes or moves a link doesn't mean its target.
    const auto real = resolved(*folder);
    const auto inRealFolder = files::Join(resolved(std::string(files::Folder(path))), files::Base(path));
    if (auto relative = relativeTo(real, inRealFolder)) return relative;
    return relativeTo(real, resolved(path));
}

std::string MeantPath(const std::string& workingDir, std::string_view path) {
    std::string typed(text::Trim(path));
    if (typed == "~" || typed.starts_with("~/") || typed.starts_with(R"(~\)"))
        if (const auto home = files::Home())
            typed = files::Join(*home, typed.size() > 2 ? std::string_view(typed).substr(2) : "");
    if (!typed.contains('\\') || isNamed(workingDir, typed) || !rejectForeign(workingDir, typed)) return typed;
    return text::ReplaceAll(text::ReplaceAll(typed, "\\ ", " "), "\\", "/");  // the first as a shell has it
}

std::string ExistingPath(const std::string& workingDir, std::string_view path) {
    const auto typed = MeantPath(workingDir, path);
    if (typed.starts_with('/')) return corrected("", files::Clean(typed)).value_or(typed);
    const auto relative = CleanWorkspacePath(workingDir, typed);
    const auto folder = WorkingDirAbs(workingDir);
    if (!relative || !folder) return typed;
    return corrected(*folder, *relative).value_or(typed);
}

base::Result<std::string> CanonicalPath(std::string_view path) {
    auto absolute = TRY(files::Absolute(path));
    return files::Exists(absolute) ? resolved(absolute) : absolute;
}

base::Result<std::string> WorkingDirAbs(const std::string& workingDir) { return CanonicalPath(workingDir); }

base::Result<Root> OpenWorkingRoot(const std::string& workingDir) {
    return Root::Open(TRY(WorkingDirAbs(workingDir)));
}

base::Result<files::Info> StatWithinWorkspace(const std::string& workingDir, const std::string& relativePath) {
    return TRY(OpenWorkingRoot(workingDir)).Stat(relativePath);
}

base::Result<RegularFile> OpenRegularFile(const std::string& workingDir, std::string_view path, Reach reach) {
    path = text::Trim(path);
    const bool anywhere = reach == Reach::Anywhere && path.starts_with('/');
    auto file = TRY(anywhere ? openAnywhere(path) : openInside(workingDir, path));
    // Once more: it may have been replaced since we looked.
    const auto info = TRY(StatAt(file.Number()));
    TRY(RejectNonRegularFile(path, info));
    return RegularFile{std::move(file), info};
}

base::Result<> RejectNonRegularFile(std::string_view path, const files::Info& info) {
    if (info.IsFolder) return base::Error(fmt::format("{} is a directory", path));
    if (!info.IsRegular) return base::Error(fmt::format("{} is not a regular file", path));
    return {};
}

base::Result<> RejectFinalSymlink(const std::string& workingDir, std::string_view path) {
    const auto relative = TRY(CleanWorkspacePath(workingDir, path));
    const auto root = TRY(OpenWorkingRoot(workingDir));
    TRY(writeTarget(root, relative, path));
    return {};
}

base::Result<std::string> ReadAllWithinLimit(int file, std::size_t limit) {
    auto data = TRY(files::ReadUpTo(file, limit + 1));
    if (data.size() > limit)
        return base::Error(files::ErrTooLarge, fmt::format("content is too large ({} byte limit)", limit));
    return data;
}

base::Result<std::string> ReadWorkingFile(const std::string& workingDir, std::string_view path,
                                          std::size_t limit) {
    const auto opened = TRY(OpenRegularFile(workingDir, path, Reach::Workspace));
    return ReadAllWithinLimit(opened.File.Number(), limit);
}

base::Result<> WriteFileAtomic(const std::string& workingDir, std::string_view path, std::string_view content,
                               const FileThen& then) {
    const auto relative = TRY(CleanWorkspacePath(workingDir, path));
    const auto root = TRY(OpenWorkingRoot(workingDir));
    const auto old = TRY(writeTarget(root, relative, path));
    if (old) TRY(RejectNonRegularFile(path, *old));
    TRY(root.MakeFolders(std::string(files::Folder(relative))));
    return root.Replace(
        relative, old ? old->Mode : newFileMode, Root::Umask::Ignore,
        [&](int file) { return files::WriteAll(file, relative, content); },
        [&] { return then.CheckUnchanged(); });
}

}  // namespace tools
