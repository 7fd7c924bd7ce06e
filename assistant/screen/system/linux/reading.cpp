// What the Mac tells of an element in one call takes AT-SPI several, each chosen by the answers before it.
#include <re2/re2.h>

#include <algorithm>
#include <list>

#include "assistant/screen/system/linux/accessible.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr int mostChildren = 3000;  // beyond that they are asked for one by one,
constexpr int firstChildren = 100;  // and only these
constexpr int mostColumns = 12;     // a sheet has 16,384
constexpr int sheetColumns = 256;   // a table of so many is a sheet
constexpr std::size_t cellCharacters = 1024;

std::optional<Rect> frameOf(const Reply& extents) {
    if (extents.Size() != 4) return std::nullopt;
    Rect frame{double(extents[0].Whole()), double(extents[1].Whole()), double(extents[2].Whole()),
               double(extents[3].Whole())};
    if (frame.X < FarAway || frame.Y < FarAway)
        return Rect{FarAway, FarAway, std::max(frame.Width, 1.0), std::max(frame.Height, 1.0)};
    return frame;
}

// Qt hands a tool tip over with its markup.
std::string withoutMarkup(std::string words) {
    static const RE2 tag("<[^<>]*>");
    if (words.starts_with('<')) RE2::GlobalReplace(&words, tag, " ");
    return words;
}

bool isCellAddress(const std::string& name) {
    static const RE2 address("[A-Z]{1,3}[0-9]+");
    return RE2::FullMatch(name, address);
}

// What a terminal said last. The empty lines below that are its window.
std::string latest(std::string_view words, std::size_t characters) {
    while (!words.empty() && (words.back() == '\n' || words.back() == ' ')) words.remove_suffix(1);
    const auto count = text::CountRunes(words);
    if (characters > 0 && count > characters)
        words.remove_prefix(text::CutRunes(words, count - characters).size());
    return std::string(words);
}

GVariant* onScreen() { return g_variant_new("(u)", ATSPI_COORD_TYPE_SCREEN); }

}  // namespace

AtspiRole RoleOf(const Reply& reply) {
    const int number = reply.Whole();
    return number > 0 && number < ATSPI_ROLE_LAST_DEFINED ? AtspiRole(number) : ATSPI_ROLE_UNKNOWN;
}

States StatesOf(const Reply& reply, bool isGtk4) {
    const auto half = [&](int index) {
        return std::uint64_t(std::clamp<double>(reply[index].Number(), 0, UINT32_MAX));
    };
    States states{half(0) | half(1) << 32};
    if (isGtk4 && states.Has(ATSPI_STATE_VISIBLE)) states.Bits |= std::uint64_t{1} << ATSPI_STATE_SHOWING;
    return states;
}

void AskText(Calls& calls, const BusAddress& address, std::size_t characters,
             std::function<void(std::optional<std::string>)> then) {
    // Some refuse an end beyond their text.
    calls.Get(address, "Text.CharacterCount", [&calls, address, characters, then](const Reply& count) {
        if (!count) return then(std::nullopt);
        const int end = characters > 0 ? int(std::min<std::int64_t>(count.Whole(), characters)) : count.Whole();
        if (end <= 0) return then("");
        calls.Ask(address, "Text.GetText", g_variant_new("(ii)", 0, end), [then](const Reply& words) {
            // U+FFFC holds the place of a child, which is read by itself.
            then(words ? std::optional(text::ReplaceAll(words.Text(), "\uFFFC", "")) : std::nullopt);
        });
    });
}

// Asks when it is made; Finish is for when the calls have run.
class Accessible::reading {
public:
    reading(Accessible& element, Calls& calls, bool isGtk4)
        : element(element), place(element.place), at(element.address()), calls(calls), isGtk4(isGtk4) {
        if (at.Name.empty())
            info.Status = AXCode::Failure;
        else if (place.Row >= 0)
            askRow();
        else
            askNature();
    }

    AXInfo Finish() {
        if (!info.Readable()) return {.Status = info.Status};
        std::erase(info.Children, nullptr);
        if (place.Row >= 0 && info.Children.empty()) return {.Status = AXCode::Gone};
        // Qt's table is in no scroll area that would tell what is out of view.
        if (table && info.Frame && !info.Frame->Overlaps(*table)) info.Frame->Y = FarAway;
        if (info.Focused) element.trees->NoteFocus(at);
        if (kind.Value == ValueFrom::Name && !info.Title.empty()) info.Value = info.Title;
        if (kind.Value == ValueFrom::Choice) finishPopup();
        if (isCell()) finishCell();
        // Qt says of a closed pop-up's list that it is showing.
        if ((place.Within == Within::Popup || isGtk4) && info.Frame && info.Frame->Height <= 0)
            info.Hidden = true;
        // It counts from the window's corner. No place is better than a wrong one, which would be clicked.
        if (isGtk4 && !element.isWindow()) info.Frame.reset();
        if (element.isWindow() && !info.Hidden) finishWindow();
        return std::move(info);
    }

private:
    // A program that stops answering half-way has told nothing.
    Calls::Then noted(Calls::Then then) {
        return [this, then = std::move(then)](const Reply& reply) {
            if (reply.Code == AXCode::NoAnswer) info.Status = reply.Code;
            if (info.Readable()) then(reply);
        };
    }
    void ask(std::string_view method, GVariant* arguments, Calls::Then then) {
        calls.Ask(at, method, arguments, noted(std::move(then)));
    }
    void get(std::string_view property, Calls::Then then) { calls.Get(at, property, noted(std::move(then))); }
    bool isCell() const {
        return role == ATSPI_ROLE_TABLE_CELL || (place.Within == Within::Row && kind.Role == "AXStaticText");
    }
    // With a name, it has nothing in it but that name again. A label in a web page may hold its field.
    bool isSimple() const { return role == ATSPI_ROLE_PUSH_BUTTON || role == ATSPI_ROLE_CHECK_BOX; }
    bool isControl() const {
        return kind.Role != "AXGroup" && kind.Role != "AXStaticText" && kind.Role != "AXScrollBar" &&
               kind.Role != "AXRow";
    }

    void askNature() {
        ask("Accessible.GetRole", nullptr, [this](const Reply& reply) {
            if (!reply) info.Status = reply.Code == AXCode::NotImplemented ? AXCode::Gone : reply.Code;
            role = RoleOf(reply);
            if (++natureAnswers == 2) askTheRest();
        });
        ask("Accessible.GetState", nullptr, [this](const Reply& reply) {
            states = StatesOf(reply, isGtk4);
            if (++natureAnswers == 2) askTheRest();
        });
    }

    void askTheRest() {
        if (states.Has(ATSPI_STATE_DEFUNCT)) info.Status = AXCode::Gone;
        kind = KindOf(role, states, place.Within);
        info.Role = kind.Role;
        info.Subrole = kind.Subrole;
        info.Hidden = IsHidden(role, states, place.Within);
        if (!info.Readable() || info.Hidden) return;
        takeStates();
        if (kind.Role != "AXGroup")
            get("Accessible.Name", [this](const Reply& name) { takeName(name.Text()); });
        const bool closedItem = place.Within == Within::Menu && !states.Has(ATSPI_STATE_SHOWING);
        if (!closedItem && !element.isProgram())
            ask("Component.GetExtents", onScreen(),
                [this](const Reply& extents) { info.Frame = frameOf(extents); });
        if (isCell()) AskText(calls, at, cellCharacters, [this](auto words) { shown = std::move(words); });
        if (kind.Value == ValueFrom::Choice) askChoice();
        if (IsGridOfCells(role, states)) return askRows();
        if (!isSimple()) askChildren();
    }

    void takeStates() {
        info.Enabled = states.Has(ATSPI_STATE_SENSITIVE) || states.Has(ATSPI_STATE_ENABLED);
        info.Focused = states.Has(ATSPI_STATE_FOCUSED);
        info.Selected = states.Has(ATSPI_STATE_SELECTED) && kind.Value != ValueFrom::Selected;
        info.Minimized = states.Has(ATSPI_STATE_ICONIFIED);
        info.Modal = states.Has(ATSPI_STATE_MODAL);
        info.Main = element.isWindow() && states.Has(ATSPI_STATE_ACTIVE);
        const bool on = states.Has(ATSPI_STATE_CHECKED) || states.Has(ATSPI_STATE_PRESSED);
        if (kind.Value == ValueFrom::Checked)
            info.Value = states.Has(ATSPI_STATE_INDETERMINATE) ? 2.0 : double(on);
        // Qt's open tab is the one with the focus.
        if (kind.Value == ValueFrom::Selected)
            info.Value = double(states.Has(ATSPI_STATE_SELECTED) || info.Focused);
        if (kind.Value == ValueFrom::Nothing) info.Value.emplace();
    }

    // Other names are asked for only where this one is missing.
    void takeName(const std::string& name) {
        info.Title = text::Trim(name);
        // What has no name is called after its class there.
        static const RE2 className("(Gtk|Adw)[A-Z][A-Za-z]+");
        if (isGtk4 && RE2::FullMatch(info.Title, className)) info.Title.clear();
        if (isSimple() && info.Title.empty()) askChildren();
        if (!isControl() || (!info.Title.empty() && kind.Value != ValueFrom::Choice)) return;
        get("Accessible.Description", [this](const Reply& words) {
            info.Help = withoutMarkup(words.Text());
            if (info.Help.empty()) askWrappersHelp();
        });
        // The field inside a combo box has no label of its own.
        const bool inComboBox = kind.Role == "AXTextField" && place.Within == Within::Popup;
        askLabelOf(inComboBox ? place.Parent->place.Address : at);
        if (kind.Role != "AXTextField") return;
        ask("Accessible.GetAttributes", nullptr, [this](const Reply& attributes) {
            for (std::size_t i = 0; i < attributes.Size(); i++)
                if (attributes[i][0].Text().starts_with("placeholder"))
                    info.Placeholder = attributes[i][1].Text();
        });
    }

    void askLabelOf(const BusAddress& labelled) {
        const auto takeLabel = [this](const Reply& relations) {
            for (std::size_t i = 0; i < relations.Size(); i++) {
                if (relations[i][0].Whole() != ATSPI_RELATION_LABELLED_BY) continue;
                if (auto label = relations[i][1][0].Address())
                    info.TitleElement = element.child(*label, Within::Scrolling);
            }
        };
        calls.Ask(labelled, "Accessible.GetRelationSet", nullptr, noted(takeLabel));
    }

    // The tip of a button in GTK's tool bars belongs to a wrapper around it.
    void askWrappersHelp() {
        if (!place.Parent || element.isWindow()) return;
        const auto& wrapper = place.Parent->place.Address;
        calls.Get(wrapper, "Accessible.ChildCount", noted([&wrapper, this](const Reply& count) {
                      if (count.Whole() != 1) return;
                      calls.Get(wrapper, "Accessible.Description",
                                noted([this](const Reply& words) { info.Help = withoutMarkup(words.Text()); }));
                  }));
    }

    void askChoice() {
        ask("Selection.GetSelectedChild", g_variant_new("(i)", 0), [this](const Reply& chosen) {
            if (auto item = chosen.Address())
                calls.Get(*item, "Accessible.Name", noted([this](const Reply& name) { shown = name.Text(); }));
        });
    }

    void askChildren() {
        // The count first: to ask for two thousand million children would be the end of the program.
        get("Accessible.ChildCount", [this](const Reply& count) {
            info.ChildCount = std::max(count.Whole(), 0);
            const auto within = WithinOfChildren(role, place.Within);
            if (info.ChildCount > mostChildren) {
                info.Children.resize(firstChildren);
                for (int i = 0; i < firstChildren; i++)
                    ask("Accessible.GetChildAtIndex", g_variant_new("(i)", i),
                        [=, this](const Reply& one) { takeChild(i, one, within); });
            } else if (info.ChildCount > 0) {
                ask("Accessible.GetChildren", nullptr, [=, this](const Reply& all) {
                    info.Children.resize(std::min<std::size_t>(all.Size(), mostChildren));
                    for (std::size_t i = 0; i < info.Children.size(); i++) takeChild(i, all[i], within);
                });
            }
        });
    }

    void takeChild(std::size_t index, const Reply& reply, Within within) {
        if (auto address = reply.Address()) info.Children[index] = element.child(std::move(*address), within);
    }

    void askRows() {
        get("Table.NRows", [this](const Reply& count) {
            if (!count) return askChildren();  // GTK's flow boxes call themselves tables
            info.ChildCount = std::max(count.Whole(), 0);
            for (int row = 0; row < std::min(count.Whole(), firstChildren); row++)
                info.Children.push_back(element.child(at, Within::Scrolling, row));
        });
    }

    void askRow() {
        info.Role = "AXRow";
        info.Value.emplace();
        ask("Table.IsRowSelected", g_variant_new("(i)", place.Row),
            [this](const Reply& is) { info.Selected = is.Whole(); });
        askRowFocus();
        ask("Component.GetExtents", onScreen(), [this](const Reply& extents) { table = frameOf(extents); });
        get("Table.NColumns", [this](const Reply& count) {
            const int columns = std::clamp(count.Whole(), 0, mostColumns);
            info.Children.resize(info.ChildCount = columns);
            // A sheet's empty rows would crowd everything else out of a listing.
            const bool inSheet = count.Whole() >= sheetColumns;
            info.Hidden = inSheet;
            for (int column = 0; column < columns; column++)
                ask("Table.GetAccessibleAt", g_variant_new("(ii)", place.Row, column),
                    [=, this](const Reply& cell) {
                        const auto address = cell.Address();
                        if (!address) return;
                        inSheet ? takeSheetCell(column, *address) : takeChild(column, cell, Within::Row);
                        if (column == 0) askEdge(*address, column, 1);
                        if (column == columns - 1) askEdge(*address, column, -1);
                    });
        });
    }

    // Qt says of a cell that it has the focus also while another control has it.
    void askRowFocus() {
        ask("Accessible.GetState", nullptr, [this](const Reply& ofTable) {
            if (!StatesOf(ofTable).Has(ATSPI_STATE_FOCUSED)) return;
            ask("Table.GetAccessibleAt", g_variant_new("(ii)", place.Row, 0), [this](const Reply& cell) {
                const auto address = cell.Address();
                if (!address) return;
                calls.Ask(*address, "Accessible.GetState", nullptr, noted([this](const Reply& ofCell) {
                    info.Focused = StatesOf(ofCell).Has(ATSPI_STATE_FOCUSED);
                }));
            });
        });
    }

    // The row's first or last cell, or the next one inwards, as a hidden column tells of no place.
    void askEdge(const BusAddress& cell, int column, int inwards) {
        calls.Ask(cell, "Component.GetExtents", onScreen(), noted([=, this](const Reply& extents) {
                      const auto frame = frameOf(extents);
                      const int next = column + inwards;
                      if (!frame || frame->Width > 0 || next < 0 || next >= int(info.ChildCount))
                          return widenRow(frame);
                      ask("Table.GetAccessibleAt", g_variant_new("(ii)", place.Row, next),
                          [=, this](const Reply& beside) {
                              if (const auto address = beside.Address()) askEdge(*address, next, inwards);
                          });
                  }));
    }

    void takeSheetCell(int column, const BusAddress& cell) {
        const Place inRow{.Address = cell,
                          .PID = place.PID,
                          .Within = Within::Row,
                          .Parent = element.shared_from_this(),
                          .Column = column};
        info.Children[column] = std::make_shared<Accessible>(element.trees, inRow);
        calls.Get(cell, "Text.CharacterCount", noted([this](const Reply& count) {
                      if (count.Whole() > 0) info.Hidden = false;
                  }));
    }

    void widenRow(std::optional<Rect> cell) {
        if (!cell || (info.Frame && cell->Y == FarAway)) return;
        if (!info.Frame || info.Frame->Y == FarAway) info.Frame = cell;
        const double right = std::max(info.Frame->X + info.Frame->Width, cell->X + cell->Width);
        info.Frame->X = std::min(info.Frame->X, cell->X);
        info.Frame->Width = right - info.Frame->X;
    }

    // Toolkits name a pop-up by what it shows, unless the program has given it a name.
    void finishPopup() {
        const auto choice = shown.value_or(info.Title);
        if (info.Title == choice || text::Trim(withoutMarkup(info.Title)) == choice) info.Title.clear();
        info.Value = choice;
    }

    // A sheet names a cell by its address, a list by its text. An empty one is not worth a line.
    void finishCell() {
        const auto words = shown.value_or(info.Title);
        const bool addressed = !words.empty() && words != info.Title && isCellAddress(info.Title);
        info.Value = addressed ? info.Title + ": " + words : words;
        info.Title.clear();
        if (words.empty() || info.ChildCount > 0) info.Role = "AXCell";
    }

    // A program in the background has no active window, and Qt tells of no minimized one.
    void finishWindow() {
        auto x = XServer::Open(element.trees->Session);
        if (!x) return;
        const auto all = WindowsOf(*x, place.PID);
        const auto own = element.xWindow(all, info);
        if (!own) return;
        info.Minimized = own->Minimized;
        // Java tells of no place for its windows, and GTK 4 counts from their corner.
        if (isGtk4 || !info.Frame || info.Frame->Width <= 0) info.Frame = own->Frame;
        info.Main = own->ID == all.front().ID && !own->Minimized;
        if (own->Dialog) info.Subrole = "AXDialog";
    }

    Accessible& element;
    const Place& place;
    const BusAddress at;
    Calls& calls;
    const bool isGtk4;

    AXInfo info;
    int natureAnswers = 0;
    AtspiRole role = ATSPI_ROLE_UNKNOWN;
    States states;
    Kind kind;
    std::optional<std::string> shown;  // by a cell or a pop-up
    std::optional<Rect> table;         // around a row
};

std::vector<AXInfo> Accessible::InfoOfAll(base::Context& ctx, std::span<const AXRef> objects) {
    if (objects.empty()) return {};
    auto& first = static_cast<Accessible&>(*objects.front());  // the others are of the same program
    const bool isGtk4 = first.trees->IsGtk4(ctx, first.address().Name);
    Calls calls(ctx, *first.trees->Bus);
    std::list<reading> readings;
    for (const auto& object : objects) readings.emplace_back(static_cast<Accessible&>(*object), calls, isGtk4);
    calls.Run();
    std::vector<AXInfo> infos;
    for (auto& each : readings) infos.push_back(each.Finish());
    return infos;
}

AXInfo Accessible::Info(base::Context& ctx) {
    const AXRef self = shared_from_this();
    return std::move(InfoOfAll(ctx, {&self, 1}).front());
}

AXValue Accessible::Value(base::Context& ctx, std::size_t characters) {
    const auto now = natureNow(ctx);
    const auto from = KindOf(now.Role, now.States, place.Within).Value;
    Calls calls(ctx, *trees->Bus);
    AXValue value;
    if (now.Role == ATSPI_ROLE_TERMINAL) {
        AskText(calls, address(), 0, [&](std::optional<std::string> words) {
            if (words) value = latest(*words, characters);
        });
        calls.Run();
        return value;
    }
    if (from == ValueFrom::Number)
        calls.Get(address(), "Value.CurrentValue", [&](const Reply& number) {
            if (number) value = number.Number();
        });
    if (from == ValueFrom::Text || (from == ValueFrom::Name && offers(ctx, "Text")))
        AskText(calls, address(), characters, [&](std::optional<std::string> words) {
            if (words) value = std::move(*words);
        });
    calls.Run();
    return value;
}

AXMenuMarks Accessible::Marks(base::Context& ctx) {
    auto marks = ShortcutOf(
        offers(ctx, "Action") ? ask(ctx, "Action.GetKeyBinding", g_variant_new("(i)", 0)).Text() : "");
    marks.Checked = natureNow(ctx).States.Has(ATSPI_STATE_CHECKED);
    return marks;
}

}  // namespace screen
