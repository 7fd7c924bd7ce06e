#include <fmt/format.h>

#include "assistant/screen/access/menus.h"
#include "assistant/screen/access/target.h"
#include "assistant/screen/access/walker.h"
#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/matching.h"
#include "assistant/screen/words/names.h"
#include "base/text.h"

namespace screen {
namespace {

using namespace std::chrono_literals;
using outcome = base::Result<std::string>;

constexpr auto menuTimeout = 400ms;  // an application that shows a menu often does not answer
constexpr auto menuComes = 800ms, menuGoes = 1000ms, menuPoll = 20ms;
constexpr std::size_t mostRows = 2000, shownOfRow = 200;

base::Error noSuchOption(const AXTarget& target, const base::Error& mismatch) {
    return base::Error(target.Description + " has " + TrimNo(mismatch).Text());
}

// By its first text, or by all of them: the next press could delete the record. One that only mentions the
// words, as its manager's name say, is another's.
outcome pickRow(AXReader& reader, const AXTarget& target, const std::string& option) {
    auto rows = target.Object->List(reader.Ctx, AXList::Rows);
    if (rows.empty()) rows = target.Info.Children;
    if (rows.size() > mostRows) rows.resize(mostRows);
    AXRef found;
    bool several = false;
    std::string whole;
    std::vector<std::string> others;
    reader.Each(rows, [&](const AXRef& row, const AXInfo& info) {
        const auto texts = RowTexts(reader, info);
        if (texts.empty()) return true;
        auto all = text::Join(texts, RowTextSeparator);
        if (Named({texts.front(), all}, option, Wording::Fixed).empty()) {
            others.push_back(std::move(all));
            return true;
        }
        several = found != nullptr;
        found = row;
        whole = texts.size() > 1 ? "the row " + QuoteClipped(all, shownOfRow) : "";
        return !several;
    });
    TRY(reader.Ctx.Check());
    if (several)
        return base::Error(
            fmt::format("{} has several rows with {}; pick one by its number, or by all of its text",
                        target.Description, text::Quote(option)));
    if (!found) {
        const auto near = Nearest(others, option);
        return base::Error(fmt::format("{} has no row that is called {}{}", target.Description,
                                       text::Quote(option),
                                       near.empty() ? "" : "; pick one by all of its text: " + near));
    }

    found->Perform(reader.Ctx, AXAction::ScrollToVisible, ActionTimeout);  // only for the person's eyes
    const auto code = found->Set(reader.Ctx, AXFlag::Selected);
    if (code == AXCode::Done) return whole;
    return AXFailure(
        fmt::format("the row {} in {} could not be selected", text::Quote(option), target.Description), code);
}

outcome pickChild(AXReader& reader, const AXTarget& target, const std::string& option) {
    std::vector<std::string> titles;
    reader.Each(target.Info.Children, [&](const AXRef&, const AXInfo& info) {
        titles.push_back(FirstText({info.Title, info.Description}));
        return true;
    });
    const auto index = MatchMenuTitle(titles, option);
    if (!index) return noSuchOption(target, index.error());
    const auto code = target.Info.Children[*index]->Perform(reader.Ctx, AXAction::Press, ActionTimeout);
    if (!Accepted(code)) return AXFailure(target.Description, code);
    return "";
}

base::Result<MenuLevel> openMenu(AXReader& reader, const AXTarget& target) {
    const auto listed = target.Object->Actions(reader.Ctx);
    const bool onlyShows = listed.contains(AXAction::ShowMenu) && !listed.contains(AXAction::Press);
    const auto code =
        target.Object->Perform(reader.Ctx, onlyShows ? AXAction::ShowMenu : AXAction::Press, menuTimeout);
    if (!Accepted(code)) return AXFailure(target.Description + " could not be opened", code);

    base::Context waiting(reader.Ctx, menuComes);
    do {
        if (auto menu = target.Object->Linked(reader.Ctx, AXLink::Menu))
            if (auto level = LevelOf(reader, menu); !level.Items.empty()) return level;
    } while (waiting.Sleep(menuPoll));
    return base::Error(target.Description + " opened no menu Accessibility can read");
}

outcome pickInPopup(AXReader& reader, const AXTarget& target, const std::string& option) {
    const auto before = ValueText(reader.Value(target.Object, target.Info));
    if (FitOf(before, option) <= NameFit::Same) return "it was already chosen";

    const auto level = openMenu(reader, target);
    if (!level) {
        const auto field = FieldInside(reader, target);
        if (!field) return level.error();
        TRY(SetValue(reader, *field, option));
        return "its list did not open, so the text was set, whether it is an option or not";
    }
    const auto index = MatchMenuTitle(level->Titles, option);
    if (!index) {
        if (auto menu = level->Items.front()->Linked(reader.Ctx, AXLink::Parent))
            menu->Perform(reader.Ctx, AXAction::Cancel, menuTimeout);
        return noSuchOption(target, index.error());
    }
    const auto& title = level->Titles[*index];
    const auto code = level->Items[*index]->Perform(reader.Ctx, AXAction::Press, ActionTimeout);
    if (!Accepted(code))
        return AXFailure(fmt::format("{} in {} could not be chosen", text::Quote(title), target.Description),
                         code);

    base::Context waiting(reader.Ctx, menuGoes);
    while (target.Object->Linked(reader.Ctx, AXLink::Menu) && waiting.Sleep(menuPoll)) continue;
    if (target.Info.Role != "AXPopUpButton") return "";
    const auto shown = reader.ValueNow(target.Object);
    if (FitOf(shown, title) <= NameFit::Same) return "";
    return base::Error(fmt::format("{} shows {} after choosing {}", target.Description, text::Quote(shown),
                                   text::Quote(title)));
}

}  // namespace

outcome Pick(AXReader& reader, const AXTarget& target, const std::string& option) {
    const auto& role = target.Info.Role;
    if (role == "AXRow") {
        const auto code = target.Object->Set(reader.Ctx, AXFlag::Selected);
        if (code != AXCode::Done) return AXFailure(target.Description + " could not be selected", code);
        return "";
    }
    if (role == "AXList" || role == "AXTable" || role == "AXOutline") return pickRow(reader, target, option);
    if (role == "AXComboBox") return SetValue(reader, target, option);
    if (role == "AXTabGroup" || role == "AXRadioGroup") return pickChild(reader, target, option);
    if (role == "AXMenuButton" || role == "AXPopUpButton") return pickInPopup(reader, target, option);
    return base::Error(fmt::format("pick is for pop-ups, combo boxes, radio groups and lists; {} is not one",
                                   target.Description));
}

}  // namespace screen
