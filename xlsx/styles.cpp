#include "xlsx/styles.h"

#include <map>
#include <unordered_map>

#include "base/text.h"
#include "xlsx/colors.h"
#include "xlsx/texts.h"

namespace xlsx {
namespace {

constexpr std::size_t maxStyles = 64'000;  // applications refuse a file with more
constexpr std::size_t maxFormatLength = 255;
constexpr int firstOwnFormat = 164;

// The fonts, the fills, the borders or the styles themselves.
class list {
public:
    list() = default;
    list(xml::Node holder, std::string_view item) : holder(holder), item(item) {
        for (auto child : holder)
            if (child.type() == pugi::node_element) items.push_back(child);
    }

    std::size_t Size() const { return items.size(); }
    xml::Node At(std::size_t number) const { return number < items.size() ? items[number] : xml::Node(); }
    // To be changed, and then given to Settle.
    xml::Node Draft(xml::Node like = {}) { return like ? holder.append_copy(like) : xml::Append(holder, item); }
    // Its number, or that of its twin: a workbook that is edited often must not grow each time.
    int Settle(xml::Node draft) {
        for (; indexed < items.size(); indexed++) numbers.emplace(xml::Print(items[indexed]), indexed);
        if (const auto twin = numbers.find(xml::Print(draft)); twin != numbers.end()) {
            holder.remove_child(draft);
            return twin->second;
        }
        items.push_back(draft);
        xml::Attribute(holder, "count") = items.size();
        return items.size() - 1;
    }

private:
    xml::Node holder;
    std::string_view item;
    std::vector<xml::Node> items;
    std::unordered_map<std::string, int> numbers;
    std::size_t indexed = 0;
};

bool isOn(xml::Node font, std::string_view name) {
    const auto flag = xml::Child(font, name);
    return flag && flag.attribute("val").as_bool(true);
}

void setColor(xml::Node parent, std::string_view name, const std::string& color) {
    xml::Attribute(xml::Append(parent, name), "rgb") = ("FF" + color).c_str();
}

}  // namespace

struct Styles::state {
    pugi::xml_document Document;
    Colors Palette;
    list Fonts, Fills, Borders, Cells;
    std::map<int, std::string> Codes;
    std::map<int, NumberFormat> Formats;  // parsed when first needed
    bool Changed = false;

    int FormatNumber(const std::string& code) {
        if (text::EqualFold(code, "general")) return 0;
        for (const auto& [number, known] : Codes)
            if (known == code) return number;
        const int number = std::max(firstOwnFormat, Codes.empty() ? 0 : Codes.rbegin()->first + 1);
        Codes[number] = code;
        const auto formats = xml::Ensure(Document.document_element(), "numFmts");
        const auto format = xml::Append(formats, "numFmt");
        xml::Attribute(format, "numFmtId") = number;
        xml::Attribute(format, "formatCode") = xml::EncodeText(code).c_str();
        xml::Attribute(formats, "count") = Codes.size();
        return number;
    }
};

base::Result<Styles> Styles::Parse(std::string_view styles, std::string_view theme) {
    Styles parsed;
    auto& self = *(parsed.self = std::make_shared<state>());
    self.Document = TRY(xml::Parse(styles));
    if (!xml::Child(self.Document.document_element(), "cellXfs").first_child())
        self.Document = TRY(xml::Parse(texts::blank_styles));
    const auto root = self.Document.document_element();
    const auto themeDocument = xml::Parse(theme);  // a damaged one costs only its colours
    self.Palette = Colors(root, themeDocument ? themeDocument->document_element() : xml::Node());
    self.Fonts = {xml::Ensure(root, "fonts", {"numFmts"}), "font"};
    self.Fills = {xml::Ensure(root, "fills", {"fonts"}), "fill"};
    self.Borders = {xml::Ensure(root, "borders", {"fills"}), "border"};
    self.Cells = {xml::Child(root, "cellXfs"), "xf"};
    for (auto format : xml::Children(xml::Child(root, "numFmts"), "numFmt"))
        self.Codes[format.attribute("numFmtId").as_int() & 0xFFFFFF] =
            xml::DecodeText(format.attribute("formatCode").value());
    return parsed;
}

Style Styles::At(int number) const {
    const auto cell = self->Cells.At(number);
    if (!cell) return {};
    const auto font = self->Fonts.At(cell.attribute("fontId").as_int());
    const auto fill = self->Fills.At(cell.attribute("fillId").as_int());
    const auto border = self->Borders.At(cell.attribute("borderId").as_int());
    const auto alignment = xml::Child(cell, "alignment"), underline = xml::Child(font, "u"),
               pattern = xml::Child(fill, "patternFill");
    const auto colorIn = [&](xml::Node holder, std::string_view name = "color") {
        return self->Palette.Of(xml::Child(holder, name));
    };
    const auto edge = [&](std::string_view side) {
        const auto line = xml::Child(border, side);
        return Style::Edge{line.attribute("style").value(), colorIn(line)};
    };
    const bool patterned = std::string_view(pattern.attribute("patternType").as_string("none")) != "none";
    return {
        .Font = xml::Child(font, "name").attribute("val").value(),
        .Size = xml::Child(font, "sz").attribute("val").as_double(),
        .Bold = isOn(font, "b"),
        .Italic = isOn(font, "i"),
        .Underline = underline && std::string_view(underline.attribute("val").value()) != "none",
        .Strike = isOn(font, "strike"),
        .Color = colorIn(font),
        .Fill = patterned ? colorIn(pattern, "fgColor")
                          : colorIn(xml::Child(xml::Child(fill, "gradientFill"), "stop")),
        .Horizontal = alignment.attribute("horizontal").value(),
        .Vertical = alignment.attribute("vertical").value(),
        .Wrap = alignment.attribute("wrapText").as_bool(),
        .Indent = alignment.attribute("indent").as_int(),
        .Rotation = alignment.attribute("textRotation").as_int(),
        .Top = edge("top"),
        .Right = edge("right"),
        .Bottom = edge("bottom"),
        .Left = edge("left"),
    };
}

const NumberFormat& Styles::FormatAt(int number) const {
    const auto id = self->Cells.At(number).attribute("numFmtId").as_int();
    const auto own = self->Codes.find(id);
    return self->Formats.try_emplace(id, own != self->Codes.end() ? own->second : BuiltInFormat(id))
        .first->second;
}

base::Result<int> Styles::Derive(int number, const StyleChange& change) {
    if (self->Cells.Size() >= maxStyles) return base::Error("the workbook has no room for another style");
    if (text::CountRunes(change.NumberFormat) > maxFormatLength)
        return base::Error("a number format has 255 characters at most");
    self->Changed = true;
    const auto cell = self->Cells.Draft(self->Cells.At(number));
    const auto use = [&](const char* part, const char* flag, int id) {
        xml::Attribute(cell, part) = id;
        xml::Attribute(cell, flag) = 1;
    };
    if (change.Bold) {
        const auto font = self->Fonts.Draft(self->Fonts.At(cell.attribute("fontId").as_int()));
        xml::Ensure(font, "b").remove_attributes();
        use("fontId", "applyFont", self->Fonts.Settle(font));
    }
    if (!change.Fill.empty()) {
        const auto fill = self->Fills.Draft(), pattern = xml::Append(fill, "patternFill");
        xml::Attribute(pattern, "patternType") = "solid";
        setColor(pattern, "fgColor", change.Fill);
        use("fillId", "applyFill", self->Fills.Settle(fill));
    }
    if (!change.RuleBelow.empty()) {
        const auto border = self->Borders.Draft();
        for (const auto side : {"left", "right", "top", "bottom", "diagonal"}) xml::Append(border, side);
        xml::Attribute(xml::Child(border, "bottom"), "style") = "thin";
        setColor(xml::Child(border, "bottom"), "color", change.RuleBelow);
        use("borderId", "applyBorder", self->Borders.Settle(border));
    }
    if (!change.NumberFormat.empty())
        use("numFmtId", "applyNumberFormat", self->FormatNumber(change.NumberFormat));
    return self->Cells.Settle(cell);
}

base::Result<int> Styles::With(int number, Part part, int other) {
    constexpr std::pair<const char*, const char*> names[] = {
        {"fontId", "applyFont"}, {"fillId", "applyFill"}, {"borderId", "applyBorder"}};
    const auto& [id, flag] = names[static_cast<int>(part)];
    const auto theirs = self->Cells.At(other).attribute(id).as_int();
    if (self->Cells.At(number).attribute(id).as_int() == theirs) return number;
    if (self->Cells.Size() >= maxStyles) return base::Error("the workbook has no room for another style");
    self->Changed = true;
    const auto cell = self->Cells.Draft(self->Cells.At(number));
    xml::Attribute(cell, id) = theirs;
    xml::Attribute(cell, flag) = 1;
    return self->Cells.Settle(cell);
}

bool Styles::Changed() const { return self->Changed; }

std::string Styles::Print() const { return xml::Print(self->Document); }

}  // namespace xlsx
