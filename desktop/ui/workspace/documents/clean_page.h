// Rebuilds a converted document from what is known to be harmless: the page runs no script and loads nothing.
#pragma once
#include <functional>
#include <string>
#include <string_view>

namespace ui {

// In the page, and in the header that it is sent with.
inline constexpr std::string_view ConvertedPagePolicy =
    "default-src 'none'; img-src data:; style-src 'unsafe-inline'";

// From a picture's reference to its data address; empty: the picture is left out.
using ImageInliner = std::function<std::string(std::string_view reference)>;
// For the pictures that lie right beside this page.
ImageInliner NewImageInliner(std::string pagePath);

// In linear time, whatever the page.
std::string SanitizeConvertedHTML(std::string_view page, const ImageInliner& inliner = {});

}  // namespace ui
