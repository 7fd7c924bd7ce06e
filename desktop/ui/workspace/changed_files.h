// The files that a chat's runs may have changed: those whose time lies in one of its turns.
#pragma once
#include "desktop/ui/http/call.h"
#include "desktop/ui/runs/registry.h"

namespace store {
class Store;
struct Chat;
}  // namespace store

namespace ui {

struct ChangedFile {
    std::string Path;  // counted from the workspace
    std::uint64_t Size = 0;
    base::Time Modified;
};
constexpr auto JsonFields(const ChangedFile&) {
    return json::Fields{
        json::Field("path", &ChangedFile::Path),
        json::Field("size", &ChangedFile::Size),
        json::Field("modified", &ChangedFile::Modified),
    };
}

struct ChangedFilesResponse {
    std::vector<ChangedFile> Files;  // the newest first
};
constexpr auto JsonFields(const ChangedFilesResponse&) {
    return json::Fields{json::Field("files", &ChangedFilesResponse::Files)};
}

struct ChangedFiles {
    store::Store& Store;
    const RunRegistry& Runs;

    base::Result<> AgentChangedFiles(Call& call) const;
};

struct TaskWindow {
    base::Time From, To;
    bool Holds(base::Time time) const { return From < time && time <= To; }
};
std::vector<TaskWindow> TaskWindows(const store::Chat& chat, bool running, base::Time now);

}  // namespace ui
