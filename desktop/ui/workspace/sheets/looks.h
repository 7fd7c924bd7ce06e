// The looks of one workbook's cells. Many styles look alike, and each look is sent once.
#pragma once
#include "desktop/ui/workspace/sheets/view.h"
#include "xlsx/styles.h"

namespace ui {

class LookTable {
public:
    explicit LookTable(const xlsx::Styles& styles) : styles(styles) { Index(0); }

    int Index(int style);  // in Looks
    const std::vector<CellLook>& Looks() const { return looks; }

private:
    const xlsx::Styles& styles;
    std::map<int, int> byStyle;
    std::map<std::string, int> byLook;
    std::vector<CellLook> looks;
};

}  // namespace ui
