// What the person sees: the transcript, and below it completions, status, approval, input box and footer.
#include <fmt/format.h>

#include <algorithm>

#include "base/text_forms.h"
#include "cli/tui/chat/composer/input_box.h"
#include "cli/tui/chat/state.h"
#include "cli/tui/chat/transcript/drawing.h"
#include "cli/tui/theme.h"

namespace cli::tui::chat {
namespace {

using namespace std::chrono_literals;
using term::Row, term::Rows;

// Each is how long one step of the spinner stays, for a running turn and for a sign-in.
constexpr auto workTick = 350ms, signInTick = 200ms;
constexpr int mostInputRows = 12;
constexpr std::size_t mostRetryRows = 3;

// As it stands now; the frame learns when it turns.
std::string_view spinner(Frame& frame, Clock::duration tick) {
    constexpr std::string_view steps[] = {"⠋", "⠙", "⠹", "⠸", "⠼", "⠴", "⠦", "⠧", "⠇", "⠏"};
    // Counted from the clock's epoch, so no step has to be stored between frames. With a tick of
    // 200 ms, at 1,050 ms ticks is 5, the sixth sign shows, and Until becomes 1,200 ms, when the
    // seventh is due.
    const auto ticks = Clock::now().time_since_epoch() / tick;
    frame.Until = Clock::time_point((ticks + 1) * tick);
    return steps[ticks % std::ssize(steps)];
}

}  // namespace

Frame Chat::Draw(const Screen& screen) {
    // Taken before anything is drawn, so that a warning stands in the transcript of this very
    // frame, even the last one.
    if (options().TakeWarnings)
        for (auto& warning : options().TakeWarnings()) transcript.Add(Role::System, std::move(warning));
    if (quitting) {
        transcript.EndRun();  // what still streams would go with the live view
        return transcript.Draw(screen.Width);
    }

    // Comes before statusRows, which hands armedUntil to the loop as the time of the next frame.
    if (Clock::now() >= armedUntil) disarm();
    const bool pickerFills = modelPicker ? modelPicker->FillsView() : thinkPicker.has_value();
    // The inspector covers everything, even an approval. An approval in turn goes before a sign-in
    // and the pickers. A model picker that does not fill the view is drawn by addBottom, below the
    // transcript.
    if (!inspector && (approval || !(signIn || pickerFills))) {
        auto frame = transcript.Draw(screen.Width);
        addBottom(frame, screen);
        return frame;
    }
    auto frame = transcript.Unchanged();
    frame.Mouse = inspector.has_value();
    if (inspector) {
        frame.Live = inspector->Rows(screen);
        return frame;
    }
    // The empty row that parts a dialog from the transcript comes out of the picker's share: of 23
    // rows it gets 22.
    auto gapped = screen;
    frame.Live.resize(transcript.Entries().empty() ? 0 : 1);
    gapped.Room -= static_cast<int>(frame.Live.size());
    if (signIn)
        term::Append(frame.Live, signIn->Prompt.Rows(screen.Width, spinner(frame, signInTick)));
    else
        term::Append(frame.Live, modelPicker ? modelPicker->Rows(gapped) : thinkPicker->Rows(gapped.Room));
    return frame;
}

// Builds two stacks. What is in `above`, live transcript rows included, may be moved to the
// finished rows; `bottom` stays live whatever its height.
void Chat::addBottom(Frame& frame, const Screen& screen) {
    auto& above = frame.Live;
    if (!transcript.Entries().empty()) above.emplace_back();
    Rows bottom;
    if (approval) {
        above.emplace_back("approval required", theme::Bold);
        term::Append(above, approval->Prompt.Detail(screen.Width));
        bottom = approval->Prompt.Choices(screen.Width);
    } else {
        bottom = modelPicker ? modelPicker->Rows(screen) : completions().Rows(screen.Width);
        term::Append(bottom, statusRows(frame, screen.Width));
    }

    const auto footer = footerRows(screen.Width);
    // Counted as int, so a low screen gives a negative number and not a huge one. With 23 rows,
    // one of status and one of footer, 19 are left and the box is held to 12.
    const int left = screen.Room - static_cast<int>(bottom.size() + footer.size()) - 2;
    const bool fresh = !hasDialog() && transcript.Entries().empty() && conversation.Messages().empty();
    term::Append(bottom, InputBoxRows(composer.Now(), {.Width = screen.Width,
                                                       .MostRows = std::min(left, mostInputRows),
                                                       .Cursor = !approval,
                                                       .Hint = fresh ? EmptyChatHint(options().ChatID) : ""}));
    term::Append(bottom, footer);

    // Nobody approves what they could not read: it goes where the person can scroll to it.
    if (approval && std::cmp_greater(above.size() + bottom.size(), screen.Room))
        term::Append(frame.Finished, std::exchange(above, {}));
    // `above` is frame.Live itself, so after the exchange the bottom is all that is live.
    term::Append(frame.Live, std::move(bottom));
}

Rows Chat::statusRows(Frame& frame, int width) const {
    if (!busy) {
        // Idle, the one thing that changes by itself is the armed state, so the next frame is due
        // when that runs out.
        frame.Until = armedUntil;
        const auto text = notification();
        return text.empty() ? Rows() : term::WrapText(text, width, theme::Faint);
    }
    Row activity(busy->Compacting ? WithTokens("Compacting", *busy->Compacting) : "Working");
    // An empty status gives "Working · esc to stop", "reading" gives "Working · reading", and
    // "error" leaves "Working" alone.
    if (status.empty()) activity.Add(" · esc to stop", theme::Faint);
    if (!status.empty() && status != "error") activity.Add(" · " + status, theme::Faint);
    // A lost connection is tried for as long as the person lets it.
    if (!busy->Retry.empty()) activity.Add(" · trying again: " + text::OneLine(busy->Retry), theme::Faint);
    // Wrapped before the cut, so a long retry message loses its end and not its beginning.
    auto rows = term::Wrap(activity, width - MarkWidth);
    rows.resize(std::min(rows.size(), mostRetryRows));
    return term::Hang(Row(spinner(frame, workTick), theme::Assistant).Add(" "), rows);
}

std::string Chat::notification() const {
    // With Vim keys on, the text is never empty, so an idle chat keeps its row for the mode.
    if (!vim.Enabled()) return status;
    return fmt::format("-- {} --{}{}", vim.Mode(), status.empty() ? "" : " ", status);
}

Rows Chat::footerRows(int width) const {
    Row footer;
    const auto add = [&](std::string_view part, term::Style style) {
        if (!part.empty()) footer.Add(footer.IsEmpty() ? "" : "  ").Add(part, style);
    };
    add(options().Model, theme::Faint);
    const auto window = options().ContextWindowTokens,
               tokens = reportedTokens > 0 ? reportedTokens : estimatedTokens();
    const auto threshold = assistant::ResolveCompactionThreshold(options().CompactionThreshold);
    // The count shows only once it reaches the point of compaction. The test for a window above 0
    // also guards the division: 170,000 of 200,000 gives 85%. A "~" marks an estimate, used until
    // a count has been reported.
    if (window > 0 && tokens >= assistant::CompactAtTokens(window, threshold))
        add(fmt::format("ctx {}{} / {} ({}% used)", reportedTokens > 0 ? "" : "~", tokens, window,
                        tokens * 100 / window),
            theme::Faint);
    add(permissionNotice, setup.Approvals()->AllGranted() ? theme::Bold : theme::Faint);
    return footer.IsEmpty() ? Rows() : term::Indent(MarkWidth, term::Wrap(footer, width - MarkWidth));
}

}  // namespace cli::tui::chat
