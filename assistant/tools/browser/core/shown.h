// What the person has read about the element of a call, or of a step, when they were asked.
#pragma once
#include <string>

#include "assistant/browser/page/records.h"
#include "assistant/tool.h"

namespace tools {

// The arguments as the person is to see them. To them a mark or a selector says nothing.
assistant::Arguments InWordsOfPage(assistant::Arguments given, const browser::Identity& element);
// What is typed into a field for a password or the like is nothing to read on a card.
void HideSecret(assistant::Arguments& given, const browser::Identity& field);
// What those of the running call looked like. Empty: as given, since the page had no such element yet.
assistant::Arguments ShownArguments(base::Context& ctx);

// For a press: on what the person has read, and on nothing that has come in its place or merely begins so.
void AimAsShown(browser::Target& target, const assistant::Arguments& shown);

// For an element that the model has called `given`. "Continue" may be "Continue and pay 240 EUR" by the time of
// the press: what pays or orders must have been called so, or shown.
browser::Vetting VetAgainst(const assistant::Arguments& shown, const std::string& given);

}  // namespace tools
