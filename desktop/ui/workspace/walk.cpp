/*
 * Visits the files below a folder level by level, within a limit on files and one on levels.
 * WalkFiles starts Enter at "." on level 1; Enter lists the folders of its level, visits their
 * files, gathers the subfolders and calls itself with those. The count in Met is shared by the
 * levels, so that the file limit holds for the whole walk.
 */
#include "desktop/ui/workspace/walk.h"

#include <algorithm>

#include "base/files/folders.h"
#include "base/text.h"

namespace ui {
namespace {

constexpr std::string_view skipped[] = {"node_modules", "vendor",  "__pycache__", "venv",
                                        "target",       "Library", "Applications"};

struct walk {
    base::Context& Ctx;
    const std::string& Top;
    WalkLimits Limits;
    const FileVisitor& Visit;
    std::size_t Met = 0;

    struct listed {
        std::string Folder;
        std::vector<files::Entry> Entries;
    };

    // The small folders of a level come first: one that a program has filled must not hide the others.
    void Enter(const std::vector<std::string>& folders, int level) {
        // The sort needs the sizes, so a level is listed in full before a file of it is visited.
        // With 10 files allowed and folders of 500 and 3 files, the 3 come first and 7 of the 500
        // follow.
        std::vector<listed> all;
        for (const auto& folder : folders) {
            if (Ctx.Cancelled()) return;
            if (auto entries = files::ListAtMost(files::Join(Top, folder)))
                all.push_back({folder, *std::move(entries)});
        }
        std::ranges::stable_sort(all, {}, [](const listed& each) { return each.Entries.size(); });

        std::vector<std::string> below;
        for (const auto& [folder, entries] : all) {
            for (const auto& entry : entries) {
                if (Met >= Limits.Files || Ctx.Cancelled()) return;
                const auto path = files::Join(folder, entry.Name);
                if (!entry.IsFolder) {
                    // Counted before LStat, so a file that has vanished since the listing still
                    // uses up the limit.
                    Met++;
                    if (const auto info = files::LStat(files::Join(Top, path))) Visit(path, *info);
                } else if (!entry.Name.starts_with('.') && !text::IsOneOf(entry.Name, skipped)) {
                    below.push_back(path);
                }
            }
        }
        if (level < Limits.Levels && !below.empty()) Enter(below, level + 1);
    }
};

}  // namespace

std::size_t WalkFiles(base::Context& ctx, const std::string& folder, WalkLimits limits,
                      const FileVisitor& visit) {
    walk all{ctx, folder, limits, visit};
    all.Enter({"."}, 1);
    return all.Met;
}

}  // namespace ui
