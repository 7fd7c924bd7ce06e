// What a name means among those that are there. A page's script and the C++ side have to agree on it, so both
// are run against these.
#pragma once
#include <string>
#include <vector>

namespace test {

struct NameCase {
    std::string Wanted;
    std::vector<std::string> There;
    std::string Taken;         // by the model's own words; empty where it must be refused
    std::string TakenAsFixed;  // by words that were written in advance
};

inline const std::vector<NameCase> NameCases = {
    {"Save", {"Don't save", "save", "Save"}, "Save", "Save"},
    {"save as", {"Save", "Save As…", "Save as PDF"}, "Save As…", "Save As…"},
    {"SaveAs:", {"Save", "Save as"}, "Save as", "Save as"},
    {"First name", {"First name *", "Last name *"}, "First name *", "First name *"},
    {"check in", {"Check-in", "Check-out"}, "Check-in", "Check-in"},
    {"Resume", {"Résumé"}, "Résumé", "Résumé"},
    {"Dont save", {"Save", "Don’t save"}, "Don’t save", "Don’t save"},
    {"+ Add", {"Add"}, "Add", "Add"},
    {"×", {"+", "×"}, "×", "×"},
    {"保存", {"保存", "保存して続ける"}, "保存", "保存"},
    // Only the model, which sees what is there, may shorten a name.
    {"Show me", {"Show me the free tables", "Hide"}, "Show me the free tables", ""},
    {"Continue", {"Continue (2 items)", "Back"}, "Continue (2 items)", ""},
    {"Delete", {"Delete draft", "Delete account"}, "", ""},
    {"Close", {"Close account", "Close window"}, "", ""},
    // What merely holds the words is another thing.
    {"OK", {"Book now", "Token"}, "", ""},
    {"Save", {"Don't save", "Keep editing"}, "", ""},
    {"Sav", {"Save"}, "", ""},
    {"Anna Smith", {"Anna Smithson", "Joanna Smith"}, "", ""},
    {"Delete draft", {"Delete account"}, "", ""},
    {"保存", {"保存して続ける"}, "", ""},
    // Marks that make another thing of a name.
    {"C", {"C++"}, "", ""},
    {"+1", {"-1", "1"}, "", ""},
    {"15", {"1.5"}, "", ""},
    {"×", {"+", "Close"}, "", ""},
    {"5", {"5%"}, "", ""},
    {"Seat 1 12", {"Seat 11 2"}, "", ""},
    {"Row 3 B", {"Row 3B"}, "Row 3B", "Row 3B"},
};

}  // namespace test
