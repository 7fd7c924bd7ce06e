/*
 * Follows the links between a workbook's parts and adds new parts together with the entries that
 * announce them. LinksOf reads the links of one part, and PartOf picks a part from them. AddPart
 * stores the content, then declares its type and links it from the main part. MarkOfGrowing builds
 * on all three: it finds or adds the metadata part and returns the place of a cell mark in it,
 * adding what is lacking.
 */
#include "xlsx/parts.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "base/files/files.h"
#include "xlsx/texts.h"

namespace xlsx {
namespace {

// Targets count from the folder of the linking part, or from the root if they begin with "/". From
// xl/workbook.xml, worksheets/sheet1.xml becomes /xl/worksheets/sheet1.xml, and loses the first
// "/" to match the names in a Package. Of the type only the last segment is kept.
Link linkOf(xml::Node node, std::string_view from) {
    const std::string_view target = node.attribute("Target").value();
    const auto folder = target.starts_with('/') ? "/" : files::Join("/", files::Folder(from));
    return {node.attribute("Id").value(), std::string(files::Base(node.attribute("Type").value())),
            files::Join(folder, target).substr(1)};
}

// The place of the one child with that attribute, counted from 1; 0 when there is none.
int placeOf(xml::Node list, const char* attribute, std::string_view value) {
    for (int place = 0; auto child : list) {
        place++;
        if (child.attribute(attribute).value() == value) return place;
    }
    return 0;
}

void addCopy(xml::Node list, xml::Node child) {
    list.append_copy(child);
    // Counted anew rather than raised by one, so it comes out right even if the attribute was
    // missing.
    xml::Attribute(list, "count") = std::ranges::distance(list.children());
}

}  // namespace

base::Result<std::vector<Link>> LinksOf(const Package& package, std::string_view part) {
    // For xl/workbook.xml this is xl/_rels/workbook.xml.rels. A part without such a file simply
    // has no links, which is no error.
    const auto name = fmt::format("{}/_rels/{}.rels", files::Folder(part), files::Base(part));
    std::vector<Link> links;
    if (!package.Has(name)) return links;
    const auto document = TRY(ParsePart(package, name));
    for (auto node : xml::Children(document.document_element(), "Relationship"))
        links.push_back(linkOf(node, part));
    return links;
}

// `field` says which member of a link has to equal the value. The first match decides; if the
// package lacks its part, the result is empty, as without a match.
std::string PartOf(const Package& package, const std::vector<Link>& links, std::string Link::*field,
                   std::string_view value) {
    const auto found = std::ranges::find(links, value, field);
    return found != links.end() && package.Has(found->Part) ? found->Part : "";
}

base::Result<Link> AddPart(Package& package, const std::string& kind, std::string_view stem,
                           std::string_view content) {
    Link added{.Kind = kind};
    // Takes the first free number: beside sheet1 and sheet2 it is sheet3. The empty name only gets
    // the loop started.
    for (int number = 1; added.Part.empty() || package.Has(added.Part); number++)
        added.Part = fmt::format("xl/{}{}.xml", stem, number);
    // Some readers look only for xl/styles.xml.
    if (const auto only = fmt::format("xl/{}.xml", stem); kind != "worksheet" && !package.Has(only))
        added.Part = only;
    package.Put(added.Part, std::string(content));
    TRY(ChangePart(package, TypesPart, [&](xml::Node types) {
        const auto type = xml::Append(types, "Override");
        xml::Attribute(type, "PartName") = ("/" + added.Part).c_str();
        xml::Attribute(type, "ContentType") =
            fmt::format("application/vnd.openxmlformats-officedocument.spreadsheetml.{}+xml", kind).c_str();
    }));
    TRY(ChangePart(package, MainLinks, [&](xml::Node links) {
        // Starts after the number of links, so with three of them rId4 is tried first, and higher
        // ones while an ID is taken.
        auto number = std::ranges::distance(links.children());
        do added.ID = fmt::format("rId{}", ++number);
        while (links.find_child_by_attribute("Id", added.ID.c_str()));
        const auto node = xml::Append(links, "Relationship");
        xml::Attribute(node, "Id") = added.ID.c_str();
        xml::Attribute(node, "Type") = fmt::format("{}/{}", LinkSpace, kind).c_str();
        // Without "xl/", since linkOf adds the main part's folder again.
        xml::Attribute(node, "Target") = added.Part.substr(3).c_str();
    }));
    return added;
}

// A cell names an entry of `cellMetadata`; that names a kind by its place, and an entry of the kind's own list.
base::Result<int> MarkOfGrowing(Package& package) {
    constexpr auto kind = "XLDAPR";
    auto part = PartOf(package, TRY(LinksOf(package, MainPart)), &Link::Kind, "sheetMetadata");
    if (part.empty()) part = TRY(AddPart(package, "sheetMetadata", "metadata", texts::blank_metadata)).Part;
    int mark = 0;
    TRY(ChangePart(package, part, [&](xml::Node root) {
        const auto blank = xml::Parse(texts::blank_metadata);
        const auto ours = blank->document_element();
        const auto kinds = xml::Ensure(root, "metadataTypes");
        if (!placeOf(kinds, "name", kind)) {
            addCopy(kinds, xml::Child(ours, "metadataTypes").first_child());
            // Appended at the end, then moved: the format wants this list before those of cells
            // and values.
            const auto own = root.append_copy(xml::Child(ours, "futureMetadata"));
            const auto after = xml::Child(root, "cellMetadata") ? xml::Child(root, "cellMetadata")
                                                                : xml::Child(root, "valueMetadata");
            if (after) root.insert_move_before(own, after);
        }
        const auto number = std::to_string(placeOf(kinds, "name", kind));
        // The names are those that may stand before the list, should it have to be made.
        const auto marks = xml::Ensure(root, "cellMetadata",
                                       {"metadataTypes", "metadataStrings", "mdxMetadata", "futureMetadata"});
        const auto all = xml::Children(marks, "bk");
        const auto known = std::ranges::find_if(
            all, [&](xml::Node entry) { return xml::Child(entry, "rc").attribute("t").value() == number; });
        // Places count from 1. If none of three entries fits, this gives 4, the place of the one
        // appended below.
        mark = known - all.begin() + 1;
        if (known != all.end()) return;
        addCopy(marks, xml::Child(xml::Child(ours, "cellMetadata"), "bk"));
        // The copy names its kind by the place in the blank part; here other kinds may come before
        // it.
        xml::Attribute(xml::Child(marks.last_child(), "rc"), "t") = number.c_str();
    }));
    return mark;
}

}  // namespace xlsx
