// How one section of a number format shows a number that is not negative.
#pragma once
#include "xlsx/values/number_format.h"

namespace xlsx {

std::string ShowDigits(const NumberFormat::Section& section, double number);
std::optional<std::string> ShowDate(const NumberFormat::Section& section, double serial, Calendar calendar);

}  // namespace xlsx
