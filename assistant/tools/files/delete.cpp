#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/writes_inside.h"
#include "assistant/tools/files/spelling.h"
#include "assistant/tools/files/tools.h"

namespace tools {
namespace {

class deleteTool : public Described, public WritesInside, public AlwaysAsks {
public:
    deleteTool()
        : Described("delete",
                    "Delete a file, or an empty directory. Deletion cannot be undone, so confirm the path is "
                    "right before calling this.",
                    {"path"},
                    {{"path", schema::String("Path to delete, relative to the working directory.")}}) {}

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto path = ExistingPath(at.WorkingDir, OptionalString(arguments, "path"));
        return {
            .Risk = Risk::Destructive,
            .Summary = "delete " + ShortPath(path),
            .Warning = "the file cannot be recovered from here",
            .Paths = {path},
            .Scope = path,
        };
    }

    base::Result<> Foresee(const ToolContext& at, const Arguments& arguments) const override {
        return checkRemovable(at, ExistingPath(at.WorkingDir, OptionalString(arguments, "path")));
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto typed = TRY(RequiredString(arguments, "path"));
        const auto path = ExistingPath(at.WorkingDir, typed);
        TRY(ctx.Check());
        TRY(checkRemovable(at, path));
        if (WasWrittenAsAnother(ctx, at.WorkingDir, path, typed))
            return base::Error(fmt::format(
                "{} was not deleted: it holds what you have just written. To give it another name, use move",
                path));
        TRY(TRY(OpenWorkingRoot(at.WorkingDir)).Remove(TRY(CleanWorkspacePath(at.WorkingDir, path))));
        return ToolResult{.Content = fmt::format("Deleted {}.", path)};
    }

private:
    static base::Result<> checkRemovable(const ToolContext& at, const std::string& path) {
        const auto relative = TRY(CleanWorkspacePath(at.WorkingDir, path));
        const auto root = TRY(OpenWorkingRoot(at.WorkingDir));
        const auto entries = TRY(root.LStat(relative)).IsFolder ? TRY(root.List(relative)).size() : 0;
        if (entries == 0) return {};
        return base::Error(
            fmt::format("{} is not empty; delete its {} entries first (this tool never deletes recursively)",
                        path, entries));
    }
};

}  // namespace

std::shared_ptr<Tool> NewDeleteTool() { return std::make_shared<deleteTool>(); }

}  // namespace tools
