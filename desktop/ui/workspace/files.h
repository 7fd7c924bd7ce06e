// The files of the folder that a chat works in, as the window shows them. Nothing outside it can be reached.
#pragma once
#include "desktop/ui/workspace/confine.h"

namespace ui {

struct WorkspaceFolderResponse {
    std::string Workspace;
};
constexpr auto JsonFields(const WorkspaceFolderResponse&) {
    return json::Fields{json::Field("workspace", &WorkspaceFolderResponse::Workspace)};
}

struct AgentFilesEntry {
    std::string Name;
    bool Dir = false;
    std::uint64_t Size = 0;
};
constexpr auto JsonFields(const AgentFilesEntry&) {
    return json::Fields{
        json::Field("name", &AgentFilesEntry::Name),
        json::Field("dir", &AgentFilesEntry::Dir, json::WhenSet),
        json::Field("size", &AgentFilesEntry::Size, json::WhenSet),
    };
}

struct AgentFilesResponse {
    std::string Dir;
    std::vector<AgentFilesEntry> Entries;
    bool Truncated = false;
};
constexpr auto JsonFields(const AgentFilesResponse&) {
    return json::Fields{
        json::Field("dir", &AgentFilesResponse::Dir),
        json::Field("entries", &AgentFilesResponse::Entries),
        json::Field("truncated", &AgentFilesResponse::Truncated),
    };
}

struct FileOpenedResponse {
    bool Opened = true;
};
constexpr auto JsonFields(const FileOpenedResponse&) {
    return json::Fields{json::Field("opened", &FileOpenedResponse::Opened)};
}

base::Result<> AgentWorkspace(Call& call);  // the folder that a chat has unless the person picks one
base::Result<> AgentFiles(Call& call);
base::Result<> AgentFile(Call& call);
base::Result<> AgentFileOpen(Call& call);  // in its own application

}  // namespace ui
