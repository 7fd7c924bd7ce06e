// How long an action is waited for, and what it aims at. acting.h carries it out, report.h tells what changed.
#pragma once
#include "assistant/tools/browser/core/chat.h"

namespace tools {

inline constexpr browser::Duration SettleBudget{3000};

// What a page that stays quiet after an action is still expected to do.
enum class Linger { None, MayChange, Submits };
Linger PressLingerFor(std::string_view role, std::string_view name);
bool IsNextPress(std::string_view name);  // "Next", "Continue", "Search"…
Linger KeysLinger(const std::vector<std::string>& keys);

// Of the arguments "mark", "selector" and "name"; an error when there is none.
base::Result<browser::Target> TargetFrom(const assistant::Arguments& arguments);

browser::Change SettleOn(base::Context& ctx, browser::Page& page, browser::Watch& watch,
                         browser::Duration budget, Linger linger);
// A TargetError with its candidates or the page's elements added; any other error as it is.
base::Error ExplainTargetError(base::Context& ctx, browser::Page& page, const base::Error& error);
bool WaitingText(const std::vector<std::string>& texts);  // all of them say no more than "Loading…"

}  // namespace tools
