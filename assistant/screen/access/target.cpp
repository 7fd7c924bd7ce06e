#include "assistant/screen/access/target.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/walker.h"
#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/names.h"
#include "base/text.h"

namespace screen {
namespace {

void addTextsInside(AXReader& reader, const AXInfo& parent, int depth, std::vector<std::string>& texts) {
    if (depth > DeepestControl) return;
    reader.Each(parent.Children, [&](const AXRef& child, const AXInfo& info) {
        if (info.Frame && !HasArea(info)) return true;  // in a hidden column
        if (!text::IsOneOf(info.Role, RowTextRoles)) {
            addTextsInside(reader, info, depth + 1, texts);
        } else if (auto words = FirstText({reader.ShortValue(child, info), info.Title}); !words.empty()) {
            texts.push_back(std::move(words));
        }
        return true;
    });
}

// A list that scrolls gives its rows new contents. The rest of a row may change: a date, a status.
base::Result<> checkRow(AXReader& reader, int id, const AXInfo& row, const std::string& recorded) {
    const auto first = text::Split(recorded, RowTextSeparator).front();
    const auto now = RowTexts(reader, row);
    for (const auto& each : now)
        if (each == recorded || FitOf(Clip(each, ClippedCell), first) <= NameFit::Same) return {};
    return base::Error(
        fmt::format("row [{}] now shows {}, not {} (the list scrolled or changed); take a new app_snapshot", id,
                    QuoteClipped(text::Join(now, " "), 60), text::Quote(recorded)));
}

}  // namespace

std::vector<std::string> RowTexts(AXReader& reader, const AXInfo& row) {
    std::vector<std::string> texts;
    addTextsInside(reader, row, 0, texts);
    // Whatever a snapshot may name the row by has to be found here again.
    const auto own = FirstText({reader.Name(row), row.Help});
    if (!own.empty() && std::ranges::find(texts, own) == texts.end()) texts.insert(texts.begin(), own);
    return texts;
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
