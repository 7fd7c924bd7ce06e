// The kinds of document that the page can't draw itself, the ways to show each, and what is said when none
// works.
#pragma once
#include <string>
#include <vector>

#include "base/json/json.h"
#include "desktop/ui/workspace/confine.h"

namespace ui {

enum class RenderMethod { LibreOffice, Textutil, Preview };
std::string_view String(RenderMethod method);  // "libreoffice", "textutil", "preview"
std::string_view Label(RenderMethod method);   // for the person

struct DocumentFormat {
    std::string_view Extension;         // lower case, without the dot
    std::vector<RenderMethod> Methods;  // in the order in which they are tried
    std::string_view Kind;
    std::string_view Applications;

    bool IsPackage() const { return Methods[0] == RenderMethod::Preview; }  // a folder, or a ZIP archive
};
const DocumentFormat* FindFormat(std::string_view extension);  // null when it is not converted

struct Document {
    WorkspaceFile File;
    files::Info Info;
    const DocumentFormat& Format;
};

// Found in a failure with Error::As<RenderFailure>().
struct RenderFailure {
    int Status = 422;
    std::string Error;   // a few words
    std::string Reason;  // a sentence for the person

    std::string Text() const { return Reason; }
};
constexpr auto JsonFields(const RenderFailure&) {
    return json::Fields{
        json::Field("error", &RenderFailure::Error),
        json::Field("reason", &RenderFailure::Reason),
    };
}
base::Error NotRendered(std::string error, std::string reason, int status = 422);

// None of `tried` could even begin.
std::string UnavailableReason(const Document& document, const std::vector<RenderMethod>& tried,
                              bool hasLibreOffice);

}  // namespace ui
