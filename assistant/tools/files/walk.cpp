#include "assistant/tools/files/walk.h"

#include <fcntl.h>
#include <unistd.h>

#include "assistant/tools/args/workspace.h"
#include "assistant/undo_folder.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::string_view skippedFolders[] = {
    ".git",   ".hg",         ".svn",        "node_modules",  "vendor", ".venv",
    "venv",   "__pycache__", ".mypy_cache", ".pytest_cache", "build",  "dist",
    "target", ".next",       ".cache",      ".gradle",       ".idea",
};
constexpr int maxDepth = 200;  // each level keeps a folder open

bool isSkipped(std::string_view parent, std::string_view name) {
    // The copies kept for undoing hold what the files no longer say.
    return text::IsOneOf(name, skippedFolders) || assistant::IsUndoFolder(files::Join(parent, name));
}

struct walkRoot {
    Root Handle;
    std::string Start;   // inside the handle
    std::string Prefix;  // of shown paths
};

// It may be a single file: the model is told to search the one in which a long output was saved.
base::Result<walkRoot> openOutside(const std::string& real) {
    const auto info = files::Stat(real);
    const bool isFile = info && !info->IsFolder;
    const std::string folder(isFile ? files::Folder(real) : real), start(isFile ? files::Base(real) : ".");
    return walkRoot{TRY(Root::Open(folder)), start, folder == "/" ? folder : folder + "/"};
}

base::Result<walkRoot> openWalkRoot(const std::string& workingDir, std::string_view folder) {
    folder = text::Trim(folder);
    std::string start = files::Clean(folder);
    if (folder.starts_with('/')) {
        const auto real = TRY(CanonicalPath(folder));
        const auto inside = RelativeIfInside(TRY(WorkingDirAbs(workingDir)), real);
        if (!inside) return openOutside(real);
        start = *inside;
    } else if (start != ".") {
        start = TRY(CleanWorkspacePath("", folder));
    }
    return walkRoot{TRY(OpenWorkingRoot(workingDir)), start, ""};
}

struct walker {
    base::Context& Ctx;
    const std::string& Prefix;
    const std::function<WalkStep(const WalkEntry&)>& Visit;
    std::vector<std::string>& PassedOver;

    // False when the walk is over.
    bool Through(int folder, const std::vector<files::Entry>& entries, const std::string& path,
                 int depth) const {
        for (const auto& entry : entries) {
            if (Ctx.Cancelled()) return false;
            const auto ownPath = path == "." ? entry.Name : path + "/" + entry.Name;
            // So the guides of some libraries call a virtual environment.
            const bool isVenv = entry.Name == ".env" && ::faccessat(folder, ".env/pyvenv.cfg", F_OK, 0) == 0;
            if (entry.IsFolder && (isVenv || isSkipped(path, entry.Name))) {
                PassedOver.push_back(Prefix + ownPath);
                continue;
            }
            const auto step = Visit({folder, entry, ownPath, Prefix + ownPath});
            if (step == WalkStep::Stop) return false;
            if (step != WalkStep::Enter || !entry.IsFolder || depth == maxDepth) continue;

            const base::Descriptor inner(
                ::openat(folder, entry.Name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
            const auto inside = ListAt(inner.Number());
            if (inside && !Through(inner.Number(), *inside, ownPath, depth + 1)) return false;
        }
        return true;
    }
};

}  // namespace

base::Result<std::vector<std::string>> Walk(base::Context& ctx, const std::string& workingDir,
                                            std::string_view start, WalkStart kind,
                                            const std::function<WalkStep(const WalkEntry&)>& visit) {
    const auto root = TRY(openWalkRoot(workingDir, start));
    std::vector<std::string> passedOver;
    const walker walk{ctx, root.Prefix, visit, passedOver};
    if (TRY(root.Handle.Stat(root.Start)).IsFolder) {
        const auto folder = TRY(root.Handle.OpenFile(root.Start));
        walk.Through(folder.Number(), TRY(ListAt(folder.Number()), root.Start), root.Start, 0);
    } else if (kind == WalkStart::FolderOrFile) {
        const std::string around(files::Folder(root.Start));
        const auto folder = TRY(root.Handle.OpenFile(around));
        walk.Through(folder.Number(), {{.Name = std::string(files::Base(root.Start))}}, around, 0);
    }
    TRY(ctx.Check());
    return passedOver;
}

}  // namespace tools
