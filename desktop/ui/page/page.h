// Serves the built page, at every address that no other route claims.
#pragma once
#include "desktop/ui/http/call.h"
#include "desktop/ui/page/archive.h"

namespace ui {

// What the page frames may be a stranger's: it goes nowhere but to this machine's own servers, or it could
// carry off what it has read.
inline constexpr std::string_view FramePolicy =
    "frame-src http://localhost:* https://localhost:* http://127.0.0.1:* https://127.0.0.1:*";

// Safe to use from several threads.
class Page {
public:
    explicit Page(std::string_view tar) : tree(IndexArchive(tar)) {}  // `tar` must outlive it

    base::Result<> Serve(Call& call) const;

private:
    const base::Result<ArchiveFiles> tree;
};

}  // namespace ui
