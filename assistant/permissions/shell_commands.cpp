#include "assistant/permissions/shell_commands.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <optional>
#include <span>

#include "base/text.h"

namespace assistant {
namespace {

constexpr int maxNesting = 40;  // of substitutions; people don't write more, and each takes stack

class splitter {
public:
    splitter(std::string_view text, ShellCommands& out, int nesting) : text(text), out(out), nesting(nesting) {}

    void All() { commands(false); }

    // Text that is no command line but may hold substitutions: a here-document.
    void Substitutions() {
        word ignored;
        while (at < text.size()) {
            if (text[at] == '\\') {
                out.Plain = false;
                at = std::min(at + 2, text.size());
            } else if (!substitution(ignored, true)) {
                at++;
            }
        }
    }

private:
    struct word : ShellWord {
        std::string Bare;  // its characters that stand outside all quotes
        std::size_t Start = 0;
        bool Quoted = false;
    };
    // The simple command that is being read.
    struct command {
        std::vector<word> Words;
        std::vector<ShellWord> Files;
        std::optional<word> Current;
        std::size_t Start = std::string_view::npos;
        // What the next word is. The others belong to a redirection: where an output goes, or an input.
        enum { Word, File, FileOrStream, InputFile, Input } Next = Word;
        bool WritesFile = false;
        bool ReadsPipe = false;
    };
    struct hereDocument {
        std::string End;
        std::size_t Announced = 0;  // where "<<" stands
        bool StripTabs = false;
        bool Literal = false;
    };

    char peek(std::size_t ahead = 0) const { return at + ahead < text.size() ? text[at + ahead] : '\0'; }

    // Reads to the closing bracket, or to the end of the text.
    void commands(bool bracketed) {
        if (nesting > maxNesting) return giveUp();
        nesting++;
        if (bracketed) out.Plain = false;
        command now;
        std::vector<hereDocument> waiting;
        bool closed = !bracketed;
        while (at < text.size()) {
            char c = text[at];
            if (c == '\n') {
                finish(now);
                for (const auto& document : waiting)
                    if (text.substr(document.Announced, at - document.Announced).contains('\n'))
                        out.Complete = false;
                at++;
                for (const auto& document : waiting) skipDocument(document, bracketed);
                waiting.clear();
            } else if (c == ' ' || c == '\t') {
                endWord(now);
                at++;
            } else if (c == '#' && !now.Current) {
                // Older shells look for the bracket's end in remarks too.
                if (bracketed) out.Complete = false;
                finish(now);
                at = std::min(text.find('\n', at), text.size());
            } else if (((c == '>' || c == '<') && peek(1) != '(') || (c == '&' && peek(1) == '>')) {
                redirection(now, waiting);
            } else if (c == ';' || c == '&' || c == '|') {
                finish(now);
                now.ReadsPipe = c == '|' && peek(1) != '|';
                at += peek(1) == c || (c == '|' && peek(1) == '&') ? 2 : 1;
            } else if (c == '(') {
                // Elsewhere it defines a function, fills an array or is part of a pattern.
                if (now.Current || !std::ranges::all_of(now.Words, opens) || peek(1) == '(')
                    out.Complete = false;
                finish(now);
                at++;
                commands(true);
            } else if (c == ')') {
                finish(now);
                at++;
                if (bracketed) {
                    closed = true;
                    break;
                }
                out.Complete = false;
            } else if (c == '\\' && peek(1) == '\n') {
                at += 2;
            } else {
                if (now.Start == std::string_view::npos) now.Start = at;
                if (!now.Current) now.Current.emplace().Start = at;
                readPiece(*now.Current);
            }
        }
        finish(now);
        if (!closed || !waiting.empty()) out.Complete = false;
        nesting--;
    }

    // One character of a word, or everything that quotes or a substitution make one.
    void readPiece(word& into) {
        const char c = text[at];
        if (c == '\\') {
            into.Quoted = true;
            if (at + 1 >= text.size()) return giveUp();
            into.Text += text[at + 1];
            at += 2;
        } else if (c == '\'') {
            into.Quoted = true;
            auto end = text.find('\'', at + 1);
            if (end == std::string_view::npos) return giveUp();
            into.Text += text.substr(at + 1, end - at - 1);
            at = end + 1;
        } else if (c == '$' && peek(1) == '\'') {
            readWithEscapes(into);
        } else if (c == '"') {
            readDoubleQuoted(into);
        } else if ((c == '<' || c == '>') && peek(1) == '(') {  // the name of a pipe to or from other commands
            const auto start = at;
            at += 2;
            commands(true);
            into.Text += text.substr(start, at - start);
            into.Substituted = true;
        } else if (!substitution(into, false)) {
            into.Text += c;
            into.Bare += c;
            at++;
        }
    }

    // $'a\tb'
    void readWithEscapes(word& into) {
        into.Quoted = true;
        for (at += 2; at < text.size() && text[at] != '\''; at++) {
            if (text[at] != '\\') {
                into.Text += text[at];
                continue;
            }
            at++;
            const auto meaning = Unescape(peek());
            if (!meaning) out.Complete = false;
            into.Text += meaning.value_or("");
        }
        if (at >= text.size()) return giveUp();
        at++;
    }

    void readDoubleQuoted(word& into) {
        into.Quoted = true;
        at++;
        while (at < text.size() && text[at] != '"') {
            if (text[at] == '\\' && at + 1 < text.size()) {
                if (!std::string_view("$`\"\\\n").contains(text[at + 1])) into.Text += '\\';
                if (text[at + 1] != '\n') into.Text += text[at + 1];
                at += 2;
            } else if (!substitution(into, true)) {
                into.Text += text[at++];
            }
        }
        if (at >= text.size()) return giveUp();
        at++;
    }

    // Reads what begins with "$" or "`" and stands for something else, and the commands in it. False: it
    // doesn't.
    bool substitution(word& into, bool quoted) {
        const auto start = at;
        const char next = peek(1);
        if (peek() == '`') {
            readBackquoted();
        } else if (peek() != '$') {
            return false;
        } else if (next == '(' && peek(2) != '(') {
            at += 2;
            commands(true);
        } else if (std::string_view("([{").contains(next)) {
            readExpansion();
        } else if (std::isalnum(static_cast<unsigned char>(next)) ||
                   std::string_view("_$@*#?!-").contains(next)) {
            at += 2;  // after "$$" no "$" is left for what follows
        } else if (next == '"' && !quoted) {
            at++;  // a text that the shell may translate
        } else {
            return false;
        }
        into.Text += text.substr(start, at - start);
        into.Substituted = true;
        into.Splits = into.Splits || !quoted || next == '@';
        return true;
    }

    void readBackquoted() {
        out.Plain = false;
        const auto end = text.find('`', at + 1);
        const auto inner = text.substr(at + 1, end - at - 1);
        // How many of them there are depends on the quotes around.
        if (end == std::string_view::npos || inner.contains('\\')) return giveUp();
        splitter(inner, out, nesting + 1).All();
        at = end + 1;
    }

    void readExpansion() {
        // Arithmetic runs the commands that stand in its variables.
        const auto end = text.find('}', at);
        if (peek(1) != '{' || end == std::string_view::npos ||
            !IsPlainExpansion(text.substr(at + 2, end - at - 2)))
            return giveUp();
        at = end + 1;
    }

    // Takes the number in "2>" away: it is no word of the command. Empty when there is none.
    std::string takeDescriptor(command& now) {
        if (!now.Current || peek() == '&') return "";
        // "{name}>" sets that variable.
        if (text[now.Current->Start] == '{' && text[at - 1] == '}') out.Complete = false;
        if (now.Next != command::Word || now.Current->Quoted || !text::IsDigits(now.Current->Text)) return "";
        return std::exchange(now.Current, std::nullopt)->Text;
    }

    void redirection(command& now, std::vector<hereDocument>& waiting) {
        const auto descriptor = takeDescriptor(now);
        endWord(now);
        if (now.Start == std::string_view::npos) now.Start = at;
        // After "1<notes", ">/dev/stdout" writes into the notes.
        if (peek() == '<' && !descriptor.empty() && descriptor != "0") now.WritesFile = true;

        if (text.substr(at, 3) == "<<<") {
            at += 3;
            now.Next = command::Input;
        } else if (text.substr(at, 2) == "<<") {
            waiting.push_back(announceDocument());
        } else if (peek(1) == '&') {
            now.Next = peek() == '<' ? command::Input : command::FileOrStream;
            at += 2;
            skipBlanks();
            if (peek() != '-') return;
            // It closes the stream, and needs no blank after it: "<&-rm x" runs rm.
            at++;
            now.Next = command::Word;
        } else if (peek() == '<' && peek(1) != '>') {
            at++;
            now.Next = command::InputFile;
        } else {
            at += peek() == '&' ? 2 : 1;
            if (peek() == '>' || peek() == '|') at++;
            now.Next = command::File;
        }
    }

    void skipBlanks() {
        while (peek() == ' ' || peek() == '\t') at++;
    }

    hereDocument announceDocument() {
        hereDocument document{.Announced = at, .StripTabs = peek(2) == '-'};
        at += document.StripTabs ? 3 : 2;
        skipBlanks();
        const auto start = at;
        word end;
        while (at < text.size() && !std::string_view(" \t\n;&|<>()").contains(text[at])) readPiece(end);
        static const RE2 plain(R"([\w.-]+)");
        if (!RE2::FullMatch(end.Text, plain) || text.substr(start, at - start).contains('$'))
            out.Complete = false;
        document.End = std::move(end.Text);
        document.Literal = end.Quoted;
        return document;
    }

    void skipDocument(const hereDocument& document, bool bracketed) {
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
                // In brackets, newer shells take "END)" for the end too.
                if (bracketed && (!IsBalanced(line) || line.starts_with(document.End))) out.Complete = false;
                continue;
            }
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
        done.Source = text.substr(done.Start, at - done.Start);
        // `test -v 'x[$(rm y)]'` runs rm, whatever the quotes.
        static const RE2 element(R"((?s)\w\[.*(\$[\w({]|`))", RE2::Latin1);
        static const RE2 pattern(R"([*?]|\[.*\])", RE2::Latin1), braces(R"(\{.*(,|\.\.).*\})", RE2::Latin1);
        if (RE2::PartialMatch(done.Text, element)) out.Complete = false;
        if (RE2::PartialMatch(done.Bare, braces)) {
            done.Splits = true;
            out.Plain = false;
        }
        done.Pattern = RE2::PartialMatch(done.Bare, pattern);
        done.Hidden = HidesName(done.Source, text);

        static constexpr std::string_view harmless[] = {"/dev/null", "/dev/stdout", "/dev/stderr"};
        const auto next = std::exchange(now.Next, command::Word);
        if (next == command::Word) return now.Words.push_back(std::move(done));
        // Not ">&0": that is whatever the input was opened on.
        if (next == command::Input || (next == command::FileOrStream && (done.Text == "1" || done.Text == "2")))
            return;
        if (next == command::InputFile ? MayNameSocket(done) : !text::IsOneOf(done.Text, harmless))
            now.WritesFile = true;
        now.Files.push_back(std::move(done));
    }

    static constexpr std::array<std::string_view, 9> openers{"if",    "then", "elif", "else", "while",
                                                             "until", "do",   "!",    "{"};

    static bool opens(const word& w) { return !w.Quoted && text::IsOneOf(w.Text, openers); }

    // "for PATH in .; do ls; done" would choose which ls runs; "for x do rm; done" runs what stands here.
    static bool isPlainLoop(std::span<const word> words) {
        static const RE2 variable(R"([a-z]\w*)");
        return words.size() >= 2 && RE2::FullMatch(words[1].Text, variable) &&
               (words.size() == 2 || words[2].Text == "in");
    }

    void finish(command& now) {
        endWord(now);
        auto done = std::exchange(now, command{});
        if (done.Start == std::string_view::npos) {
            now.ReadsPipe = done.ReadsPipe;  // the line may break after "|"
            return;
        }
        if (done.Next != command::Word) out.Complete = false;

        static constexpr std::array<std::string_view, 3> closers{"fi", "done", "}"};
        static constexpr std::array<std::string_view, 5> unclear{"case", "esac", "function", "coproc",
                                                                 "select"};
        std::span words(done.Words);
        auto start = done.Start;
        // After a redirection "if" is a word like any other.
        const bool mayBeKeyword = !words.empty() && words[0].Start == start;
        while (mayBeKeyword && !words.empty() && opens(words[0])) {
            start = words[0].Start + words[0].Text.size();
            words = words.subspan(1);
            out.Plain = false;
        }
        if (mayBeKeyword && !words.empty() && !words[0].Quoted) {
            const bool loop = words[0].Text == "for";
            if (text::IsOneOf(words[0].Text, unclear) || (loop && !isPlainLoop(words))) out.Complete = false;
            if (!done.WritesFile && (loop || (words.size() == 1 && text::IsOneOf(words[0].Text, closers)))) {
                out.Plain = false;
                if (loop && words.size() > 3)
                    std::ranges::move(words.subspan(3), std::back_inserter(loopItems));
                // "done < list" is for the commands before it.
                if (!out.Commands.empty())
                    std::ranges::move(done.Files, std::back_inserter(out.Commands.back().Files));
                return;
            }
        }

        SimpleCommand found{
            .Files = std::move(done.Files), .WritesFile = done.WritesFile, .ReadsPipe = done.ReadsPipe};
        std::ranges::move(std::exchange(loopItems, {}), std::back_inserter(found.Files));
        found.Text = text::TrimAny(text.substr(start, at - start), " \t\n");
        // Other white space is part of a name for the shell, but not for people and their rules.
        if (text::Trim(found.Text) != found.Text) out.Complete = false;
        if (found.Text.empty()) return;
        for (auto& w : words)
            (found.Words.empty() && SetsVariable(w.Source) ? found.Assignments : found.Words)
                .push_back(std::move(w));
        out.Commands.push_back(std::move(found));
    }

    void giveUp() {
        out.Complete = false;
        at = text.size();
    }

    const std::string_view text;
    std::size_t at = 0;
    ShellCommands& out;
    int nesting;
    std::vector<ShellWord> loopItems;  // what "for x in" goes through, until its first command comes
};

void addPlain(std::string_view text, ShellCommands& out) {
    text = text::Trim(text);
    SimpleCommand command{.Text = std::string(text)};
    for (const auto word : text::Words(text)) command.Words.push_back({std::string(word), std::string(word)});
    if (!command.Words.empty()) out.Commands.push_back(std::move(command));
}

// What looks like a command when nothing is known of quotes.
void addRoughly(std::string_view line, ShellCommands& out) {
    while (!line.empty()) {
        auto end = std::min(line.find_first_of(";&|\n()`{}'\""), line.size());
        addPlain(line.substr(0, end), out);
        line.remove_prefix(std::min(end + 1, line.size()));
    }
}

}  // namespace

ShellCommands SplitPowerShellCommands(std::string_view line) {
    ShellCommands out;
    out.Complete = line.find_first_of(";&|\n\r`$(){}<>@\"'") == std::string_view::npos;
    if (out.Complete)
        addPlain(line, out);
    else
        addRoughly(line, out);
    return out;
}

ShellCommands SplitShellCommands(std::string_view line) {
    ShellCommands out{.Complete = !IsOdd(line)};
    splitter(line, out, 0).All();
    if (!out.Complete) addRoughly(line, out);
    return out;
}

}  // namespace assistant
