/*
 * Takes down what stands at a path as a short text in SHA, compares it later, and keeps copies in
 * a form that text tools pass over. StateOf makes the text, and Holds makes a new one and
 * compares. HistoryOf follows a file backwards through the recorded steps and their moves.
 * WriteVeiled and ReadFrom are each other's inverse for names that end in VeiledSuffix; other
 * names are read as they are.
 */
#include "assistant/run/file_states.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <filesystem>

#include "assistant/run/checkpoint_paths.h"
#include "base/files/confined.h"
#include "base/files/files.h"
#include "base/random.h"
#include "base/text.h"

namespace assistant::checkpoint {
namespace {

constexpr std::uint64_t maxRead = 64 << 20;  // earlier versions hashed so much

bool isHash(std::string_view sha) { return sha.size() == 32; }

}  // namespace

std::string HashBytes(std::string_view bytes) { return base::Hex(base::Sha256(bytes)).substr(0, 32); }

CheckpointFile StateOf(const std::string& path, std::uint64_t most) {
    const auto info = files::LStat(path);
    // A missing path gives an empty SHA and other failures give `unknown`, so a file that can't be
    // looked at isn't taken for one that is gone.
    if (!info) return {.SHA = info.error().Is(base::ErrNotExist) ? "" : "unknown"};
    std::error_code none;
    if (info->IsFolder) {
        struct ::stat folder = {};
        (void)::lstat(path.c_str(), &folder);  // it was there just now
        return {.SHA = fmt::format("folder {}", folder.st_ino),
                .Stored = std::filesystem::is_empty(path, none) ? EmptyFolder : "",
                .Mode = info->Mode & 0777};
    }
    CheckpointFile state{.Mode = info->Mode & 0777, .Modified = info->Modified};
    if (info->IsLink) {
        const auto to = std::filesystem::read_symlink(path, none).string();
        state.SHA = HashBytes("link to " + to);
        if (text::IsUtf8(to)) state.LinkTo = to;  // JSON can't hold others
    } else if (const auto content =
                   info->Size <= most ? files::ReadRegular(path, most) : base::Error("not read")) {
        state.SHA = HashBytes(*content);
    } else {
        state.SHA = fmt::format("{} bytes of {}", info->Size, info->Modified.Text());
    }
    return state;
}

bool Holds(const std::string& path, const CheckpointFile& state) {
    // A hash in the record calls for reading up to maxRead. For a size and date `most` is 0, so a
    // large file isn't read and gets the same form of text.
    const auto now = StateOf(path, isHash(state.SHA) ? maxRead : 0);
    return now.SHA == state.SHA || (IsFolder(now) && IsFolder(state));
}

base::Time LastChange(const std::string& path) {
    struct ::stat info = {};
    if (::lstat(path.c_str(), &info) != 0) return {};
#ifdef __APPLE__
    const auto& time = info.st_ctimespec;
#else
    const auto& time = info.st_ctim;
#endif
    return base::Time::Unix(time.tv_sec, time.tv_nsec);
}

bool IsFolder(const CheckpointFile& state) { return state.SHA.starts_with("folder "); }

// An empty SHA means that nothing was there, so giving back is removing. StateOf leaves Stored
// empty for a folder with something in it, so that one can't be given back.
bool CanGiveBack(const CheckpointFile& state) {
    return state.SHA.empty() || !state.Stored.empty() || !state.LinkTo.empty();
}

std::vector<std::size_t> HistoryOf(const std::vector<CheckpointFile>& steps, std::string& path,
                                   std::size_t end) {
    std::vector<std::size_t> out;
    while (end-- > 0) {
        const auto& step = steps[end];
        if (step.MovedFrom.empty()) {
            if (step.Path == path) out.push_back(end);
        } else if (IsIn(step.Path, path)) {
            // With a move from `old` to `new`, `new/a.txt` becomes `old/a.txt` for the steps
            // further back.
            path = step.MovedFrom + path.substr(step.Path.size());
        } else if (IsIn(step.MovedFrom, path)) {
            break;  // that one has gone: what is there came later
        }
    }
    return out;
}

// Six bits in each byte. All of them are such as only continue a letter: without a beginning they are none.
base::Result<> WriteVeiled(const std::string& folder, const std::string& name, std::string_view bytes) {
    std::string out;
    out.reserve(bytes.size() * 4 / 3 + 2);
    // `A` is 0x41: its first six bits give 0x90, and the two left over, filled up with zeros, give
    // 0x90 again. `bits` may overflow, as just its lowest `count` bits are still needed.
    unsigned bits = 0, count = 0;
    for (const unsigned char byte : bytes) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 6; count -= 6) out += static_cast<char>(0x80 | (bits >> (count - 6) & 0x3f));
    }
    if (count > 0) out += static_cast<char>(0x80 | (bits << (6 - count) & 0x3f));
    return files::WriteAtomic(TRY(files::Confined(folder, name)), out, {.Mode = 0600});
}

base::Result<std::string> ReadFrom(const std::string& folder, const std::string& name) {
    auto content = TRY(files::ReadRegular(TRY(files::Confined(folder, name)), 2 * MaxCopy));
    if (!name.ends_with(VeiledSuffix)) return content;
    std::string out;
    out.reserve(content.size() * 3 / 4);
    unsigned bits = 0, count = 0;
    for (const unsigned char byte : content) {
        if ((byte & 0xc0) != 0x80) continue;
        bits = bits << 6 | (byte & 0x3f);
        if ((count += 6) < 8) continue;
        count -= 8;
        out += static_cast<char>(bits >> count);
    }
    return out;
}

}  // namespace assistant::checkpoint
