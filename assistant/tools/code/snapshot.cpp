#include "assistant/tools/code/snapshot.h"

#include <fmt/format.h>

#include <set>

#include "assistant/tools/args/workspace.h"
#include "assistant/tools/files/glob.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t maxFiles = 10'000, maxNames = 10;

struct element {
    std::string Text;
    std::optional<Glob> Pattern;  // none: a plain name, or "**"
    bool FollowsLinks = true;
};

base::Result<std::vector<element>> elementsOf(const std::string& pattern) {
    std::vector<element> elements;
    bool followsLinks = true;
    for (const auto part : text::Split(pattern, "/")) {
        followsLinks = followsLinks && part != "**";
        auto& added = elements.emplace_back(element{.Text = std::string(part), .FollowsLinks = followsLinks});
        if (part == "**" || part.find_first_of("*?[\\") == part.npos) continue;
        while (added.Text.contains("**")) added.Text = text::ReplaceAll(added.Text, "**", "*");
        if (!added.Pattern.emplace(added.Text).IsValid()) return base::Error("syntax error in pattern");
    }
    return elements;
}

struct expansion {
    // Goes on from `path`, which the elements before `next` have matched.
    base::Result<> From(const std::string& path, std::size_t next) {
        TRY(Ctx.Check());
        const auto absolute = files::Join(Folder, path);
        const bool follows = next == 0 || Elements[next - 1].FollowsLinks;
        const auto info = follows ? files::Stat(absolute) : files::LStat(absolute);
        if (!info) return {};
        if (!info->IsFolder) return IsComplete(next) ? Record(path, *info) : base::Result<>();
        // Several "**" reach one folder in very many ways.
        if (next == Elements.size() || !Visited.emplace(path, next).second) return {};

        const auto& wanted = Elements[next];
        if (wanted.Text == "**")
            TRY(From(path, next + 1));
        else if (!wanted.Pattern)
            return From(files::Join(path, wanted.Text), next + 1);
        for (const auto& entry : files::List(absolute).value_or(std::vector<files::Entry>())) {
            const auto inner = files::Join(path, entry.Name);
            if (wanted.Pattern && wanted.Pattern->Matches(entry.Name)) TRY(From(inner, next + 1));
            if (!wanted.Pattern && !entry.IsLink) TRY(From(inner, next));
            if (!wanted.Pattern && entry.IsLink) TRY(From(inner, next + 1));
        }
        return {};
    }

    bool IsComplete(std::size_t next) const {
        while (next < Elements.size() && Elements[next].Text == "**") next++;
        return next == Elements.size();
    }

    base::Result<> Record(const std::string& path, const files::Info& info) {
        Found[path] = {.Size = info.Size, .Modified = info.Modified};
        if (Found.size() <= maxFiles) return {};
        return base::Error(
            fmt::format("the pattern matches more than {} files; watch something narrower", maxFiles));
    }

    base::Context& Ctx;
    const std::string Folder;
    const std::vector<element> Elements;
    std::set<std::pair<std::string, std::size_t>> Visited;
    Snapshot Found;
};

}  // namespace

base::Result<Snapshot> SnapshotPattern(base::Context& ctx, const std::string& workingDir,
                                       std::string_view pattern) {
    const auto cleaned = TRY(CleanWorkspacePath("", pattern));
    auto folder = TRY(WorkingDirAbs(workingDir));
    auto elements = TRY(elementsOf(cleaned), "invalid pattern " + text::Quote(pattern));
    expansion all{.Ctx = ctx, .Folder = std::move(folder), .Elements = std::move(elements)};
    TRY(all.From(".", 0));
    return std::move(all.Found);
}

std::string DescribeSnapshotDiff(const Snapshot& before, const Snapshot& after) {
    std::map<std::string_view, std::vector<std::string>> changes;
    for (const auto& [path, stamp] : after) {
        const auto old = before.find(path);
        if (old == before.end())
            changes["created"].push_back(path);
        else if (old->second != stamp)
            changes["modified"].push_back(path);
    }
    for (const auto& [path, stamp] : before)
        if (!after.contains(path)) changes["deleted"].push_back(path);

    std::vector<std::string> lines;
    for (auto& [how, paths] : changes) {
        if (const auto count = paths.size(); count > maxNames) {
            paths.resize(maxNames);
            paths.push_back(fmt::format("and {} more", count - maxNames));
        }
        lines.push_back(fmt::format("{}: {}", how, text::Join(paths, ", ")));
    }
    return text::Join(lines, "; ");
}

}  // namespace tools
