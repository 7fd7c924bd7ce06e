#include "desktop/dialog/dialog.h"

#include "base/queue.h"
#include "desktop/dialog/chooser.h"
#include "desktop/native/native.h"

namespace dialog {
namespace {

constexpr std::size_t longestPath = 1023;
constexpr std::size_t mostBytes = 32'767;  // of all paths, with one more for each

base::Result<std::vector<std::string>> checked(std::vector<std::string> paths) {
    if (paths.empty()) return ErrCancelled;
    std::size_t bytes = 0;
    for (const auto& path : paths) {
        bytes += path.size() + 1;
        if (path.empty() || path.size() > longestPath || bytes > mostBytes) return ErrNoPath;
    }
    return paths;
}

}  // namespace

base::Result<std::vector<std::string>> Choose(base::Context& ctx, const Request& request) {
    // Shared with the main thread, which may get to them after we have given up.
    const auto answers = std::make_shared<base::Queue<std::vector<std::string>>>(1);
    // Ended by the main thread alone: once the loop is over, not at all.
    auto* open = new base::Hold;
    native::Dispatch(
        [=] { *open = openChooser(request, [answers](auto paths) { answers->TryPush(std::move(paths)); }); });
    auto paths = answers->Pop(ctx);
    native::Dispatch([open] { delete open; });
    return checked(TRY(std::move(paths)));
}

}  // namespace dialog
