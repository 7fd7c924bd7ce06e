// WebKitGTK's view, as a Surface holds it.
#pragma once
#include <webkit2/webkit2.h>

#include "desktop/native/linux/gtk.h"
#include "desktop/webview/surface.h"

namespace webview {

inline constexpr const char* privateWorld = "kovowenlo";

// It calls the functions of `options`, which must outlive it.
WebKitWebView* newView(const SurfaceOptions& options);

}  // namespace webview
