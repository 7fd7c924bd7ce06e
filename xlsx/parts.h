// The XML parts of a package and the links between them; only for this folder.
#pragma once
#include <vector>

#include "xlsx/package.h"
#include "xlsx/xml.h"

namespace xlsx {

inline constexpr auto MainPart = "xl/workbook.xml", MainLinks = "xl/_rels/workbook.xml.rels",
                      TypesPart = "[Content_Types].xml";
inline constexpr auto LinkSpace = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";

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

struct Link {
    std::string ID, Kind, Part;  // Kind is the last word of its type
};
base::Result<std::vector<Link>> LinksOf(const Package& package, std::string_view part);
// Empty when there is no such link, or when it leads nowhere.
std::string PartOf(const Package& package, const std::vector<Link>& links, std::string Link::*field,
                   std::string_view value);
// Makes a new part known to the package and to the workbook.
base::Result<Link> AddPart(Package& package, const std::string& kind, std::string_view stem,
                           std::string_view content);

// The number by which a cell says that its array formula grows with its result. Without it, applications keep
// the cells that it fills today, and show the formula in braces.
base::Result<int> MarkOfGrowing(Package& package);

}  // namespace xlsx
