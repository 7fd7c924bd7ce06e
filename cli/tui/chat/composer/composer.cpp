/*
 * Holds the message being written as code points with a cursor, plus the files and long pastes
 * that placeholders in the text stand for. Typing, pasting and file drops end in Insert; deletions
 * go through Replace, which ends in Restore. Restore drops whatever lost its placeholder, and
 * touch() ends browsing and resets the completion choice. MoveHistory sets the draft aside while
 * it shows copies of earlier prompts.
 */
#include "cli/tui/chat/composer/composer.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "cli/internal/filedata/filedata.h"

namespace cli::tui::chat {
namespace {

constexpr std::size_t historyLimit = 50;
constexpr std::size_t longPasteRunes = 1000, longPasteLines = 8;

std::size_t beforeSpace(std::u32string_view runes, std::size_t at) {
    while (at > 0 && text::IsSpace(runes[at - 1])) at--;
    return at;
}

// Blanks before the cursor are skipped first: in "one two  " position 9 goes to 7 and then to 4.
std::size_t previousWordStart(std::u32string_view runes, std::size_t at) {
    at = beforeSpace(runes, at);
    while (at > 0 && !text::IsSpace(runes[at - 1])) at--;
    return at;
}

// Leaves the current word and then the blanks behind it, so in "one two" position 1 gives 4;
// without a next word it gives the end.
std::size_t nextWordStart(std::u32string_view runes, std::size_t at) {
    while (at < runes.size() && !text::IsSpace(runes[at])) at++;
    while (at < runes.size() && text::IsSpace(runes[at])) at++;
    return at;
}

// Terminals paste a line break as the Enter key sends it.
std::string withLineFeeds(std::string_view text) {
    // "\r\n" has to go first, or each of them would become two line feeds.
    return text::ReplaceAll(text::ReplaceAll(text, "\r\n", "\n"), "\r", "\n");
}

// Raises `next` above every number that the pattern finds.
void countOn(std::int64_t& next, std::string_view text, const re2::RE2& pattern) {
    re2::StringPiece rest(text.data(), text.size());
    // FindAndConsume moves `rest` behind each match. A number that Parse rejects is passed over,
    // and the sum is made in 64 bits so that 2147483647 + 1 doesn't overflow.
    for (std::string digits; re2::RE2::FindAndConsume(&rest, pattern, &digits);)
        if (const auto number = text::Parse<std::int32_t>(digits))
            next = std::max(next, *number + std::int64_t{1});
}

}  // namespace

std::u32string ToRunes(std::string_view text) {
    std::u32string runes;
    while (!text.empty()) {
        const auto rune = text::FirstRune(text);
        runes += rune.Value;
        text.remove_prefix(rune.Size);
    }
    return runes;
}

std::string FromRunes(std::u32string_view runes) {
    std::string text;
    for (const auto rune : runes) text::AppendRune(text, rune);
    return text;
}

// A line break belongs to the line it ends: in "ab\ncd" position 2 gives 0, and position 4 gives
// 3.
std::size_t Draft::LineStart(std::size_t at) const {
    while (at > 0 && Runes[at - 1] != U'\n') at--;
    return at;
}

// Without a further line break find() gives npos, which min() turns into the end of the text.
std::size_t Draft::LineEnd(std::size_t at) const { return std::min(Runes.find(U'\n', at), Runes.size()); }

// Placeholders of attachments stay in the text; only pasted texts are filled in.
std::string Draft::Expand(std::string text) const {
    for (const auto& pasted : PastedTexts) text = text::ReplaceAll(text, pasted.Placeholder, pasted.Content);
    return text;
}

Composer::Composer(const std::vector<sdk::Message>& earlier) {
    for (const auto& message : earlier) {
        static const re2::RE2 image(R"(\[Image #([0-9]+)\])"), audio(R"(\[Audio #([0-9]+)\])"),
            pasted(R"(\[Pasted text #([0-9]+) \+[0-9]+ lines?\])");
        // Numbers are taken from messages of every role, while only the user's own become history.
        // A message with "[Image #2]" makes 3 the next image.
        countOn(nextImage, message.Content, image);
        countOn(nextAudio, message.Content, audio);
        countOn(nextPastedText, message.Content, pasted);
        if (message.Role == "user" && !text::Trim(message.Content).starts_with("Conversation summary:\n"))
            AddHistory({.Runes = ToRunes(text::Trim(message.Content))});
    }
}

void Composer::touch() {
    // While an earlier prompt is shown this also lets go of the draft set aside, so the edited
    // prompt takes its place.
    browsing.reset();
    Completion = 0;
}

void Composer::Insert(std::string_view text) {
    // Returns before touch(), so Replace with an empty text relies on Restore to call it.
    if (text.empty()) return;
    const auto runes = ToRunes(withLineFeeds(text));
    draft.Runes.insert(draft.Cursor, runes);
    draft.Cursor += runes.size();
    touch();
}

// What stands for the text in the draft: itself, or the placeholder under which it is kept.
std::string Composer::collapsed(std::string_view text) {
    auto content = withLineFeeds(text);
    const auto trimmed = text::Trim(content);
    // Blank lines around the text don't count, yet the content is kept with them. Either limit is
    // enough to collapse it: seven line breaks within the trimmed text make eight lines.
    const std::size_t lines = std::ranges::count(trimmed, '\n') + 1;
    if (lines < longPasteLines && text::CountRunes(trimmed) < longPasteRunes) return content;
    auto placeholder = fmt::format("[Pasted text #{} +{} lines]", nextPastedText++, lines);
    draft.PastedTexts.push_back({placeholder, std::move(content)});
    return placeholder;
}

// The content is listed before its placeholder stands in the text. That works because Insert,
// unlike Restore, doesn't drop unused entries.
void Composer::Paste(std::string_view text) { Insert(collapsed(text)); }

bool Composer::InsertFiles(std::string_view text) {
    std::size_t from = 0;
    for (const auto& mention : filedata::MentionsIn(text)) {
        // Whatever stands between two paths must be blank; the check after the loop does the same
        // for the rest and refuses a text without paths.
        if (!text::Trim(text.substr(from, mention.Begin - from)).empty()) return false;
        from = mention.End;
    }
    if (from == 0 || !text::Trim(text.substr(from)).empty()) return false;
    auto named = filedata::FilesNamedIn(text);
    // The last way out. No number is used and no attachment added before it, so a refusal leaves
    // the draft untouched.
    if (!named.Problems.empty()) return false;

    std::vector<std::string> parts;
    for (auto& file : named.Files) {
        parts.push_back(filedata::Kind(file.Path) == "audio" ? fmt::format("[Audio #{}]", nextAudio++)
                                                             : fmt::format("[Image #{}]", nextImage++));
        draft.Attachments.push_back({parts.back(), std::make_shared<sdk::ImageData>(std::move(file.Data))});
    }
    Insert(text::Join(parts, " "));
    return true;
}

// Needs start <= end, with start inside the text: the length is an unsigned difference, and
// erase() throws for a start beyond the end.
void Composer::Replace(std::size_t start, std::size_t end, std::string_view text) {
    draft.Runes.erase(start, end - start);
    draft.Cursor = start;
    Insert(text);
    Restore(std::move(draft));
}

// Taken by value, so the composer's own draft can be moved in, pruned and moved back.
void Composer::Restore(Draft earlier) {
    const auto text = earlier.Text();
    const auto gone = [&](const auto& item) { return !text.contains(item.Placeholder); };
    std::erase_if(earlier.Attachments, gone);
    std::erase_if(earlier.PastedTexts, gone);
    draft = std::move(earlier);
    touch();
}

Draft Composer::Take() {
    Restore(std::move(draft));  // typing into a placeholder has made plain text of it
    return std::exchange(draft, {});
}

// Only where each stands first: a copy of a placeholder is plain text.
std::vector<Composer::range> Composer::placeholders() const {
    std::vector<range> ranges;
    const auto find = [&](const std::string& placeholder) {
        // Searched as runes, since the ranges are compared with the cursor. A placeholder that was
        // typed into isn't found and gives no range.
        const auto runes = ToRunes(placeholder);
        if (const auto at = draft.Runes.find(runes); at != runes.npos)
            ranges.push_back({at, at + runes.size()});
    };
    for (const auto& attachment : draft.Attachments) find(attachment.Placeholder);
    for (const auto& pasted : draft.PastedTexts) find(pasted.Placeholder);
    return ranges;
}

void Composer::DeleteBackward() {
    const auto at = draft.Cursor;
    // Counts when the cursor is inside the placeholder or right behind it. Right in front of it,
    // the character before goes instead.
    for (const auto& [start, end] : placeholders())
        if (start < at && at <= end) return Replace(start, end, "");
    Replace(at > 0 ? at - 1 : 0, at, "");
}

void Composer::DeleteForward() {
    const auto at = draft.Cursor;
    // The mirror image: right in front of the placeholder or inside it, but not behind it.
    for (const auto& [start, end] : placeholders())
        if (start <= at && at < end) return Replace(start, end, "");
    Replace(at, std::min(at + 1, draft.Runes.size()), "");
}

void Composer::DeleteWordBackward() {
    const auto at = draft.Cursor, wordEnd = beforeSpace(draft.Runes, at);
    // Placeholders contain blanks, so the plain word search would cut off only "lines]". Blanks
    // between the placeholder and the cursor go with it.
    for (const auto& [start, end] : placeholders())
        if (start < wordEnd && wordEnd <= end) return Replace(start, at, "");
    Replace(previousWordStart(draft.Runes, at), at, "");
}

bool Composer::MoveTo(std::size_t position) {
    position = std::min(position, draft.Runes.size());
    if (position == draft.Cursor) return false;
    draft.Cursor = position;
    touch();
    return true;
}

bool Composer::MoveHorizontal(int direction) {
    // At 0 a step left would wrap around to a huge position, which MoveTo would clamp to the end.
    return (direction > 0 || draft.Cursor > 0) && MoveTo(draft.Cursor + direction);
}

bool Composer::MoveWord(int direction) {
    return MoveTo(direction < 0 ? previousWordStart(draft.Runes, draft.Cursor)
                                : nextWordStart(draft.Runes, draft.Cursor));
}

bool Composer::MoveVertical(int direction) {
    const auto start = draft.LineStart(draft.Cursor), end = draft.LineEnd(draft.Cursor);
    if (direction < 0 ? start == 0 : end == draft.Runes.size()) return false;
    const auto target = direction < 0 ? draft.LineStart(start - 1) : end + 1;
    // Keeps the column in runes, cut to the length of the target line: from column 7 up to "ab"
    // gives column 2. The old column isn't remembered for the next move.
    return MoveTo(std::min(target + (draft.Cursor - start), draft.LineEnd(target)));
}

void Composer::AddHistory(Draft prompt) {
    browsing.reset();
    if (text::Trim(prompt.Text()).empty()) return;
    history.push_back(std::move(prompt));
    if (history.size() > historyLimit) history.erase(history.begin());
}

bool Composer::MoveHistory(int direction) {
    if (history.empty() || (!browsing && direction > 0)) return false;
    // Shown == history.size() stands for the draft itself, so the first step back reaches the
    // latest prompt.
    if (!browsing) browsing = {history.size(), std::move(draft)};
    // Stays on the oldest prompt, as Shown is unsigned and would wrap below 0.
    if (direction > 0 || browsing->Shown > 0) browsing->Shown += direction;

    if (browsing->Shown == history.size()) {
        // Ends the browsing through touch(), so Shown never passes history.size().
        Restore(std::move(browsing->Left));
    } else {
        // A copy, so that edits leave the history alone. Restore isn't used here because it would
        // end the browsing.
        draft = history[browsing->Shown];
        Completion = 0;
    }
    draft.Cursor = draft.Runes.size();
    return true;
}

void Composer::Reset() {
    // Placeholders still in the text become plain text by this; the history is kept.
    draft.Attachments.clear();
    draft.PastedTexts.clear();
    nextImage = nextAudio = 0;
    nextPastedText = 1;
    browsing.reset();
}

}  // namespace cli::tui::chat
