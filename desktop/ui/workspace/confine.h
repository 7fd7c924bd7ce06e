// From a name that the page sent, often as the model wrote it, to one file inside the workspace.
#pragma once
#include <string>
#include <vector>

#include "assistant/tools/args/root.h"
#include "desktop/ui/http/call.h"

namespace ui {

struct FileRequest {
    std::string Workspace;
    std::string Path;
    std::vector<std::string> Dirs;  // where the chat worked: they help to find a file, and widen nothing
};
constexpr auto JsonFields(const FileRequest&) {
    return json::Fields{
        json::Field("workspace", &FileRequest::Workspace),
        json::Field("path", &FileRequest::Path),
        json::Field("dirs", &FileRequest::Dirs, json::WhenSet),
    };
}
FileRequest FileRequestOf(const Call& call);  // from the query: workspace, path and every dir

// Every error below is a Refusal.
struct OpenedFile {
    base::Descriptor File;
    files::Info Info;
};
struct WorkspaceFile {
    tools::Root View;      // the only way to its content
    std::string Path;      // within the view
    std::string Absolute;  // for naming it
    std::string AsSent;    // for messages

    base::Result<OpenedFile> Open() const;  // only a regular file
};
base::Result<WorkspaceFile> ConfineToWorkspace(base::Context& ctx, const FileRequest& asked);
// The absolute path of a regular file that can be read.
base::Result<std::string> ResolveWorkspaceFile(base::Context& ctx, const FileRequest& asked);

base::Result<tools::Root> OpenWorkspace(const std::string& workspace);
base::Error NotInWorkspace(std::string_view path);

// Cleaned and counted from the workspace; none when it is spelled to lie outside. Says nothing about links.
std::optional<std::string> WithinWorkspace(const std::string& workspace, std::string_view path);

}  // namespace ui
