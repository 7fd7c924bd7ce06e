// Writes what the model's tools did into the action log, once the page has settled.
#pragma once
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/core/chat.h"

namespace tools {

// What is known about one action on an element.
struct ActionNote {
    browser::Identity Identity;  // just before it
    browser::Acted Acted;
    std::string Choose;  // the suggestion that the model asked for
    std::string Before;  // the page's address
};
// With the Identity and the address as they are now.
ActionNote BeginNote(base::Context& ctx, browser::Page& page, const browser::Target& target,
                     browser::Purpose purpose);

void NoteOpen(base::Context& ctx, const BrowserChat& chat, const std::string& address);
void NoteBack(base::Context& ctx, const BrowserChat& chat);
void NoteClick(base::Context& ctx, const BrowserChat& chat, const ActionNote& note);
void NoteFill(base::Context& ctx, const BrowserChat& chat, const std::string& text, ActionNote note);

}  // namespace tools
