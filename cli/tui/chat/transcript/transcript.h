// All that the chat has shown, and which of it the terminal has already. Begin here.
#pragma once
#include <optional>
#include <vector>

#include "assistant/event.h"
#include "assistant/permissions/approvals.h"
#include "cli/tui/chat/transcript/entry.h"
#include "cli/tui/loop.h"
#include "cli/tui/markdown/stream.h"

namespace cli::tui::chat {

// An entry is printed once, when it and all before it have stopped changing; so a frame costs the same however
// long the chat is.
class Transcript {
public:
    const std::vector<Entry>& Entries() const { return entries; }
    void Replace(std::vector<Entry> others);  // what was printed stays above them
    void Add(Role role, std::string content);

    // What a run does.
    void AddText(std::string_view text);
    void AddThinking(std::string_view text, std::int64_t reportedTokens);
    void EndText();     // and thinking
    void BeginRound();  // of calls: the earlier ones fold into groups
    void AwaitApproval(const assistant::ApprovalRequest& request);
    void Decide(bool allowed);
    void StartCall(const assistant::Event& started);
    void FinishCall(const assistant::Event& finished);
    void EndRun();

    void ToggleDetails();
    void Reprint();  // the next frame clears the screen and holds everything
    // What is new since the last frame, and what still changes.
    Frame Draw(int width);
    Frame Unchanged();  // for while something else fills the view

private:
    Entry* streaming(Role role, std::string_view text);
    Entry& call(const std::string& id, const std::string& tool, const assistant::Arguments& arguments,
                ToolStatus next);
    void fold(std::size_t from);
    void takeBack(std::size_t from);
    term::Rows gapBefore(std::size_t index, std::size_t rowsAbove) const;
    void drawAnswer(Frame& frame, int width);

    std::vector<Entry> entries;
    std::vector<Entry> belowAnswer;  // came while it streams, and wait for its end
    std::size_t round = 0;           // where the latest calls begin: providers use an id again in later rounds
    bool details = false;

    // What the terminal has.
    bool clear = false;
    std::vector<std::size_t> firstRows;  // of each entry that is printed
    std::size_t rows = 0;                // behind the last of them
    struct streamed {
        markdown::Stream Stream;
        std::size_t Bytes = 0, Rows = 0;  // that went in, and that are printed
    };
    std::optional<streamed> answer;  // the open one's settled part
};

}  // namespace cli::tui::chat
