#include <fmt/format.h>

#include <cmath>

#include "base/text.h"
#include "xlsx/formula.h"
#include "xlsx/sheet_part.h"
#include "xlsx/xml.h"

namespace xlsx {
namespace {

// Of a what-if table: its input cells, its formulas, and the values that Excel puts into the former. Empty when
// it has lost one of them.
std::string whatIfText(xml::Node node, const Area& fills) {
    const auto& [top, left, bottom, right] = fills;
    const bool hasTwo = node.attribute("dt2D").as_bool();
    const std::string first = node.attribute("r1").value(), second = node.attribute("r2").value();
    if (top == 1 || left == 1 || !ParseCell(first) || (hasTwo && !ParseCell(second))) return "";
    const auto above = AreaName({top - 1, left, top - 1, right}),
               before = AreaName({top, left - 1, bottom, left - 1});
    if (hasTwo)
        return fmt::format("TABLE({},{},{},{},{})", first, second, CellName({top - 1, left - 1}), above,
                           before);
    const bool isRow = node.attribute("dtr").as_bool();
    return fmt::format("TABLE({},{},{})", first, isRow ? before : above, isRow ? above : before);
}

class rowReader {
public:
    rowReader(Reading& reading, Sheet& sheet) : reading(reading), sheet(sheet) {}

    base::Result<> Read(xml::Node row) {
        TRY(reading.TakeRoom());
        at = {row.attribute("r").as_int(at.Row + 1), 0};
        TRY(CheckPosition({at.Row, 1}));
        if (auto attributes = xml::AttributesExcept(row, {"r", "spans"}); !attributes.empty())
            sheet.Rows[at.Row] = {std::move(attributes), row.attribute("ht").as_double(),
                                  row.attribute("hidden").as_bool(),
                                  row.attribute("customFormat").as_bool() ? row.attribute("s").as_int() : 0};
        for (auto node : row) {
            if (xml::Name(node) != "c") continue;
            TRY(reading.TakeRoom());
            at.Column++;
            if (const auto name = node.attribute("r")) at = TRY(ParseCell(name.value()));
            TRY(CheckPosition(at));
            auto& column = sheet.Columns[at.Column];
            const auto& cell = column.insert_or_assign(column.end(), at.Row, readCell(node))->second;
            if (cell.Formula) TRY(CheckShared(*cell.Formula->Source));
        }
        return {};
    }

    // Once the columns are read. An array formula that meets another formula stays as it is.
    base::Result<> FillArrays() {
        for (const auto from : arrays) {
            const auto& formula = sheet.Columns[from.Column][from.Row].Formula;
            if (!formula || !formula->Fills) continue;  // another cell of the same name has replaced it
            const auto fills = *formula->Fills;
            const int size = fills.Height() * fills.Width();
            const bool isComputable = std::exchange(formula->Computable, false);
            if (formula->IsWhatIf) formula->Fills.reset();
            if (size > reading.ArrayRoom) continue;
            reading.ArrayRoom -= size;
            std::vector<Position> others;
            for (int row = fills.Top; row <= fills.Bottom; row++)
                for (int column = fills.Left; column <= fills.Right; column++)
                    if (Position{row, column} != from) others.push_back({row, column});
            const bool meetsAnother = std::ranges::any_of(others, [&](Position other) {
                const auto* cell = sheet.Find(other);
                return sheet.Filled.contains(other) || (cell && cell->Formula);
            });
            if (meetsAnother) continue;
            formula->Computable = isComputable;
            formula->Fills = fills;
            for (const auto other : others) {
                if (!sheet.Find(other)) {
                    TRY(reading.TakeRoom());
                    Cell blank{.Style = sheet.StyleAt(other)};
                    sheet.Columns[other.Column].emplace(other.Row, std::move(blank));
                }
                sheet.Filled[other] = from;
            }
        }
        return {};
    }

    // A cell may come before the one that holds its group's text.
    void JoinGroups() {
        for (auto& [column, cells] : sheet.Columns)
            for (auto& [row, cell] : cells) {
                if (!cell.Formula || !cell.Formula->Source->empty()) continue;
                const auto group = groups.find(cell.Formula->Group);
                if (group != groups.end()) std::tie(cell.Formula->Source, cell.Formula->Origin) = group->second;
            }
    }

private:
    Cell readCell(xml::Node node) {
        Cell cell{.Style = node.attribute("s").as_int()};
        Cell::Remains kept{.Attributes = xml::AttributesExcept(node, {"r", "s", "t"})};
        const std::string_view type = node.attribute("t").value();
        for (auto child : node) {
            const auto name = xml::Name(child);
            if (name == "f") {
                cell.Formula = readFormula(child);
                cell.Formula->Grows = node.attribute("cm");
                if (node.attribute("vm") || (node.attribute("cm") && !cell.Formula->Fills))
                    cell.Formula->Computable = false;
                if (cell.Formula->Fills && (cell.Formula->Computable || cell.Formula->IsWhatIf))
                    arrays.push_back(at);
            } else if (name == "v" || name == "is") {
                if (!readValue(child, type, cell)) kept.Content = xml::Print(child);
            } else if (!name.empty()) {
                kept.Elements += xml::Print(child);
            }
        }
        if (cell.Formula && type == "str" && cell.Stored.IsBlank()) cell.Stored = "";
        if (kept.Attributes.empty() && kept.Elements.empty() && kept.Content.empty()) return cell;
        kept.Type = type;
        cell.Kept = std::make_unique<Cell::Remains>(std::move(kept));
        return cell;
    }

    // False when the element says more than the cell can hold.
    bool readValue(xml::Node node, std::string_view type, Cell& cell) const {
        const std::string_view written = node.text().get();
        if (xml::Name(node) == "is") {
            cell.Stored = xml::RichText(node);
            return !xml::Child(node, "r") && !xml::Child(node, "rPh");
        }
        if (written.empty()) return true;
        if (type == "s") {
            const auto index = text::Parse<std::size_t>(text::Trim(written)).value_or(-1);
            if (index >= reading.SharedTexts.size()) return false;
            cell.SharedText = index;
            cell.Stored = reading.SharedTexts[index];
        } else if (type == "b") {
            cell.Stored = node.text().as_bool();
        } else if (type == "e") {
            cell.Stored = FaultAtStart(written).value_or(Fault::Value);
            return FaultText(cell.Stored.Fault()) == written;
        } else if (type == "str" || type == "inlineStr") {
            cell.Stored = xml::DecodeText(written);
        } else {
            const auto number = type == "d" ? reading.Calendar.Parse(text::TrimAny(written, "Z"))
                                            : text::Parse<double>(text::Trim(written));
            cell.Stored = number && std::isfinite(*number) ? Value(*number) : Value(std::string(written));
            return cell.Stored.IsNumber() && type != "d";
        }
        return true;
    }

    std::unique_ptr<Formula> readFormula(xml::Node node) {
        const std::string_view kind = node.attribute("t").value();
        std::string source = node.text().get();
        if (source.contains(" :") || source.contains(": ")) source = WithRangesJoined(source);
        auto formula = std::make_unique<Formula>(
            source.empty() ? noText : std::make_shared<const std::string>(xml::DecodeText(source)), at,
            xml::AttributesExcept(node, {}));
        if (kind == "array" || kind == "dataTable") {
            const auto area = ParseArea(node.attribute("ref").value());
            if (area && Position{area->Top, area->Left} == at && area->Width() <= MostFilled / area->Height())
                formula->Fills = area;
        }
        formula->Computable = kind != "dataTable" && (kind != "array" || formula->Fills);
        if (kind == "dataTable" && formula->Fills && source.empty()) {
            const auto text = whatIfText(node, *formula->Fills);
            formula->IsWhatIf = !text.empty();
            formula->Source = std::make_shared<const std::string>(text);
        }
        if (kind == "shared") {
            formula->Group = node.attribute("si").as_int();
            if (!source.empty()) groups.try_emplace(formula->Group, formula->Source, at);
        }
        return formula;
    }

    Reading& reading;
    Sheet& sheet;
    Position at;
    const std::shared_ptr<const std::string> noText = std::make_shared<const std::string>();
    std::map<int, std::pair<std::shared_ptr<const std::string>, Position>> groups;
    std::vector<Position> arrays;
};

void readView(xml::Node root, Sheet& sheet) {
    const auto views = xml::Children(xml::Child(root, "sheetViews"), "sheetView");
    if (views.empty()) return;
    sheet.Gridlines = views.back().attribute("showGridLines").as_bool(true);
    const auto pane = xml::Child(views.back(), "pane");
    if (std::string_view(pane.attribute("state").value()).starts_with("frozen"))
        sheet.Frozen = {std::clamp(pane.attribute("ySplit").as_int(), 0, MaxRow),
                        std::clamp(pane.attribute("xSplit").as_int(), 0, MaxColumn)};
}

void readSizes(xml::Node root, Sheet& sheet) {
    const auto defaults = xml::Child(root, "sheetFormatPr");
    sheet.RowHeight = defaults.attribute("defaultRowHeight").as_double();
    if (const auto width = defaults.attribute("defaultColWidth").as_double(); width > 0)
        sheet.ColumnWidth = width;
    for (auto run : xml::Children(xml::Child(root, "cols"), "col")) {
        auto& settings =
            sheet.ColumnRuns.emplace_back(run.attribute("min").as_int(), run.attribute("max").as_int());
        if (const auto width = run.attribute("width")) settings.Width = width.as_double();
        settings.Hidden = run.attribute("hidden").as_bool();
        settings.Style = run.attribute("style").as_int();
    }
    std::ranges::stable_sort(sheet.ColumnRuns, {}, &ColumnSettings::Last);
}

// Those that read from another sheet are extensions of the format.
void readDropDowns(xml::Node root, Sheet& sheet) {
    const auto read = [&](xml::Node list) {
        for (auto rule : xml::Children(list, "dataValidation")) {
            if (std::string_view(rule.attribute("type").value()) != "list") continue;
            const auto formula = xml::Child(rule, "formula1"), own = xml::Child(formula, "f");
            auto& offered = sheet.DropDowns.emplace_back();
            offered.Formula = xml::DecodeText((own ? own : formula).text().get());
            if (offered.Formula.starts_with('=')) offered.Formula.erase(0, 1);  // by libraries
            const auto cells = rule.attribute("sqref") ? rule.attribute("sqref").value()
                                                       : xml::Child(rule, "sqref").text().get();
            for (const auto name : text::Words(cells))
                if (const auto area = ParseArea(name)) offered.Cells.push_back(*area);
        }
    };
    read(xml::Child(root, "dataValidations"));
    for (auto extension : xml::Children(xml::Child(root, "extLst"), "ext"))
        read(xml::Child(extension, "dataValidations"));
}

}  // namespace

base::Result<> Reading::TakeRoom() {
    if (Room == 0) return base::Error("it has more cells than can be opened here");
    Room--;
    return {};
}

base::Result<> CheckShared(std::string_view text) {
    if (text.size() > 4 * MaxTextLength) return base::Error("it has a text that is longer than a cell can be");
    return {};
}

base::Result<> ReadSheet(std::string_view part, Reading& reading, Sheet& sheet) {
    rowReader rows(reading, sheet);
    const auto document =
        TRY(xml::ParseAround(part, "sheetData", "row", [&](xml::Node row) { return rows.Read(row); }));
    rows.JoinGroups();
    const auto root = document.document_element();
    if (xml::Name(root) == "worksheet") sheet.Frame = xml::Print(document);
    sheet.Dimension = ParseArea(xml::Child(root, "dimension").attribute("ref").value());
    sheet.Filtered = xml::Child(xml::Child(root, "autoFilter"), "filterColumn");
    for (auto merge : xml::Children(xml::Child(root, "mergeCells"), "mergeCell")) {
        const std::string_view corners = merge.attribute("ref").value();
        if (const auto area = ParseArea(corners); area && corners.contains(':')) sheet.Merges.push_back(*area);
    }
    readView(root, sheet);
    readSizes(root, sheet);
    readDropDowns(root, sheet);
    return rows.FillArrays();
}

}  // namespace xlsx
