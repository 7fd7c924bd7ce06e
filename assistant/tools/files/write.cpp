#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/change_lock.h"
#include "assistant/tools/args/writes_inside.h"
#include "assistant/tools/files/diff.h"
#include "assistant/tools/files/letters.h"
#include "assistant/tools/files/spelling.h"
#include "assistant/tools/files/tools.h"
#include "base/text.h"
#include "internal/pathmatch/pathmatch.h"

namespace tools {
namespace {

constexpr std::size_t maxDiffedBytes = 200'000;
constexpr std::size_t maxReplacedBytes = 64u << 20;  // whose letters are looked at

bool overwrites(const std::string& workingDir, const std::string& path) {
    const auto info = files::Stat(path.starts_with('/') ? files::Clean(path) : files::Join(workingDir, path));
    return info && !info->IsFolder;
}

std::size_t countLines(std::string_view content) {
    const bool unfinished = !content.empty() && !content.ends_with('\n');
    return static_cast<std::size_t>(std::ranges::count(content, '\n')) + unfinished;
}

class writeTool : public Described, public WritesInside, public AlwaysAsks {
public:
    writeTool()
        : Described(
              "write",
              "Create a new file, or replace the entire contents of an existing one. Prefer edit for changing "
              "part of a file that already exists.",
              {"path", "content"},
              {
                  {"path", schema::String("Path to the file to write, relative to the working directory.")},
                  {"content", schema::String("The complete contents to write. This replaces the whole file.")},
              }) {}

    base::Result<> Precheck(const ToolContext& at, const Arguments& arguments) const override {
        if (!AnyString(arguments, "content")) return base::Error("content must be a string");
        return WritesInside::Precheck(at, arguments);
    }

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto path = ExistingPath(at.WorkingDir, OptionalString(arguments, "path"));
        Classification call{
            .Risk = Risk::Write, .Summary = "create " + ShortPath(path), .Paths = {path}, .Scope = path};
        if (overwrites(at.WorkingDir, path)) {
            call.Risk = Risk::Destructive;
            call.Summary = "replace " + ShortPath(path);
            call.Warning = "overwrites the existing file; its current contents are lost";
            call.Sources = {path};  // its answer shows the old lines
        }
        return call;
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto typed = TRY(RequiredString(arguments, "path"));
        const auto path = ExistingPath(at.WorkingDir, typed);
        const auto content = AnyString(arguments, "content");
        if (!content) return base::Error("content must be a string");
        TRY(ctx.Check());
        // Before the lock: while it is waited for, another agent or the person may write what this would
        // replace.
        const FileThen then(at.WorkingDir, path);
        const auto lock = LockForChange(at.WorkingDir, path);
        const auto bytes = ReadWorkingFile(at.WorkingDir, path, maxReplacedBytes).value_or("");
        const auto encoding = text::EncodingOf(bytes);
        const bool goesOver = encoding == text::Encoding::Windows1252 && IsAlwaysUtf8(path, *content);
        const auto stored = goesOver ? *content : TRY(InLettersOf(path, encoding, "", *content));
        TRY(WriteFileAtomic(at.WorkingDir, path, stored, then));
        const auto previous = bytes.size() > maxDiffedBytes ? "" : text::Decode(bytes, encoding);

        auto told = fmt::format("Wrote {} ({} lines, {} bytes).", path, countLines(*content), stored.size());
        if (stored != *content)
            told += encoding == text::Encoding::MarkedUtf8
                        ? " It still begins with a byte order mark."
                        : fmt::format(" It is in {}, as it was.", String(encoding));
        NoteWritten(ctx, at.WorkingDir, path, typed);
        if (pathmatch::Normalize(files::Base(path)) !=
            pathmatch::Normalize(files::Base(MeantPath(at.WorkingDir, typed))))
            told += " That is how the file was named already; to name it anew, use move.";
        if (!previous.empty() && previous != *content) told += "\n\n" + UnifiedDiff(path, previous, *content);
        return ToolResult{.Content = told + NoteIfOpenElsewhere(at.WorkingDir, path)};
    }
};

}  // namespace

std::shared_ptr<Tool> NewWriteTool() { return std::make_shared<writeTool>(); }

}  // namespace tools
