#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "xlsx/workbook.h"

namespace xlsx {
namespace {

// Lists are written "Name Seat|Zoe*! 2": bold rows have a star, filled ones a "#", and "!" is a note on the
// cell.
class List {
public:
    explicit List(std::string_view rows) {
        auto book = Workbook::New().value();
        auto& sheet = book.Sheets[book.AddSheet("S").value()];
        std::string notes;
        eachCell(rows, [&](Position at, std::string_view word) {
            const auto marks = word.find_first_of("*#!");
            sheet.SetValue(at, std::string(word.substr(0, marks))).value();
            if (marks == word.npos) return;
            const auto own = word.substr(marks);
            for (int column = 1; column <= 2; column++)
                sheet.SetStyle({at.Row, column}, book.Styles
                                                     .Derive(0, {.Bold = own.contains('*'),
                                                                 .Fill = own.contains('#') ? "EEEEEE" : ""})
                                                     .value());
            if (own.contains('!'))
                notes += fmt::format(R"(<comment ref="{}"><text><t>x</t></text></comment>)", CellName(at));
        });
        auto package = Package::Open(book.Save().value()).value();
        package.Put(
            "xl/worksheets/_rels/sheet1.xml.rels",
            R"(<Relationships><Relationship Id="a" Type="/comments" Target="../c.xml"/></Relationships>)");
        package.Put("xl/c.xml", "<comments><commentList>" + notes + "</commentList></comments>");
        file = package.Save().value();
    }

    // From the first row; "-" leaves a cell alone, "." empties it.
    std::string Write(std::string_view rows) const {
        auto book = Workbook::Open(file).value();
        eachCell(rows, [&](Position at, std::string_view word) {
            if (word != "-") book.Sheets[0].SetValue(at, word == "." ? Value() : std::string(word)).value();
        });
        book.FollowRows().value();
        return drawn(Workbook::Open(book.Save().value()).value());
    }

private:
    template <typename Visit>
    static void eachCell(std::string_view rows, Visit visit) {
        for (Position at{1, 1}; const auto row : text::Split(rows, "|")) {
            at.Column = 1;
            for (const auto word : text::Words(row)) {
                visit(at, word);
                at.Column++;
            }
            at.Row++;
        }
    }
    static std::string drawn(const Workbook& book) {
        const auto& sheet = book.Sheets[0];
        std::vector<std::string> rows;
        const int lastNote = sheet.Notes.empty() ? 0 : sheet.Notes.rbegin()->first.Row;
        for (int row = 1; row <= std::max(sheet.Extent().Row, lastNote); row++) {
            const auto look = book.Styles.At(sheet.StyleAt({row, 1}));
            std::vector<std::string> words;
            for (int column = 1; column <= sheet.Extent().Column; column++) {
                const auto cell = sheet.Find({row, column});
                words.push_back(cell ? cell->Stored.Plain() : "");
                if (column == 1) words[0] += std::string(look.Bold ? "*" : "") + (look.Fill.empty() ? "" : "#");
                if (sheet.Notes.contains({row, column})) words.back() += "!";
            }
            rows.emplace_back(text::Trim(text::Join(words, " ")));
        }
        return text::Join(rows, "|");
    }

    std::string file;
};

TEST(FollowRows, LooksAndNotesGoWithTheirRows) {
    const struct {
        const char *Before, *Written, *After;
    } cases[] = {
        // Sorted; also with a number that is corrected in the same edit, and with one that only counts.
        {"Who Seat|Ann 1|Zoe* 2|Ben! 3", "Who Seat|Ann 1|Ben 3|Zoe 2", "Who Seat|Ann 1|Ben! 3|Zoe* 2"},
        {"Who Seat|Ann 1|Zoe* 2|Ben! 3", "- -|Ann 1|Ben 7|Zoe 2", "Who Seat|Ann 1|Ben! 7|Zoe* 2"},
        // Put in, and taken out.
        {"Who Seat|Ann 1|Zoe* 2|Ben! 3", "- -|New 9|Ann 1|Zoe 2|Ben 3", "Who Seat|New 9|Ann 1|Zoe* 2|Ben! 3"},
        {"Who Seat|Ann 1|Zoe* 2|Ben! 3", "- -|Zoe 2|Ben 3|. .", "Who Seat|Zoe* 2|Ben! 3"},
        // Stripes belong to their place.
        {"Who Seat|Ann# 1|Zoe 2|Ben# 3|Kim*! 4|Lea# 5|Max 6", "- -|Kim 4|Ben 3|Ann 1|Zoe 2|- -|- -",
         "Who Seat|Kim*#! 4|Ben 3|Ann# 1|Zoe 2|Lea# 5|Max 6"},
        {"Who Seat|Ann# 1|Zoe 2|Ben# 3|Kim 4", "- -|Ann 1|Ben 3|Kim 4|Zoe 2",
         "Who Seat|Ann# 1|Ben# 3|Kim 4|Zoe 2"},
        // Whose row is gone stands beside nobody.
        {"Who Seat|Ann! 1|Zoe 2|Ben 3", "- -|Zoe 2|Ben 3|New 4", "Who Seat|Zoe 2|Ben 3|New 4|!"},
        // A new row has the looks of all others, and no marks, however many have them.
        {"Job Who|Run# 1|Cook# 2|Read# 3", "- -|- -|- -|- -|Swim 4", "Job Who|Run# 1|Cook# 2|Read# 3|Swim# 4"},
        {"Job Who|Run# 1|Cook*# 2|Read 3", "- -|- -|- -|- -|Swim 4", "Job Who|Run# 1|Cook*# 2|Read 3|Swim 4"},
        // Nor those of a total that made room for it.
        {"Who Seat|Ann 1|Zoe 2||Sum* 3", "- -|- -|- -|Ben 4|Kim 5|. .|Sum 12",
         "Who Seat|Ann 1|Zoe 2|Ben 4|Kim 5||Sum* 12"},
        {"Who Seat|Ann 1||All* 3", "- -|- -|. .|May .|Kim 5|. .|All 3", "Who Seat|Ann 1||May|Kim 5||All* 3"},
        // Others stand there now, or only in one column: nothing says that a row has moved.
        {"Who Seat|Ann 1|Zoe* 2|Ben! 3", "- -|Kim 7|Lee 8|Max 9", "Who Seat|Kim 7|Lee* 8|Max! 9"},
        {"Day Duty|Mon Ann|Sat# Zoe|Sun# Ben", "- -|- Ben|- Ann|- Zoe", "Day Duty|Mon Ben|Sat# Ann|Sun# Zoe"},
        // Each day has other hours now, some of them those of another day.
        {"Day From To Break|Mon 8 17 30|Tue#! 9 18 45|Wed 8 16 20",
         "- - - -|Mon 9 18 45|Tue 8 16 20|Wed 7 12 0",
         "Day From To Break|Mon 9 18 45|Tue#! 8 16 20|Wed 7 12 0"},
        // Of rows that are alike nobody can tell which is gone.
        {"Who Seat|Ann 1|Ann* 1|Ben 3", "- -|Ann 1|Ben 3|. .", "Who Seat|Ann 1|Ben 3"},
    };
    for (const auto& [before, written, after] : cases) EXPECT_EQ(List(before).Write(written), after) << before;
}

}  // namespace
}  // namespace xlsx
