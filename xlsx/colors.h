// The three ways in which a file names a colour; only for this folder.
#pragma once
#include "xlsx/xml.h"

namespace xlsx {

class Colors {
public:
    Colors() = default;
    Colors(xml::Node styleSheet, xml::Node theme);

    std::string Of(xml::Node color) const;  // "RRGGBB"; empty for none and for "automatic"

private:
    std::vector<std::string> themed, indexed;
};

}  // namespace xlsx
