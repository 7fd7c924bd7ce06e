// The picture of itself that a Pages, Numbers or Keynote document carries.
#pragma once
#include "desktop/ui/workspace/documents/formats.h"

namespace ui {

struct PackagePreview {
    std::string Bytes;
    std::string_view ContentType;  // a picture's, or PDF
};
std::optional<PackagePreview> ReadPackagePreview(const Document& document);
bool HasPackagePreview(const Document& document);  // by its name alone

}  // namespace ui
