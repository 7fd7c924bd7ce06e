/*
 * Reads a command line character by character and reports the simple commands in it, those inside
 * substitutions, subshells and here-documents too. The reader recurses over one shared cursor:
 * brackets open a nested loop, while backquotes and here-documents get a reader of their own on
 * other text. All of them append to the same result. A command is gathered word by word, with
 * redirections kept apart, and is reported once a separator ends it. Whatever can't be followed
 * clears Complete, and for such a line pieces cut out without regard to quotes are added as well.
 */
#include "assistant/shell_commands.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <optional>

#include "base/text.h"

namespace assistant {
namespace {

constexpr int maxNesting = 40;  // of substitutions; people don't write more, and each takes stack

// "A=1" and "A+=1" set a variable; "1A=x", "=x" and "a-b=1" don't, as the part before the first
// "=" has to be a name.
bool setsVariable(std::string_view word) {
    auto name = word.substr(0, word.find('='));
    if (name.size() == word.size() || name.empty() || (name[0] >= '0' && name[0] <= '9')) return false;
    if (name.ends_with('+')) name.remove_suffix(1);
    return std::ranges::all_of(name, [](unsigned char c) { return std::isalnum(c) || c == '_'; });
}

// Methods move `at` forward and leave it just behind what they have read, so a caller goes on from
// there. Failures aren't returned: they clear out.Complete, which stays false from then on.
class splitter {
public:
    splitter(std::string_view text, ShellCommands& out, int nesting) : text(text), out(out), nesting(nesting) {}

    // '\0' stands for no closing bracket: the end of the text is then the proper end.
    void All() { commands('\0'); }

    // Text that is no command line but may hold substitutions: a here-document.
    void Substitutions() {
        std::string ignored;
        while (at < text.size()) {
            // An escaped "$" or "`" begins no substitution, so both characters are passed over
            // together.
            if (text[at] == '\\')
                at = std::min(at + 2, text.size());
            else if (!substitution(ignored, true))
                at++;
        }
    }

private:
    // Text is what remains without the quotes, and Start is where the word begins in `text`.
    // Quoted is set when any part was quoted or escaped: such a word is no keyword, and a quoted
    // number before ">" is an ordinary word.
    struct word {
        std::string Text;
        std::size_t Start = 0;
        bool Quoted = false;
    };
    // The simple command that is being read.
    struct command {
        std::vector<word> Words;
        // Empty means that no word has begun, which differs from a word without characters such as
        // "".
        std::optional<word> Current;
        // npos until the command has its first word or redirection; finish() then knows that there
        // is nothing to report.
        std::size_t Start = std::string_view::npos;
        // What the next word is. The others belong to a redirection: where an output goes, or an input.
        enum { Word, File, FileOrStream, Input } Next = Word;
        bool WritesFile = false;
    };
    // A here-document that was announced with "<<" but whose lines only follow after the end of
    // the current line. Literal means that its end word was quoted, so that the shell substitutes
    // nothing in it.
    struct hereDocument {
        std::string End;
        bool StripTabs = false;
        bool Literal = false;
    };

    // Gives '\0' past the end, so conditions can look ahead without checking the length.
    char peek(std::size_t ahead = 0) const { return at + ahead < text.size() ? text[at + ahead] : '\0'; }

    // Reads to the closing bracket, or to the end of the text.
    void commands(char closing) {
        if (nesting > maxNesting) return giveUp();
        nesting++;
        command now;
        std::vector<hereDocument> waiting;
        bool closed = closing == '\0';
        while (at < text.size()) {
            char c = text[at];
            if (c == '\n') {
                // finish() cuts the command's text off at `at`, so here and in the other branches
                // it must run before the cursor moves past the separator.
                finish(now);
                at++;
                // Several documents announced on one line follow each other in the order of their
                // "<<".
                for (const auto& document : waiting) skipDocument(document);
                waiting.clear();
            } else if (c == ' ' || c == '\t') {
                endWord(now);
                at++;
            } else if (c == '#' && !now.Current) {
                // Only a "#" where a word could begin starts a comment; "a#b" is one word. The
                // line break is left for the next round, which then reads the waiting
                // here-documents.
                finish(now);
                at = std::min(text.find('\n', at), text.size());
            } else if (((c == '>' || c == '<') && peek(1) != '(') || (c == '&' && peek(1) == '>')) {
                // This is tested before the separators, or the "&" of "&>" would end the command.
                // "<(" and ">(" are left to readPiece().
                redirection(now, waiting);
            } else if (c == ';' || c == '&' || c == '|') {
                finish(now);
                // "&&", "||", ";;" and "|&" are one separator of two characters.
                at += peek(1) == c || (c == '|' && peek(1) == '&') ? 2 : 1;
            } else if (c == '(') {
                // Elsewhere it defines a function, fills an array or is part of a pattern.
                if (now.Current || !onlyKeywords(now.Words) || peek(1) == '(') out.Complete = false;
                finish(now);
                at++;
                // The subshell's commands are reported one by one. A redirection behind it, as in
                // "(ls) > f", begins a new command without words, so the written file is still
                // reported.
                commands(')');
            } else if (c == ')') {
                finish(now);
                at++;
                if (closing == ')') {
                    closed = true;
                    break;
                }
                out.Complete = false;
            } else {
                character(now);
            }
        }
        finish(now);
        // A bracket left open or a here-document whose lines never came means that the end of the
        // line wasn't understood.
        if (!closed || !waiting.empty()) out.Complete = false;
        nesting--;
    }

    void character(command& now) {
        // A backslash before a line break joins the lines. It must not begin a word, and inside
        // one it adds nothing.
        if (peek() == '\\' && peek(1) == '\n') {
            at += 2;
            return;
        }
        if (now.Start == std::string_view::npos) now.Start = at;
        if (!now.Current) now.Current = word{.Start = at};
        readPiece(*now.Current);
    }

    // One character of a word, or everything that quotes or a substitution make one.
    void readPiece(word& into) {
        char c = text[at];
        if (c == '\\') {
            into.Quoted = true;
            if (at + 1 >= text.size()) out.Complete = false;
            if (at + 1 < text.size()) into.Text += text[at + 1];
            at = std::min(at + 2, text.size());
        } else if (c == '\'') {
            into.Quoted = true;
            // Nothing is escaped in single quotes, so the next one ends them.
            auto end = text.find('\'', at + 1);
            if (end == std::string_view::npos) return giveUp();
            into.Text += text.substr(at + 1, end - at - 1);
            at = end + 1;
        } else if (c == '$' && peek(1) == '\'') {
            into.Quoted = true;
            at += 2;
            while (at < text.size() && text[at] != '\'') {
                if (text[at] == '\\') at++;
                if (at < text.size()) into.Text += text[at++];
            }
            if (at >= text.size()) return giveUp();
            at++;
        } else if (c == '"') {
            into.Quoted = true;
            at++;
            while (at < text.size() && text[at] != '"') {
                if (text[at] == '\\' && at + 1 < text.size()) {
                    // In double quotes a backslash escapes only these characters and stays in the
                    // text before others: "a\d" keeps it, "a\$" doesn't. With a line break both
                    // vanish.
                    if (!std::string_view("$`\"\\\n").contains(text[at + 1])) into.Text += '\\';
                    if (text[at + 1] != '\n') into.Text += text[at + 1];
                    at += 2;
                } else if (!substitution(into.Text, true)) {
                    into.Text += text[at++];
                }
            }
            if (at >= text.size()) return giveUp();
            at++;
        } else if ((c == '<' || c == '>') && peek(1) == '(') {  // the name of a pipe to or from other commands
            const auto start = at;
            at += 2;
            commands(')');
            // The word gets the substitution as written, while the commands in it have already
            // gone to `out`.
            into.Text += text.substr(start, at - start);
        } else if (!substitution(into.Text, false)) {
            into.Text += c;
            at++;
        }
    }

    // Reads what begins with "$" or "`" and stands for something else, and the commands in it. False: it
    // doesn't.
    bool substitution(std::string& into, bool quoted) {
        const auto start = at;
        if (peek() == '`') {
            backquoted();
        } else if (peek() == '$' && peek(1) == '(') {
            if (peek(2) == '(') {
                arithmetic();
            } else {
                at += 2;
                commands(')');
            }
        } else if (peek() == '$' && peek(1) == '{') {
            at += 2;
            // True although it gave up: `at` is now at the end, and after false the callers would
            // read the character there.
            if (nesting > maxNesting) return giveUp(), true;
            nesting++;
            // The pieces are read only to find the right "}" and the commands on the way; the text
            // is copied whole below.
            word ignored;
            while (at < text.size() && text[at] != '}') {
                // Inside double quotes a single quote is an ordinary character here, as in
                // "${x:-it's}".
                if (quoted && text[at] == '\'')
                    at++;
                else
                    readPiece(ignored);
            }
            nesting--;
            if (at >= text.size()) return giveUp(), true;
            at++;
        } else {
            return false;
        }
        into += text.substr(start, std::min(at, text.size()) - start);
        return true;
    }

    // "$((1 + 2))". A subshell that begins a substitution looks the same; nobody writes it without a blank.
    void arithmetic() {
        if (nesting > maxNesting) return giveUp();
        nesting++;
        at += 3;
        std::string ignored;
        // Counts the two brackets just passed. In "$((1 + (2)))" it goes 2, 3, 2, 1, 0.
        int open = 2;
        while (at < text.size() && open > 0) {
            if (substitution(ignored, true)) continue;
            char c = text[at++];
            if (c == '(') open++;
            if (c == ')') open--;
            // The last two brackets must stand together. In "$((cd x); ls)" the count falls to 1
            // before a ";", so this is no arithmetic.
            if (c == ')' && open == 1 && peek() != ')') return giveUp();
        }
        if (open > 0) return giveUp();
        nesting--;
    }

    void backquoted() {
        std::string inner;
        for (at++; at < text.size() && text[at] != '`'; at++) {
            // One level of backslashes is taken off first, so "\`" becomes a "`" that opens a
            // nested substitution. That is why the inner text is a copy with its own reader.
            if (text[at] == '\\' && std::string_view("`\\$").contains(peek(1)) && at + 1 < text.size()) at++;
            inner += text[at];
        }
        if (at >= text.size()) return giveUp();
        at++;
        if (nesting > maxNesting) return giveUp();
        splitter(inner, out, nesting + 1).All();
    }

    void redirection(command& now, std::vector<hereDocument>& waiting) {
        const auto start = at;
        // "2>": the number is no word of the command.
        if (now.Current && !now.Current->Quoted && text::IsDigits(now.Current->Text)) now.Current.reset();
        endWord(now);
        if (now.Start == std::string_view::npos) now.Start = start;

        // The longer operators are tried first, since "<<<" also begins with "<<" and "<".
        if (text.substr(at, 3) == "<<<") {
            at += 3;
            now.Next = command::Input;
        } else if (text.substr(at, 2) == "<<") {
            at += 2;
            hereDocument document;
            if (peek() == '-') document.StripTabs = true, at++;
            while (peek() == ' ' || peek() == '\t') at++;
            word end;
            while (at < text.size() && !std::string_view(" \t\n;&|<>()").contains(text[at])) readPiece(end);
            // A quoted empty end word is valid: the document then ends at the first empty line.
            if (end.Text.empty() && !end.Quoted) out.Complete = false;
            document.End = std::move(end.Text);
            document.Literal = end.Quoted;
            waiting.push_back(std::move(document));
        } else if (peek() == '<' && peek(1) != '>') {
            at += peek(1) == '&' ? 2 : 1;
            now.Next = command::Input;
        } else {
            at += peek() == '&' ? 2 : 1;
            // "<>" comes here too, since it can write: its ">" is skipped below and the next word
            // counts as a file.
            now.Next = peek() == '&' ? command::FileOrStream : command::File;
            if (at < text.size() && std::string_view(">|&").contains(peek())) at++;
        }
    }

    void skipDocument(const hereDocument& document) {
        const auto start = at;
        while (at < text.size()) {
            const auto lineStart = at;
            auto end = std::min(text.find('\n', at), text.size());
            auto line = text.substr(at, end - at);
            at = std::min(end + 1, text.size());
            if (document.StripTabs) line.remove_prefix(std::min(line.find_first_not_of('\t'), line.size()));
            if (line != document.End) {
                // The shell joins this line with the next one before it looks for the end.
                if (!document.Literal && line.ends_with('\\')) out.Complete = false;
                continue;
            }
            // Only the lines before the end word are searched, and for substitutions alone, as
            // quotes mean nothing there.
            if (!document.Literal)
                splitter(text.substr(start, lineStart - start), out, nesting + 1).Substitutions();
            return;
        }
        out.Complete = false;
    }

    void endWord(command& now) {
        if (!now.Current) return;
        auto done = std::move(*now.Current);
        now.Current.reset();
        // Only one word belongs to a redirection: in "cat <a b", "a" is the input and "b" an
        // argument again.
        const auto next = std::exchange(now.Next, command::Word);
        if (next == command::Word) {
            now.Words.push_back(std::move(done));
            return;
        }
        if (next == command::Input) return;
        static constexpr std::array<std::string_view, 3> harmless{"/dev/null", "/dev/stdout", "/dev/stderr"};
        // ">&2" and ">&-" copy or close a stream, while ">&log" writes a file.
        const bool stream = next == command::FileOrStream && (done.Text == "-" || text::IsDigits(done.Text));
        if (!stream && !text::IsOneOf(done.Text, harmless)) now.WritesFile = true;
    }

    // A new command begins right after these, so they are cut off its front.
    static constexpr std::array<std::string_view, 9> openers{"if",    "then", "elif", "else", "while",
                                                             "until", "do",   "!",    "{"};

    static bool onlyKeywords(const std::vector<word>& words) {
        return std::ranges::all_of(words,
                                   [](const word& w) { return !w.Quoted && text::IsOneOf(w.Text, openers); });
    }

    // Reports the gathered command and leaves `now` empty for the next one. Calling it with
    // nothing gathered does nothing, as between ")" and ";".
    void finish(command& now) {
        endWord(now);
        auto done = std::exchange(now, command{});
        if (done.Start == std::string_view::npos) return;
        // The command ended where a redirection still needed its target.
        if (done.Next != command::Word) out.Complete = false;

        static constexpr std::array<std::string_view, 3> closers{"fi", "done", "}"};
        static constexpr std::array<std::string_view, 4> unclear{"case", "esac", "function", "coproc"};
        auto& words = done.Words;
        auto start = done.Start;
        // After a redirection "if" is a word like any other.
        const bool mayBeKeyword = !words.empty() && words[0].Start == start;
        while (mayBeKeyword && !words.empty() && !words[0].Quoted && text::IsOneOf(words[0].Text, openers)) {
            // For "then rm x" the start moves from 0 to 4, and the trimmed text is "rm x".
            start = words[0].Start + words[0].Text.size();
            words.erase(words.begin());
        }
        if (mayBeKeyword && !words.empty() && !words[0].Quoted) {
            if (text::IsOneOf(words[0].Text, unclear)) out.Complete = false;
            const bool loop = words[0].Text == "for" || words[0].Text == "select";
            // A loop's head or a lone "done" runs nothing itself, and substitutions in it are
            // already reported. "done > log" is kept because it writes a file.
            if (!done.WritesFile && (loop || (words.size() == 1 && text::IsOneOf(words[0].Text, closers))))
                return;
        }

        SimpleCommand found{.WritesFile = done.WritesFile};
        found.Text = text::TrimAny(text.substr(start, at - start), " \t\n");
        // Other white space is part of a name for the shell, but not for people and their rules.
        if (text::Trim(found.Text) != found.Text) out.Complete = false;
        if (found.Text.empty()) return;
        // Only Words loses these: "A=1 time make" becomes "make", and Text keeps the whole. A line
        // that just sets variables is reported with empty Words.
        while (!words.empty() && (setsVariable(words[0].Text) || words[0].Text == "time"))
            words.erase(words.begin());
        for (const auto& w : words) (found.Words += found.Words.empty() ? "" : " ") += w.Text;
        out.Commands.push_back(std::move(found));
    }

    // Moving to the end stops the loops of this reader, and the commands begun so far are still
    // reported as the calls return. `nesting` needn't be restored, as nothing more is read.
    void giveUp() {
        out.Complete = false;
        at = text.size();
    }

    // Only a view, so the text must outlive the reader; Start in words and commands counts from
    // its beginning.
    const std::string_view text;
    std::size_t at = 0;
    ShellCommands& out;
    int nesting;
};

// What looks like a command when nothing is known of quotes.
void addRoughly(std::string_view line, ShellCommands& out) {
    // Quotes separate too: bash -c "rm x" gives "bash -c" and "rm x".
    while (!line.empty()) {
        auto end = std::min(line.find_first_of(";&|\n()`{}'\""), line.size());
        std::string piece(text::Trim(line.substr(0, end)));
        if (!piece.empty()) out.Commands.push_back({.Text = piece, .Words = piece});
        line.remove_prefix(std::min(end + 1, line.size()));
    }
}

}  // namespace

// Nothing is parsed here: a line with any of these characters is incomplete and gets cut roughly,
// and another is one command as a whole.
ShellCommands SplitPowerShellCommands(std::string_view line) {
    ShellCommands out;
    out.Complete = line.find_first_of(";&|\n\r`$(){}<>@\"'") == std::string_view::npos;
    if (!out.Complete)
        addRoughly(line, out);
    else if (std::string whole(text::Trim(line)); !whole.empty())
        out.Commands.push_back({.Text = whole, .Words = whole});
    return out;
}

ShellCommands SplitShellCommands(std::string_view line) {
    ShellCommands out;
    splitter(line, out, 0).All();
    // The rough pieces come on top of the commands already found, so the same command can appear
    // twice.
    if (!out.Complete) addRoughly(line, out);
    return out;
}

}  // namespace assistant
