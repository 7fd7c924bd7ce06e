// Where the rows of a list went that an edit has written anew: sorted, or with one more or less among them.
// Nobody says so, since an edit names cells; but what hangs on a row has to go with it.
#pragma once
#include <map>
#include <vector>

#include "xlsx/sheet.h"

namespace xlsx {

struct MovedRows {
    Area Written;             // the list's columns, from the first row that was written in to the last
    std::map<int, int> From;  // the old row of each; 0: it is new. Missing where nobody can tell
    std::map<int, int> To;    // the other way round; 0: it is gone

    std::vector<int> LeftBehind{};  // columns that were not written along: they now stand beside others

    bool Any() const;  // else all that is known stands where it stood
};

// One for each of the lists that lie side by side.
std::vector<MovedRows> FindMovedRows(const Sheet& sheet);

}  // namespace xlsx
