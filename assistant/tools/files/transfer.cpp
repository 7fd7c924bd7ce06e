// move and copy.
#include <fmt/format.h>
#include <sys/stat.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/writes_inside.h"
#include "assistant/tools/files/pieces.h"
#include "assistant/tools/files/spelling.h"
#include "assistant/tools/files/tools.h"
#include "base/files/open_file.h"
#include "base/text.h"

namespace tools {
namespace {

struct transfer {
    Root Handle;
    std::string From, To;  // cleaned
    bool FromOutside = false;
};

std::vector<Property> transferProperties(std::string from) {
    return {
        {"from", schema::String(std::move(from))},
        {"to", schema::String("Destination path, relative to the working directory.")},
        {"overwrite", schema::Boolean("Replace the destination if it already exists. Defaults to false.")},
    };
}

Classification classifyTransfer(std::string_view verb, const ToolContext& at, const Arguments& arguments) {
    const auto from = ExistingPath(at.WorkingDir, OptionalString(arguments, "from"));
    const auto to = MeantPath(at.WorkingDir, OptionalString(arguments, "to"));
    const bool overwrite = OptionalBool(arguments, "overwrite") && !OnlyRespells(at.WorkingDir, from, to);
    return {
        .Risk = overwrite ? Risk::Destructive : Risk::Write,
        .Summary = fmt::format("{} {} to {}", verb, ShortPath(from), ShortPath(to)),
        .Warning = overwrite ? "replaces the destination if it exists" : "",
        .Paths = {from, to},
        .Scope = from + " -> " + to,
        .Sources = {from},
    };
}

base::Result<transfer> prepareTransfer(const std::string& workingDir, const Arguments& arguments, Reach reach) {
    const auto typedFrom = TRY(RequiredString(arguments, "from"));
    const auto typedTo = TRY(RequiredString(arguments, "to"));
    auto from = ExistingPath(workingDir, typedFrom);
    const bool isOutside =
        reach == Reach::Anywhere && from.starts_with('/') && !CleanWorkspacePath(workingDir, from);
    if (!isOutside) from = TRY(CleanWorkspacePath(workingDir, from));
    auto to = TRY(CleanWorkspacePath(workingDir, MeantPath(workingDir, typedTo)));
    if (from == to) return base::Error("from and to are the same path");
    auto root = TRY(OpenWorkingRoot(workingDir));
    if (!isOutside) TRY(root.LStat(from));
    if (root.LStat(to) && !OptionalBool(arguments, "overwrite") && !OnlyRespells(workingDir, from, to))
        return base::Error(fmt::format("{} already exists; pass overwrite: true to replace it", typedTo));
    return transfer{std::move(root), std::move(from), std::move(to), isOutside};
}

// As write does. Last before the transfer: one that is refused leaves no empty folder.
base::Result<> makeRoom(const transfer& job) {
    return job.Handle.MakeFolders(std::string(files::Folder(job.To)));
}

// A link that is moved onto its own target would leave nothing of the file.
base::Result<> rejectOneFile(const std::string& workingDir, const transfer& job) {
    struct ::stat from = {}, to = {};
    if (::stat(files::Join(workingDir, job.From).c_str(), &from) != 0) return {};
    if (::stat(files::Join(workingDir, job.To).c_str(), &to) != 0) return {};
    if (from.st_dev != to.st_dev || from.st_ino != to.st_ino) return {};
    return base::Error(fmt::format("{} and {} are the same file", job.From, job.To));
}

base::Result<RegularFile> openSource(const std::string& workingDir, const transfer& job) {
    if (job.FromOutside) return OpenRegularFile(workingDir, job.From, Reach::Anywhere);
    const auto source = TRY(job.Handle.Stat(job.From));
    if (source.IsFolder)
        return base::Error(fmt::format("{} is a directory; copy files individually", job.From));
    TRY(RejectNonRegularFile(job.From, source));
    return RegularFile{TRY(job.Handle.OpenFile(job.From)), source};
}

base::Result<transfer> prepareMove(const std::string& workingDir, const Arguments& arguments) {
    auto job = TRY(prepareTransfer(workingDir, arguments, Reach::Workspace));
    if (!OnlyRespells(workingDir, job.From, job.To)) TRY(rejectOneFile(workingDir, job));
    if (job.To.starts_with(job.From + "/"))
        return base::Error(fmt::format("{} can't be moved into itself", job.From));
    const auto old = job.Handle.LStat(job.To);
    if (old && old->IsFolder && !TRY(job.Handle.LStat(job.From)).IsFolder)
        TRY(RejectNonRegularFile(job.To, *old));
    return job;
}

struct copying : transfer {
    RegularFile Source;
    std::optional<files::Info> Old;  // what it replaces
};

base::Result<copying> prepareCopy(const std::string& workingDir, const Arguments& arguments) {
    auto job = TRY(prepareTransfer(workingDir, arguments, Reach::Anywhere));
    if (!job.FromOutside) TRY(rejectOneFile(workingDir, job));
    auto source = TRY(openSource(workingDir, job));
    std::optional<files::Info> old;
    if (const auto found = job.Handle.Stat(job.To)) old = *found;
    if (old) TRY(RejectNonRegularFile(job.To, *old));
    return copying{std::move(job), std::move(source), old};
}

base::Result<std::uint64_t> copyFile(base::Context& ctx, const std::string& workingDir, const copying& job) {
    const FileThen then(workingDir, job.To);

    TRY(makeRoom(job));
    std::uint64_t copied = 0;
    auto fill = [&](int copy) -> base::Result<> {
        for (Pieces pieces(job.Source.File.Number());;) {
            const auto piece = TRY(pieces.Next(ctx));
            if (piece.empty()) return {};
            TRY(files::WriteAll(copy, job.To, piece));
            copied += piece.size();
        }
    };
    TRY(job.Handle.Replace(job.To, job.Old ? job.Old->Mode : job.Source.Info.Mode,
                           job.Old ? Root::Umask::Ignore : Root::Umask::Apply, fill,
                           [&] { return then.CheckUnchanged(); }));
    return copied;
}

class moveTool : public Described, public WritesInside, public AlwaysAsks {
public:
    moveTool()
        : Described("move", "Move or rename a file or directory within the working directory.", {"from", "to"},
                    transferProperties("Existing path, relative to the working directory.")) {}

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        auto call = classifyTransfer("move", at, arguments);
        call.Change = Classification::Change::Moved;
        return call;
    }

    base::Result<> Foresee(const ToolContext& at, const Arguments& arguments) const override {
        TRY(prepareMove(at.WorkingDir, arguments));
        return {};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        TRY(ctx.Check());
        const auto job = TRY(prepareMove(at.WorkingDir, arguments));
        TRY(makeRoom(job));
        TRY(job.Handle.Rename(job.From, job.To));
        return ToolResult{.Content = fmt::format("Moved {} to {}.", job.From, job.To)};
    }
};

class copyTool : public Described, public WritesInside, public AlwaysAsks {
public:
    copyTool()
        : Described(
              "copy", "Copy a file within the working directory, or into it (a download, for example).",
              {"from", "to"},
              transferProperties("Existing file path, relative to the working directory, or an absolute one "
                                 "from elsewhere.")) {}

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        auto call = classifyTransfer("copy", at, arguments);
        call.Paths.erase(call.Paths.begin());  // the source doesn't change
        call.Change = Classification::Change::Copied;
        return call;
    }
    base::Result<> Precheck(const ToolContext& at, const Arguments& arguments) const override {
        TRY(WritesInside::Precheck(at, arguments));
        const auto from = MeantPath(at.WorkingDir, OptionalString(arguments, "from"));
        if (!from.starts_with('/')) TRY(CleanWorkspacePath(at.WorkingDir, from));
        return {};
    }

    base::Result<> Foresee(const ToolContext& at, const Arguments& arguments) const override {
        TRY(prepareCopy(at.WorkingDir, arguments));
        return {};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        TRY(ctx.Check());
        const auto job = TRY(prepareCopy(at.WorkingDir, arguments));
        const auto copied = TRY(copyFile(ctx, at.WorkingDir, job));
        return ToolResult{.Content = fmt::format("Copied {} to {} ({} bytes).", job.From, job.To, copied)};
    }
};

}  // namespace

std::shared_ptr<Tool> NewMoveTool() { return std::make_shared<moveTool>(); }
std::shared_ptr<Tool> NewCopyTool() { return std::make_shared<copyTool>(); }

}  // namespace tools
