#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/files/glob.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/files/walk.h"
#include "base/text_forms.h"

namespace tools {
namespace {

constexpr std::size_t maxEntries = 500;

struct listEntry {
    std::string Display;
    base::Time Modified;  // only of a listing by pattern
};

class listTool : public Described, public Classifier, public AlwaysConcurrent {
public:
    listTool()
        : Described("list",
                    "List files and directories. Use pattern to filter by glob (e.g. **/*.go) and recursive to "
                    "walk subdirectories. Start here when you do not know a project's layout.",
                    {},
                    {
                        {"path", schema::String("Directory to list, relative to the working directory (or an "
                                                "absolute path; outside the working directory it needs the "
                                                "user's approval). Defaults to the working directory itself.")},
                        {"pattern",
                         schema::String("Optional glob to match against paths, e.g. *.go or **/*_test.go.")},
                        {"recursive", schema::Boolean("Walk subdirectories. Defaults to false.")},
                    }) {}

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto path = ExistingPath(at.WorkingDir, OptionalString(arguments, "path", "."));
        return {.Summary = "list " + ShortPath(path), .Paths = {path}, .Scope = path};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto path = ExistingPath(at.WorkingDir, OptionalString(arguments, "path", "."));
        const auto pattern = OptionalString(arguments, "pattern");
        const auto step = OptionalBool(arguments, "recursive") ? WalkStep::Enter : WalkStep::Pass;
        const Glob glob(pattern);

        std::vector<listEntry> kept;
        std::size_t counted = 0;
        TRY(Walk(ctx, at.WorkingDir, path, WalkStart::Folder, [&](const WalkEntry& entry) {
            if (!pattern.empty() && !glob.Matches(entry.Path)) return step;
            if (++counted > maxEntries) return step;
            kept.push_back({.Display = text::VisibleName(entry.Shown) + (entry.Own.IsFolder ? "/" : "")});
            if (!pattern.empty())
                kept.back().Modified = StatAt(entry.Folder, entry.Own.Name).value_or(files::Info{}).Modified;
            return step;
        }));
        if (kept.empty())
            return ToolResult{.Content = fmt::format("No entries in {} matching {}.", path,
                                                     pattern.empty() ? "any name" : pattern)};

        if (pattern.empty())
            std::ranges::sort(kept, {}, &listEntry::Display);
        else
            std::ranges::stable_sort(kept, std::greater(), &listEntry::Modified);
        std::string listing;
        for (const auto& entry : kept) listing += entry.Display + "\n";
        if (counted > kept.size())
            listing += fmt::format(
                "\n({} of {} entries shown; narrow the pattern or list a subdirectory to see more)\n",
                kept.size(), counted);
        return ToolResult{.Content = std::move(listing)};
    }
};

}  // namespace

std::shared_ptr<Tool> NewListTool() { return std::make_shared<listTool>(); }

}  // namespace tools
