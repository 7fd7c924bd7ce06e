// What the person is writing. Begin here: the other files of this folder draw it, complete it and edit it.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "sdk/message.h"

namespace cli::tui::chat {

std::u32string ToRunes(std::string_view text);
std::string FromRunes(std::u32string_view runes);

struct Attachment {
    std::string Placeholder;                     // "[Image #0]"
    std::shared_ptr<const sdk::ImageData> Data;  // shared, since drafts are copied for every undo
};

struct PastedText {
    std::string Placeholder;  // "[Pasted text #1 +12 lines]"
    std::string Content;
};

// A message in the making. A file or a long text belongs to it as long as its placeholder stands in the text.
struct Draft {
    std::u32string Runes;  // every position counts these
    std::size_t Cursor = 0;
    std::vector<Attachment> Attachments;
    std::vector<PastedText> PastedTexts;

    std::string Text() const { return FromRunes(Runes); }
    std::size_t LineStart(std::size_t at) const;
    std::size_t LineEnd(std::size_t at) const;
    // `text` with what was pasted in place of its placeholders.
    std::string Expand(std::string text) const;
};

// Edits a Draft, and remembers the prompts that were sent. Every edit and every move ends the browsing of those
// and puts the choice among the completions back to the first.
class Composer {
public:
    // Takes up the prompts of an earlier conversation, and numbers placeholders on from there.
    explicit Composer(const std::vector<sdk::Message>& earlier = {});

    const Draft& Now() const { return draft; }
    std::string Text() const { return draft.Text(); }
    bool Empty() const { return draft.Runes.empty(); }

    void Insert(std::string_view text);
    void Paste(std::string_view text);  // a long one becomes a placeholder
    // Inserts placeholders for pictures and sounds, where the text is nothing but their paths, as when files
    // are dropped on a terminal. Else false, and nothing is inserted.
    bool InsertFiles(std::string_view text);
    void Replace(std::size_t start, std::size_t end, std::string_view text);  // the cursor goes behind it
    void Restore(Draft earlier);
    Draft Take();  // leaves it empty
    void Clear() { Take(); }

    // A placeholder goes as a whole.
    void DeleteBackward();
    void DeleteForward();
    void DeleteWordBackward();

    // False when the cursor stays where it was. A direction is -1 or 1.
    bool MoveTo(std::size_t position);
    bool MoveHorizontal(int direction);
    bool MoveWord(int direction);
    bool MoveVertical(int direction);
    bool MoveToLineStart() { return MoveTo(draft.LineStart(draft.Cursor)); }
    bool MoveToLineEnd() { return MoveTo(draft.LineEnd(draft.Cursor)); }

    void AddHistory(Draft prompt);
    // Shows an earlier or later prompt; behind the latest comes the draft again.
    bool MoveHistory(int direction);
    bool Browsing() const { return browsing.has_value(); }

    // For a new chat: placeholders count from the start. The text stays.
    void Reset();

    std::size_t Completion = 0;  // the chosen one

private:
    struct range {
        std::size_t Start, End;
    };
    std::vector<range> placeholders() const;
    std::string collapsed(std::string_view text);
    void touch();

    Draft draft;
    std::int64_t nextImage = 0, nextAudio = 0, nextPastedText = 1;

    std::vector<Draft> history;  // the oldest first
    struct place {
        std::size_t Shown;
        Draft Left;
    };
    std::optional<place> browsing;
};

}  // namespace cli::tui::chat
