#include "assistant/screen/access/target.h"

#include <fmt/format.h>

#include "assistant/screen/access/walker.h"
#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr int deepestRowText = 3;

std::string textsInside(AXReader& reader, const AXInfo& parent, int depth) {
    if (depth > deepestRowText) return "";
    std::vector<std::string> parts;
    reader.Each(parent.Children, [&](const AXRef& child, const AXInfo& info) {
        parts.push_back(text::IsOneOf(info.Role, RowTextRoles)
                            ? FirstText({reader.ShortValue(child, info), info.Title})
                            : textsInside(reader, info, depth + 1));
        return true;
    });
    return text::Join(parts, " ");
}

// A list that scrolls gives its rows new contents. The rest of a row may change: a date, a status.
base::Result<> checkRow(AXReader& reader, int id, const AXInfo& row, const std::string& recorded) {
    auto first = text::Split(recorded, RowTextSeparator).front();
    if (first.ends_with("…")) first.remove_suffix(std::string_view("…").size());
    const auto now = RowText(reader, row);
    if (NormalizeLabel(now).contains(NormalizeLabel(first))) return {};
    return base::Error(
        fmt::format("row [{}] now shows {}, not {} (the list scrolled or changed); take a new app_snapshot", id,
                    QuoteClipped(now, 60), text::Quote(recorded)));
}

}  // namespace

std::string RowText(AXReader& reader, const AXInfo& row) {
    // Whatever a snapshot may name the row by has to be found here again.
    const auto own = FirstText({reader.Name(row), row.Help});
    const auto inside = textsInside(reader, row, 0);
    if (inside.contains(own)) return inside;
    return inside.empty() ? own : own + " " + inside;
}

base::Result<AXTarget> Live(AXReader& reader, const AXApp& app, int id) {
    const auto entry = reader.Registry.Get(id);
    if (!entry) return base::Error(fmt::format("there is no element [{}]; take a new app_snapshot", id));
    if (entry->PID != app.PID)
        return base::Error(fmt::format(
            "element [{}] is not in {}; numbers belong to the app they were read from", id, app.Name));

    auto info = reader.Info(entry->Object);
    TRY(reader.Ctx.Check());
    if (info.Status == AXCode::Gone || info.Hidden)
        return base::Error(
            fmt::format("element [{}] is no longer there (its window closed, or the app redrew it); take a new "
                        "app_snapshot",
                        id));
    if (!info.Readable()) return AXFailure(fmt::format("element [{}] cannot be read", id), info.Status);
    if (!entry->Role.empty() && entry->Role != info.Role)
        return base::Error(fmt::format("element [{}] is now a {}, not the {} it was; take a new app_snapshot",
                                       id, RoleWord({.Role = info.Role}), RoleWord({.Role = entry->Role})));
    if (info.Role == "AXRow" && !entry->Name.empty()) TRY(checkRow(reader, id, info, entry->Name));

    auto description = DescribeNode({.ID = id,
                                     .Role = info.Role,
                                     .Subrole = info.Subrole,
                                     .Name = FirstText({info.Title, info.Description, entry->Name})});
    return AXTarget{id, entry->Object, std::move(info), std::move(description)};
}

}  // namespace screen
