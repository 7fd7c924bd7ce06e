// A numbered element, checked against what is on the screen now, and what is done to it.
#pragma once
#include "assistant/screen/access/reader.h"

namespace screen {

struct AXTarget {
    int ID = 0;
    AXRef Object;
    AXInfo Info;
    std::string Description;  // for the model: [7] button "Save"
};

// Refuses a number that has come to stand for something else.
base::Result<AXTarget> Live(AXReader& reader, const AXApp& app, int id);
// Its own name, if it has another one than its texts, and these.
std::vector<std::string> RowTexts(AXReader& reader, const AXInfo& row);

// What an editable pop-up is typed into; none in others.
std::optional<AXTarget> FieldInside(AXReader& reader, const AXTarget& popup);

// Each answers a note for the model, mostly empty.
base::Result<std::string> PerformOn(AXReader& reader, const AXApp& app, const AXTarget& target, const AXOp& op);
base::Result<std::string> SetValue(AXReader& reader, const AXTarget& target, const std::string& value);
base::Result<std::string> Pick(AXReader& reader, const AXTarget& target, const std::string& option);

}  // namespace screen
