/*
 * Checks the lookups of matching.h on small snapshots built with the sample helpers. The larger
 * tests are tables, where a hit is written as the record's ID and a refusal as its message, so a
 * change of wording breaks them too. Refusals matter here as much as hits: ties, controls shut off
 * by a dialog, and names that nothing bears.
 */
#include "assistant/screen/words/matching.h"

#include <gmock/gmock.h>

#include "assistant/screen/words/test_records.h"
#include "testing/outcome.h"

namespace screen {
namespace {

using namespace sample;
using testing::ElementsAre;

// Folds both outcomes into one string, so that a table row needs a single expected column.
template <typename Record>
std::string numberOrFailure(const base::Result<Record>& result) {
    return result ? std::to_string(result->ID) : result.error().Text();
}

TEST(Matching, NamesAreComparedWithoutTheirDecoration) {
    const std::pair<std::string, std::string> labels[] = {
        {" Save  As… ", "save as"}, {"Save As...", "save as"}, {"ÉTAT :", "état"}, {"Save\u200BAs", "save as"},
        {"Open…:", "open…"},        {"Open:…", "open"},        {"…", ""},          {"::", ":"},
    };
    for (const auto& [label, want] : labels) EXPECT_EQ(NormalizeLabel(label), want) << label;
    // Underscore, hyphen, blanks, brackets, trademark sign and the stray byte 0xFF fall away. The
    // accent stays, unlike in the comparison of names.cpp.
    EXPECT_EQ(NormalizeAppName(" Éditeur_de-Texte 2 (β)™\xff"), "éditeurdetexte2β");
}

TEST(Matching, AControlByItsName) {
    // Several controls are there to tempt a wrong choice: the static text "Title" must not tie
    // with button 5, and just one of the three "Add" buttons is both enabled and in view.
    const auto snapshot = Notes({
        With(Label(2, ""), &AXNode::Name, "Title"),
        Button(3, "Save As…"),
        Button(4, "Save"),
        Button(5, "Title"),
        Field(6, "Title of the note", ""),
        With(Button(7, "Add"), &AXNode::Enabled, false),
        With(Button(8, "Add"), &AXNode::InView, false),
        Button(9, "Add"),
        Button(10, "Remove"),
        Button(11, "Remove"),
        With(Control(12, "AXCheckBox", "Autosave"), &AXNode::Enabled, false),
        Control(13, "AXPopUpButton", "Save format"),
    });
    // "save" takes 4 because a full match beats the start of "Save As…". "save a" finds nothing
    // since "a" is no whole word there, "the note" since it isn't at the start, and "save" with
    // "check" since "Autosave" is one word.
    const struct {
        std::string Name, Action, Want;
    } cases[] = {
        {"save", "press", "4"},
        {"save as", "press", "3"},
        {"save a", "press", "no match"},
        {"title", "press", "5"},
        {"title", "set", "6"},
        {"title of", "type", "6"},
        {"the note", "type", "no match"},
        {"save", "check", "no match"},
        {"save", "pick", "13"},
        {"add", "press", "9"},
        {"save", "set", "no match"},
        {" ", "press", "name the control"},
        {"Remove:", "press",
         "\"Remove:\" matches 2 controls; act on one by its number:\n"
         "[10] button \"Remove\"\n[11] button \"Remove\""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(numberOrFailure(MatchName(c.Name, c.Action, snapshot)), c.Want) << c.Action << " " << c.Name;
}

TEST(Matching, AModalDialogComesBeforeWhatItShutsOff) {
    auto snapshot =
        Notes({With(Button(3, "Save"), &AXNode::Window, 1), With(Button(4, "New"), &AXNode::Window, 1),
               With(Button(5, "Save"), &AXNode::Window, 2)});
    // Window 2 is modal, focused and a dialog, and MatchName asks for all three. The two "Save"
    // buttons tie by name, so the dialog decides for 5.
    snapshot.Windows = {{.ID = 2, .Title = "Save as", .Kind = "dialog", .Focused = true, .Modal = true},
                        {.ID = 1}};
    EXPECT_EQ(numberOrFailure(MatchName("Save", "press", snapshot)), "5");
    // The one "New" lies behind the dialog, so the refusal shows its line instead of saying that
    // nothing matched.
    EXPECT_THAT(test::Failure(MatchName("New", "press", snapshot)),
                testing::AllOf(testing::StartsWith("\"New\" is behind the dialog \"Save as\""),
                               testing::EndsWith("\n[4] button \"New\"")));
    snapshot.Windows.push_back({.ID = 3, .Kind = "panel"});  // the menu of a button in the dialog
    snapshot.Nodes.push_back(With(Button(6, "New"), &AXNode::Window, 3));
    EXPECT_EQ(numberOrFailure(MatchName("New", "press", snapshot)), "6");
    snapshot.Nodes.pop_back();
    // Once the dialog is no longer modal, the controls of window 1 can be matched again.
    snapshot.Windows[0].Modal = false;
    EXPECT_EQ(numberOrFailure(MatchName("New", "press", snapshot)), "4");
}

TEST(Matching, ManyMatchesAreCounted) {
    auto snapshot = Notes({});
    // Eleven equal names exceed the eight that are listed, which leaves three to be counted.
    for (int id = 1; id <= 11; id++) snapshot.Nodes.push_back(Button(id, "Open"));
    EXPECT_THAT(test::Failure(MatchName("open", "press", snapshot)),
                testing::AllOf(testing::StartsWith("\"open\" matches 11 controls"),
                               testing::EndsWith("\n[8] button \"Open\"\n…and 3 more")));
}

TEST(Matching, AWindowByTitleOrNumber) {
    auto snapshot = Notes({});
    snapshot.Windows = {
        {.ID = 5, .Title = "Plan 12"}, {.ID = 6, .Title = "Plan", .Minimized = true}, {.ID = 7}};
    // Found is FindWindow's answer and Picked is PickWindow's, with 0 for null. They part on " ",
    // where FindWindow falls back to the first window, and on "# 6", which PickWindow reads as a
    // number and FindWindow as a title.
    const struct {
        std::string Name, Found;
        int Picked;
    } cases[] = {
        {" ", "5", 0},
        {"plan", "6", 6},
        {"plan 12", "5", 5},
        {"pla",
         R"(Notes has no window called "pla"; its windows: [5] "Plan 12", [6] "Plan" (minimized), [7] "")", 0},
        {"# 6",
         R"(Notes has no window called "# 6"; its windows: [5] "Plan 12", [6] "Plan" (minimized), [7] "")", 6},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(numberOrFailure(FindWindow(c.Name, snapshot)), c.Found);
        const auto* picked = PickWindow(snapshot.Windows, c.Name);
        EXPECT_EQ(picked ? picked->ID : 0, c.Picked) << c.Name;
    }
    EXPECT_EQ(PickWindow(snapshot.Windows, "budget"), nullptr);
    snapshot.Windows.clear();
    EXPECT_EQ(test::Failure(FindWindow("", snapshot)), "Notes has no windows open");
}

TEST(Matching, MenuPaths) {
    for (const auto* path : {"File > Export", "File→Export", " File ▸ › Export ", "File/Export/"})
        EXPECT_THAT(SplitMenuPath(path), ElementsAre("File", "Export")) << path;
    // The slash belongs to the title here, because ">" already parts the path.
    EXPECT_THAT(SplitMenuPath("View > Show/Hide"), ElementsAre("View", "Show/Hide"));

    const std::vector<std::string> titles = {"Save As…", "Save All", " ", "Save", "Print…"};
    // The index 3 includes the blank title at 2.
    EXPECT_EQ(MatchMenuTitle(titles, "SAVE").value(), 3u);
    EXPECT_EQ(MatchMenuTitle(titles, "print").value(), 4u);
    EXPECT_EQ(test::Failure(MatchMenuTitle({"Save As…", "Save All"}, "Save")),
              R"("Save" matches both "Save As…" and "Save All")");
    // "all" ends "Save All" but doesn't begin it, so nothing matches. The blank title is missing
    // from the list.
    EXPECT_EQ(TrimNo(MatchMenuTitle(titles, "all").error()).Text(),
              R"(no "all"; it has "Save As…", "Save All", "Save", "Print…")");
}

TEST(Matching, ValuesThatReadBackTheSame) {
    EXPECT_TRUE(SameValue("word", "word"));
    // The difference of 0.0000001 lies under the tolerance of 0.000001.
    EXPECT_TRUE(SameValue(" 1", "1.0000001"));
    EXPECT_FALSE(SameValue("1", "1.01"));
    EXPECT_FALSE(SameValue("word", "word "));
}

}  // namespace
}  // namespace screen
