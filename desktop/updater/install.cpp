/*
 * Puts the staged update in the place of the running bundle, and clears up afterwards. DoUpgrade
 * refuses while an earlier backup remains; otherwise swapBundle unpacks the new bundle beside the
 * old, exchanges the two and moves the old one to a backup place. If permission is lacking, an
 * interactive request may have the owner changed and the swap made again. The backup then stays
 * until DoPostUpgradeCleanup or RemoveLeftovers deletes it.
 */
#include "desktop/updater/install.h"

#include <fmt/format.h>
#include <pwd.h>
#include <unistd.h>

#include "base/files/files.h"
#include "base/hold.h"
#include "base/log.h"
#include "base/text.h"
#include "desktop/updater/archive.h"
#include "desktop/updater/bundle.h"

namespace updater {
namespace {

// For "/Applications/KovoWenlo.app" and "new" this is "/Applications/.KovoWenlo.app.new". In the
// same folder, a rename does not have to cross file systems.
std::string beside(const Installation& own, std::string_view role) {
    return files::Join(files::Folder(own.Bundle), fmt::format(".{}.{}", files::Base(own.Bundle), role));
}

// The second is for a cache folder on another file system.
std::array<std::string, 2> backupPlaces(const Installation& own) {
    return {files::Join(own.BackupFolder(), BundleName), beside(own, "backup")};
}

// The first place that takes the rename is enough. If neither does, the old bundle keeps the name
// that swapBundle removes at its end.
void keepAsBackup(const Installation& own, const std::string& old) {
    for (const auto& place : backupPlaces(own)) {
        base::log::Debug("temporarily staging old version", {{"staging", place}});
        if (files::Rename(old, place)) return;
    }
}

base::Result<> swapBundle(base::Context& ctx, const Installation& own, const std::string& archive) {
    const auto fresh = beside(own, "new");
    // Unpacking over the remains of a killed run would mix its files with the new ones.
    TRY(files::RemoveAll(fresh));
    const base::Hold removed([&] { (void)files::RemoveAll(fresh); });  // else at the next start
    TRY(Unpack(ctx, archive, fresh));
    // Until here the running bundle is untouched, so a failure above leaves it as it was. From
    // here on `fresh` names the old bundle, which is why that is what becomes the backup.
    TRY(Exchange(fresh, own.Bundle));
    keepAsBackup(own, fresh);
    return {};
}

base::Result<> swapWithRights(base::Context& ctx, const Installation& own, const std::string& archive) {
    const auto* user = ::getpwuid(::getuid());
    if (!user) return base::Error(fmt::format("unknown user {}", ::getuid()));
    if (auto changed = ChownWithAuthorization(ctx, user->pw_name); !changed) {
        base::log::Info(
            fmt::format("Failed to update ownership of {}: {}", SystemWidePath, changed.error().Text()));
        return base::Error("unable to change permissions to complete upgrade");
    }
    // Starts over from the archive, since the first attempt has removed what it unpacked.
    TRY(swapBundle(ctx, own, archive), "unable to perform upgrade - failed to stage old version");
    return {};
}

// The new bundle is already in place by now, so a failure is logged and does not undo or fail the
// upgrade.
void writeUpgradeMarker(const Installation& own, bool show) {
    if (auto written = files::WriteAtomic(own.Marker(), show ? "show" : ""); !written)
        base::log::Warn("unable to create marker file", {{"file", own.Marker()}, {"error", written.error()}});
}

}  // namespace

base::Result<> DoUpgrade(base::Context& ctx, const Installation& own, RestartRequest request) {
    const auto archive = StagedArchive(own);
    if (archive.empty()) return base::Error("failed to lookup downloads");
    base::log::Info("starting upgrade", {{"app", own.Bundle}, {"update", archive}, {"pid", ::getpid()}});
    for (const auto& backup : backupPlaces(own)) {
        // A folder without Contents does not count as a backup.
        if (!files::Exists(backup + "/Contents")) continue;
        base::log::Error("prior upgrade failed", {{"backup", backup + "/Contents"}});
        return base::Error("prior upgrade failed - please upgrade manually by installing the bundle");
    }
    TRY(files::MakeFolders(own.BackupFolder()), "unable to create backup dir " + own.BackupFolder());

    if (const auto swapped = swapBundle(ctx, own, archive); !swapped) {
        const auto& why = swapped.error();
        // Only a lack of permission can be helped by an administrator; any other failure ends the
        // upgrade here.
        if (!why.Is(base::ErrPermission)) return why;
        // The kind lets a caller recognise this case and ask again with Interactive set.
        if (!request.Interactive)
            return why.Wrap("unable to upgrade in non-interactive mode with permission problems")
                .Wrap(ErrNeedsPermission.Text)
                .WithKind(ErrNeedsPermission);
        base::log::Warn("unable to backup old version due to permission problems, changing ownership",
                        {{"error", why}});
        TRY(swapWithRights(ctx, own, archive));
    }
    writeUpgradeMarker(own, request.ShowWindow);
    CleanupOldDownloads(own);
    return {};
}

base::Result<> DoUpgradeAtStartup(base::Context& ctx, const Installation& own) {
    const auto archive = StagedArchive(own);
    if (archive.empty()) return base::Error("failed to lookup downloads");
    if (own.Bundle.empty()) return base::Error("unable to upgrade at startup, app in development mode");
    if (const auto verified = VerifyDownload(ctx, own); !verified) {
        // A cancelled check says nothing about the archive, so it returns before the download is
        // thrown away.
        TRY(ctx.Check());  // no fault of the download
        CleanupOldDownloads(own);
        base::log::Warn("verification failure", {{"bundle", archive}, {"error", verified.error()}});
        return verified.error().Wrap("staged update verification failed");
    }
    base::log::Info("performing update at startup", {{"bundle", archive}});
    // The empty request is not interactive: at startup no administrator is asked, and no window is
    // requested.
    return DoUpgrade(ctx, own, {});
}

bool UpgradeShowsWindow(const Installation& own) {
    const auto marker = files::ReadRegular(own.Marker(), 1024);
    return marker && text::Trim(*marker) == "show";
}

base::Result<> DoPostUpgradeCleanup(const Installation& own) {
    base::log::Debug("post upgrade cleanup", {{"backup", own.BackupFolder()}});
    TRY(files::RemoveAll(own.BackupFolder()));
    if (!own.Bundle.empty()) TRY(files::RemoveAll(beside(own, "backup")));
    base::log::Debug("post upgrade cleanup", {{"old", own.Marker()}});
    // The marker goes last, so it is still there when removing a backup has failed.
    return files::Remove(own.Marker());
}

void RemoveLeftovers(const Installation& own) {
    if (own.Bundle.empty()) return;
    const auto remove = [](const std::string& path) {
        if (auto removed = files::RemoveAll(path); !removed)
            base::log::Warn("failed to remove partial upgrade", {{"path", path}, {"error", removed.error()}});
    };
    // Under this name lies either a half unpacked update or, after a kill just behind the
    // exchange, the old bundle. Neither is needed.
    remove(beside(own, "new"));
    for (const auto& backup : backupPlaces(own)) {
        if (!files::Exists(backup)) continue;
        // One without a version is itself half removed.
        const auto version = BundleShortVersion(backup);
        // With 1.1.0 running, a backup of 1.0.0 is outdated.
        const bool outdated = version.empty() || updatecheck::Newer(own.Version, version);
        // The bundle is checked against itself, so that a backup is deleted only while the
        // installed bundle is whole.
        if (outdated && VerifyExtractedBundle(own.Bundle, own.Bundle)) remove(backup);
    }
}

}  // namespace updater
