// read_pdf: a PDF as a person reads it, from the overview to a few pages.
#pragma once
#include <memory>
#include <string>

#include "assistant/tool.h"

namespace tools {

// The chat's browser, with its sign-ins.
class PdfBrowser {
public:
    virtual ~PdfBrowser() = default;
    // The address to fetch: `url` when the agent may browse there; without one, that of the PDF open in the
    // tab. For a file of the working folder, its whole path.
    virtual base::Result<std::string> Address(base::Context& ctx, const std::string& workingDir,
                                              const std::string& url) = 0;
    virtual base::Result<std::string> Fetch(base::Context& ctx, const std::string& address) = 0;
};

// Without a browser it reads files only. It keeps its last documents, so each session has one of its own.
std::shared_ptr<assistant::Tool> NewReadPDFTool(std::shared_ptr<PdfBrowser> browser = nullptr);

}  // namespace tools
