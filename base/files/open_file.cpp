/*
 * Reads and writes whole pieces on open descriptors, going on after short transfers and
 * interrupted calls, and creates temporary files.
 */
#include "base/files/open_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

namespace base::files {

// The buffer doubles as it fills: for a `size` of 100000 it goes 16384, 32768, 65536, 100000. A
// short read fills the rest of the present buffer first. What was read before an error is lost.
Result<std::string> ReadUpTo(int file, std::size_t size, const std::string& path) {
    constexpr std::size_t firstPiece = 16384;  // `size` may be a limit far beyond the file
    std::string data;
    std::size_t got = 0;
    while (got < size) {
        if (got == data.size()) data.resize(std::min(size, std::max(got * 2, firstPiece)));
        const auto count = ::read(file, data.data() + got, data.size() - got);
        if (count == 0) break;
        if (count > 0)
            got += static_cast<std::size_t>(count);
        else if (const int error = errno; error != EINTR)
            return Error::System(path.empty() ? "read" : "read " + path, error);
    }
    data.resize(got);
    return data;
}

Result<> WriteAll(int file, const std::string& path, std::string_view data) {
    while (!data.empty()) {
        const auto written = ::write(file, data.data(), data.size());
        if (written < 0 && errno == EINTR) continue;
        // What went out before the error stays in the file.
        if (written < 0) return Error::System("write " + path, errno);
        data.remove_prefix(static_cast<std::size_t>(written));
    }
    return {};
}

Result<TemporaryFile> MakeTemporaryFile(std::string_view prefix, std::string_view suffix) {
    // mkostemps puts the chosen name over the six X in this very string, so `path` names the real
    // file afterwards.
    auto path = TRY(Absolute(Join(TemporaryFolder(), fmt::format("{}XXXXXX{}", prefix, suffix))));
    const int file = ::mkostemps(path.data(), static_cast<int>(suffix.size()), O_CLOEXEC);
    if (file < 0) return Error::System("create " + path, errno);
    return TemporaryFile{std::move(path), Descriptor(file)};
}

}  // namespace base::files
