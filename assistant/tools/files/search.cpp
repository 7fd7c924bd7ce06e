#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <map>
#include <span>

#include "assistant/permissions/policy.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/root.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/files/glob.h"
#include "assistant/tools/files/line_finder.h"
#include "assistant/tools/files/not_text.h"
#include "assistant/tools/files/pieces.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/files/walk.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "base/text_encoding.h"

namespace tools {
namespace {

constexpr std::size_t maxMatches = 200;
constexpr std::size_t maxFileBytes = 2u << 20;   // of one that is not named itself
constexpr std::size_t maxLineBytes = 16u << 20;  // a longer one is searched in parts
constexpr std::size_t maxShownRunes = 400;

// The first bytes of the file, as many as the buffer takes.
std::string_view readStart(int file, std::uint64_t expected, std::span<char> buffer) {
    std::size_t size = 0;
    while (size < buffer.size()) {
        const auto count = ::pread(file, buffer.data() + size, buffer.size() - size, static_cast<off_t>(size));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        size += static_cast<std::size_t>(count);
        if (size == expected) break;
    }
    return {buffer.data(), size};
}

// Base64 hides the words of whole mails, and quoted-printable each one with an accent.
bool isMail(std::string_view start) {
    const auto name = start.substr(0, start.find_first_of(": \n"));
    return start.starts_with("From ") ||
           (start.substr(name.size()).starts_with(": ") && text::Lower(name) != name);
}

// Most attachments are in base64 too, and hold no words.
bool holdsEncodedText(std::string_view mail) {
    static const RE2 encoded(
        R"((?i)\ncontent-transfer-encoding: *quoted-printable|=\?[\w-]+\?[bq]\?|)"
        R"(\ncontent-type: *text/.*\n([^\r\n]+\r?\n)*content-transfer-encoding: *base64|)"
        R"(\ncontent-transfer-encoding: *base64\r?\n([^\r\n]+\r?\n)*content-type: *text/)");
    return RE2::PartialMatch(mail, encoded);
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
        if (at.Policy) privateFiles = at.Policy->Private();
    }

    bool Takes(const WalkEntry& entry) {
        const auto path = realPath(entry.Shown);
        // One that was named has been asked about.
        if (!privateFiles || path == named || privateFiles->OfEntry(path) == assistant::Privacy::Open)
            return false;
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
    std::optional<assistant::PrivateFiles> privateFiles;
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

// Files that may hold what was not found, by what would look into them.
class passedFiles {
public:
    void Add(const std::string& advice, const std::string& path) {
        auto& [names, count] = byAdvice[advice];
        if (++count <= maxNamed) names += (names.empty() ? "" : ", ") + path;
    }
    std::string Note() const {
        std::string out;
        for (const auto& [advice, files] : byAdvice)
            out += fmt::format(
                "\nNot searched: {}{} ({}).", files.Names,
                files.Count > maxNamed ? fmt::format(" and {} more", files.Count - maxNamed) : "", advice);
        return out;
    }

private:
    static constexpr std::size_t maxNamed = 5;
    struct some {
        std::string Names;
        std::size_t Count = 0;
    };
    std::map<std::string, some> byAdvice;
};

class searching {
public:
    // `isNamed`: the person or the model means that one file, and not a folder.
    searching(const LineFinder& finder, std::string_view pattern, bool isNamed)
        : finder(finder), isNamed(isNamed), isForeign(!text::Encode(pattern, text::Encoding::Windows1252)) {}

    base::Result<> Add(base::Context& ctx, const WalkEntry& entry) {
        // Before it is opened: that alone can do something to a device.
        const auto info = StatAt(entry.Folder, entry.Own.Name);
        if (!info || !info->IsRegular) return {};
        const base::Descriptor file(
            ::openat(entry.Folder, entry.Own.Name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        if (!file.IsOpen()) {
            passed.Add("it can't be opened", entry.Shown);
            return {};
        }

        const auto earlier = matches;
        const bool isLarge = info->Size > maxFileBytes;
        const std::span room(buffer);
        const auto start = readStart(file.Number(), info->Size, isLarge ? room.first(TellingBytes) : room);
        const bool isText = IsText(start.substr(0, TellingBytes));
        const bool isSearched = isText && (!isLarge || isNamed), holdsMails = isSearched && isMail(start);
        bool isEncoded = holdsMails && holdsEncodedText(start);
        if (isText && !isSearched)
            passed.Add("over 2 MB: name it as the path", entry.Shown);
        else if (isText && isLarge)
            TRY(findInAll(ctx, file.Number(), entry.Shown, [&](std::string_view part) {
                isEncoded = isEncoded || (holdsMails && holdsEncodedText(part));
            }));
        else if (isText)
            findLines(start, entry.Shown);
        else if (!isLarge)
            findAnywhere(start, entry.Shown);
        if (matches > earlier) files++;
        if (isEncoded)
            passed.Add("only as its mails are stored, encoded: decode them by a command", entry.Shown);
        if (matches == earlier && !isText) {
            const auto searcher = SearcherOf(entry.Shown);
            if (!searcher.empty())
                passed.Add(fmt::format("use {}", searcher), entry.Shown);
            else if (isLarge && isNamed)
                passed.Add("no text, and over 2 MB: use `grep -a`", entry.Shown);
        }
        return {};
    }
    bool IsFull() const { return matches >= maxMatches; }

    std::string Text(std::string_view pattern) const {
        if (matches == 0) return fmt::format("No matches for {}.", pattern);
        if (!IsFull()) return lines + fmt::format("\n{} match(es) in {} file(s).", matches, files);
        return lines +
               fmt::format("\nStopped at {} matches across {} file(s); narrow the pattern to see the rest.",
                           matches, files);
    }
    std::string Note() const { return passed.Note(); }

private:
    void findAnywhere(std::string_view content, const std::string& path) {
        finder.Find(content, [&](std::size_t, std::string_view) {
            lines += fmt::format("{}: matches, but is not text\n", path);
            matches++;
            return false;
        });
    }
    void findLines(std::string_view content, const std::string& path) {
        if (!finder.MayMatch(content) && !content.contains('\0')) return;  // a text with a NUL is in UTF-16
        const auto encoding = text::EncodingOf(content);
        if (encoding == text::Encoding::Utf8) return findLines(content, path, 0);
        findLines(text::Decode(content, encoding), path, 0);
        noteLetters(encoding, path);
    }
    // A Polish or Greek text is taken for Windows-1252, and its own letters are never found in it.
    void noteLetters(text::Encoding encoding, const std::string& path) {
        if (isForeign && encoding == text::Encoding::Windows1252)
            passed.Add("not in UTF-8: convert it by `iconv` first", path);
    }
    void findLines(std::string_view content, const std::string& path, std::size_t before) {
        finder.Find(content, [&](std::size_t number, std::string_view line) {
            lines += fmt::format("{}:{}: {}\n", path, before + number, shownLine(line));
            return ++matches < maxMatches;
        });
    }
    // A saved output may have any size.
    base::Result<> findInAll(base::Context& ctx, int file, const std::string& path, const auto& look) {
        text::Decoder letters;
        std::string part;
        std::size_t before = 0;
        for (Pieces pieces(file); !IsFull();) {
            const auto piece = TRY(pieces.Next(ctx));
            const auto text = piece.empty() ? letters.End() : letters.Take(piece);
            const auto lastEnd = text.rfind('\n');
            const bool takesAll = piece.empty() || (lastEnd == text.npos && part.size() > maxLineBytes);
            const auto ended = lastEnd == text.npos ? 0 : part.size() + lastEnd + 1;
            part += text;
            const auto whole = std::string_view(part).substr(0, takesAll ? part.npos : ended);
            findLines(whole, path, before);
            look(whole);
            before += static_cast<std::size_t>(std::ranges::count(whole, '\n'));
            if (piece.empty()) break;
            part.erase(0, whole.size());
        }
        noteLetters(letters.Found(), path);
        return {};
    }

    const LineFinder& finder;
    const bool isNamed, isForeign;  // the pattern has letters that Windows-1252 lacks
    std::string buffer = std::string(maxFileBytes, '\0'), lines;
    std::size_t matches = 0, files = 0;
    passedFiles passed;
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
        const auto whole = path.starts_with('/') ? path : files::Join(at.WorkingDir, path);
        searching found(finder, pattern, !files::IsFolder(whole));
        base::Result<> looked;
        auto visit = [&](const WalkEntry& entry) {
            const bool isFolder = entry.Own.IsFolder;
            if (!isFolder && !include.empty() && !glob.Matches(entry.Path)) return WalkStep::Enter;
            if (hidden.Takes(entry)) return WalkStep::Pass;
            if (!isFolder) looked = found.Add(ctx, entry);
            return found.IsFull() || !looked ? WalkStep::Stop : WalkStep::Enter;
        };
        const auto passed = TRY(Walk(ctx, at.WorkingDir, path, WalkStart::FolderOrFile, visit));
        TRY(looked);
        return ToolResult{.Content = found.Text(pattern) + hidden.Note() + found.Note() + notSearched(passed)};
    }
};

}  // namespace

std::shared_ptr<Tool> NewSearchTool() { return std::make_shared<searchTool>(); }

}  // namespace tools
