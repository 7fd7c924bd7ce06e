#include <fmt/format.h>

#include <algorithm>
#include <tuple>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/change_lock.h"
#include "assistant/tools/args/writes_inside.h"
#include "assistant/tools/files/diff.h"
#include "assistant/tools/files/edit_request.h"
#include "assistant/tools/files/letters.h"
#include "assistant/tools/files/near_match.h"
#include "assistant/tools/files/tools.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t maxEditBytes = 200'000;
constexpr std::size_t longestHint = 4'000;

struct editMatch {
    std::size_t EditIndex, Offset;
};

base::Error editNotFoundError(std::string_view path, std::size_t index, std::size_t edits) {
    if (edits == 1) return base::Error(fmt::format("old_text was not found in {}", path));
    return base::Error(fmt::format("edits[{}].old_text was not found in {}", index, path));
}

// A model doesn't see what it typed differently, and would try the same again.
std::string nearMatchHint(std::string_view content, const std::string& wanted) {
    const auto near = FindNearMatch(content, wanted);
    if (!near || near->Lines.size() > longestHint) return "";
    const bool mixed = !wanted.contains('\r') && near->Lines.contains('\r');
    const auto lines = near->FirstLine == near->LastLine
                           ? fmt::format("line {}", near->FirstLine)
                           : fmt::format("lines {} to {}", near->FirstLine, near->LastLine);
    return fmt::format(". It differs from {} only in blanks, quotes or dashes. Their exact text{}:\n{}", lines,
                       mixed ? R"(, whose lines partly end with \r\n)" : "", near->Lines);
}

// Where every line ends as on Windows, a model's "\n" means that too.
void takeLineEnds(std::string_view content, std::vector<EditReplacement>& edits) {
    if (!content.contains("\r\n")) return;
    for (auto at = content.find('\n'); at != content.npos; at = content.find('\n', at + 1))
        if (at == 0 || content[at - 1] != '\r') return;
    const auto onWindows = [](const std::string& part) {
        return text::ReplaceAll(text::ReplaceAll(part, "\r\n", "\n"), "\n", "\r\n");
    };
    for (auto& [before, after] : edits) {
        EditReplacement meant{onWindows(before), onWindows(after)};
        // Else only the line ends are to change.
        if (meant.OldText != meant.NewText || before == after)
            std::tie(before, after) = std::tie(meant.OldText, meant.NewText);
    }
}

base::Error editAmbiguousError(std::string_view path, std::size_t index, std::size_t edits, std::size_t count) {
    if (edits == 1)
        return base::Error(
            fmt::format("old_text matched {} times in {}; set replace_all to true to replace every match, or "
                        "add surrounding lines to change one",
                        count, path));
    return base::Error(
        fmt::format("edits[{}].old_text matched {} times in {}; each edit must match exactly once, so provide "
                    "more surrounding context",
                    index, count, path));
}

// In the order in which they stand in the file.
base::Result<std::vector<editMatch>> findMatches(std::string_view path, std::string_view content,
                                                 const EditRequest& request) {
    const auto& edits = request.Edits;
    std::vector<editMatch> matches;
    for (std::size_t i = 0; i < edits.size(); i++) {
        const auto& wanted = edits[i].OldText;
        const auto earlier = matches.size();
        for (auto at = content.find(wanted); at != content.npos; at = content.find(wanted, at + wanted.size()))
            matches.push_back({i, at});
        const auto count = matches.size() - earlier;
        if (count == 0) {
            const auto error = editNotFoundError(path, i, edits.size());
            return error.WithText(error.Text() + nearMatchHint(content, wanted));
        }
        if (count > 1 && !request.ReplaceAll) return editAmbiguousError(path, i, edits.size(), count);
    }
    std::ranges::stable_sort(matches, {}, &editMatch::Offset);
    for (std::size_t i = 1; i < matches.size(); i++) {
        const auto &previous = matches[i - 1], &next = matches[i];
        if (next.Offset < previous.Offset + edits[previous.EditIndex].OldText.size())
            return base::Error(fmt::format(
                "edits[{}] and edits[{}] overlap in {}; merge them into one edit or target disjoint text",
                previous.EditIndex, next.EditIndex, path));
    }
    return matches;
}

base::Result<std::string> applyMatches(std::string_view content, const std::vector<EditReplacement>& edits,
                                       const std::vector<editMatch>& matches) {
    // Known before it is made: a long text in place of every letter would take gigabytes.
    auto size = content.size();
    for (const auto& match : matches)
        size += edits[match.EditIndex].NewText.size() - edits[match.EditIndex].OldText.size();
    if (size > maxEditBytes) return base::Error(fmt::format("edited content is too large ({} bytes)", size));

    std::string edited;
    std::size_t taken = 0;
    for (const auto& match : matches) {
        const auto& edit = edits[match.EditIndex];
        edited.append(content.substr(taken, match.Offset - taken)).append(edit.NewText);
        taken = match.Offset + edit.OldText.size();
    }
    return edited.append(content.substr(taken));
}

sdk::ToolProperty oneEdit() {
    return schema::Object(
        "", {"old_text", "new_text"},
        {{"old_text", schema::String("Exact text for one targeted replacement. Must match the original file "
                                     "exactly once and must not overlap with any other edit's old_text.")},
         {"new_text", schema::String("Replacement text for this targeted edit.")}});
}

class editTool : public Described, public WritesInside, public AlwaysAsks {
public:
    editTool()
        : Described(
              "edit",
              "Edit a text file in the current working directory by replacing exact text. Pass multiple edits "
              "to change separate parts of the file in one call.",
              {"path", "edits"},
              {
                  {"path", schema::String("Path to the file to edit, relative to the working directory.")},
                  {"edits",
                   schema::Array(
                       "One or more exact-text replacements. Each is matched against the original file, not "
                       "against the output of earlier edits. Keep old_text as small as possible while still "
                       "unique in the file; merge changes to the same or adjacent lines into a single edit.",
                       oneEdit())},
                  {"replace_all", schema::Boolean("Replace every occurrence. Defaults to false; only applies "
                                                  "when a single edit is provided.")},
              }) {}

    base::Result<> Precheck(const ToolContext& at, const Arguments& arguments) const override {
        TRY(ParseEditArgs(arguments));
        return WritesInside::Precheck(at, arguments);
    }

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto path = ExistingPath(at.WorkingDir, OptionalString(arguments, "path"));
        const auto* all = OptionalBool(arguments, "replace_all") ? " (all occurrences)" : "";
        return {.Risk = Risk::Write,
                .Summary = "edit " + ShortPath(path) + all,
                .Paths = {path},
                .Scope = path,
                .Sources = {path}};  // its answer shows the lines around
    }

    // Not whether it holds the old text: the answer may quote the file, which the person has yet to allow.
    base::Result<> Foresee(const ToolContext& at, const Arguments& arguments) const override {
        TRY(open(at, ExistingPath(at.WorkingDir, OptionalString(arguments, "path"))));
        return {};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto path = ExistingPath(at.WorkingDir, OptionalString(arguments, "path"));
        if (path.empty()) return base::Error("path parameter is required");
        auto request = TRY(ParseEditArgs(arguments));
        const auto lock = LockForChange(at.WorkingDir, path);
        const FileThen then(at.WorkingDir, path);
        const auto opened = TRY(open(at, path));
        TRY(ctx.Check());
        const auto bytes = TRY(ReadAllWithinLimit(opened.File.Number(), maxEditBytes));
        const auto encoding = text::EncodingOf(bytes);
        const auto content = text::Decode(bytes, encoding);
        if (text::Encode(content, encoding).value_or("") != bytes)
            return base::Error(
                fmt::format("{} holds broken {}, which an edit would lose", path, String(encoding)));

        takeLineEnds(content, request.Edits);
        const auto matches = TRY(findMatches(path, content, request));
        const auto edited = TRY(applyMatches(content, request.Edits, matches));
        if (edited == content)
            return base::Error(fmt::format(
                "edit produced no changes in {}; replacement text is identical to the original", path));
        TRY(WriteFileAtomic(at.WorkingDir, path, TRY(InLettersOf(path, encoding, content, edited)), then));

        auto plural = [](std::size_t count) { return count == 1 ? "" : "s"; };
        const auto edits = request.Edits.size();
        return ToolResult{.Content = fmt::format("Updated {} ({} edit{}, {} replacement{}).\n\n{}", path, edits,
                                                 plural(edits), matches.size(), plural(matches.size()),
                                                 UnifiedDiff(path, content, edited)) +
                                     NoteIfOpenElsewhere(at.WorkingDir, path)};
    }

private:
    static base::Result<RegularFile> open(const ToolContext& at, const std::string& path) {
        TRY(RejectFinalSymlink(at.WorkingDir, path));
        auto opened = TRY(OpenRegularFile(at.WorkingDir, path, Reach::Workspace));
        if (opened.Info.Size > maxEditBytes)
            return base::Error(fmt::format("{} is too large to edit ({} bytes)", path, opened.Info.Size));
        return opened;
    }
};

}  // namespace

std::shared_ptr<Tool> NewEditTool() { return std::make_shared<editTool>(); }

}  // namespace tools
