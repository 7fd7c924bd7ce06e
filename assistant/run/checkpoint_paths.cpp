#include "assistant/run/checkpoint_paths.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/files/confined.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "config/home.h"

namespace assistant::checkpoint {
namespace {

const auto storeName = files::Join(config::FolderName, "checkpoints");
constexpr std::uint64_t maxHashed = 64 << 20;

}  // namespace

base::Result<std::string> StoreOf(const std::string& workspace) {
    auto folder = TRY(files::Confined(workspace, storeName));
    if (const auto info = files::LStat(folder); info && info->IsLink) return base::Error(folder + " is a link");
    return folder;
}

std::optional<std::string> KeyOf(const std::string& workspace, const std::string& path, FinalLink link) {
    const auto whole = path.starts_with('/') ? files::Clean(path) : files::Join(workspace, path);
    const auto root = files::Resolve(workspace);
    auto real = files::Resolve(link == FinalLink::Follow ? whole : std::string(files::Folder(whole)));
    if (!root || !real) return std::nullopt;
    if (link == FinalLink::Keep) real = files::Join(*real, files::Base(whole));
    const auto prefix = *root == "/" ? *root : *root + "/";
    if (!real->starts_with(prefix)) return std::nullopt;
    auto key = real->substr(prefix.size());
    // A name that JSON can't hold would come back as another file's.
    if (key.empty() || key.starts_with("..") || key.starts_with(storeName) || !text::IsUtf8(key))
        return std::nullopt;
    return key;
}

std::optional<std::string> TargetOf(const std::string& workspace, const std::string& recorded) {
    if (recorded.starts_with('/') || recorded.contains('\0') || !KeyOf(workspace, recorded, FinalLink::Keep))
        return std::nullopt;
    return files::Join(workspace, recorded);
}

std::string ReadLink(const std::string& path) {
    std::error_code none;
    return std::filesystem::read_symlink(path, none).string();
}

std::string HashBytes(std::string_view bytes) { return base::Hex(base::Sha256(bytes)).substr(0, 32); }

std::string HashFile(const std::string& path) {
    if (const auto link = ReadLink(path); !link.empty()) return HashBytes("link to " + link);
    const auto info = files::Stat(path);
    if (info && info->IsRegular && info->Size > maxHashed)
        return HashBytes(fmt::format("{} {}", info->Size, info->Modified.Text()));
    const auto content = files::ReadRegular(path, maxHashed);
    return content ? HashBytes(*content) : "";
}

std::string FolderMark(const std::string& path) {
    struct ::stat info = {};
    if (::lstat(path.c_str(), &info) != 0 || !S_ISDIR(info.st_mode)) return "";
    return fmt::format("folder {}", info.st_ino);
}

bool ChangedSince(const CheckpointFile& file, const std::string& target) {
    if (!files::LStat(target)) return false;
    return file.AfterSHA.empty() || HashFile(target) != file.AfterSHA;
}

std::string Inverted(std::string bytes) {
    for (auto& byte : bytes) byte = static_cast<char>(~byte);
    return bytes;
}

base::Result<std::string> ReadFrom(const std::string& folder, std::string_view name, std::uint64_t limit) {
    return files::ReadRegular(TRY(files::Confined(folder, std::string(name))), limit);
}

bool IsIn(std::string_view folder, std::string_view path) {
    return !folder.empty() && path.starts_with(folder) &&
           (path.size() == folder.size() || path[folder.size()] == '/');
}

void WarnIfFailed(const base::Result<>& done, std::string_view path) {
    if (!done) base::log::Warn("checkpoint failed", {{"path", path}, {"error", done.error().Text()}});
}

std::string MissingFolder(const std::string& workspace, const std::string& key) {
    std::string missing;
    for (std::string folder(files::Folder(key));
         folder != "." && !files::Exists(files::Join(workspace, folder)); folder = files::Folder(folder))
        missing = folder;
    return missing;
}

}  // namespace assistant::checkpoint
