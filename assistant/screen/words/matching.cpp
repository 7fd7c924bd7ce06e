/*
 * Turns a name or number given in words into one record of an AXSnapshot, or into an error that
 * says why it can't. Names are compared by Named in names.cpp, which answers indexes; `named`
 * copies the records found there, and `numbered` looks a record up by ID. MatchName narrows in a
 * fixed order: by role for the action, by name, by the modal dialog, then by usability. That order
 * decides the outcome, since a step sees just what the one before it left. Functions that return a
 * pointer point into the vector or snapshot passed in, so that must outlive the result.
 */
#include "assistant/screen/words/matching.h"

#include <fmt/format.h>
#include <utf8proc.h>

#include <algorithm>
#include <cmath>
#include <functional>

#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/names.h"
#include "base/text_forms.h"

namespace screen {
namespace {

constexpr std::size_t listedMatches = 8;

constexpr std::string_view textRoles[] = {"AXTextField", "AXTextArea", "AXSearchField",
                                          "AXComboBox",  "AXSlider",   "AXIncrementor"};
constexpr std::string_view choiceRoles[] = {"AXPopUpButton", "AXComboBox", "AXMenuButton", "AXRadioGroup",
                                            "AXTable",       "AXOutline",  "AXList"};
constexpr std::string_view checkRoles[] = {"AXCheckBox", "AXRadioButton", "AXMenuItem"};

// A combo box stands in two of the lists, so it takes "set" and "type" as well as "pick". An
// action without a list, "press" for example, fits every role.
bool actionFits(std::string_view action, const AXNode& node) {
    if (action == "set" || action == "type") return text::IsOneOf(node.Role, textRoles);
    if (action == "pick") return text::IsOneOf(node.Role, choiceRoles);
    if (action == "check" || action == "uncheck") return text::IsOneOf(node.Role, checkRoles);
    return true;
}

// Copies the records that Named picks, in their old order. Several come back when they fit equally
// well.
template <typename Record>
std::vector<Record> named(const std::vector<Record>& records, std::string Record::*name,
                          std::string_view wanted) {
    std::vector<std::string> names;
    for (const auto& record : records) names.push_back(record.*name);
    std::vector<Record> found;
    for (const auto at : Named(names, wanted)) found.push_back(records[at]);
    return found;
}

// Points at the first record with that ID inside `records`, so a temporary must not be passed.
template <typename Record>
const Record* numbered(const std::vector<Record>& records, int id) {
    const auto found = std::ranges::find(records, id, &Record::ID);
    return found == records.end() ? nullptr : &*found;
}

// Each character is replaced by what `replace` answers for it and its Unicode category.
template <typename Replace>
std::string mapCharacters(std::string_view text, Replace replace) {
    std::string out;
    // Each turn cuts off one character by its size in bytes, so a character of several bytes
    // reaches `replace` whole.
    while (!text.empty()) {
        const auto rune = text::FirstRune(text);
        out += replace(text.substr(0, rune.Size), utf8proc_category(rune.Value));
        text.remove_prefix(rune.Size);
    }
    return out;
}

}  // namespace

std::string NormalizeLabel(std::string_view label) {
    auto lower = text::Lower(text::Trim(label));
    // The marks are tried once each, in this order. "Open:…" loses "…" and then ":", which leaves
    // "open", while "Open…:" loses just the ":" and stays "open…".
    for (const std::string_view mark : {"…", "...", ":"})
        if (lower.ends_with(mark)) lower.resize(lower.size() - mark.size());
    return text::OneLine(mapCharacters(lower, [](std::string_view character, utf8proc_category_t category) {
        return category == UTF8PROC_CATEGORY_CF ? " " : character;
    }));
}

std::string NormalizeAppName(std::string_view name) {
    return text::Lower(mapCharacters(name, [](std::string_view character, utf8proc_category_t category) {
        // LU to LO is the run of letter categories in utf8proc; of the numbers, just decimal
        // digits (ND) stay. "Éditeur_de-Texte 2" becomes "éditeurdetexte2".
        const bool letter = category >= UTF8PROC_CATEGORY_LU && category <= UTF8PROC_CATEGORY_LO;
        return letter || category == UTF8PROC_CATEGORY_ND ? character : "";
    }));
}

base::Result<AXNode> MatchName(std::string_view name, std::string_view action, const AXSnapshot& snapshot) {
    if (text::Trim(name).empty()) return base::Error("name the control");
    auto able = snapshot.Nodes;
    // Roles are sorted out before names, or a better-named control that can't take the action
    // would win: "save" with "pick" has to reach the pop-up "Save format" although a button is
    // called "Save".
    std::erase_if(able, [&](const AXNode& node) { return node.IsText() || !actionFits(action, node); });
    auto found = named(able, &AXNode::Name, name);
    if (found.empty()) return ErrNoMatch;

    // For a person, a modal dialog shuts off the rest of the program, all but the menus that it opens. A button
    // there that is pressed all the same may open it a second time, which some programs don't survive.
    const auto dialog = std::ranges::find_if(snapshot.Windows, [](const AXWindow& window) {
        return window.Modal && window.Focused && window.Kind == "dialog";
    });
    if (dialog != snapshot.Windows.end()) {
        // Kept because the refusal below quotes the first control behind the dialog after `found`
        // has been emptied.
        const auto behind = found;
        // A control stays if it is in the dialog or in a panel, whichever window opened that
        // panel. One whose window isn't in the snapshot goes.
        std::erase_if(found, [&](const AXNode& node) {
            const auto* window = WindowNumbered(snapshot, node.Window);
            return node.Window != dialog->ID && !(window && window->Kind == "panel");
        });
        if (found.empty())
            return base::Error(
                fmt::format("{} is behind the dialog {}, which is still open: finish that first. "
                            "If it can be used all the same, act on it by its number:\n{}",
                            text::Quote(name), text::Quote(dialog->Title), NodeLine(behind[0])));
    }

    const auto usable = [](const AXNode& node) { return node.InView && node.Enabled; };
    // As soon as one match is usable, the unusable ones drop out: of three "Add" buttons, one
    // disabled and one out of view, the third is taken. If none is usable they all stay, so a
    // single disabled control is still returned.
    if (std::ranges::any_of(found, usable)) std::erase_if(found, std::not_fn(usable));
    if (found.size() == 1) return found.front();

    auto refusal =
        fmt::format("{} matches {} controls; act on one by its number:", text::Quote(name), found.size());
    // Eleven matches give eight lines and "…and 3 more".
    for (std::size_t i = 0; i < std::min(found.size(), listedMatches); i++)
        refusal += "\n" + NodeLine(found[i]);
    if (found.size() > listedMatches) refusal += fmt::format("\n…and {} more", found.size() - listedMatches);
    return base::Error(refusal);
}

base::Result<AXWindow> FindWindow(std::string_view name, const AXSnapshot& snapshot) {
    const auto& app = snapshot.App.Name;
    if (snapshot.Windows.empty()) return base::Error(app + " has no windows open");
    // The first entry is taken for the window in front, so this relies on the order of
    // snapshot.Windows.
    if (text::Trim(name).empty()) return snapshot.Windows.front();

    const auto found = named(snapshot.Windows, &AXWindow::Title, name);
    if (found.size() == 1) return found.front();
    if (found.empty())
        return base::Error(fmt::format("{} has no window called {}; its windows: {}", app, text::Quote(name),
                                       WindowList(snapshot.Windows)));
    return base::Error(fmt::format("{} matches {} windows of {}: {} — use the number", text::Quote(name),
                                   found.size(), app, WindowList(found)));
}

const AXWindow* PickWindow(const std::vector<AXWindow>& windows, std::string_view reference) {
    reference = text::Trim(reference);
    if (reference.starts_with('#')) reference = text::Trim(reference.substr(1));
    // A number is tried before a title. One that no window has is then looked up as a title, so a
    // window called "2024" can still be found.
    if (const auto id = text::Parse<int>(reference))
        if (const auto* window = numbered(windows, *id)) return window;
    const auto found = named(windows, &AXWindow::Title, reference);
    // `found` holds copies that die with this call, so the window is looked up again in `windows`
    // by its ID.
    return found.size() == 1 ? numbered(windows, found.front().ID) : nullptr;
}

const AXWindow* WindowNumbered(const AXSnapshot& snapshot, int id) { return numbered(snapshot.Windows, id); }

const AXNode* NodeNumbered(const AXSnapshot& snapshot, int id) { return numbered(snapshot.Nodes, id); }

std::vector<std::string> SplitMenuPath(std::string_view path) {
    std::string plain(path);
    for (const auto* arrow : {"→", "▸", "›"}) plain = text::ReplaceAll(plain, arrow, ">");
    std::vector<std::string> titles;
    // A "/" parts the path only where there is no ">", which keeps "View > Show/Hide" at two
    // titles. Blank parts are dropped, such as the one after the last slash of "File/Export/".
    for (const auto part : text::Split(plain, plain.contains('>') ? ">" : "/"))
        if (const auto title = text::Trim(part); !title.empty()) titles.emplace_back(title);
    return titles;
}

// The index counts blank titles too, so it can be used on the caller's own list; just the list in
// the refusal leaves them out. A tie names the first two matches, however many there are.
base::Result<std::size_t> MatchMenuTitle(const std::vector<std::string>& titles, std::string_view name) {
    const auto found = Named(titles, name);
    if (found.size() == 1) return found.front();
    if (found.size() > 1)
        return base::Error(fmt::format("{} matches both {} and {}", text::Quote(name),
                                       text::Quote(titles[found[0]]), text::Quote(titles[found[1]])));

    std::vector<std::string> quoted;
    for (const auto& title : titles)
        if (!text::Trim(title).empty()) quoted.push_back(text::Quote(title));
    return base::Error(fmt::format("no {} there; it has {}", text::Quote(name), text::Join(quoted, ", ")));
}

base::Error TrimNo(const base::Error& error) {
    // `no "all" there; it has …` becomes `no "all"; it has …`. An error without that text passes
    // through unchanged, such as `"Save" matches both …`.
    const auto parts = text::Cut(error.Text(), " there;");
    return parts ? error.WithText(fmt::format("{};{}", parts->first, parts->second)) : error;
}

bool SameValue(std::string_view a, std::string_view b) {
    if (a == b) return true;
    // Both must be numbers to get further. " 1" and "1.0000001" differ by 0.0000001 and pass; "1"
    // and "1.01" don't. Blanks are trimmed for numbers alone, so "word" is not "word ".
    const auto first = text::Parse<double>(text::Trim(a));
    const auto second = text::Parse<double>(text::Trim(b));
    return first && second && std::abs(*first - *second) < 0.000001;
}

base::Error NoAction(std::string_view name, int id) {
    // With an id of 7 the text reads "app_click with element=7 clicks it", with 0 "app_click
    // clicks it".
    return base::Error(
        fmt::format("{} has no action Accessibility can do (the app may draw this control itself); "
                    "app_click {}clicks it with the pointer instead",
                    name, id == 0 ? "" : fmt::format("with element={} ", id)));
}

}  // namespace screen
