#include <fmt/format.h>

#include "assistant/permissions/policy.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/root.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/files/glob.h"
#include "assistant/tools/files/line_finder.h"
#include "assistant/tools/files/not_text.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/files/walk.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t maxMatches = 200;
constexpr std::size_t maxFileBytes = 2u << 20;
constexpr std::size_t maxLineBytes = 1u << 20;  // with its end
constexpr std::size_t maxShownRunes = 400;

// The file's content, in `buffer`. Empty for what is not searched.
std::string_view readSearchable(const WalkEntry& entry, std::string& buffer) {
    // Before it is opened: that alone can do something to a device.
    const auto info = StatAt(entry.Folder, entry.Own.Name);
    if (!info || !info->IsRegular || info->Size > maxFileBytes) return {};
    const base::Descriptor file(
        ::openat(entry.Folder, entry.Own.Name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    std::size_t size = 0;
    while (file.IsOpen() && size < buffer.size()) {
        const auto count = ::read(file.Number(), buffer.data() + size, buffer.size() - size);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        size += static_cast<std::size_t>(count);
        if (size == info->Size) break;
    }
    return {buffer.data(), size};
}

std::string shownLine(std::string_view line) {
    const auto start = text::CutRunes(line, maxShownRunes);
    return std::string(text::Trim(start.size() < line.size() ? std::string(start) + " …" : line));
}

// The files of the folder that the person wants to be asked about, or has forbidden to read.
class leftOut {
public:
    leftOut(const ToolContext& at, std::string_view path)
        : folder(WorkingDirAbs(at.WorkingDir).value_or(at.WorkingDir)),
          start(files::Clean(path)),
          named(files::Resolve(start.starts_with('/') ? start : files::Join(folder, start)).value_or("")) {
        if (at.Policy) unreadable = at.Policy->Unreadable();
    }

    bool Takes(const WalkEntry& entry) {
        const auto path = realPath(entry.Shown);
        // One that was named has been asked about.
        if (!unreadable || path == named || !unreadable->Contains(path)) return false;
        if (++count <= maxNamed) names += (names.empty() ? "" : ", ") + entry.Shown;
        return true;
    }

    std::string Note() const {
        if (count == 0) return "";
        const auto more = count > maxNamed ? fmt::format(" and {} more", count - maxNamed) : "";
        return fmt::format("\nNot searched, since reading these takes the user's permission: {}{}.", names,
                           more);
    }

private:
    // Links are followed in the path that was given, and nowhere below it.
    std::string realPath(const std::string& shown) const {
        if (shown == start || shown.starts_with(start + "/")) return named + shown.substr(start.size());
        return shown.starts_with('/') ? shown : files::Join(folder, shown);
    }

    static constexpr std::size_t maxNamed = 5;
    const std::string folder, start, named;
    std::optional<assistant::UnreadableFiles> unreadable;
    std::string names;
    std::size_t count = 0;
};

// What the person has in "build" may be what they mean.
std::string notSearched(const std::vector<std::string>& folders) {
    constexpr std::size_t maxNamed = 5;
    std::vector<std::string> names;
    for (const auto& folder : folders)
        if (!("/" + folder).contains("/.") && files::Base(folder) != "__pycache__")
            names.push_back(folder + "/");
    if (names.empty()) return "";
    const auto more = names.size() > maxNamed ? fmt::format(" and {} more", names.size() - maxNamed) : "";
    names.resize(std::min(names.size(), maxNamed));
    return fmt::format("\nNot searched: {}{}. Name it as the path to search it.", text::Join(names, ", "),
                       more);
}

struct findings {
    std::string Lines;
    std::size_t Matches = 0, Files = 0;

    void Add(const LineFinder& finder, const std::string& path, std::string_view content) {
        const auto earlier = Matches;
        if (!IsText(content.substr(0, TellingBytes))) {
            finder.Find(content, [&](std::size_t, std::string_view) {
                Lines += fmt::format("{}: matches, but is not text\n", path);
                Matches++;
                return false;
            });
        } else {
            findLines(finder, path, content);
        }
        if (Matches > earlier) Files++;
    }
    void findLines(const LineFinder& finder, const std::string& path, std::string_view content) {
        finder.Find(content, [&](std::size_t number, std::string_view line) {
            if (line.size() >= maxLineBytes) return true;
            Lines += fmt::format("{}:{}: {}\n", path, number, shownLine(line));
            return ++Matches < maxMatches;
        });
    }

    std::string Text(std::string_view pattern) const {
        if (Matches == 0) return fmt::format("No matches for {}.", pattern);
        if (Matches < maxMatches) return Lines + fmt::format("\n{} match(es) in {} file(s).", Matches, Files);
        return Lines +
               fmt::format("\nStopped at {} matches across {} file(s); narrow the pattern to see the rest.",
                           Matches, Files);
    }
};

class searchTool : public Described, public Classifier, public AlwaysConcurrent {
public:
    searchTool()
        : Described(
              "search",
              "Search file contents for a regular expression and return matching lines with their file and "
              "line number. Use this to find where something is defined or used before reading whole files.",
              {"pattern"},
              {
                  {"pattern", schema::String("Regular expression to search for, in RE2 syntax.")},
                  {"path", schema::String("Directory to search, relative to the working directory (or an "
                                          "absolute path; outside the working directory it needs the user's "
                                          "approval). Defaults to the working directory.")},
                  {"include", schema::String("Optional glob limiting which files are searched, e.g. *.go.")},
                  {"case_insensitive", schema::Boolean("Match case-insensitively. Defaults to false.")},
              }) {}

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto pattern = OptionalString(arguments, "pattern");
        const auto path = ExistingPath(at.WorkingDir, OptionalString(arguments, "path", "."));
        return {.Summary = "search for " + ShortPath(pattern), .Paths = {path}, .Scope = pattern};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        auto pattern = TRY(RequiredString(arguments, "pattern"));
        if (OptionalBool(arguments, "case_insensitive")) pattern = "(?i)" + pattern;
        const LineFinder finder(pattern);
        TRY(finder.Check(), "invalid pattern");
        const auto include = OptionalString(arguments, "include");
        const Glob glob(include);

        const auto path = ExistingPath(at.WorkingDir, OptionalString(arguments, "path", "."));
        leftOut hidden(at, path);
        findings found;
        std::string buffer(maxFileBytes, '\0');
        auto visit = [&](const WalkEntry& entry) {
            const bool isFolder = entry.Own.IsFolder;
            if (!isFolder && !include.empty() && !glob.Matches(entry.Path)) return WalkStep::Enter;
            if (hidden.Takes(entry)) return WalkStep::Pass;
            if (!isFolder) found.Add(finder, entry.Shown, readSearchable(entry, buffer));
            return found.Matches < maxMatches ? WalkStep::Enter : WalkStep::Stop;
        };
        const auto passed = TRY(Walk(ctx, at.WorkingDir, path, WalkStart::FolderOrFile, visit));
        return ToolResult{.Content = found.Text(pattern) + hidden.Note() + notSearched(passed)};
    }
};

}  // namespace

std::shared_ptr<Tool> NewSearchTool() { return std::make_shared<searchTool>(); }

}  // namespace tools
