#include "desktop/ui/workspace/walk.h"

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

    void Enter(const std::string& folder, int level) {
        const auto entries = files::ListAtMost(files::Join(Top, folder));
        if (!entries) return;
        for (const auto& entry : *entries) {
            if (Met >= Limits.Files || Ctx.Cancelled()) return;
            const auto path = files::Join(folder, entry.Name);
            if (!entry.IsFolder) {
                Met++;
                if (const auto info = files::LStat(files::Join(Top, path))) Visit(path, *info);
            } else if (level < Limits.Levels && !entry.Name.starts_with('.') &&
                       !text::IsOneOf(entry.Name, skipped)) {
                Enter(path, level + 1);
            }
        }
    }
};

}  // namespace

std::size_t WalkFiles(base::Context& ctx, const std::string& folder, WalkLimits limits,
                      const FileVisitor& visit) {
    walk all{ctx, folder, limits, visit};
    all.Enter(".", 1);
    return all.Met;
}

}  // namespace ui
