// A sheet from its part of the package, and back; only for this folder.
#pragma once
#include "xlsx/sheet.h"
#include "xlsx/values/dates.h"

namespace xlsx {

// What the sheets of one workbook share while they are read.
struct Reading {
    std::vector<Value> SharedTexts;
    xlsx::Calendar Calendar;
    std::map<std::string, Pivot> PivotCaches;  // by their parts
    std::size_t Room = 5'000'000;              // for rows, cells and texts; each takes some 100 bytes
    int ArrayRoom = MostFilled;                // for cells that array formulas fill

    base::Result<> TakeRoom();
};

// A text or a formula that a million cells may name must not be of any length.
base::Result<> CheckShared(std::string_view text);

base::Result<> ReadSheet(std::string_view part, Reading& reading, Sheet& sheet);
base::Result<std::string> WriteSheet(const Sheet& sheet);

}  // namespace xlsx
