#include "assistant/browser/page/editor.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/keys.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

enum class lineEnd { Break, Paragraph };

base::Result<> typeLines(base::Context& ctx, PageCore& page, const Element& field, const Acted& acted,
                         std::string_view text, lineEnd end) {
    for (;;) {
        const auto line = text.substr(0, text.find('\n'));
        if (!line.empty()) TRY(TypeInto(ctx, page, field, acted.Label(), line, 0));
        if (line.size() == text.size()) return {};
        text.remove_prefix(line.size() + 1);
        if (end == lineEnd::Paragraph)
            TRY(AskAbout(ctx, page, field, {"newParagraph"}));
        else
            TRY(PressNamedKey(ctx, page, "Shift+Enter"));
        // An editor rebuilds its paragraphs after a break, and the text that follows may land before it.
        TRY(page.Pause(ctx, 30ms));
    }
}

enum class lines { Lost, Joined, Kept };

base::Result<lines> linesOf(base::Context& ctx, PageCore& page, const Element& field, const std::string& text) {
    for (const auto deadline = Clock::now() + 500ms;;) {
        const auto seen =
            TRY(AskAbout(ctx, page, field, {"keepsLines", {{"text", text}, {"adds", field.Add}}}));
        if (FlagAt(seen, "kept")) return FlagAt(seen, "joined") ? lines::Joined : lines::Kept;
        if (Clock::now() >= deadline) return lines::Lost;
        TRY(page.Pause(ctx, 50ms));
    }
}

base::Result<> requireLines(base::Context& ctx, PageCore& page, const Element& field, const std::string& text,
                            const Acted& acted) {
    if (TRY(linesOf(ctx, page, field, text)) != lines::Lost) return {};
    return base::Error(
        fmt::format("{} did not keep the text line by line: it reads {}", acted.Label(),
                    text::Quote(TextAt(TRY(AskAbout(ctx, page, field, {"readBack"})), "value"))));
}

// A page may end with a table: what is added to the page is no part of its last cell.
base::Result<> leaveForm(base::Context& ctx, PageCore& page, const Element& field, const std::string& form,
                         const Acted& acted) {
    for (int step = 0; step < 6; step++) {
        const auto stepped = TRY(AskAbout(ctx, page, field, {"stepOut", {{"first", step == 0}}}));
        TRY(page.Pause(ctx, 150ms));
        if (FlagAt(stepped, "out")) return {};
    }
    return base::Error(fmt::format("{} ends with a {}, and takes no paragraph behind it: no text was added",
                                   acted.Label(), form));
}

std::string withoutLastBreaks(std::string text) {
    text.erase(text.find_last_not_of('\n') + 1);
    return text;
}

// Selected, and read as a copy would have it: many editors draw only the lines in view.
base::Result<std::string> selectCode(base::Context& ctx, PageCore& page, const Element& field, bool isMac,
                                     const Acted& acted) {
    TRY(PressSelectAll(ctx, page, isMac));
    const auto copied = TRY(AskAbout(ctx, page, field, {"copied"}));
    if (!FlagAt(copied, "shows")) return text::ReplaceAll(TextAt(copied, "text"), "\r\n", "\n");
    return base::Error(acted.Label() +
                       " is an editor whose text can't be read back: nothing was typed into it");
}

}  // namespace

base::Result<> DeleteOldText(base::Context& ctx, PageCore& page, const Element& field) {
    // Code boxes hold one character each.
    for (int round = 0; round < 12; round++) {
        if (page.HeldByPerson) return ErrHeld;
        const auto old = TRY(AskAbout(ctx, page, field, {"selectOldText", {{"round", round}}}));
        if (!FlagAt(old, "some")) break;
        TRY(PressNamedKey(ctx, page, "Backspace"));
        if (!FlagAt(old, "more")) break;
    }
    return {};
}

base::Result<> TypeIntoEditor(base::Context& ctx, PageCore& page, const Element& field, const std::string& text,
                              bool isParagraph, const Acted& acted) {
    if (!isParagraph) {
        // Lines that come at once become paragraphs in most editors. Some lose all but the first, or make one
        // paragraph of them.
        TRY(TypeInto(ctx, page, field, acted.Label(), text, 0));
        if (TRY(linesOf(ctx, page, field, text)) == lines::Kept) return {};
        TRY(DeleteOldText(ctx, page, field));
        TRY(typeLines(ctx, page, field, acted, text, lineEnd::Paragraph));
        if (TRY(linesOf(ctx, page, field, text)) != lines::Lost) return {};
        TRY(DeleteOldText(ctx, page, field));
    }
    TRY(typeLines(ctx, page, field, acted, text, lineEnd::Break));
    return requireLines(ctx, page, field, text, acted);
}

base::Result<> AddText(base::Context& ctx, PageCore& page, const Element& field, std::string text,
                       const Acted& acted) {
    const auto begun = TRY(AskAbout(ctx, page, field, {"beginAdding"}));
    if (FlagAt(begun, "newLine")) text.insert(0, "\n");
    if (FlagAt(begun, "isEditor")) {
        TRY(page.Pause(ctx, 250ms));  // some look at the selection only now and then
        if (const auto form = TextAt(begun, "form"); !form.empty())
            TRY(leaveForm(ctx, page, field, form, acted));
        // Others may hear of a new paragraph only by its key.
        const auto end = FlagAt(begun, "isLexical") ? lineEnd::Paragraph : lineEnd::Break;
        TRY(typeLines(ctx, page, field, acted, text, end));
    } else {
        TRY(TypeInto(ctx, page, field, acted.Label(), text));
    }
    return requireLines(ctx, page, field, text, acted);
}

base::Result<> TypeCode(base::Context& ctx, PageCore& page, const Element& field, const std::string& text,
                        bool isMac, Acted& acted) {
    const auto old = TRY(selectCode(ctx, page, field, isMac, acted));
    const bool adds = field.Add && !withoutLastBreaks(old).empty();
    const std::string lineEnd = adds && !old.ends_with('\n') ? "\n" : "";
    const auto before = adds ? old + lineEnd : "";
    TRY(PressNamedKey(ctx, page, adds ? "ArrowRight" : "Backspace"));
    TRY(TypeInto(ctx, page, field, acted.Label(), lineEnd + text, 0));
    auto now = withoutLastBreaks(TRY(selectCode(ctx, page, field, isMac, acted)));
    const auto wanted = withoutLastBreaks(before + text);
    if (now != wanted && !now.empty() && !page.HeldByPerson) {
        // It has indented lines that were indented already, or closed brackets by itself. One that shows
        // nothing may have taken all the same, as a terminal does that draws its text.
        TRY(AskAbout(ctx, page, field, {"paste", {{"text", before + text}}}));
        now = withoutLastBreaks(TRY(selectCode(ctx, page, field, isMac, acted)));
    }
    TRY(PressNamedKey(ctx, page, "ArrowRight"));  // or the next key would delete all of it
    if (now.empty() && !wanted.empty())
        return base::Error(
            fmt::format("{} got the keys, but its text can't be read back: look what the page shows "
                        "before you type anything again",
                        acted.Label()));
    if (now != wanted) {
        const auto same = std::ranges::mismatch(now, wanted).in1 - now.begin();
        const auto line = now.substr(0, same).rfind('\n') + 1;
        return base::Error(
            fmt::format("{} did not take the text as it was given: from where it differs, it reads {}",
                        acted.Label(), text::Quote(text::CutRunes(now.substr(line), 200))));
    }
    acted.Value = text;
    if (const auto lines = withoutLastBreaks(old); !adds && !lines.empty())
        acted.Note = fmt::format("It replaced {} line(s).", std::ranges::count(lines, '\n') + 1);
    return {};
}

}  // namespace browser
