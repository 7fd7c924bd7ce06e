// The route that gives the page a workbook to draw. Safe to use from several threads.
#pragma once
#include <deque>
#include <mutex>

#include "desktop/ui/http/call.h"

namespace ui {

class Sheets {
public:
    base::Result<> AgentSheet(Call& call);

private:
    using Encoded = std::shared_ptr<const std::string>;
    Encoded recall(const std::string& key);
    void rememberSheetView(const std::string& key, Encoded view);

    std::mutex mutex;
    std::deque<std::pair<std::string, Encoded>> views;  // guarded by mutex; the oldest first
};

}  // namespace ui
