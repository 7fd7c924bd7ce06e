// Serves the built page, at every address that no other route claims.
#pragma once
#include "desktop/ui/http/call.h"
#include "desktop/ui/page/archive.h"

namespace ui {

// Safe to use from several threads.
class Page {
public:
    explicit Page(std::string_view tar) : tree(IndexArchive(tar)) {}  // `tar` must outlive it

    base::Result<> Serve(Call& call) const;

private:
    const base::Result<ArchiveFiles> tree;
};

}  // namespace ui
