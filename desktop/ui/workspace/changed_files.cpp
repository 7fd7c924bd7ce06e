/*
 * Lists the files in a chat's folders whose modification time falls into one of its turns.
 * TaskWindows turns the message times into spans, walkChanged walks the folders and keeps what a
 * span holds, and the route joins the two. Time alone decides, so a file that something else wrote
 * during a turn is listed too.
 */
#include "desktop/ui/workspace/changed_files.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "desktop/store/store.h"
#include "desktop/ui/http/whole_seconds.h"
#include "desktop/ui/workspace/confine.h"
#include "desktop/ui/workspace/walk.h"

namespace ui {
namespace {

constexpr std::chrono::seconds afterTurn{120};  // what a turn has started may still be writing
// For all roots together, not for each one. When it runs out, what was found so far is the answer.
constexpr std::chrono::milliseconds timeToLook{400};
constexpr WalkLimits eachRoot{.Files = 5000, .Levels = 5};
constexpr std::size_t mostFiles = 5000;

// Blank folders and those outside the workspace are dropped. If none is left, the whole workspace
// is searched.
std::vector<std::string> rootsOf(const FileRequest& asked) {
    std::vector<std::string> roots;
    for (const auto& given : asked.Dirs) {
        const auto root = WithinWorkspace(asked.Workspace, text::Trim(given));
        if (root && !text::Trim(given).empty()) roots.push_back(*root);
    }
    if (roots.empty()) roots.emplace_back(".");
    return roots;
}

std::vector<ChangedFile> walkChanged(base::Context& ctx, const tools::Root& view, const FileRequest& asked,
                                     const std::vector<TaskWindow>& windows) {
    std::vector<ChangedFile> changed;
    std::set<std::string> seen;
    const auto consider = [&](const std::string& path, const files::Info& info) {
        if (files::Base(path).starts_with('.')) return;
        if (std::ranges::none_of(windows, [&](const auto& each) { return each.Holds(info.Modified); })) return;
        // Roots may overlap, as "src" and "src/ui" do, so a path is taken only the first time.
        if (seen.insert(path).second) changed.push_back({path, info.Size, WholeSeconds(info.Modified)});
    };

    base::Context limited(ctx, timeToLook);
    for (const auto& root : rootsOf(asked)) {
        if (limited.Cancelled()) break;
        const auto top = view.Stat(root);
        if (!top) continue;
        // A folder named by the chat may in fact be a file, which is then judged itself.
        if (!top->IsFolder) consider(root, *top);
        WalkFiles(limited, files::Join(asked.Workspace, root), eachRoot,
                  [&](const auto& path, const auto& info) { consider(files::Join(root, path), info); });
    }
    // Sorted before it is cut, so that the oldest files are the ones to go.
    std::ranges::stable_sort(changed, std::greater(), &ChangedFile::Modified);
    if (changed.size() > mostFiles) changed.resize(mostFiles);
    return changed;
}

}  // namespace

// Each user message opens a window and later messages stretch it. Asked at 10:00 and answered at
// 10:01 with a last update at 10:05, it runs from 10:00 to 10:07 with afterTurn. Messages without
// a time are skipped.
std::vector<TaskWindow> TaskWindows(const store::Chat& chat, bool running, base::Time now) {
    std::vector<TaskWindow> windows;
    for (const auto& message : chat.Messages) {
        if (message.CreatedAt.IsZero()) continue;
        if (message.Role == "user" || windows.empty()) windows.push_back({message.CreatedAt});
        windows.back().To = std::max({windows.back().To, message.CreatedAt, message.UpdatedAt});
    }
    if (!chat.CreatedAt.IsZero()) {
        // A run whose chat has no dated message yet still gets a window, from the chat's creation
        // until now.
        if (windows.empty() && running) windows.push_back({chat.CreatedAt, now});
        if (!windows.empty()) windows.front().From = std::min(windows.front().From, chat.CreatedAt);
    }
    for (auto& window : windows) window.To = window.To + afterTurn;
    if (running && !windows.empty()) windows.back().To = std::max(windows.back().To, now);
    return windows;
}

base::Result<> ChangedFiles::AgentChangedFiles(Call& call) const {
    const auto asked = FileRequestOf(call);
    const auto chatID = call.TrimmedQuery("chatId");
    if (asked.Workspace.empty() || chatID.empty()) return Refusal(400, "workspace and chatId are required");
    const auto view = TRY(OpenWorkspace(asked.Workspace));

    ChangedFilesResponse answer;
    // An unknown chat, or one without windows, gets an empty list and not an error.
    if (const auto chat = Store.ChatWithOptions(chatID, store::Attachments::NamesOnly)) {
        const auto windows = TaskWindows(*chat, Runs.Running(chatID), base::Time::Now());
        if (!windows.empty()) answer.Files = walkChanged(call.Ctx, view, asked, windows);
    }
    call.Writer.Headers().Set("Cache-Control", "no-store");
    return call.Answer(answer);
}

}  // namespace ui
