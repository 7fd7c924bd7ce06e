#include "desktop/ui/workspace/documents/converters.h"

#include <fmt/format.h>

#include "assistant/tools/args/workspace.h"
#include "assistant/tools/shell/sandbox.h"
#include "base/files/open_file.h"
#include "base/process/process.h"
#include "base/text_forms.h"
#include "config/child_environment.h"
#include "desktop/ui/workspace/documents/clean_page.h"
#include "net/file_url.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t largestPage = 10u << 20;
constexpr std::size_t keptOfLog = 64u << 10, shownOfLog = 240;

// To look at a stranger's document must not tell its author: LibreOffice would fetch the pictures that it links
// to.
constexpr std::string_view profileSettings = R"(<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
<item oor:path="/org.openoffice.Office.Common/Security/Scripting">
<prop oor:name="BlockUntrustedRefererLinks" oor:op="fuse"><value>true</value></prop>
</item>
</oor:items>
)";

base::Error failed(std::string reason) { return NotRendered("conversion failed", std::move(reason)); }

base::Result<std::string> copyInput(const Document& document, const std::string& work) {
    const auto from = document.File.Open();
    if (!from) return NotRendered("could not read the file", "The file could not be read.", 404);
    const auto path = fmt::format("{}/input.{}", work, document.Format.Extension);
    base::Descriptor to(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!to.IsOpen())
        return NotRendered("no room to convert", "The app could not copy the file to convert it.");

    const auto notCopied =
        NotRendered("could not read the file", "The file could not be copied to convert it.");
    for (std::uint64_t copied = 0; copied <= LargestDocument;) {
        const auto piece = files::ReadUpTo(from->File.Number(), 1u << 20);
        if (!piece || !files::WriteAll(to.Number(), path, *piece)) return notCopied;
        if (piece->empty()) return to.Close() ? base::Result<std::string>(path) : notCopied;
        copied += piece->size();
    }
    return NotRendered(
        "file is too large to convert",
        fmt::format("It is over {} MB, and larger files are not converted for viewing. Open it in {}.",
                    LargestDocument >> 20, document.Format.Applications),
        413);
}

base::Result<std::string> makeFolder(const std::string& work, std::string_view name) {
    auto path = files::Join(work, name);
    if (!files::MakeFolders(path, 0700)) return NoWorkFolder();
    return path;
}

std::string logTail(std::string_view log) {
    const auto line = text::OneLine(log);
    return line.size() > shownOfLog ? "…" + line.substr(line.size() - shownOfLog) : line;
}

std::string limitText(std::chrono::milliseconds limit) {
    if (limit < 1s) return base::DurationText(limit);
    return limit == 1s ? "1 second" : fmt::format("{} seconds", (limit + 500ms) / 1s);
}

// Gives the end of what it has printed.
base::Result<std::string> runConverter(base::Context& ctx, const Converter& converter, const Document& document,
                                       const std::string& work, std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), converter.Program);
    arguments.insert(arguments.begin(), converter.Before.begin(), converter.Before.end());
    std::string log;
    const auto keep = [&](std::string_view piece) {
        log += piece;
        if (log.size() > 2 * keptOfLog) log.erase(0, log.size() - keptOfLog);
    };
    base::Context limited(ctx, converter.Limit);
    const auto ended = base::Run(
        limited, {
                     .Arguments = std::move(arguments),
                     .Folder = work,
                     .Environment = config::WithoutSecrets({"TMPDIR=" + work, "TMP=" + work, "TEMP=" + work}),
                     .OnOutput = keep,
                     .JoinErrors = true,
                     .Grace = 2s,
                     .KillLate = true,
                 });

    auto tail = logTail(log);
    if (ended && ended->Status == 0) return tail;
    if (ctx.Cancelled()) return ConversionCancelled();
    const auto label = Label(converter.Method);
    if (!ended && ended.error().Is(base::ErrDeadline))
        return NotRendered("conversion timed out",
                           fmt::format("{} took longer than {} to convert it, so it was stopped.", label,
                                       limitText(converter.Limit)));
    if (tail.empty()) tail = ended ? fmt::format("exit status {}", ended->Status) : ended.error().Text();
    return failed(fmt::format("{} could not convert this {}: {}", label, document.Format.Kind, tail));
}

base::Result<> convertWithLibreOffice(base::Context& ctx, const Converter& converter, const Document& document,
                                      const std::string& work, const std::string& result) {
    const auto input = TRY(copyInput(document, work));
    const auto out = TRY(makeFolder(work, "out"));
    // With the person's own profile, a LibreOffice that they have open would be asked to do it.
    const auto profile = "-env:UserInstallation=" + net::FileUrl(TRY(makeFolder(work, "profile")));
    if (!files::Write(TRY(makeFolder(work, "profile/user")) + "/registrymodifications.xcu", profileSettings))
        return NoWorkFolder();
    const auto said = TRY(
        runConverter(ctx, converter, document, work,
                     {"--headless", "--invisible", "--norestore", "--nologo", "--nodefault", "--nolockcheck",
                      "--nofirststartwizard", profile, "--convert-to", "pdf", "--outdir", out, input}));
    const auto pdf = out + "/input.pdf";
    if (const auto info = files::Stat(pdf); !info || info->Size == 0)
        return failed(fmt::format("LibreOffice did not produce a PDF of this {}{}", document.Format.Kind,
                                  said.empty() ? "." : ": " + said));
    if (!files::Rename(pdf, result)) return CopyNotKept();
    return {};
}

base::Result<> convertWithTextutil(base::Context& ctx, const Converter& converter, const Document& document,
                                   const std::string& work, const std::string& result) {
    const auto& format = document.Format;
    const auto input = TRY(copyInput(document, work));
    const auto path = TRY(makeFolder(work, "out")) + "/index.html";
    TRY(runConverter(ctx, converter, document, work,
                     {"-convert", "html", "-noload", "-strip", "-output", path, input}));

    const auto page = files::ReadRegular(path, largestPage);
    if (!page && page.error().Is(base::ErrNotExist))
        return failed(fmt::format("macOS's textutil did not produce a page from this {}.", format.Kind));
    if (!page && page.error().Is(files::ErrTooLarge))
        return NotRendered(
            "too long to show",
            fmt::format("Converted, this {} is over {} MB of text, too long to show here. Open it in {}.",
                        format.Kind, largestPage >> 20, format.Applications));
    if (!page) return failed("The converted page could not be read.");
    if (!files::Write(result, SanitizeConvertedHTML(*page, NewImageInliner(path)), 0600))
        return failed("The converted page could not be kept; try again.");
    return {};
}

std::string firstProgram(std::initializer_list<std::string> names) {
    for (const auto& name : names)
        if (auto path = base::FindProgram(name)) return *std::move(path);
    return {};
}

}  // namespace

base::Result<> Converter::Convert(base::Context& ctx, const Document& document, const std::string& work,
                                  const std::string& result) const {
    const auto convert = Method == RenderMethod::Textutil ? convertWithTextutil : convertWithLibreOffice;
    return convert(ctx, *this, document, work, result);
}

Converters FindConverters() {
    const std::string bundled = "/Applications/LibreOffice.app/Contents/MacOS/soffice";
    Converters found;
    found.LibreOffice.Program =
        firstProgram({"soffice", "libreoffice", bundled, files::Home().value_or("") + bundled,
                      "/opt/homebrew/bin/soffice", "/usr/local/bin/soffice"});
    if (!found.LibreOffice.Program.empty()) found.LibreOffice.Before = tools::WithoutNetwork();
    found.Textutil.Program = firstProgram({"/usr/bin/textutil"});
    return found;
}

base::Error ConversionCancelled() { return NotRendered("cancelled", "The request was cancelled."); }

base::Error NoWorkFolder() {
    return NotRendered("no room to convert", "The app could not make a folder to convert in.");
}

base::Error CopyNotKept() { return failed("The converted copy could not be kept; try again."); }

}  // namespace ui
