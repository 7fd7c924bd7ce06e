// PDF files, read by poppler's programs: a hostile file costs a child's time and memory, both limited.
#pragma once
#include <string>
#include <vector>

#include "base/context.h"

namespace pdf {

// The text of each page, laid out as on the page; empty for one without. Errors begin with "parse PDF".
base::Result<std::vector<std::string>> PageTexts(base::Context& ctx, std::string_view bytes);

}  // namespace pdf
