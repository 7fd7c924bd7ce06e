// Which files a page may load. One in the working folder could frame, or go to, any file of this machine, and
// the agent could then read it.
#include "assistant/browser/devtools/values.h"
#include "assistant/browser/host_core.h"
#include "assistant/browser/tab/destinations.h"
#include "base/files/files.h"

namespace browser {
namespace {

using namespace devtools;

// What the person opened: the file, or what is in the folder. A page brings its pictures and styles along.
bool belongsTo(const std::string& opened, const std::string& path, bool isDocument) {
    if (files::IsInside(opened, path)) return true;
    const auto info = files::Stat(opened);
    return !isDocument && info && info->IsRegular && files::IsInside(std::string(files::Folder(opened)), path);
}

bool mayLoad(HostCore& host, Tab& tab, const std::string& path, bool isDocument) {
    std::unique_lock lock(host.Mutex);
    const auto chat = host.ChatLocked(tab.Owner());
    const auto folder = chat->WorkingFolder;
    const auto isPrivate = chat->IsPrivate;
    lock.unlock();
    if (!folder.empty() && files::IsInside(folder, path) && !(isPrivate && isPrivate(path))) return true;

    std::unique_lock tabLock(tab.Core().Mutex);
    const auto opened = tab.Core().OpenedPaths;
    tabLock.unlock();
    return std::ranges::any_of(opened, [&](const auto& each) { return belongsTo(each, path, isDocument); });
}

}  // namespace

void HostCore::JudgeFileRequest(const json::Value& request) {
    const auto link = Link();
    if (!link) return;
    const auto id = TextAt(request, "requestId");
    const auto refuse = [link = *link, id] {
        link->Send("", "Fetch.failRequest", {{"requestId", id}, {"errorReason", "AccessDenied"}});
    };
    const auto tab = TabWithFrame(TextAt(request, "frameId"));
    const auto path = FilePath(TextAt(At(request, "request"), "url"));
    if (!tab || !path) return refuse();

    // Not on the connection's thread: a disk may be slow.
    const bool isDocument = TextAt(request, "resourceType") == "Document";
    const auto started = Work.Start([=, this] {
        if (!mayLoad(*this, *tab, *path, isDocument)) return refuse();
        (*link)->Send("", "Fetch.continueRequest", {{"requestId", id}});
    });
    if (!started) refuse();
}

}  // namespace browser
