// Lets looks and notes go with their rows, as they do when a person sorts a list or puts a row into it.
#include <array>
#include <set>

#include "base/text.h"
#include "xlsx/list_shape.h"
#include "xlsx/moved_rows.h"
#include "xlsx/parts.h"
#include "xlsx/workbook.h"

namespace xlsx {
namespace {

// How the rows of a list look, as it was. Stripes belong to their place, whoever stands there.
class rowLooks {
public:
    rowLooks(const Sheet& sheet, Styles& styles, const MovedRows& moved)
        : sheet(sheet), styles(styles), list(moved.Written) {
        while (heldAny(list.Top - 1)) list.Top--;
        list.Bottom = moved.Written.Top - 1;
        while (heldAny(list.Bottom + 1)) list.Bottom++;
        findStripes();
    }

    const Area& Rows() const { return list; }

    // As most of its rows, or else the row above; but without what marks some of them: a task is not done, nor
    // an invoice paid, because most others are. None below headings.
    base::Result<std::optional<int>> OfNewRow(Position at) {
        if (list.Height() < 2) return std::nullopt;
        const auto [column, isNew] = columns.try_emplace(at.Column);
        auto& [usual, plainest] = column->second;
        if (isNew) std::tie(usual, plainest) = compareRows(at.Column);
        const Position above{std::clamp(at.Row - 1, list.Top + 1, list.Bottom), at.Column};
        int style = usual.value_or(sheet.StyleAt(above));
        style = TRY(styles.With(style, Styles::Part::Font, styles.At(plainest).Strike ? 0 : plainest));
        return TRY(styles.With(style, Styles::Part::Fill, Stripe(at).value_or(plainest)));
    }

    bool HasStripe(Position at) const { return isStriped && fillAt(at) == stripes[at.Row & 1]; }
    // A style with the stripe of that place.
    std::optional<int> Stripe(Position at) const {
        for (int row = list.Top + 1; isStriped && row <= list.Bottom; row++)
            if ((row - at.Row) % 2 == 0 && HasStripe({row, at.Column})) return sheet.StyleAt({row, at.Column});
        return std::nullopt;
    }

private:
    static int marksOf(const Style& look) {
        const bool isColored = !look.Color.empty() && look.Color != "000000";
        return look.Strike + look.Bold + look.Italic + look.Underline + isColored + !look.Fill.empty();
    }

    // The style of most rows, if two have the same, and the one with the fewest marks.
    std::pair<std::optional<int>, int> compareRows(int column) const {
        std::map<int, int> counts;
        for (int row = list.Top + 1; row <= list.Bottom; row++) counts[sheet.StyleAt({row, column})]++;
        const auto most = std::ranges::max_element(counts, {}, [](const auto& known) { return known.second; });
        const auto plainest = std::ranges::min_element(counts, {}, [&](const auto& known) {
            return std::pair(marksOf(styles.At(known.first)), -known.second);
        });
        return {most->second > 1 ? std::optional(most->first) : std::nullopt, plainest->first};
    }

    bool heldAny(int row) const {
        for (int column = list.Left; column <= list.Right; column++)
            if (const auto cell = sheet.FindOld({row, column}); cell && !cell->IsEmpty()) return true;
        return false;
    }

    const std::string& fillAt(Position at) const {
        const int style = sheet.StyleAt(at);
        auto fill = fills.find(style);
        if (fill == fills.end()) fill = fills.emplace(style, styles.At(style).Fill).first;
        return fill->second;
    }

    // Headings and a row of totals may look as they like. In a short list, every other one may
    // happen to be marked.
    void findStripes() {
        constexpr int fewest = 3;
        std::array<std::map<std::string, int>, 2> counts;
        for (int row = list.Top + 1; row <= list.Bottom; row++) counts[row & 1][fillAt({row, list.Left})]++;
        for (const int side : {0, 1}) {
            const auto& own = counts[side];
            const auto best = std::ranges::max_element(own, {}, [](const auto& fill) { return fill.second; });
            if (best == own.end() || best->second < fewest) return;
            stripes[side] = best->first;
        }
        const auto last = fillAt({list.Bottom, list.Left});
        const auto strays = [&](int side) {
            const auto stray = counts[side].find(stripes[1 - side]);
            const int count = stray == counts[side].end() ? 0 : stray->second;
            return count - ((list.Bottom & 1) == side && last == stripes[1 - side]);
        };
        isStriped = stripes[0] != stripes[1] && strays(0) <= 0 && strays(1) <= 0;
    }

    const Sheet& sheet;
    Styles& styles;
    Area list;
    bool isStriped = false;
    std::array<std::string, 2> stripes;  // their fills, in even rows and in odd ones
    mutable std::map<int, std::string> fills;
    std::map<int, std::pair<std::optional<int>, int>> columns;  // see compareRows
};

bool isEmpty(const Sheet& sheet, const Area& list, int row) {
    for (Position at{row, list.Left}; at.Column <= list.Right; at.Column++)
        if (const auto cell = sheet.Find(at); cell && !cell->IsEmpty()) return false;
    return true;
}

// So one was put in or taken out. After sorting, borders stay where they are, as in the applications.
bool keepsOrder(const MovedRows& moved) {
    int last = 0;
    for (const auto& [row, from] : moved.From) {
        if (from > 0 && from < last) return false;
        last = std::max(last, from);
    }
    return true;
}

base::Result<> moveLooks(const Workbook& book, Sheet& sheet, Styles& styles, const MovedRows& moved) {
    rowLooks looks(sheet, styles, moved);
    const auto& list = looks.Rows();
    ListShape shape(book, sheet, {list.Top + 1, list.Left, list.Bottom, list.Right});
    std::vector<std::pair<Position, int>> changes;
    const auto change = [&](Position at, int style) { changes.emplace_back(at, style); };
    const bool any = moved.Any(), isSorted = !keepsOrder(moved);
    for (int row = moved.Written.Top, next = list.Bottom + 1; row <= moved.Written.Bottom; row++) {
        const auto known = moved.From.find(row);
        const int from = known == moved.From.end() ? -1 : known->second;
        const bool isBelow = row == next, joins = isBelow && (from > 0 || (from == 0 && shape.Fits(row)));
        if (joins) {
            shape.TakeIn();
            next++;
        }
        const bool isVacated = from < 0 && any && isEmpty(sheet, list, row);
        const auto to = moved.To.find(row);  // of a total that made room for this row
        const bool madeRoom = to != moved.To.end() && to->second > 0 && to->second != row;
        for (Position at{row, list.Left}; at.Column <= list.Right; at.Column++) {
            if (from > 0 && from != row) {
                const Position old{from, at.Column};
                int style = sheet.StyleAt(old);
                if (const auto stripe = looks.HasStripe(old) ? looks.Stripe(at) : std::nullopt)
                    style = TRY(styles.With(style, Styles::Part::Fill, *stripe));
                if (isSorted) style = TRY(styles.With(style, Styles::Part::Borders, sheet.StyleAt(at)));
                change(at, style);
            } else if (from == 0) {
                std::optional<int> style;
                if (row <= list.Bottom ? any : joins && (madeRoom || sheet.StyleAt(at) == 0))
                    style = TRY(looks.OfNewRow(at));
                if (!style && madeRoom) {
                    const int blank = sheet.StyleAt({list.Bottom + 1, at.Column});
                    style = TRY(styles.With(sheet.StyleAt(at), Styles::Part::Font, blank));
                    style = TRY(styles.With(*style, Styles::Part::Fill, blank));
                }
                if (style) change(at, *style);
            } else if (isVacated) {
                change(at, sheet.StyleAt({list.Bottom + 1, at.Column}));
            }
        }
    }
    for (const auto& [at, style] : changes)
        if (sheet.StyleAt(at) != style) sheet.SetStyle(at, style);
    return {};
}

using Places = std::map<Position, Position>;

// Where the notes go. One whose row is gone goes below the others, so that it stands beside nobody else; one
// that nothing is known of makes room, since no cell has two.
Places newPlaces(const Sheet& sheet, const MovedRows& moved) {
    Places places, origins;
    const auto move = [&](Position from, Position to) {
        places[from] = to;
        origins[to] = from;
    };
    const auto goesTo = [&](Position at) {
        const auto to = moved.Written.Holds(at) ? moved.To.find(at.Row) : moved.To.end();
        return to == moved.To.end() ? -1 : to->second;
    };
    for (const auto& [at, note] : sheet.Notes)
        if (const int row = goesTo(at); row > 0) move(at, {row, at.Column});
    int last = moved.Written.Bottom;
    while (last > moved.Written.Top && isEmpty(sheet, moved.Written, last)) last--;
    for (const auto& [at, note] : sheet.Notes) {
        if (places.contains(at)) continue;
        auto free = at;
        if (goesTo(at) == 0) {
            free.Row = last + 1;
            while (!isEmpty(sheet, moved.Written, free.Row) || origins.contains(free) ||
                   sheet.Notes.contains(free))
                free.Row++;
        }
        while (origins.contains(free)) free = origins.at(free);
        move(at, free);
    }
    std::erase_if(places, [](const auto& place) { return place.first == place.second; });
    return places;
}

void moveReference(xml::Node node, const Places& places) {
    auto reference = node.attribute("ref");
    const auto at = ParseCell(reference.value());
    if (const auto to = at ? places.find(*at) : places.end(); to != places.end())
        reference = CellName(to->second).c_str();
}

// The box of a note, which names its cell once more, and its own corners.
void moveBox(xml::Node shape, const Places& places) {
    const auto data = xml::Child(shape, "ClientData");
    auto row = xml::Child(data, "Row").text(), column = xml::Child(data, "Column").text();
    auto anchor = xml::Child(data, "Anchor").text();
    if (!row || !column) return;
    const auto to = places.find({row.as_int() + 1, column.as_int() + 1});
    if (to == places.end()) return;
    const int distance = to->second.Row - to->first.Row;
    row = to->second.Row - 1;
    const auto corners = text::Split(anchor.get(), ",");
    if (corners.size() != 8) return;
    std::vector<std::string> moved;
    for (std::size_t at = 0; at < corners.size(); at++) {
        const auto number = text::Parse<int>(text::Trim(corners[at])).value_or(0);
        moved.push_back(std::to_string(at == 2 || at == 6 ? std::max(number + distance, 0) : number));
    }
    anchor = text::Join(moved, ", ").c_str();
}

// A link of a row that is gone would lead from somebody else's name to its old place.
base::Result<> moveLinks(Sheet& sheet, const MovedRows& moved) {
    if (!sheet.Frame.contains("hyperlink")) return {};
    const auto document = TRY(xml::Parse(sheet.Frame));
    auto list = xml::Child(document.document_element(), "hyperlinks");
    for (auto link : xml::Children(list, "hyperlink")) {
        const auto at = ParseCell(link.attribute("ref").value());
        if (!at || !moved.Written.Holds(*at)) continue;
        const auto to = moved.To.find(at->Row);
        if (to == moved.To.end()) continue;
        if (to->second == 0)
            list.remove_child(link);
        else
            link.attribute("ref") = CellName({to->second, at->Column}).c_str();
    }
    if (list && !list.first_child()) document.document_element().remove_child(list);
    sheet.Frame = xml::Print(document);
    sheet.Changed = true;
    return {};
}

}  // namespace

base::Result<> Workbook::moveNotes(Sheet& sheet, const std::map<Position, Position>& places) {
    if (places.empty()) return {};
    std::vector<std::pair<std::string, pugi::xml_document>> parts;
    for (const auto& link : TRY(LinksOf(package, sheet.Part))) {
        if (link.Kind != "comments" && link.Kind != "threadedComment" && link.Kind != "vmlDrawing") continue;
        auto document = ParsePart(package, link.Part);
        if (!document) return {};  // then they all stay where they are
        const auto root = document->document_element();
        for (auto note : xml::Children(xml::Child(root, "commentList"), "comment")) moveReference(note, places);
        for (auto note : xml::Children(root, "threadedComment")) moveReference(note, places);
        for (auto shape : xml::Children(root, "shape")) moveBox(shape, places);
        parts.emplace_back(link.Part, *std::move(document));
    }
    for (const auto& [part, document] : parts) package.Put(part, xml::Print(document));
    std::map<Position, std::string> notes;
    for (auto& [at, note] : sheet.Notes) {
        const auto to = places.find(at);
        notes[to == places.end() ? at : to->second] = std::move(note);
    }
    sheet.Notes = std::move(notes);
    return {};
}

base::Result<> Workbook::FollowRows() {
    for (auto& sheet : Sheets)
        for (const auto& moved : FindMovedRows(sheet)) {
            TRY(moveLooks(*this, sheet, Styles, moved));
            if (!moved.Any()) continue;
            TRY(moveNotes(sheet, newPlaces(sheet, moved)));
            TRY(moveLinks(sheet, moved));
        }
    return {};
}

}  // namespace xlsx
