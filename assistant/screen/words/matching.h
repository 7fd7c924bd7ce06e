// Turns the model's words into one control, window or menu item. A refusal shows what there is to choose from.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "assistant/screen/ports/records.h"

namespace screen {

inline constexpr base::ErrorKind ErrNoMatch{"no match"};

// For searching in labels: "Save  As…" is "save as". Which one a name means is for names.h to say.
std::string NormalizeLabel(std::string_view label);
// Letters and figures only: "Text-Edit" is "textedit".
std::string NormalizeAppName(std::string_view name);

// The one control of that name which can take the action; ErrNoMatch when there is none.
base::Result<AXNode> MatchName(std::string_view name, std::string_view action, const AXSnapshot& snapshot);

// The one window of that title; for a blank one, the window in front.
base::Result<AXWindow> FindWindow(std::string_view name, const AXSnapshot& snapshot);
// By number ("12", "#12") or title. Null unless it is one.
const AXWindow* PickWindow(const std::vector<AXWindow>& windows, std::string_view reference);
// Null when there is none.
const AXWindow* WindowNumbered(const AXSnapshot& snapshot, int id);
const AXNode* NodeNumbered(const AXSnapshot& snapshot, int id);

std::vector<std::string> SplitMenuPath(std::string_view path);
base::Result<std::size_t> MatchMenuTitle(const std::vector<std::string>& titles, std::string_view name);
// MatchMenuTitle's error, so that it reads well after "the menu bar has ".
base::Error TrimNo(const base::Error& error);

// Whether a value that was set reads back as the same: "12.50" does as "12.5".
bool SameValue(std::string_view a, std::string_view b);
// The refusal for a control that only the pointer can work. An `id` of 0 is left out.
base::Error NoAction(std::string_view name, int id);

}  // namespace screen
