// The downloaded update, from its first byte until it is installed: updates/VERSION/ in the cache folder.
#pragma once
#include <functional>
#include <optional>
#include <string>

#include "internal/updatecheck/updatecheck.h"

namespace updater {

inline constexpr base::ErrorKind ErrNotVerified{"not verified"};
inline constexpr base::ErrorKind ErrChecksum{"checksum mismatch"};

std::string CacheRoot();  // "kovowenlo" in the user's cache folder

// This copy of the application, and the files that it updates itself with.
struct Installation {
    std::string Version;
    std::string Bundle;  // empty: it runs from none
    std::string Cache = CacheRoot();

    std::string UpdatesFolder() const { return Cache + "/updates"; }
    std::string BackupFolder() const { return Cache + "/backup"; }
    std::string Marker() const { return Cache + "/upgraded"; }  // there until the new version has started
};

struct Staged {
    std::string Archive;
    updatecheck::Release Release;
};

// Replaces what is staged. `onProgress` gets the bytes so far and those announced (0: none were).
base::Result<> Fetch(base::Context& ctx, const Installation& own, const net::Client& http,
                     const updatecheck::Release& release,
                     const std::function<void(std::int64_t done, std::int64_t total)>& onProgress);

std::string StagedArchive(const Installation& own);           // empty: there is none
std::optional<Staged> StagedUpdate(const Installation& own);  // discards one that can't be installed
base::Result<> VerifyDownload(base::Context& ctx, const Installation& own);
void CleanupOldDownloads(const Installation& own);

}  // namespace updater
