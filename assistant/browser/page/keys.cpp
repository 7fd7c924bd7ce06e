#include "assistant/browser/page/keys.h"

#include <fmt/format.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/field.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;

constexpr int controlHeld = 2, commandHeld = 4, shiftHeld = 8;

struct key {
    std::string Key, Code;
    int KeyCode = 0;
    std::string Text{};
    int Modifiers = 0;
    json::Array Commands{};  // what it does in a plain field, where the browser doesn't know by itself
};

// Enter without its text submits nothing, and Backspace without its number deletes nothing.
constexpr struct {
    std::string_view Name;
    int KeyCode;
    std::string_view Text{};
} namedKeys[] = {
    {"Enter", 13, "\r"}, {"Tab", 9},        {"Escape", 27},    {"Backspace", 8},   {"Delete", 46},
    {"ArrowUp", 38},     {"ArrowDown", 40}, {"ArrowLeft", 37}, {"ArrowRight", 39}, {"Home", 36},
    {"End", 35},         {"PageUp", 33},    {"PageDown", 34},  {"Space", 32, " "},
};

constexpr std::pair<std::string_view, std::string_view> aliases[] = {
    {"return", "enter"},   {"spacebar", "space"},   {"pgdn", "pagedown"},
    {"pgup", "pageup"},    {"up", "arrowup"},       {"down", "arrowdown"},
    {"left", "arrowleft"}, {"right", "arrowright"}, {"esc", "escape"},
};

// Each with the character that Shift makes of it.
constexpr struct {
    std::string_view Characters, Code;
    int KeyCode;
} punctuation[] = {
    {" ", "Space", 32},          {"-_", "Minus", 189},      {"=+", "Equal", 187},
    {",<", "Comma", 188},        {".>", "Period", 190},     {"/?", "Slash", 191},
    {";:", "Semicolon", 186},    {"'\"", "Quote", 222},     {"[{", "BracketLeft", 219},
    {"]}", "BracketRight", 221}, {"\\|", "Backslash", 220}, {"`~", "Backquote", 192},
};
constexpr std::string_view shiftedDigits = ")!@#$%^&*(";

base::Result<key> parseKey(std::string_view name) {
    const auto plain = name == " " ? "space" : text::Lower(text::ReplaceAll(name, " ", ""));
    auto parts = text::Split(plain, "+");
    auto last = parts.empty() ? "" : parts.back();
    if (!parts.empty()) parts.pop_back();
    for (const auto held : parts)
        if (held != "shift")
            return base::Error("only Shift may be held with a key here, not " + text::Quote(held));
    for (const auto& [alias, meant] : aliases)
        if (last == alias) last = meant;

    std::vector<std::string> known;
    for (const auto& each : namedKeys) {
        known.emplace_back(each.Name);
        if (!text::EqualFold(each.Name, last)) continue;
        return key{each.Name == "Space" ? " " : known.back(), known.back(), each.KeyCode,
                   std::string(each.Text), parts.empty() ? 0 : shiftHeld};
    }
    return base::Error(
        fmt::format("{} is not a key this tool presses; use one of {} (type text with browser_type)",
                    text::Quote(name), text::Join(known, ", ")));
}

// None for what no key of a plain keyboard makes.
std::optional<key> keyFor(std::string_view character) {
    if (character.size() != 1) return std::nullopt;
    const char c = character[0];
    const std::string typed(character);
    if (c >= 'a' && c <= 'z') return key{typed, "Key" + text::Upper(typed), c - 'a' + 'A', typed};
    if (c >= 'A' && c <= 'Z') return key{typed, "Key" + typed, c, typed, shiftHeld};
    if (c >= '0' && c <= '9') return key{typed, "Digit" + typed, c, typed};
    if (const auto digit = shiftedDigits.find(c); digit != shiftedDigits.npos)
        return key{typed, fmt::format("Digit{}", digit), static_cast<int>('0' + digit), typed, shiftHeld};
    for (const auto& each : punctuation)
        if (const auto at = each.Characters.find(c); at != each.Characters.npos)
            return key{typed, std::string(each.Code), each.KeyCode, typed, at == 0 ? 0 : shiftHeld};
    return std::nullopt;
}

base::Result<> strike(base::Context& ctx, PageCore& page, const key& key) {
    TRY(ctx.Check());
    json::Object event{{"type", key.Text.empty() ? "rawKeyDown" : "keyDown"},
                       {"key", key.Key},
                       {"code", key.Code},
                       {"windowsVirtualKeyCode", key.KeyCode},
                       {"text", key.Text},
                       {"modifiers", key.Modifiers},
                       {"commands", key.Commands}};
    auto down = page.Session.Send("Input.dispatchKeyEvent", event);
    event["type"] = "keyUp";
    event.erase("text");
    event.erase("commands");
    auto up = page.Session.Send("Input.dispatchKeyEvent", std::move(event));
    TRY(down.Await(ctx));
    TRY(up.Await(ctx));
    page.Progress.NoteInput();
    return {};
}

base::Result<> typeCharacter(base::Context& ctx, PageCore& page, std::string_view character) {
    if (const auto found = keyFor(character)) return strike(ctx, page, *found);
    // A line break as a key would send the form or the message, and a tab would leave the field.
    const bool isKey = static_cast<unsigned char>(character[0]) >= 0x80 && character.size() < 4;
    if (isKey) return strike(ctx, page, {std::string(character), "", 0, std::string(character)});
    TRY(page.Session.Call(ctx, "Input.insertText", {{"text", character}}));
    return {};
}

// Enter and the space bar press what has the focus, wherever the keys before them have put it.
base::Result<> vetPressOf(base::Context& ctx, PageCore& page, const key& key, const Vetting& vet) {
    if (!vet || key.Text.empty()) return {};
    for (const auto& [frame, pressed] : TRY(AskFrames(ctx, page, {"pressedByKey", {{"key", key.Code}}})))
        if (pressed.is_object()) TRY(Vet(ctx, page, {frame, IntAt(pressed, "ref"), vet}));
    return {};
}

}  // namespace

base::Result<> PressNamedKey(base::Context& ctx, PageCore& page, std::string_view name) {
    return strike(ctx, page, TRY(parseKey(name)));
}

base::Result<> PressBareEnter(base::Context& ctx, PageCore& page) {
    auto enter = TRY(parseKey("Enter"));
    enter.Text.clear();
    return strike(ctx, page, enter);
}

base::Result<> PressSelectAll(base::Context& ctx, PageCore& page, bool isMac) {
    return strike(ctx, page, {"a", "KeyA", 'A', "", isMac ? commandHeld : controlHeld, {"selectAll"}});
}

base::Result<> TypeInto(base::Context& ctx, PageCore& page, const Element& field, const std::string& what,
                        std::string_view text, std::size_t mostKeys) {
    for (std::size_t typed = 0; !text.empty(); typed++) {
        if (page.HeldByPerson) return ErrHeld;
        if (!FlagAt(TRY(AskAbout(ctx, page, field, {"keepsFocus"})), "kept"))
            return base::Error(
                fmt::format("{} lost the focus after {} characters; the rest was not typed", what, typed));
        if (typed == mostKeys) {
            TRY(page.Session.Call(ctx, "Input.insertText", {{"text", text}}));
            break;
        }
        const auto character = text::FirstCharacter(text);
        TRY(typeCharacter(ctx, page, character));
        text.remove_prefix(character.size());
    }
    page.Progress.NoteKey();
    return {};
}

base::Result<> Page::PressKeys(base::Context& ctx, const std::vector<std::string>& names, const Target& target,
                               Acted& acted) {
    if (names.empty()) return base::Error("name a key to press");
    std::vector<key> keys;
    for (const auto& name : names) keys.push_back(TRY(parseKey(name)));

    const auto turn = TRY(core->Acting.Take(ctx));
    if (const auto why = core->Session.Obstacle()) return *why;
    if (target.Empty()) TRY(AskFrames(ctx, *core, {"resume"}));
    if (!target.Empty()) {
        const auto element = TRY(AwaitTarget(ctx, *core, target, Purpose::Fill, acted));
        if (!FlagAt(TRY(AskAbout(ctx, *core, element, {"focus"})), "kept"))
            return base::Error(acted.Label() + " does not take the focus; no key was pressed");
    }
    const auto before = core->Progress.Now();
    for (const auto& each : keys) {
        if (core->HeldByPerson) return ErrHeld;
        if (each.Key == "Enter") TRY(LookAtFills(ctx, *core, LastField::Stay));  // it may send the form
        TRY(vetPressOf(ctx, *core, each, target.Vet));
        const auto struck = strike(ctx, *core, each);
        acted.Dialog = !struck && struck.error().Is(ErrDialog);
        if (!struck && !acted.Dialog) return struck;
        // A round trip, after which a navigation that the key began is known.
        base::Context brief(ctx, std::chrono::milliseconds(300));
        if (&each != &keys.back()) (void)core->Ask(brief, {"about"});
        const auto now = core->Progress.Now();
        if (acted.Dialog || now.Navigating || now.Commits != before.Commits || now.Windows != before.Windows)
            break;
    }
    return {};
}

base::Result<> Page::PressKey(base::Context& ctx, const std::string& name) {
    const auto parsed = parseKey(name);
    if (!parsed) return base::Error(fmt::format("the key {} is not supported here", text::Quote(name)));
    return strike(ctx, *core, *parsed);
}

}  // namespace browser
