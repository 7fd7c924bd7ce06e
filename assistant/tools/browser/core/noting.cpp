#include "assistant/tools/browser/core/noting.h"

namespace tools {
namespace {

bool takesTick(const std::string& role) { return role == "checkbox" || role == "switch"; }

RoleAndName elementOf(const ActionNote& note) {
    if (!note.Identity.Role.empty()) return {note.Identity.Role, note.Identity.Name};
    if (!note.Acted.Via.empty()) return SplitLabel(note.Acted.Via);
    return {note.Acted.Role, note.Acted.Name};
}

void noteAction(base::Context& ctx, const BrowserChat& chat, const std::string& action, const std::string& text,
                const ActionNote& note) {
    const auto element = elementOf(note);
    const bool pickedByItself = action == "type" && note.Choose.empty() && !LooksLikeDate(text);
    // A secret field that came late, or behind a button, was not there to be identified.
    const auto& kind = note.Acted.Kind.empty() ? note.Identity.Kind : note.Acted.Kind;
    chat.Log.Add(chat.SessionID, {
                                     .Action = action,
                                     .Role = element.Role,
                                     .Name = element.Name,
                                     .Same = note.Identity.Same,
                                     .Context = note.Identity.Context,
                                     .Text = text,
                                     .Choose = pickedByItself ? note.Acted.Picked : note.Choose,
                                     .Kind = kind,
                                     .Field = note.Identity.Field,
                                     .Before = note.Before,
                                     .After = chat.CurrentAddress(ctx),
                                 });
}

}  // namespace

ActionNote BeginNote(base::Context& ctx, browser::Page& page, const browser::Target& target,
                     browser::Purpose purpose) {
    return {.Identity = IdentifyQuick(ctx, page, target, purpose), .Before = PageAddress(ctx, page)};
}

void NoteOpen(base::Context& ctx, const BrowserChat& chat, const std::string& address) {
    chat.Log.Add(chat.SessionID, {.Action = "open", .Text = address, .After = chat.CurrentAddress(ctx)});
}

void NoteBack(base::Context& ctx, const BrowserChat& chat) {
    chat.Log.Back(chat.SessionID, chat.CurrentAddress(ctx));
}

void NoteClick(base::Context& ctx, const BrowserChat& chat, const ActionNote& note) {
    if (takesTick(note.Acted.Role)) return noteAction(ctx, chat, "check", "yes", note);
    noteAction(ctx, chat, "click", "", note);
}

void NoteFill(base::Context& ctx, const BrowserChat& chat, const std::string& text, ActionNote note) {
    const auto& role = note.Acted.Role;
    // One of a row of buttons is chosen as a radio button is.
    const bool isChoice =
        role == "radio" || (!note.Acted.Picked.empty() && note.Acted.Picked == note.Acted.Name &&
                            (role == "button" || role == "clickable") && note.Identity.Role.empty());
    if (!isChoice && !takesTick(role)) return noteAction(ctx, chat, "type", text, note);
    note.Choose.clear();
    if (isChoice) return noteAction(ctx, chat, "click", "", note);
    noteAction(ctx, chat, "check", text, note);
}

}  // namespace tools
