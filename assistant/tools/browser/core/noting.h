// From what was done on a page to its entry in the action log.
#pragma once
#include "assistant/tools/browser/core/acting.h"

namespace tools {

// `before` is the element just before it. The addresses are left out.
RecordedStep RecordOf(const Deed& deed, const browser::Identity& before, const browser::Acted& acted);
// As an editor without a label is, whose next text will be another one.
bool IsCalledByItsText(std::string_view role, std::string_view name, std::string_view value);
std::string TickWord(std::string_view value);  // "yes" or "no"; empty when it tells no state

}  // namespace tools
