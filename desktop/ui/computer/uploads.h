// Files for a page's file chooser, from a panel that can't name them by their paths.
#pragma once
#include "base/threads.h"
#include "desktop/ui/http/call.h"

namespace ui {

inline constexpr std::size_t LargestUpload = 512u << 20;

// Keeps them in the temporary folder for an hour, or until its own end. Safe to use from several threads.
class Uploads {
public:
    ~Uploads() { life.Cancel(); }

    base::Result<> BrowserUploadRoute(Call& call);

private:
    base::Context life;
    base::Threads removals;
};

}  // namespace ui
