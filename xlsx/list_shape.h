// What the rows of a list have in common. So one that was set right below is known as another of them, and not
// as a note, a total or a second list.
#pragma once
#include <vector>

#include "xlsx/workbook.h"

namespace xlsx {

class ListShape {
public:
    // `rows` without headings and totals. All must outlive it, and the cells above stay as they are.
    ListShape(const Workbook& book, const Sheet& sheet, Area rows);

    // What was written just now into a row below.
    bool Fits(int row) const;
    bool IsEntry(int row) const;  // whatever the others hold: "open" among dates
    bool IsEmptyOrTotal(int row) const;
    void TakeIn();  // the row right below: it belongs to the list now

private:
    struct column {
        int Filled = 0, Texts = 0, Numbers = 0, Dates = 0, Formulas = 0;
        double Sum = 0, Least = 0, Most = 0, Last = 0;
    };
    void add(int row);
    bool isTotal(Position at) const;                  // of the rows so far: it would count itself
    const Cell* writtenIn(int row, int index) const;  // of that column
    bool repeatsSums(int row) const;

    const Workbook& book;
    const Sheet& sheet;
    Area rows;
    std::vector<column> columns;
};

}  // namespace xlsx
