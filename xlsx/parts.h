// The XML parts of a package; only for this folder.
#pragma once
#include "xlsx/package.h"
#include "xlsx/xml.h"

namespace xlsx {

inline constexpr auto MainPart = "xl/workbook.xml";

inline base::Result<pugi::xml_document> ParsePart(const Package& package, const std::string& part) {
    const auto content = TRY(package.Read(part));
    return TRY(xml::Parse(content), part);
}

// `change` is given its root element.
template <typename Change>
base::Result<> ChangePart(Package& package, const std::string& part, Change change) {
    const auto document = TRY(ParsePart(package, part));
    change(document.document_element());
    package.Put(part, xml::Print(document));
    return {};
}

}  // namespace xlsx
