// The text of a formula, without its "=", cut into tokens.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace xlsx {

struct Token {
    enum class Kind { Number, Text, Error, Reference, Name, Table, Function, Sign, Space };
    Kind Is;
    std::string_view Prefix;  // the sheet as it was written, with its "!"
    std::string_view Body;    // of a function without its "(", which is the next token

    std::string SheetName() const;
    std::string Written() const { return std::string(Prefix) + std::string(Body); }
};
// Never fails, and loses no byte: what belongs to nothing is a Sign. The tokens point into `formula`.
std::vector<Token> Tokenize(std::string_view formula);

// "B1 : B9" is one reference, though only "B1:B9" is read as one.
std::string WithRangesJoined(std::string_view formula);

// As if it were copied that many rows down and columns to the right.
std::string Shifted(std::string_view formula, int rows, int columns);

// Files mark the functions that are younger than their format: XLOOKUP is stored as _xlfn.XLOOKUP. Without the
// mark, applications show #NAME?. Nor do files know the "@" of Sales[@Price].
std::string AsStored(std::string_view formula);
std::string AsTyped(std::string_view formula);
std::string FunctionName(std::string_view written);  // in capitals, without such marks
// Of those that are not calculated here, whether Excel has it. Files hold the English names only.
bool IsExcelFunction(std::string_view name);

// With the new names of a table's columns, by their old ones in small letters. `inTable`: the formula lies in
// it, and so need not name it.
std::string WithColumnsRenamed(std::string_view formula, std::string_view table, bool inTable,
                               const std::map<std::string, std::string>& names);

}  // namespace xlsx
