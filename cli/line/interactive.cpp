/*
 * Runs the conversation in line mode: a loop reads a line, take decides what it belongs to, and
 * send passes the collected text to the model. Text gathers in session.Collected over as many
 * lines as it needs, and Open tells whether quotes are still waiting to be closed. Failures of a
 * turn or a command are reported and the loop goes on; an error of the reader that it doesn't know
 * ends it.
 */
#include "cli/line/interactive.h"

#include <utility>

#include "base/process/console.h"
#include "base/text.h"
#include "cli/line/conversation.h"
#include "cli/term/external_editor.h"
#include "config/environment.h"
#include "sdk/chat_failure.h"

namespace cli {
namespace {

// One turn. Where it fails the person is told, and can go on.
void send(conversation& session) {
    auto& options = session.Options;
    // Emptied at once, so that the next turn starts from nothing even when this one fails.
    sdk::Message message{.Role = "user", .Content = std::exchange(session.Collected, {})};
    if (options.MultiModal) message.Images = attachNamed(message.Content);
    options.Messages.push_back(std::move(message));

    session.Reader.Release();
    auto answer = chat(session.Ctx, options);
    if (!answer) {
        report(answer.error());
        // Sent again with every later one, a message that the model cannot take would end the conversation.
        // One that is not at fault stays: "try again" has something to mean.
        const auto& why = answer.error();
        // Both kinds are needed: a lost connection in mid-answer keeps the message, but an answer
        // that the provider cut off drops it.
        const bool brokeOff = why.Is(sdk::ErrAnswerCutOff) && why.Is(sdk::ErrConnection);
        if (!brokeOff && !why.Is(sdk::ErrThinkValue)) options.Messages.pop_back();
    } else if (*answer) {
        options.Messages.push_back(std::move(**answer));
    } else {
        options.Messages.pop_back();  // many models refuse two messages in a row from the person
    }
}

// A further line of a text in triple quotes.
void continueText(conversation& session, std::string_view line) {
    // Closing quotes may stand on the opening line: `"""four"""` arrives here as `four"""` and is
    // complete. A finished system message empties Collected, so the Send that take then returns
    // sends nothing.
    const bool closes = line.ends_with(quotes);
    if (closes) line.remove_suffix(quotes.size());
    session.Collected += line;
    if (!closes)
        session.Collected += '\n';
    else if (std::exchange(session.Open, conversation::Nothing) == conversation::System)
        setSystemMessage(session, session.Collected);
}

// The order of the cases matters. Inside quotes "/two" is text, and so is a pasted "/five"; a
// slash means a command once neither applies.
next take(conversation& session, std::string_view line) {
    if (session.Open != conversation::Nothing) {
        continueText(session, line);
    } else if (line.starts_with(quotes)) {
        session.Open = conversation::Message;
        continueText(session, line.substr(quotes.size()));
    } else if (session.Reader.Pasting) {
        session.Collected.append(line).append("\n");
        return next::Read;
    } else if (line.starts_with('/')) {
        return runCommand(session, line);
    } else {
        session.Collected += line;
    }
    return session.Open == conversation::Nothing ? next::Send : next::Read;
}

void edit(conversation& session, const std::string& typed) {
    // Lines collected earlier go to the editor together with the one being typed. They come back
    // as one prefilled text, also when the editor fails; an emptied text is dropped.
    const auto text = std::exchange(session.Collected, {}) + typed;
    const auto edited = editInExternalEditor(text);
    if (!edited) base::Print(stderr, "error: {}\n", edited.error().Text());
    const auto& result = edited ? *edited : text;
    if (!text::Trim(result).empty()) session.Reader.Prefill = result;
}

}  // namespace

base::Result<> generateInteractive(base::Context& ctx, runOptions options) {
    const auto reader = TRY(readline::New({.Prompt = ">>> ",
                                           .AltPrompt = "... ",
                                           .Placeholder = "Send a message (/? for help)",
                                           .AltPlaceholder = "Press Enter to send"}));
    if (::config::NoHistory()) reader->HistoryDisable();
    // Read before options is moved from.
    const bool thinkChosen = options.Think.has_value();
    conversation session{
        .Ctx = ctx, .Reader = *reader, .Options = std::move(options), .ThinkChosen = thinkChosen};

    for (;;) {
        if (const auto trouble = reader->TakeHistoryTrouble())
            base::Print(stderr, "warning: what you type is not kept for later: {}\n", trouble->Text());
        std::fflush(stdout);
        // The other prompt shows that earlier lines are waiting to be sent.
        reader->Prompt.UseAlt = !session.Collected.empty();
        const auto line = reader->Readline();
        if (line) {
            const auto then = take(session, *line);
            if (then == next::Leave) return {};
            // Commands often return Send with nothing collected, as does a bare Enter; no turn is
            // made of that.
            if (then == next::Send && !session.Collected.empty()) send(session);
        } else if (line.error().Is(readline::ErrEndOfInput)) {
            base::Print(stdout, "\n");
            return {};
        } else if (line.error().Is(readline::ErrInterrupt)) {
            base::Print(stdout, "\nUse Ctrl + d or /bye to exit.\n");
            // Ctrl + c also gives up a text whose quotes are still open, so the next line starts
            // afresh.
            session.Collected.clear();
            session.Open = conversation::Nothing;
        } else if (const auto* prompt = line.error().As<readline::ErrEditPrompt>()) {
            edit(session, prompt->Input);
        } else {
            return line.error();
        }
    }
}

}  // namespace cli
