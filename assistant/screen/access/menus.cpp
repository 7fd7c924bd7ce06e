#include "assistant/screen/access/menus.h"

#include <fmt/format.h>

#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::chrono::milliseconds openTimeout{400}, fillLimit{300}, fillPoll{20};

// The menus that were opened on the way. They close with it: an open one takes every key, whoever is meant.
class openedMenus {
public:
    openedMenus(AXReader& reader, AXRef root, int pid) : reader(reader), root(std::move(root)), pid(pid) {}
    openedMenus(const openedMenus&) = delete;
    ~openedMenus() {
        base::Context closing;  // also when the task has ended
        for (; !menus.empty(); menus.pop_back()) menus.back()->Perform(closing, AXAction::Cancel, openTimeout);
    }

    // What stands in the item's menu. Some programs fill theirs as it opens, and again each time.
    base::Result<MenuLevel> Read(const AXRef& item, const std::string& label, const AXRef& menu) {
        auto level = LevelOf(reader, menu);
        const bool wasEmpty = level.Items.empty();
        if (!wasEmpty && !reader.Registry.FillsMenus(pid)) return level;
        if (!menu->Actions(reader.Ctx).contains(AXAction::Cancel)) return level;
        // Under a dialog it would stay open.
        const auto window = root->Linked(reader.Ctx, AXLink::FocusedWindow);
        if (const auto front = window ? reader.Info(window) : AXInfo{}; front.Modal)
            return base::Error(fmt::format("{} cannot be opened while {} waits for an answer", label,
                                           front.Title.empty() ? "a dialog" : text::Quote(front.Title)));
        const auto before = std::exchange(level, {}).Titles;
        menus.push_back(menu);
        item->Perform(reader.Ctx, AXAction::Press, openTimeout);
        base::Context filling(reader.Ctx, fillLimit);
        do {
            level = LevelOf(reader, menu);
        } while (level.Titles == before && filling.Sleep(fillPoll));
        if (wasEmpty && !level.Items.empty()) reader.Registry.NoteFillsMenus(pid);
        return level;
    }

private:
    AXReader& reader;
    const AXRef root;
    const int pid;
    std::vector<AXRef> menus;
};

struct reached {
    AXRef Item;
    std::string Label;  // the path, as the menus spell it
    bool Enabled = true;
};

base::Result<MenuLevel> menuBar(AXReader& reader, const AXRef& root) {
    auto bar = root->Linked(reader.Ctx, AXLink::MenuBar);
    if (!bar) return base::Error("it has no menu bar Accessibility can read");
    return LevelOf(reader, bar);
}

base::Result<reached> walkMenu(AXReader& reader, const AXRef& root, const std::vector<std::string>& path,
                               openedMenus& opened) {
    auto level = TRY(menuBar(reader, root));
    if (path.empty()) return base::Error("give a menu path");
    reached at;
    for (const auto& part : path) {
        if (at.Item) {
            auto menu = at.Item->Linked(reader.Ctx, AXLink::Menu);
            if (!menu) return base::Error(at.Label + " has no submenu");
            level = TRY(opened.Read(at.Item, at.Label, menu));
        }
        if (at.Item && level.Items.empty()) return base::Error(at.Label + " shows no items to Accessibility");
        auto index = MatchMenuTitle(level.Titles, part);
        if (!index)
            return base::Error(
                fmt::format("{} has {}", at.Item ? at.Label : "the menu bar", TrimNo(index.error()).Text()));
        at = {level.Items[*index], (at.Item ? at.Label + " > " : "") + level.Titles[*index],
              level.Enabled[*index]};
    }
    return at;
}

std::string shortcut(const AXMenuMarks& marks, System system) {
    if (text::Trim(marks.Key).empty()) return "";
    std::string symbols;
    if (system != System::Mac) {  // as a key is asked for
        if (marks.Modifiers & AXMenuMarks::Control) symbols += "ctrl+";
        if (marks.Modifiers & AXMenuMarks::Option) symbols += "alt+";
        if (marks.Modifiers & AXMenuMarks::Shift) symbols += "shift+";
        if (!(marks.Modifiers & AXMenuMarks::NoCommand)) symbols += "super+";
        return symbols + text::Lower(marks.Key);
    }
    if (marks.Modifiers & AXMenuMarks::Control) symbols += "⌃";
    if (marks.Modifiers & AXMenuMarks::Option) symbols += "⌥";
    if (marks.Modifiers & AXMenuMarks::Shift) symbols += "⇧";
    if (!(marks.Modifiers & AXMenuMarks::NoCommand)) symbols += "⌘";
    return symbols + text::Upper(marks.Key);
}

}  // namespace

MenuLevel LevelOf(AXReader& reader, const AXRef& menu) {
    MenuLevel level;
    reader.Each(reader.Info(menu).Children, [&](const AXRef& item, const AXInfo& info) {
        if (info.Hidden) return true;
        level.Items.push_back(item);
        level.Titles.push_back(info.Title);
        level.Enabled.push_back(info.Enabled);
        return true;
    });
    return level;
}

base::Result<> ReadMenus(AXReader& reader, const AXRef& root, std::string_view menu, AXSnapshot& snapshot) {
    if (text::Trim(menu) == "*") {
        const auto bar = TRY(menuBar(reader, root));
        for (const auto& title : bar.Titles)
            if (!text::Trim(title).empty() && title != "Apple") snapshot.Menus.push_back(title);
        return {};
    }
    openedMenus opened(reader, root, snapshot.App.PID);
    const auto at = TRY(walkMenu(reader, root, SplitMenuPath(menu), opened));
    const auto listed = at.Item->Linked(reader.Ctx, AXLink::Menu);
    if (!listed)
        return base::Error(fmt::format("{} is a menu item, not a menu; choose it with app_act menu={}",
                                       at.Label, text::Quote(at.Label)));
    snapshot.MenuTitle = text::Quote(at.Label);
    const auto level = TRY(opened.Read(at.Item, at.Label, listed));
    for (std::size_t i = 0; i < level.Items.size(); i++) {
        if (text::Trim(level.Titles[i]).empty()) continue;
        const auto& item = level.Items[i];
        const int id = reader.Registry.ID(item, snapshot.App.PID);
        reader.Registry.Note(id, "AXMenuItem", level.Titles[i]);
        const auto marks = item->Marks(reader.Ctx);
        snapshot.MenuItems.push_back({.ID = id,
                                      .Title = level.Titles[i],
                                      .Shortcut = shortcut(marks, reader.System),
                                      .Enabled = level.Enabled[i],
                                      .Checked = marks.Checked,
                                      .Submenu = item->Linked(reader.Ctx, AXLink::Menu) != nullptr});
    }
    return {};
}

base::Result<std::string> ChooseMenuItem(AXReader reader, const AXApp& app,
                                         const std::vector<std::string>& path) {
    if (path.size() < 2) return base::Error("give the menu and the item, such as \"File > Export…\"");
    const auto root = TRY(reader.Application(app));
    openedMenus opened(reader, root, app.PID);
    const auto at = TRY(walkMenu(reader, root, path, opened), app.Name);
    if (!at.Enabled)
        return base::Error(
            fmt::format("{} is disabled in {} right now (it may need a selection, or a window in front)",
                        at.Label, app.Name));
    if (at.Item->Linked(reader.Ctx, AXLink::Menu))
        return base::Error(
            fmt::format("{} opens a submenu; name one of its items too (app_snapshot menu={} lists them)",
                        at.Label, text::Quote(at.Label)));
    TRY(reader.Ctx.Check());
    const auto pressed = at.Item->Perform(reader.Ctx, AXAction::Press, ActionTimeout);
    if (Accepted(pressed) || Accepted(at.Item->Perform(reader.Ctx, AXAction::Pick, ActionTimeout)))
        return at.Label;
    return AXFailure(at.Label + " could not be chosen", pressed);
}

}  // namespace screen
