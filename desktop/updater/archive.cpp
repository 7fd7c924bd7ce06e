/*
 * Unpacks an update's ZIP file into a bundle folder, and tries one out before it is installed.
 * Unpack opens the archive and hands it to an unpacker, which turns entry names into paths in the
 * bundle, writes folders and files in the archive's order and makes the symbolic links at the end.
 * VerifyBundleZip unpacks into a temporary folder, checks the signature and then the version
 * there, and removes the folder again.
 */
#include "desktop/updater/archive.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <zip.h>

#include <algorithm>

#include "base/descriptor.h"
#include "base/files/files.h"
#include "base/hold.h"
#include "base/log.h"
#include "base/process/console.h"
#include "desktop/updater/bundle.h"

namespace updater {
namespace {

// 4 GiB, counted over the unpacked bytes of the whole archive and not for each file.
constexpr std::uint64_t largestBundle = 4ull << 30;
constexpr zip_int64_t mostEntries = 100'000;
constexpr std::size_t longestTarget = 4096;

struct entry {
    zip_uint64_t Index = 0;
    std::string Name;  // as the archive has it
    std::string Path;  // where it goes
};

// What follows KovoWenlo.app in the cleaned name; none when the name leads anywhere else.
std::optional<std::string> insideBundle(std::string_view name) {
    // The added slash lets the bundle's own name match, but not a longer name that begins with it:
    // "KovoWenlo.app/a" gives "/a/", while "KovoWenlo.apple/a" gives none. Cleaning comes first,
    // so "KovoWenlo.app/../x" has become "x" and gives none either.
    const auto cleaned = files::Clean(name) + "/";
    if (!cleaned.starts_with(std::string(BundleName) + "/")) return std::nullopt;
    return cleaned.substr(BundleName.size());
}

base::Result<> makeFolder(const std::string& path) {
    TRY(files::MakeFolders(path), "failed to mkdir " + path);
    return {};
}

class unpacker {
public:
    // Only borrows the context and the archive: both must outlive the unpacker. The bundle path
    // must be a cleaned one, since paths are compared with it as text.
    unpacker(base::Context& ctx, zip_t* zip, std::string bundle)
        : ctx(ctx), zip(zip), bundle(std::move(bundle)) {}

    base::Result<> Run() {
        const auto count = zip_get_num_entries(zip, 0);
        if (count > mostEntries) return base::Error("bundle contains too many files");
        std::vector<entry> links;
        // The count is signed and the index is not; cmp_less compares their values, so a negative
        // count gives no pass at all.
        for (zip_uint64_t index = 0; std::cmp_less(index, count); index++) {
            const auto next = TRY(entryAt(index));
            if (next.Name.ends_with('/'))
                TRY(makeFolder(next.Path));
            else if (isLink(index))
                links.push_back(next);
            else
                TRY(extractFile(next));
        }
        // Last, so that nothing is written through one.
        for (const auto& link : links) TRY(makeLink(link));
        return {};
    }

private:
    base::Result<entry> entryAt(zip_uint64_t index) const {
        // The name's bytes as they are stored, without a conversion of their encoding.
        const char* name = zip_get_name(zip, index, ZIP_FL_ENC_RAW);
        if (!name) return base::Error(zip_strerror(zip));
        const auto inside = insideBundle(name);
        if (!inside) return base::Error(fmt::format("bundle contains invalid path: {}", name));
        return entry{index, name, files::Join(bundle, *inside)};
    }

    // Unix systems keep a file's mode in the upper 16 bits of the external attributes. Elsewhere
    // those bits mean something else, so an entry from another system is written as a plain file.
    bool isLink(zip_uint64_t index) const {
        zip_uint8_t system = 0;
        zip_uint32_t attributes = 0;
        zip_file_get_external_attributes(zip, index, 0, &system, &attributes);
        return (system == ZIP_OPSYS_UNIX || system == ZIP_OPSYS_OS_X) && S_ISLNK(attributes >> 16);
    }

    // Hands the entry's content to `take` in pieces of at most 64 KiB, and stops at the first
    // error that `take` gives.
    base::Result<> read(const entry& from, const std::function<base::Result<>(std::string_view)>& take) {
        const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> file(zip_fopen_index(zip, from.Index, 0),
                                                                      zip_fclose);
        if (!file)
            return base::Error(fmt::format("failed to open bundle file {}: {}", from.Name, zip_strerror(zip)));
        const auto step = "failed to open extract file " + from.Path;
        char buffer[64 << 10];
        // zip_fread gives 0 at the end and a negative number on failure, so the failure is dealt
        // with inside the loop, before the count is cast to an unsigned type.
        while (const auto count = zip_fread(file.get(), buffer, sizeof buffer)) {
            TRY(ctx.Check());
            if (count < 0) return base::Error(zip_file_strerror(file.get())).Wrap(step);
            // Adds up what really came out, not the size that the archive states for the entry.
            unpacked += static_cast<std::uint64_t>(count);
            if (unpacked > largestBundle) return base::Error("the bundle is too large").Wrap(step);
            TRY(take({buffer, static_cast<std::size_t>(count)}), step);
        }
        return {};
    }

    base::Result<> extractFile(const entry& file) {
        // An archive may hold a file without an entry for its folder, or with that entry further
        // on.
        TRY(makeFolder(std::string(files::Folder(file.Path))));
        // The modes in the archive are not used: each file may be executed, as the bundle's
        // programs must be. When a name comes twice, the later entry replaces the earlier.
        const base::Descriptor out(::open(file.Path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0755));
        if (!out.IsOpen()) return base::Error::System("failed to open output file " + file.Path, errno);
        TRY(read(file, [&](std::string_view piece) { return base::Print(out.Number(), piece); }));
        // Or a power cut could leave an installed bundle of empty files.
        if (::fsync(out.Number()) != 0)
            return base::Error::System("failed to open extract file " + file.Path, errno);
        return {};
    }

    base::Result<> makeLink(const entry& link) {
        std::string target;
        // A link's content is its target. The length is checked after each piece, so the text
        // grows past the limit by one piece at most.
        TRY(read(link, [&](std::string_view piece) -> base::Result<> {
            if (target.append(piece).size() > longestTarget) return files::ErrTooLarge;
            return {};
        }));
        if (target.empty()) return base::Error("bundle contains empty symlink " + link.Name);
        if (target.starts_with('/'))
            return base::Error(fmt::format("bundle contains absolute symlink {} -> {}", link.Name, target));
        if (!staysInside(link, target))
            return base::Error(fmt::format("bundle contains invalid symlink {} -> {}", link.Name, target));
        // The target alone does not tell where the link itself would land. One in the bundle's own
        // place would replace the bundle, and one below an earlier link would be made wherever
        // that leads. This must come before makeFolder, which could already follow such a link.
        if (link.Path == bundle || isBelowLink(link.Path))
            return base::Error("bundle contains invalid path: " + link.Name);
        TRY(makeFolder(std::string(files::Folder(link.Path))));
        if (::symlink(target.c_str(), link.Path.c_str()) != 0)
            return base::Error::System("symlink " + link.Path, errno);
        return {};
    }

    // Only leading steps may climb: after a name, which may be another link, the text does not tell where to.
    static bool staysInside(const entry& link, std::string_view target) {
        // For "KovoWenlo.app/d/a" there are two slashes, so the depth is 1: "../x" brings it to 0
        // and stays, "../.." brings it to -1 and is refused.
        auto depth = std::ranges::count(files::Clean(link.Name), '/') - 1;  // of its folder in the bundle
        bool named = false;
        for (const auto step : text::Split(target, "/")) {
            if (step == ".." && (named || --depth < 0)) return false;
            if (step != ".." && step != "." && !step.empty()) named = true;
        }
        // symlink() takes a C string and would stop at a zero byte, so the link made would differ
        // from the text checked here.
        return !target.contains('\0');
    }

    // Climbs from the path's folder up to the bundle, which is not looked at itself. Finds the
    // links that makeLink has made before this one.
    bool isBelowLink(std::string_view path) const {
        for (path = files::Folder(path); path.size() > bundle.size(); path = files::Folder(path))
            if (const auto info = files::LStat(std::string(path)); info && info->IsLink) return true;
        return false;
    }

    base::Context& ctx;
    zip_t* const zip;
    const std::string bundle;
    std::uint64_t unpacked = 0;
};

}  // namespace

base::Result<> Unpack(base::Context& ctx, const std::string& archive, const std::string& bundle) {
    int code = 0;
    const std::unique_ptr<zip_t, decltype(&zip_discard)> zip(zip_open(archive.c_str(), ZIP_RDONLY, &code),
                                                             zip_discard);
    // Cleaned, as the unpacker compares paths as text and by their length.
    if (zip) return unpacker(ctx, zip.get(), files::Clean(bundle)).Run();
    zip_error_t why;
    zip_error_init_with_code(&why, code);
    // The message belongs to `why`, so it is freed only after the returned error has been
    // formatted from it.
    const base::Hold freed([&] { zip_error_fini(&why); });
    return base::Error(fmt::format("unable to open upgrade bundle {}: {}", archive, zip_error_strerror(&why)));
}

base::Result<> VerifyBundleZip(base::Context& ctx, const std::string& archive, const std::string& version,
                               const std::string& running) {
    base::log::Debug("verifying update", {{"bundle", archive}});
    const auto trial = TRY(files::MakeTemporaryFolder("kovowenlo_update_verify*"));
    // Set before the first step that can fail, so that each return below removes the folder.
    const base::Hold removed([&] { (void)files::RemoveAll(trial); });  // the system clears that folder too
    const auto bundle = files::Join(trial, BundleName);
    TRY(Unpack(ctx, archive, bundle));
    TRY(VerifyExtractedBundle(bundle, running), "signature verification failed");
    // Read only after the signature has passed. A version that can't be read is empty, and so
    // differs from any that the update names.
    if (const auto found = BundleShortVersion(bundle); !version.empty() && found != version)
        return base::Error(
            fmt::format("signature verification failed: the bundle is version {}, the update said {}",
                        text::Quote(found), text::Quote(version)));
    return {};
}

}  // namespace updater
