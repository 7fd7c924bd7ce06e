/*
 * Downloads a release into a folder named after its version, and later finds, judges and removes
 * what lies there. Fetch clears older downloads, writes the archive under a temporary name while
 * hashing it, stores the release's description beside it and renames the archive last, so the .zip
 * name marks a finished download. StagedUpdate reads that pair back, and VerifyDownload hashes the
 * archive again before it hands it to VerifyBundleZip. What is staged is known from the disk
 * alone, so it outlasts a restart.
 */
#include "desktop/updater/staging.h"

#include <fmt/format.h>

#include "base/descriptor.h"
#include "base/files/files.h"
#include "base/hold.h"
#include "base/log.h"
#include "base/process/console.h"
#include "desktop/updater/archive.h"
#include "desktop/updater/bundle.h"
#include "desktop/updater/digest.h"

namespace updater {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view archiveName = "KovoWenlo-darwin.zip";
constexpr std::string_view releaseName = "release.json";
// 2ll << 30 is 2,147,483,648 bytes. The ll is needed: the result doesn't fit a 32-bit int.
constexpr std::int64_t largestDownload = 2ll << 30;
constexpr auto longestSilence = 2min;  // while a download hangs, the updater does nothing else

base::Result<> compare(const std::string& got, const std::string& want) {
    if (got == want) return {};
    return base::Error(ErrChecksum, fmt::format("{}: got {}, want {}", ErrChecksum.Text, got, want));
}

// Gives the digest of what it wrote.
base::Result<std::string> receive(base::Context& ctx, net::Response& response, const std::string& path,
                                  const std::function<void(std::int64_t, std::int64_t)>& onProgress) {
    // A length that is missing or no number becomes 0. It serves the progress only; the limit
    // below counts the bytes that really arrive.
    const auto total = text::Parse<std::int64_t>(response.Headers.Get("Content-Length")).value_or(0);
    onProgress(0, total);
    // O_TRUNC starts the file afresh: a download is not resumed.
    base::Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    if (!file.IsOpen()) return base::Error::System("open " + path, errno);
    Digest digest;
    for (std::int64_t done = 0;;) {
        const auto piece = TRY(response.Read(ctx));
        if (piece.empty()) break;
        done += std::ssize(piece);
        // Tested before the piece is written, so the file can't grow past the limit.
        if (done > largestDownload) return files::ErrTooLarge;
        TRY(base::Print(file.Number(), piece));
        digest.Add(piece);
        onProgress(done, total);
    }
    // Some write errors show only on closing, so the digest is given only after that went well.
    if (!file.Close()) return base::Error::System("close " + path, errno);
    return digest.Finish();
}

base::Result<updatecheck::Release> readRelease(std::string_view folder) {
    return json::Read<updatecheck::Release>(
        TRY(files::ReadRegular(files::Join(folder, releaseName), 4u << 20)));
}

}  // namespace

// Without a cache folder the temporary folder serves, so the caller gets a path either way.
std::string CacheRoot() {
    const auto folder = UserCacheFolder();
    if (!folder)
        base::log::Warn("unable to determine user cache dir, falling back to tmpdir",
                        {{"error", folder.error()}});
    return files::Join(folder.value_or(files::TemporaryFolder()), "kovowenlo");
}

base::Result<> Fetch(base::Context& ctx, const Installation& own, const net::Client& http,
                     const updatecheck::Release& release,
                     const std::function<void(std::int64_t, std::int64_t)>& onProgress) {
    // The version becomes the name of a folder, so it is checked before a path is made of it, and
    // before the cleanup, so that a refused release leaves what is staged alone.
    if (!updatecheck::IsRelease(release.Version))
        return base::Error("not a release version: " + text::Quote(release.Version));
    const auto folder = files::Join(own.UpdatesFolder(), release.Version);
    CleanupOldDownloads(own);
    TRY(files::MakeFolders(folder), "create " + folder);

    const auto userAgent = fmt::format("kovowenlo/{} {}", own.Version, SystemDescription());
    const auto response = TRY(http.Do(
        ctx, {.Url = release.URL, .Headers = {{"User-Agent", userAgent}}, .SilenceTimeout = longestSilence}));
    // Nothing but 200 will do; otherwise the text of an error page would be saved as the archive.
    if (response->Status != 200) return base::Error(fmt::format("download answered {}", response->Status));

    const auto archive = files::Join(folder, archiveName);
    // The name ends in .partial, not .zip, so StagedArchive passes over a download that was cut
    // off.
    const auto partial = archive + ".partial";
    const base::Hold removed([&] { (void)files::Remove(partial); });  // gone already when all went well
    // The digest was taken from the pieces as they were written, so the file needn't be read again
    // here.
    TRY(compare(TRY(receive(ctx, *response, partial, onProgress)), release.SHA256));
    // Written before the rename: if the process ends between the two, a description without an
    // archive is left, which StagedArchive ignores.
    TRY(files::Write(files::Join(folder, releaseName), json::Write(release)));
    return files::Rename(partial, archive);
}

std::string StagedArchive(const Installation& own) {
    // A folder that is missing or can't be listed counts as empty, so a first run without updates
    // finds nothing and reports no error.
    const auto entriesOf = [](const std::string& folder) {
        return files::List(folder).value_or(std::vector<files::Entry>{});
    };
    std::vector<std::string> found;
    for (const auto& version : entriesOf(own.UpdatesFolder())) {
        const auto folder = files::Join(own.UpdatesFolder(), version.Name);
        for (const auto& file : entriesOf(folder))
            if (file.Name.ends_with(".zip")) found.push_back(files::Join(folder, file.Name));
    }
    if (found.size() > 1)
        base::log::Warn("multiple update downloads found, using first one",
                        {{"bundles", text::Join(found, " ")}});
    return found.empty() ? "" : found.front();
}

std::optional<Staged> StagedUpdate(const Installation& own) {
    const auto archive = StagedArchive(own);
    if (archive.empty()) return std::nullopt;
    const auto folder = files::Folder(archive);
    const auto release = readRelease(folder);
    // The description must be readable, its version newer than the running one, and the folder
    // named after it. A staged 1.3.0 is thus dropped once 1.3.0 itself is running.
    if (release && updatecheck::Newer(release->Version, own.Version) && files::Base(folder) == release->Version)
        return Staged{archive, *release};
    base::log::Info("discarding a staged update that cannot be installed",
                    {{"file", archive},
                     {"version", release ? release->Version : ""},
                     {"error", release ? "" : release.error().Text()}});
    // Clears the whole updates folder, not just the archive that was judged.
    CleanupOldDownloads(own);
    return std::nullopt;
}

base::Result<> VerifyDownload(base::Context& ctx, const Installation& own) {
    const auto staged = StagedUpdate(own);
    if (!staged) return base::Error("failed to lookup downloads");
    // Hashed again because the file may have changed on disk since Fetch compared it.
    TRY(compare(TRY(DigestOfFile(staged->Archive)), staged->Release.SHA256));
    return VerifyBundleZip(ctx, staged->Archive, staged->Release.Version, own.Bundle);
}

void CleanupOldDownloads(const Installation& own) {
    const auto entries = files::List(own.UpdatesFolder());
    // No folder means that nothing was downloaded yet, which deserves no warning.
    if (!entries && entries.error().Is(base::ErrNotExist)) return;
    if (!entries) return base::log::Warn("failed to list stage dir: " + entries.error().Text());
    for (const auto& entry : *entries) {
        const auto path = files::Join(own.UpdatesFolder(), entry.Name);
        base::log::Debug("cleaning up old download: " + path);
        // A failure is only logged, and the loop goes on to the remaining entries.
        if (auto removed = files::RemoveAll(path); !removed)
            base::log::Warn("failed to cleanup stale update download " + removed.error().Text());
    }
}

}  // namespace updater
