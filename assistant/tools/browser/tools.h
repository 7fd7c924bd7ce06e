// The tools of this folder, for browsing.cpp.
#pragma once
#include "assistant/tools/browser/core/tool.h"

namespace tools {

using BrowserToolPtr = std::shared_ptr<BrowserTool>;

// navigating.cpp
BrowserToolPtr NewBrowserNavigate(const BrowserChat& chat);
BrowserToolPtr NewBrowserBack(const BrowserChat& chat);

// acting.cpp
BrowserToolPtr NewBrowserClick(const BrowserChat& chat);
BrowserToolPtr NewBrowserType(const BrowserChat& chat);
BrowserToolPtr NewBrowserFields(const BrowserChat& chat);

// reading.cpp
BrowserToolPtr NewBrowserRead(const BrowserChat& chat);
BrowserToolPtr NewBrowserReadAll(const BrowserChat& chat);
BrowserToolPtr NewBrowserLinks(const BrowserChat& chat);
BrowserToolPtr NewBrowserWaitFor(const BrowserChat& chat);

// scrolling.cpp
BrowserToolPtr NewBrowserScroll(const BrowserChat& chat);
BrowserToolPtr NewBrowserScrollers(const BrowserChat& chat);

// looking.cpp
BrowserToolPtr NewBrowserSnapshot(const BrowserChat& chat);
BrowserToolPtr NewBrowserScreenshot(const BrowserChat& chat);

// tabs.cpp
BrowserToolPtr NewBrowserTabs(const BrowserChat& chat);
BrowserToolPtr NewBrowserNewTab(const BrowserChat& chat);
BrowserToolPtr NewBrowserSwitchTab(const BrowserChat& chat);
BrowserToolPtr NewBrowserCloseTab(const BrowserChat& chat);

// prompts.cpp
BrowserToolPtr NewBrowserDialog(const BrowserChat& chat);
BrowserToolPtr NewBrowserUpload(const BrowserChat& chat);

// pdf.cpp
class PdfBrowser;
std::shared_ptr<PdfBrowser> NewPdfBrowser(const BrowserChat& chat);
BrowserToolPtr NewBrowserPDF(const BrowserChat& chat);

// Each in the file of its name.
BrowserToolPtr NewBrowserMedia(const BrowserChat& chat);
BrowserToolPtr NewBrowserSequence(const BrowserChat& chat);
class RecipeMemory;
BrowserToolPtr NewBrowserAskUser(const BrowserChat& chat, RecipeMemory& recipes);

}  // namespace tools
