/*
 * Keeps the chat's entries and works out which rows the terminal still lacks. The first
 * firstRows.size() entries are printed and closed; from the first open entry on, everything is
 * drawn again in each frame as live rows. Events change the entries, and Draw moves what has
 * settled into the finished rows. EndText and EndRun close what is open before new text begins,
 * which drawAnswer relies on. Code that alters a printed entry must take its rows back, or the
 * terminal keeps the old ones.
 */
#include "cli/tui/chat/transcript/transcript.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "assistant/truncate.h"
#include "base/text.h"
#include "cli/tui/chat/transcript/drawing.h"
#include "cli/tui/chat/transcript/tool_text.h"

namespace cli::tui::chat {
namespace {

bool isCalls(const Entry& entry) { return entry.Role == Role::Tool || entry.Role == Role::ToolGroup; }

ToolStatus toolFinishedStatus(const assistant::Event& event) {
    namespace status = assistant::tool_status;
    // Comes before the search for phrases, so a done call whose result merely speaks of a denial
    // stays Done.
    if (event.ToolStatus == status::Done) return ToolStatus::Done;
    if (event.ToolStatus == status::Disabled) return ToolStatus::Disabled;
    if (event.ToolStatus == status::Denied || IsDeniedToolResult(event.Content) ||
        IsDeniedToolResult(event.Error))
        return ToolStatus::Denied;
    // A status not known here, such as "skipped", counts as an error even without an error text.
    return event.ToolStatus.empty() && event.Error.empty() ? ToolStatus::Done : ToolStatus::Error;
}

}  // namespace

void Transcript::Replace(std::vector<Entry> others) {
    entries = std::move(others);
    belowAnswer.clear();
    firstRows.clear();
    answer.reset();
    fold(0);
    // Keeps later events from finding a stored call by its id. `rows` is left as it was, so the
    // new entries go below what is printed.
    round = entries.size();
}

void Transcript::Add(Role role, std::string content) {
    // Cut in two, the rest of a block of code would be read as Markdown.
    if (!entries.empty() && entries.back().Role == Role::Assistant && entries.back().Open)
        return belowAnswer.push_back({.Role = role, .Content = std::move(content)});
    EndText();
    // Above the calls that still run: below them it would wait for their end to be printed.
    const auto open = std::find_if(entries.begin() + round, entries.end(), std::mem_fn(&Entry::Open));
    entries.insert(open, {.Role = role, .Content = std::move(content)});
}

// The entry that the text goes on in. None for white space that would begin one.
Entry* Transcript::streaming(Role role, std::string_view text) {
    if (entries.empty() || entries.back().Role != role || !entries.back().Open) {
        if (text::Trim(text).empty()) return nullptr;
        // New text ends the calls before it. One left open would keep the text from being printed.
        EndRun();
        entries.push_back({.Role = role, .Open = true});
    }
    entries.back().Content += text;
    return &entries.back();
}

void Transcript::AddText(std::string_view text) { streaming(Role::Assistant, text); }

void Transcript::AddThinking(std::string_view text, std::int64_t reportedTokens) {
    auto* entry = streaming(Role::Thinking, text);
    if (!entry) return;
    // A reported number is the total so far: 40 and then 35 leave 40. Without one, the estimate
    // for each piece is added.
    entry->Tokens = reportedTokens > 0 ? std::max(entry->Tokens, reportedTokens)
                                       : entry->Tokens + assistant::ApproximateTokens(text);
}

void Transcript::EndText() {
    // A call stays open until its result comes. This must happen before belowAnswer is moved in,
    // or back() would be a notice.
    if (!entries.empty() && entries.back().Role != Role::Tool) entries.back().Open = false;
    answer.reset();
    std::ranges::move(std::exchange(belowAnswer, {}), std::back_inserter(entries));
}

void Transcript::BeginRound() {
    EndRun();
    // Goes back over the calls just before this round, so an earlier group takes in the new ones:
    // a group of two and one more call become a group of three.
    auto from = round;
    while (from > 0 && isCalls(entries[from - 1])) from--;
    fold(from);
    round = entries.size();
}

void Transcript::fold(std::size_t from) {
    std::vector<Entry> rest(std::make_move_iterator(entries.begin() + from),
                            std::make_move_iterator(entries.end()));
    entries.resize(from);
    for (auto& entry : rest) {
        if (entry.Role != Role::Tool || entries.empty() || !isCalls(entries.back())) {
            entries.push_back(std::move(entry));
            continue;
        }
        // The call above turns into a group or grows, so its rows and all below them must be
        // printed again. This also drops the recorded rows of later entries, whose indexes shift
        // from here on.
        takeBack(entries.size() - 1);
        if (entries.back().Role == Role::Tool) {
            auto first = std::exchange(entries.back(), {.Role = Role::ToolGroup});
            entries.back().Tools.push_back(std::move(first));
        }
        entries.back().Tools.push_back(std::move(entry));
    }
}

void Transcript::takeBack(std::size_t from) {
    if (from >= firstRows.size()) return;
    rows = firstRows[from];
    firstRows.resize(from);
}

// The entry of a call of this round, or a new one. Calls with one id, or none, take their turns.
Entry& Transcript::call(const std::string& id, const std::string& tool, const assistant::Arguments& arguments,
                        ToolStatus next) {
    EndText();
    auto entry = std::find_if(entries.begin() + round, entries.end(), [&](const Entry& known) {
        // A call that already has this status is not taken again. Of two calls without ids, the
        // first is at Approval when the second is asked for, so the second gets its own entry.
        const bool further = next == ToolStatus::Approval || next == ToolStatus::Running;
        return known.Open && known.ToolID == id && known.Tool == tool && (!further || known.Status != next);
    });
    if (entry == entries.end())
        entry = entries.insert(entry, {.Role = Role::Tool, .Open = true, .Tool = tool, .ToolID = id});
    entry->Args = arguments;
    entry->Status = next;
    return *entry;
}

void Transcript::AwaitApproval(const assistant::ApprovalRequest& request) {
    for (const auto& asked : request.Calls)
        call(asked.ToolCallID, asked.ToolName, asked.Args, ToolStatus::Approval).InFull =
            request.Calls.size() > 1;
}

void Transcript::Decide(bool allowed) {
    for (auto& entry : entries | std::views::drop(round)) {
        if (entry.Status != ToolStatus::Approval) continue;
        // A refused call stays open, since its result may still come; otherwise EndRun closes it.
        entry.Status = allowed ? ToolStatus::Queued : ToolStatus::Denied;
        entry.InFull = false;
    }
}

void Transcript::StartCall(const assistant::Event& started) {
    call(started.ToolCallID, started.ToolName, started.Args, ToolStatus::Running);
}

void Transcript::FinishCall(const assistant::Event& finished) {
    const auto status = toolFinishedStatus(finished);
    call(finished.ToolCallID, finished.ToolName, finished.Args, status)
        .Finish(status, finished.Content, finished.Error);
}

void Transcript::EndRun() {
    EndText();
    for (auto& entry : entries | std::views::drop(std::max(round, firstRows.size()))) {
        // EndText has closed the text, so only calls are open here. A denied one keeps its status
        // and gets no error.
        if (entry.Status == ToolStatus::Denied) entry.Open = false;
        if (entry.Open) entry.Finish(ToolStatus::Error, "", "stopped without a result");
    }
}

void Transcript::ToggleDetails() {
    details = !details;
    Reprint();
}

void Transcript::Reprint() {
    clear = true;
    // With nothing counted as printed, Draw begins at row 0. The answer's stream is made again
    // too, at the width of that frame; until then it keeps its old one.
    firstRows.clear();
    rows = 0;
    answer.reset();
}

term::Rows Transcript::gapBefore(std::size_t index, std::size_t rowsAbove) const {
    const bool amongCalls = index > 0 && isCalls(entries[index - 1]) && isCalls(entries[index]);
    return term::Rows(rowsAbove == 0 || amongCalls ? 0 : 1);
}

Frame Transcript::Unchanged() { return {.Clear = std::exchange(clear, false)}; }

Frame Transcript::Draw(int width) {
    auto frame = Unchanged();
    // Finished begins behind the printed entries and the answer's settled rows. After takeBack or
    // EndText that is further up, and the rows from there on are replaced.
    frame.From = rows + (answer ? answer->Rows : 0);
    auto next = firstRows.size();
    // An answer that has just ended is made once more; the terminal is sent only the rows that it lacks.
    for (; next < entries.size() && !entries[next].Open; next++) {
        firstRows.push_back(rows);
        term::Append(frame.Finished, gapBefore(next, rows));
        term::Append(frame.Finished, EntryRows(entries[next], width, details));
        rows = frame.From + frame.Finished.size();
    }
    // This includes closed entries below an open one, such as a call that ended before the one
    // above it.
    for (; next < entries.size(); next++) {
        if (entries[next].Role == Role::Assistant) {
            drawAnswer(frame, width);
            break;
        }
        term::Append(frame.Live, gapBefore(next, rows + frame.Live.size()));
        term::Append(frame.Live, EntryRows(entries[next], width, details));
    }
    return frame;
}

// It is the last entry, and the only open one.
void Transcript::drawAnswer(Frame& frame, int width) {
    if (!answer) answer = streamed{markdown::Stream(std::max(width - MarkWidth, 1))};
    const std::string_view content = entries.back().Content;
    // Content only grows while it is open, so the stream gets just the bytes that it lacks.
    answer->Stream.Add(content.substr(std::exchange(answer->Bytes, content.size())));

    const auto gap = gapBefore(entries.size() - 1, rows);
    if (answer->Rows == 0) {
        term::Append(frame.Finished, gap);
        answer->Rows = gap.size();
    }
    const auto& settled = answer->Stream.Settled();
    // With a gap of 1 and one settled row, Rows becomes 2. In the next frame 2 - 1 = 1 row counts
    // as printed, and if no more has settled, none is sent.
    const auto printed = answer->Rows - gap.size();
    term::Append(frame.Finished, AnswerRows({settled.begin() + printed, settled.end()}, printed == 0));
    answer->Rows = gap.size() + settled.size();
    frame.Live = AnswerRows(answer->Stream.Live(), settled.empty());
    for (const auto& entry : belowAnswer) {
        frame.Live.emplace_back();
        term::Append(frame.Live, EntryRows(entry, width, details));
    }
}

}  // namespace cli::tui::chat
