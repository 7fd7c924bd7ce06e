#include "desktop/ui/workspace/documents/documents.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "desktop/ui/http/file_answer.h"
#include "desktop/ui/workspace/documents/clean_page.h"
#include "desktop/ui/workspace/documents/package_preview.h"

namespace ui {
namespace {

using enum RenderMethod;

constexpr std::chrono::seconds lookAgainAfter{60};  // the person may install LibreOffice when told to

base::Result<std::shared_ptr<const Document>> findDocument(Call& call) {
    auto file = TRY(ConfineToWorkspace(call.Ctx, FileRequestOf(call)));
    const auto info = file.View.Stat(file.Path);
    if (!info) return NotInWorkspace(file.AsSent);

    const auto extension = text::Lower(text::TrimAny(files::Extension(file.Path), "."));
    const auto* format = FindFormat(extension);
    if (!format) {
        const auto why = extension.empty()
                             ? "A file without an extension is not converted for viewing"
                             : fmt::format("The app does not convert .{} files for viewing", extension);
        return NotRendered("this format is not converted", why + "; open it in its own application.");
    }
    if (info->IsFolder && !format->IsPackage())
        return NotRendered("path is not a regular file", "That path is a folder, not a file.", 400);
    if (!info->IsFolder && !info->IsRegular)
        return NotRendered("path is not a regular file", "That path is not a regular file.", 400);
    return std::make_shared<const Document>(Document{std::move(file), *info, *format});
}

base::Result<std::vector<RenderMethod>> methodsToTry(const DocumentFormat& format, std::string_view via) {
    if (via.empty()) return format.Methods;
    for (const auto method : {LibreOffice, Textutil, Preview}) {
        if (String(method) != via) continue;
        if (std::ranges::count(format.Methods, method)) return std::vector{method};
        return NotRendered("not converted that way",
                           fmt::format("A {} is not shown through {}.", format.Kind, Label(method)));
    }
    return NotRendered("unknown via", text::Quote(via) + " is not a way of showing a file.", 400);
}

// Null when it is not installed, or no use for this document.
const Converter* converterFor(RenderMethod method, const Document& document, const Converters& converters) {
    const auto& converter = method == Textutil ? converters.Textutil : converters.LibreOffice;
    return converter.Program.empty() || document.Info.IsFolder ? nullptr : &converter;
}

void setRenderHeaders(Call& call, RenderMethod used, const Document& document, const Converters& converters) {
    std::vector<std::string> alternatives;
    for (const auto method : document.Format.Methods) {
        if (method == used) continue;
        if (method == Preview ? HasPackagePreview(document)
                              : converterFor(method, document, converters) != nullptr)
            alternatives.emplace_back(String(method));
    }
    auto& headers = call.Writer.Headers();
    headers.Set("X-Rendered-Via", String(used));
    headers.Set("X-Render-Alternatives", text::Join(alternatives, ","));
    if (headers.Has("Access-Control-Allow-Origin"))
        headers.Set("Access-Control-Expose-Headers", "X-Rendered-Via, X-Render-Alternatives");
}

base::Result<OpenedFile> openCopy(const base::Result<std::string>& path) {
    base::Descriptor file(::open(TRY(path).c_str(), O_RDONLY | O_CLOEXEC));
    const auto info = tools::StatAt(file.Number());
    if (!info) return NotRendered("conversion failed", "The converted copy could not be read back; try again.");
    return OpenedFile{std::move(file), *info};
}

base::Result<> answerCopy(Call& call, RenderMethod method, const OpenedFile& copy) {
    if (method == LibreOffice)
        return AnswerFile(call, "application/pdf", copy.File.Number(), copy.Info.Size, copy.Info.Modified);
    call.Writer.Headers().Set("Content-Security-Policy", ConvertedPagePolicy);
    return SendFile(call, "text/html; charset=utf-8", copy.File.Number(), {0, copy.Info.Size});
}

}  // namespace

base::Result<> Documents::AgentConverters(Call& call) {
    const auto now = converters();
    call.Writer.Headers().Set("Cache-Control", "no-store");
    return call.Answer(ConvertersResponse{!now.LibreOffice.Program.empty(), !now.Textutil.Program.empty()});
}

base::Result<> Documents::AgentFileRender(Call& call) {
    call.Writer.Headers().Set("Cache-Control", "no-store");
    const auto done = render(call);
    if (done) return {};
    if (const auto* failure = done.error().As<RenderFailure>()) return call.Answer(*failure, failure->Status);
    if (const auto* refused = done.error().As<Refused>(); refused && !refused->Plain)
        return call.Answer(RenderFailure{.Error = refused->Words, .Reason = refused->Words}, refused->Status);
    return done;
}

Converters Documents::converters() {
    const auto now = base::Context::Clock::now();
    std::lock_guard lock(mutex);
    if (!foundAt || now - *foundAt > lookAgainAfter) {
        found = find();
        foundAt = now;
    }
    return found;
}

base::Result<> Documents::render(Call& call) {
    const auto document = TRY(findDocument(call));
    const auto methods = TRY(methodsToTry(document->Format, call.TrimmedQuery("via")));
    const auto installed = converters();

    std::optional<base::Error> firstFailure;
    for (const auto method : methods) {
        if (method == Preview) {
            const auto preview = ReadPackagePreview(*document);
            if (!preview) continue;
            setRenderHeaders(call, method, *document, installed);
            if (AnsweredNotModified(call, document->Info.Modified)) return {};
            return call.AnswerContent(preview->ContentType, preview->Bytes);
        }
        const auto* converter = converterFor(method, *document, installed);
        if (!converter) continue;
        const auto copy = openCopy(conversions.ConvertCached(call.Ctx, document, *converter));
        if (copy) {
            setRenderHeaders(call, method, *document, installed);
            return answerCopy(call, method, *copy);
        }
        if (!firstFailure) firstFailure = copy.error();
        if (call.Ctx.Cancelled()) break;
    }
    if (firstFailure) return *firstFailure;
    return NotRendered("nothing here can show it",
                       UnavailableReason(*document, methods, !installed.LibreOffice.Program.empty()));
}

}  // namespace ui
