#include "xlsx/workbook.h"

#include <fmt/format.h>

#include <set>

#include "base/files/files.h"
#include "base/text.h"
#include "xlsx/parts.h"
#include "xlsx/sheet_part.h"
#include "xlsx/texts.h"

namespace xlsx {
namespace {

constexpr std::size_t maxSheetName = 31, maxSheets = 5000;
// Excel allows 1 to 32,767. After one, nobody can tell a circle that comes to rest from a running count; and
// what moves for so long is not worth the time of all other formulas.
constexpr int fewestRounds = 100, mostRounds = 1000;

std::string_view linkID(xml::Node sheet) {
    return sheet
        .find_attribute([](auto attribute) { return std::string_view(attribute.name()).ends_with(":id"); })
        .value();
}

// The order in which formulas were last calculated. One that names a cell without a formula counts as damage.
base::Result<> dropCalculationChain(Package& package) {
    const auto links = TRY(LinksOf(package, MainPart));
    const auto chain = std::ranges::find(links, "calcChain", &Link::Kind);
    if (chain == links.end()) return {};
    package.Remove(chain->Part);
    TRY(ChangePart(package, MainLinks, [&](xml::Node root) {
        root.remove_child(root.find_child_by_attribute("Id", chain->ID.c_str()));
    }));
    return ChangePart(package, TypesPart, [&](xml::Node root) {
        root.remove_child(root.find_child_by_attribute("PartName", ("/" + chain->Part).c_str()));
    });
}

base::Result<> readSharedTexts(const Package& package, const std::string& part, Reading& reading) {
    if (part.empty()) return {};
    const auto content = TRY(package.Read(part));
    const auto add = [&](xml::Node item) -> base::Result<> {
        TRY(CheckShared(reading.SharedTexts.emplace_back(xml::RichText(item)).Text()));
        return reading.TakeRoom();
    };
    TRY(xml::ParseAround(content, "sst", "si", add), part);
    return {};
}

// Says that all formulas were calculated here, for the cells that the file holds now. Other programs keep what
// they don't understand, this too, when they put in other numbers and leave the old results.
constexpr auto markName = "calculated", markSpace = "urn:kovowenlo:calculated";

base::Result<Package> withMark(Package package) {
    const auto sum = package.Checksum(MainPart);
    TRY(ChangePart(package, MainPart, [&](xml::Node root) {
        const auto known = xml::Child(root, "extLst");
        auto list = known ? known : xml::Append(root, "extLst");
        while (const auto old = list.find_child_by_attribute("uri", markSpace)) list.remove_child(old);
        auto extension = xml::Append(list, "ext");
        xml::Attribute(extension, "uri") = markSpace;
        const auto mark = extension.append_child(markName);
        xml::Attribute(mark, "xmlns") = markSpace;
        xml::Attribute(mark, "sum") = sum;
    }));
    return package;
}

bool hasMark(const Package& package, xml::Node root) {
    const auto mark = xml::Child(root, "extLst").find_child_by_attribute("uri", markSpace).child(markName);
    return mark && mark.attribute("sum").as_uint() == package.Checksum(MainPart);
}

// What is damaged in one is no matter to the cells. `wasOpened`: in an application, after its last change.
std::map<std::string, Pivot> readPivotCaches(const Package& package, const std::vector<Link>& links,
                                             bool wasOpened) {
    std::map<std::string, Pivot> caches;
    for (const auto& link : links) {
        if (link.Kind != "pivotCacheDefinition" || caches.contains(link.Part)) continue;
        auto& cache = caches[link.Part] = {.Cache = link.Part};
        const auto document = ParsePart(package, link.Part);
        if (!document) continue;
        const auto root = document->document_element();
        cache.IsOld = !wasOpened && root.attribute("refreshOnLoad").as_bool();
        const auto source = xml::Child(xml::Child(root, "cacheSource"), "worksheetSource");
        if (source.attribute("r:id")) continue;  // in another workbook
        const auto sheet = xml::DecodeText(source.attribute("sheet").value());
        if (!sheet.empty()) cache.Source = fmt::format("'{}'!", text::ReplaceAll(sheet, "'", "''"));
        cache.Source += xml::DecodeText(source.attribute(source.attribute("name") ? "name" : "ref").value());
    }
    return caches;
}

void readNotes(xml::Node root, Sheet& sheet) {
    for (auto note : xml::Children(xml::Child(root, "commentList"), "comment"))
        if (const auto at = ParseCell(note.attribute("ref").value()))
            sheet.Notes.try_emplace(*at, xml::RichText(xml::Child(note, "text")));
    // Answers follow each other. What else the file holds for them asks older applications to be renewed.
    std::map<Position, std::string> threads;
    for (auto note : xml::Children(root, "threadedComment"))
        if (const auto at = ParseCell(note.attribute("ref").value())) {
            auto& thread = threads[*at];
            thread += (thread.empty() ? "" : "\n") + std::string(xml::Child(note, "text").text().get());
        }
    for (auto& [at, thread] : threads) sheet.Notes[at] = std::move(thread);
}

// `seen`: a part that is named a thousand times would be unpacked as often.
base::Result<> readSheet(const Package& package, Reading& reading, std::set<std::string>& seen, Sheet& sheet) {
    if (sheet.Part.empty() || !seen.insert(text::Lower(sheet.Part)).second) return {};
    TRY(ReadSheet(TRY(package.Read(sheet.Part)), reading, sheet));
    const auto links = TRY(LinksOf(package, sheet.Part));
    for (const auto& link : links) {
        if (link.Kind == "pivotTable" && seen.insert(text::Lower(link.Part)).second)
            for (const auto& cache : LinksOf(package, link.Part).value_or(std::vector<Link>()))
                if (const auto known = reading.PivotCaches.find(cache.Part); known != reading.PivotCaches.end())
                    sheet.Pivots.push_back(known->second);
        if ((link.Kind == "comments" || link.Kind == "threadedComment") &&
            seen.insert(text::Lower(link.Part)).second)
            if (const auto document = ParsePart(package, link.Part))
                readNotes(document->document_element(), sheet);
        if (link.Kind != "table" || !package.Has(link.Part) || !seen.insert(text::Lower(link.Part)).second)
            continue;
        const auto document = TRY(ParsePart(package, link.Part));
        const auto root = document.document_element();
        const auto area = ParseArea(root.attribute("ref").value());
        if (!area) continue;
        auto& table = sheet.Tables.emplace_back(root.attribute("displayName").value(), *area,
                                                root.attribute("headerRowCount").as_bool(true),
                                                root.attribute("totalsRowCount").as_bool());
        table.Part = link.Part;
        for (auto column : xml::Children(xml::Child(root, "tableColumns"), "tableColumn"))
            table.Columns.push_back(xml::DecodeText(column.attribute("name").value()));
        if (xml::Child(xml::Child(root, "autoFilter"), "filterColumn")) sheet.Filtered = true;
    }
    return {};
}

base::Result<> checkSheetName(std::string_view name) {
    if (name.empty() || text::CountRunes(name) > maxSheetName)
        return base::Error("a sheet's name has 1 to 31 characters");
    if (name.find_first_of(":\\/?*[]") != name.npos ||
        std::ranges::any_of(name, [](unsigned char c) { return c < ' '; }))
        return base::Error("a sheet's name cannot hold any of : \\ / ? * [ ] or a control character");
    if (name.starts_with('\'') || name.ends_with('\''))
        return base::Error("a sheet's name cannot begin or end with an apostrophe");
    return {};
}

}  // namespace

base::Result<Workbook> Workbook::New() {
    Workbook book{Package()};
    book.package.Put(TypesPart, std::string(texts::blank_types));
    book.package.Put("_rels/.rels", std::string(texts::blank_root));
    book.package.Put(MainPart, std::string(texts::blank_workbook));
    book.package.Put(MainLinks, std::string(texts::blank_links));
    TRY(AddPart(book.package, "styles", "styles", texts::blank_styles));
    TRY(book.read());
    return book;
}

base::Result<Workbook> Workbook::Open(std::string bytes) {
    Workbook book(TRY(Package::Open(std::move(bytes))));
    TRY(book.read());
    return book;
}

base::Result<> Workbook::read() {
    if (!package.Has(MainPart) || !package.Has(MainLinks))
        return base::Error("not an Excel workbook (no xl/workbook.xml)");
    const auto document = TRY(ParsePart(package, MainPart));
    const auto root = document.document_element();
    const auto links = TRY(LinksOf(package, MainPart));
    const auto ofKind = [&](std::string_view kind) { return PartOf(package, links, &Link::Kind, kind); };

    stylesPart = ofKind("styles");
    const auto styles = stylesPart.empty() ? std::string(texts::blank_styles) : TRY(package.Read(stylesPart));
    Styles = TRY(Styles::Parse(styles, package.Read(ofKind("theme")).value_or("")), stylesPart);
    Calendar.From1904 = xml::Child(root, "workbookPr").attribute("date1904").as_bool();
    const auto calculation = xml::Child(root, "calcPr");
    IsRounded = !calculation.attribute("fullPrecision").as_bool(true);
    if (calculation.attribute("iterate").as_bool()) {
        Rounds = std::clamp(calculation.attribute("iterateCount").as_int(), fewestRounds, mostRounds);
        SmallestStep = calculation.attribute("iterateDelta").as_double(0.001);
    }
    const bool wasOpened = !calculation.attribute("fullCalcOnLoad").as_bool();
    for (auto name : xml::Children(xml::Child(root, "definedNames"), "definedName"))
        Names.emplace_back(name.attribute("name").value(), name.text().get(),
                           name.attribute("localSheetId").as_int(-1));

    Reading reading{.Calendar = Calendar, .PivotCaches = readPivotCaches(package, links, wasOpened)};
    TRY(readSharedTexts(package, ofKind("sharedStrings"), reading));
    std::set<std::string> seen;
    for (auto node : xml::Children(xml::Child(root, "sheets"), "sheet")) {
        if (Sheets.size() == maxSheets) return base::Error("it has more sheets than can be opened here");
        auto& sheet = Sheets.emplace_back();
        sheet.Name = xml::DecodeText(node.attribute("name").value());
        sheet.Hidden = std::string_view(node.attribute("state").as_string("visible")) != "visible";
        sheet.Part = PartOf(package, links, &Link::ID, linkID(node));
        TRY(readSheet(package, reading, seen, sheet), "sheet " + text::Quote(sheet.Name));
    }
    const auto active =
        xml::Child(xml::Child(root, "bookViews"), "workbookView").attribute("activeTab").as_uint();
    ActiveSheet = active < Sheets.size() ? active : 0;

    // Earlier versions marked it so. Other programs keep that, and the old results.
    const bool hasEarlierMark = calculation.attribute("calcCompleted").as_bool();
    const bool isManual = std::string_view(calculation.attribute("calcMode").value()) == "manual";
    Results = hasMark(package, root)          ? Results::Right
              : !wasOpened && !hasEarlierMark ? Results::Old
              : findOnlyZeros()               ? Results::Zeros
              : isManual                      ? Results::Manual
                                              : Results::Unproven;
    return {};
}

std::optional<int> Workbook::FindSheet(std::string_view name) const {
    for (std::size_t index = 0; index < Sheets.size(); index++)
        if (Sheets[index].Name == name) return index;
    for (std::size_t index = 0; index < Sheets.size(); index++)
        if (text::EqualFold(Sheets[index].Name, name)) return index;
    return std::nullopt;
}

base::Result<int> Workbook::AddSheet(const std::string& name) {
    TRY(checkSheetName(name));
    if (FindSheet(name)) return base::Error("there is a sheet of that name already");
    if (Sheets.size() == maxSheets) return base::Error("the workbook has no room for another sheet");
    const auto added = TRY(AddPart(package, "worksheet", "worksheets/sheet", texts::blank_sheet));
    TRY(ChangePart(package, MainPart, [&](xml::Node root) {
        const auto list = xml::Child(root, "sheets");
        long long number = 0;
        for (auto other : list) number = std::max<long long>(number, other.attribute("sheetId").as_uint());
        const auto node = xml::Append(list, "sheet");
        if (!root.attribute("xmlns:r")) xml::Attribute(root, "xmlns:r") = LinkSpace;
        xml::Attribute(node, "name") = xml::EncodeText(name).c_str();
        xml::Attribute(node, "sheetId") = number + 1;
        xml::Attribute(node, "r:id") = added.ID.c_str();
    }));
    auto& sheet = Sheets.emplace_back();
    sheet.Name = name;
    sheet.Part = added.Part;
    sheet.Frame = texts::blank_sheet;
    return int(Sheets.size()) - 1;
}

bool Workbook::findOnlyZeros() const {
    bool any = false;
    for (const auto& sheet : Sheets)
        for (const auto& [column, cells] : sheet.Columns)
            for (const auto& [row, cell] : cells) {
                if (!cell.Formula || cell.Stored.IsBlank()) continue;
                if (!cell.Stored.IsNumber() || cell.Stored.Number() != 0) return false;
                any = true;
            }
    return any;
}

bool Workbook::HasResult(const Cell& cell) const {
    const auto& value = cell.Stored;
    return !value.IsBlank() && !(Results == Results::Old && value.IsNumber() && value.Number() == 0);
}

std::string Workbook::Shown(const Value& value, int style) const {
    auto shown = Styles.FormatAt(style).Show(value, Calendar);
    return shown ? *std::move(shown) : value.Plain();
}

base::Result<> Workbook::saveStyles() {
    if (!Styles.Changed()) return {};
    if (stylesPart.empty()) stylesPart = TRY(AddPart(package, "styles", "styles", "")).Part;
    package.Put(stylesPart, Styles.Print());
    return {};
}

// Those that were read from a file have their mark.
base::Result<> Workbook::markGrowingFormulas() {
    std::string mark;
    for (auto& sheet : Sheets)
        for (const auto at : sheet.Spilled) {
            auto& cell = sheet.Columns.at(at.Column).at(at.Row);
            if (!cell.Formula || !cell.Formula->Grows) continue;  // it was overwritten
            if (!cell.Kept) cell.Kept = std::make_unique<Cell::Remains>();
            if (cell.Kept->Attributes.contains(" cm=")) continue;
            if (mark.empty()) mark = fmt::format(" cm=\"{}\"", TRY(MarkOfGrowing(package)));
            cell.Kept->Attributes += mark;
        }
    return {};
}

base::Result<std::string> Workbook::Save() {
    TRY(markGrowingFormulas());
    for (const auto& sheet : Sheets)
        if (sheet.Changed) package.Put(sheet.Part, TRY(WriteSheet(sheet), "sheet " + text::Quote(sheet.Name)));
    TRY(saveStyles());
    TRY(dropCalculationChain(package));
    for (const auto& sheet : Sheets)
        for (const auto& pivot : sheet.Pivots)
            if (pivot.IsOld)
                TRY(ChangePart(package, pivot.Cache,
                               [](xml::Node root) { xml::Attribute(root, "refreshOnLoad") = 1; }));
    TRY(ChangePart(package, MainPart, [](xml::Node root) {
        auto settings =
            xml::Ensure(root, "calcPr", {"sheets", "functionGroups", "externalReferences", "definedNames"});
        xml::Attribute(settings, "fullCalcOnLoad") = 1;
        settings.remove_attribute("calcCompleted");  // the earlier mark
    }));
    // The next time, the results are known to be right, and a 0 to be one.
    return TRY(withMark(TRY(Package::Open(TRY(package.Save()))))).Save();
}

}  // namespace xlsx
