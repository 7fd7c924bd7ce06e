/*
 * Finds the real spelling of a path in two ways. Correct goes down from a base part by part and
 * lets uniqueEntry replace the parts that are missing, while FindBySuffix hands a cleaned suffix
 * to `search`, which walks a tree depth first. Both compare names through Normalize but return
 * them as the disk spells them.
 */
#include "internal/pathmatch/pathmatch.h"

#include <fmt/format.h>
#include <utf8proc.h>

#include <algorithm>

#include "base/files/files.h"
#include "base/text.h"

namespace pathmatch {
namespace {

// Compared by exact name with the folders met below the root. The root's own name is not compared,
// so a search can start inside a "build" folder.
constexpr std::string_view neverSearched[] = {
    ".git",  "node_modules", ".venv", "venv",   "__pycache__", "vendor", "dist",
    "build", "target",       ".next", ".cache", "Library",     ".Trash", "_deps",
};

// The entry of the folder that `name` can only mean.
std::optional<std::string> uniqueEntry(const std::string& folder, std::string_view name) {
    auto entries = files::List(folder);
    if (!entries) return std::nullopt;
    auto wanted = Normalize(name);
    std::vector<std::string> exact, anyCase;
    for (auto& entry : *entries) {
        auto normal = Normalize(entry.Name);
        if (normal == wanted)
            exact.push_back(std::move(entry.Name));
        else if (text::EqualFold(normal, wanted))
            anyCase.push_back(std::move(entry.Name));
    }
    auto& decides = exact.empty() ? anyCase : exact;
    if (decides.size() != 1) return std::nullopt;
    return std::move(decides[0]);
}

// Good for one Run, which moves the matches out. It keeps references to the context, root and
// limits, so these must outlive it.
class search {
public:
    search(base::Context& ctx, const std::string& root, std::string tail, const SearchLimits& limits)
        : ctx(ctx), root(root), tail(std::move(tail)), limits(limits) {}

    Matches Run() {
        // The root counts as the first entry met, so a tree of eight entries needs MaxEntries of
        // nine.
        if (meet()) walk("", 0);
        return std::move(found);
    }

private:
    // Counts an entry. False when the search has to end.
    bool meet() {
        if (++met <= limits.MaxEntries && !ctx.Cancelled()) return true;
        found.Complete = false;
        return false;
    }

    // `folder` is relative to the root and ends with "/", or is empty. False when the search has to end.
    bool walk(const std::string& folder, std::size_t depth) {
        auto entries = files::List(root + "/" + folder);
        if (!entries) return true;  // what cannot be read is passed over
        for (const auto& entry : *entries) {
            if (!meet()) return false;
            auto path = folder + entry.Name;
            if (entry.IsFolder) {
                // The root has depth 0: with MaxDepth 2, "a/" and "a/b/" are entered but "a/b/c/"
                // is not. Folders skipped here leave Complete true.
                bool enter = depth < limits.MaxDepth &&
                             std::ranges::find(neverSearched, entry.Name) == std::end(neverSearched);
                if (enter && !walk(path + "/", depth + 1)) return false;
            } else if (("/" + Normalize(path)).ends_with(tail)) {
                found.Paths.push_back(std::move(path));
                if (found.Paths.size() >= limits.MaxResults) return false;
            }
        }
        return true;
    }

    base::Context& ctx;
    const std::string& root;
    const std::string tail;
    const SearchLimits& limits;
    std::size_t met = 0;
    Matches found;
};

}  // namespace

std::string Normalize(std::string_view text) {
    std::string out;
    auto composed = text::Compose(text);
    for (std::string_view rest = composed; !rest.empty();) {
        auto rune = text::FirstRune(rest);
        // ASCII needs no lookup, as its one space separator is the plain space already. U+202F
        // shrinks from three bytes to one, so offsets into the input don't hold for the result.
        bool space = rune.Value >= 0x80 &&
                     utf8proc_category(static_cast<utf8proc_int32_t>(rune.Value)) == UTF8PROC_CATEGORY_ZS;
        out += space ? " " : rest.substr(0, rune.Size);
        rest.remove_prefix(rune.Size);
    }
    return out;
}

std::optional<std::string> Correct(const std::string& base, const std::string& path) {
    bool absolute = path.starts_with('/');
    auto folder = absolute ? "/" : base;
    std::vector<std::string> parts;
    bool repaired = false;
    for (auto part : text::Split(path, "/")) {
        if (part.empty() || part == ".") continue;
        parts.emplace_back(part);
        if (!files::LStat(files::Join(folder, part))) {
            auto entry = uniqueEntry(folder, part);
            if (!entry) return std::nullopt;
            parts.back() = std::move(*entry);
            repaired = true;
        }
        // Goes on with the corrected name, so that the next part is looked up in a folder that
        // exists.
        folder = files::Join(folder, parts.back());
    }
    if (!repaired) return std::nullopt;
    return (absolute ? "/" : "") + text::Join(parts, "/");
}

Matches FindBySuffix(base::Context& ctx, const std::string& root, std::string_view suffix,
                     const SearchLimits& limits) {
    auto clean = files::Clean(suffix);
    auto wanted = text::TrimAny(clean, "/");
    if (wanted.empty() || wanted == "." || wanted == ".." || wanted.starts_with("../")) return {};
    // The timeout reaches the search as a cancelled context, which meet() checks at each entry.
    base::Context limited(ctx, limits.Timeout);
    return search(limited, root, "/" + Normalize(wanted), limits).Run();
}

}  // namespace pathmatch
