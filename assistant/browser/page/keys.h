// Keys, as real input events. For who has the page's turn.
#pragma once
#include "assistant/browser/page/target.h"

namespace browser {

inline constexpr std::size_t MostKeys = 2000;  // what follows is inserted in one piece

base::Result<> PressNamedKey(base::Context& ctx, PageCore& page, std::string_view name);
// An Enter that the page's scripts hear, but that sends no form.
base::Result<> PressBareEnter(base::Context& ctx, PageCore& page);
base::Result<> PressSelectAll(base::Context& ctx, PageCore& page, bool isMac);
// Key by key, for as long as the field has the focus: text must never land in another one.
base::Result<> TypeInto(base::Context& ctx, PageCore& page, const Element& field, const std::string& what,
                        std::string_view text, std::size_t mostKeys = MostKeys);

}  // namespace browser
