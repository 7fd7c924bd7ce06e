#include <fmt/format.h>

#include <set>

#include "base/text.h"
#include "xlsx/formula.h"
#include "xlsx/sheet_part.h"
#include "xlsx/xml.h"

namespace xlsx {
namespace {

class rowWriter {
public:
    rowWriter(std::string& out, std::string_view prefix) : out(out), prefix(prefix) {}

    void Write(const Sheet& sheet) {
        const auto cells = sheet.Cells();
        for (const auto& [at, cell] : cells)
            if (cell->Formula && cell->Formula->Origin == at) wholeGroups.insert(cell->Formula->Group);

        auto cell = cells.begin();
        for (auto settings = sheet.Rows.begin(); cell != cells.end() || settings != sheet.Rows.end();) {
            const int nextSettings = settings != sheet.Rows.end() ? settings->first : MaxRow + 1;
            const int row = cell != cells.end() ? std::min(cell->first.Row, nextSettings) : nextSettings;
            open("row",
                 fmt::format(" r=\"{}\"{}", row, row == nextSettings ? settings++->second.Attributes : ""));
            for (; cell != cells.end() && cell->first.Row == row; ++cell) writeCell(cell->first, *cell->second);
            close("row");
        }
    }

private:
    void open(std::string_view name, std::string_view attributes = {}) {
        out.append("<").append(prefix).append(name).append(attributes).append(">");
    }
    void close(std::string_view name) { out.append("</").append(prefix).append(name).append(">"); }
    void element(std::string_view name, std::string_view content, std::string_view attributes = {}) {
        open(name, attributes);
        xml::AppendEscaped(out, content);
        close(name);
    }

    static std::string_view typeOf(const Cell& cell) {
        if (cell.Kept && !cell.Kept->Content.empty()) return cell.Kept->Type;
        if (cell.SharedText >= 0) return "s";
        if (cell.Stored.IsText()) return cell.Formula ? "str" : "inlineStr";
        return cell.Stored.IsBool() ? "b" : cell.Stored.IsFault() ? "e" : "";
    }

    void writeCell(Position at, const Cell& cell) {
        auto attributes = " r=\"" + CellName(at) + '"';
        if (cell.Style) attributes += fmt::format(" s=\"{}\"", cell.Style);
        if (const auto type = typeOf(cell); !type.empty()) {
            attributes += " t=\"";
            xml::AppendEscaped(attributes, type);
            attributes += '"';
        }
        if (cell.Kept) attributes += cell.Kept->Attributes;
        open("c", attributes);
        if (cell.Formula) writeFormula(at, *cell.Formula);
        writeValue(cell);
        if (cell.Kept) out += cell.Kept->Elements;
        close("c");
    }

    void writeFormula(Position at, const Formula& formula) {
        if (formula.Origin == at)
            element("f", formula.IsWhatIf ? "" : xml::EncodeText(*formula.Source), formula.Attributes);
        else if (wholeGroups.contains(formula.Group))
            element("f", "", formula.Attributes);
        else  // the cell that held the group's text was overwritten
            element("f", xml::EncodeText(Shifted(*formula.Source, at.Row - formula.Origin.Row,
                                                 at.Column - formula.Origin.Column)));
    }

    void writeValue(const Cell& cell) {
        const auto& value = cell.Stored;
        if (cell.Kept && !cell.Kept->Content.empty()) {
            out += cell.Kept->Content;
        } else if (cell.SharedText >= 0) {
            element("v", std::to_string(cell.SharedText));
        } else if (value.IsNumber()) {
            element("v", fmt::format("{}", value.Number()));
        } else if (value.IsBool()) {
            element("v", value.Bool() ? "1" : "0");
        } else if (value.IsText() && !cell.Formula) {
            open("is");
            element("t", xml::EncodeText(value.Text()), " xml:space=\"preserve\"");
            close("is");
        } else if (!value.IsBlank()) {
            element("v", xml::EncodeText(value.Plain()));
        }
    }

    std::string& out;
    const std::string_view prefix;
    std::set<int> wholeGroups;
};

void writeDimension(xml::Node root, const Sheet& sheet) {
    if (sheet.Columns.empty()) return;
    Area box{MaxRow, sheet.Columns.begin()->first, 1, sheet.Columns.rbegin()->first};
    for (const auto& [column, cells] : sheet.Columns) {
        box.Top = std::min(box.Top, cells.begin()->first);
        box.Bottom = std::max(box.Bottom, cells.rbegin()->first);
    }
    xml::Attribute(xml::Ensure(root, "dimension", {"sheetPr"}), "ref") = AreaName(box).c_str();
}

void writeFrozenRows(xml::Node root, int rows) {
    const auto views = xml::Ensure(root, "sheetViews", {"sheetPr", "dimension"});
    if (!xml::Child(views, "sheetView")) xml::Attribute(xml::Ensure(views, "sheetView"), "workbookViewId") = 0;
    auto view = xml::Children(views, "sheetView").back();
    for (auto selection : xml::Children(view, "selection"))
        view.remove_child(selection);  // they name the old panes
    view.remove_attribute("topLeftCell");
    auto pane = xml::Ensure(view, "pane");
    pane.remove_attributes();
    xml::Attribute(pane, "ySplit") = rows;
    xml::Attribute(pane, "topLeftCell") = CellName({rows + 1, 1}).c_str();
    xml::Attribute(pane, "activePane") = "bottomLeft";
    xml::Attribute(pane, "state") = "frozen";
}

// A run that holds a changed column is cut there, and each piece keeps what else the run said.
void writeWidths(xml::Node root, const std::map<int, double>& widths) {
    auto list = xml::Ensure(root, "cols", {"sheetPr", "dimension", "sheetViews", "sheetFormatPr"});
    const auto runs = xml::Children(list, "col");
    std::vector<std::pair<xml::Node, double>> columns(MaxColumn + 1);
    for (auto run : runs) {
        const auto last = std::min(run.attribute("max").as_int(), MaxColumn);
        for (int column = std::max(run.attribute("min").as_int(), 1); column <= last && !columns[column].first;
             column++)
            columns[column].first = run;
    }
    for (const auto& [column, width] : widths) columns[column].second = width;
    for (int first = 1, last = 1; first <= MaxColumn; first = ++last) {
        while (last < MaxColumn && columns[last + 1] == columns[first]) last++;
        const auto& [old, width] = columns[first];
        if (!old && width == 0) continue;
        const auto run = old ? list.append_copy(old) : xml::Append(list, "col");
        xml::Attribute(run, "min") = first;
        xml::Attribute(run, "max") = last;
        if (width == 0) continue;
        xml::Attribute(run, "width") = fmt::format("{}", width).c_str();
        xml::Attribute(run, "customWidth") = 1;
    }
    for (auto run : runs) list.remove_child(run);
}

void writeMerges(xml::Node root, const std::vector<Area>& merges) {
    auto list = xml::Ensure(root, "mergeCells",
                            {"sheetData", "sheetCalcPr", "sheetProtection", "protectedRanges", "scenarios",
                             "autoFilter", "sortState", "dataConsolidate", "customSheetViews"});
    list.remove_children();
    for (const auto& area : merges)
        xml::Attribute(xml::Append(list, "mergeCell"), "ref") = AreaName(area).c_str();
    xml::Attribute(list, "count") = merges.size();
    if (merges.empty()) root.remove_child(list);
}

}  // namespace

base::Result<std::string> WriteSheet(const Sheet& sheet) {
    if (sheet.Frame.empty()) return base::Error("it is a chart or another tab that holds no cells");
    const auto document = TRY(xml::Parse(sheet.Frame));
    const auto root = document.document_element();
    auto rows = xml::Ensure(root, "sheetData", {"sheetPr", "dimension", "sheetViews", "sheetFormatPr", "cols"});
    writeDimension(root, sheet);
    if (sheet.FrozenChanged) writeFrozenRows(root, sheet.Frozen.Row);
    if (!sheet.NewWidths.empty()) writeWidths(root, sheet.NewWidths);
    if (sheet.MergesChanged) writeMerges(root, sheet.Merges);

    rows.append_child(pugi::node_comment);  // parsing has dropped all others
    const auto frame = xml::Print(document);
    const auto around = text::Cut(frame, fmt::format("<!----></{}>", rows.name()));
    if (!around) return base::Error("its XML has no place for the rows");
    std::string out(around->first);
    rowWriter(out, xml::Prefix(rows)).Write(sheet);
    out += fmt::format("</{}>{}", rows.name(), around->second);
    return out;
}

}  // namespace xlsx
