/*
 * Keeps the table of convertible documents and words the refusals for those that cannot be shown.
 * FindFormat hands out pointers into the table, and a Document refers to such an entry, whose
 * methods and wording then steer UnavailableReason. NotRendered packs a status and two texts into
 * the error that carries a refusal.
 */
#include "desktop/ui/workspace/documents/formats.h"

#include <fmt/format.h>

#include <algorithm>

namespace ui {
namespace {

using enum RenderMethod;

// Extensions are matched exactly, so they stay in lower case. Methods must not be empty, and
// Preview in first place is what makes a format a package.
const DocumentFormat formats[] = {
    {"doc", {LibreOffice, Textutil}, "Word 97–2003 document (.doc)", "Word or Pages"},
    {"rtf", {LibreOffice, Textutil}, "Rich Text document (.rtf)", "TextEdit or Word"},
    {"odt", {LibreOffice, Textutil}, "OpenDocument text (.odt)", "LibreOffice Writer or Word"},
    {"ppt", {LibreOffice}, "PowerPoint 97–2003 presentation (.ppt)", "PowerPoint or Keynote"},
    {"pptx", {LibreOffice}, "PowerPoint presentation (.pptx)", "PowerPoint or Keynote"},
    {"odp", {LibreOffice}, "OpenDocument presentation (.odp)", "LibreOffice Impress or Keynote"},
    {"ods", {LibreOffice}, "OpenDocument spreadsheet (.ods)", "LibreOffice Calc, Numbers or Excel"},
    {"xls", {LibreOffice}, "Excel 97–2003 workbook (.xls)", "Excel or Numbers"},
    {"docx", {LibreOffice}, "Word document (.docx)", "Word or Pages"},
    {"pages", {Preview, LibreOffice}, "Pages document (.pages)", "Pages"},
    {"numbers", {Preview, LibreOffice}, "Numbers spreadsheet (.numbers)", "Numbers"},
    {"key", {Preview, LibreOffice}, "Keynote presentation (.key)", "Keynote"},
};

// Three endings: LibreOffice was tried but is missing; it is there but the package is a folder,
// which it does not convert; or nothing is added, as when only the preview was asked for.
std::string withoutPreview(const Document& document, bool triedLibreOffice, bool hasLibreOffice) {
    std::string_view besides;
    if (triedLibreOffice && !hasLibreOffice)
        besides = ", and LibreOffice, which could convert it, is not installed";
    else if (triedLibreOffice && document.Info.IsFolder)
        besides = ", and LibreOffice converts only the single-file form of it";
    return fmt::format("This {} holds no preview picture (it was saved without one){}. Open it in {}.",
                       document.Format.Kind, besides, document.Format.Applications);
}

}  // namespace

std::string_view String(RenderMethod method) {
    // Indexed by the enumerator's value: keep the order of RenderMethod, and add a name here and
    // in Label with each new method.
    constexpr std::string_view names[] = {"libreoffice", "textutil", "preview"};
    return names[std::to_underlying(method)];
}

std::string_view Label(RenderMethod method) {
    constexpr std::string_view labels[] = {"LibreOffice", "macOS's textutil", "the preview saved inside it"};
    return labels[std::to_underlying(method)];
}

// The pointer stays valid as long as the program runs, since the table never changes.
const DocumentFormat* FindFormat(std::string_view extension) {
    const auto* found = std::ranges::find(formats, extension, &DocumentFormat::Extension);
    return found == std::end(formats) ? nullptr : found;
}

base::Error NotRendered(std::string error, std::string reason, int status) {
    return base::Error::Of(RenderFailure{status, std::move(error), std::move(reason)});
}

std::string UnavailableReason(const Document& document, const std::vector<RenderMethod>& tried,
                              bool hasLibreOffice) {
    const auto& format = document.Format;
    // Each sentence takes the kind first and the applications second.
    const auto say = [&](fmt::format_string<const std::string_view&, const std::string_view&> sentence) {
        return fmt::format(sentence, format.Kind, format.Applications);
    };
    // The order of these checks matters. Packages go first because their methods include Preview,
    // which the sentences below do not cover; ppt goes before the check for a single method, which
    // it would also meet.
    if (format.IsPackage())
        return withoutPreview(document, std::ranges::count(tried, LibreOffice), hasLibreOffice);
    if (format.Extension == "ppt")
        return "PowerPoint 97–2003 presentations (.ppt) use a binary format this app cannot draw itself. With "
               "LibreOffice installed it is converted and shown here; otherwise open it in "
               "PowerPoint or Keynote.";
    if (format.Methods.size() == 1)
        return say(
            "A {} is shown here once LibreOffice converts it, and LibreOffice is not installed. "
            "Install it to see it in the app, or open it in {}.");
    // Only doc, rtf and odt get this far. Two tried means that no way was asked for by name; with
    // one, tried[0] tells which, so tried must not be empty.
    if (tried.size() > 1)
        return say(
            "A {} is shown here once LibreOffice or macOS's textutil converts it, and neither is "
            "available. Install LibreOffice to see it in the app, or open it in {}.");
    if (tried[0] == Textutil)
        return say(
            "macOS's textutil, which turns a {} into a page, is only on a Mac. "
            "Install LibreOffice to see it in the app, or open it in {}.");
    return say(
        "LibreOffice is not installed, so this {} cannot be converted that way. "
        "Install it, or open it in {}.");
}

}  // namespace ui
