// The programs that turn a document into something the page can show. They only ever see a copy of it.
#pragma once
#include "desktop/ui/workspace/documents/formats.h"

namespace ui {

inline constexpr std::uint64_t LargestDocument = 100u << 20;

struct Converter {
    RenderMethod Method;
    std::string Program;  // empty: it is not installed
    std::chrono::milliseconds Limit;
    std::vector<std::string> Before{};  // words of the command that stand before it

    // Leaves a PDF or a cleaned page at `result`, which lies in the empty folder `work`. Every failure is a
    // RenderFailure.
    base::Result<> Convert(base::Context& ctx, const Document& document, const std::string& work,
                           const std::string& result) const;
};

struct Converters {
    Converter LibreOffice{RenderMethod::LibreOffice, "", std::chrono::seconds(90)};
    Converter Textutil{RenderMethod::Textutil, "", std::chrono::seconds(20)};
};
Converters FindConverters();

// What the converters and the cache both have to say.
base::Error ConversionCancelled();
base::Error NoWorkFolder();
base::Error CopyNotKept();

}  // namespace ui
