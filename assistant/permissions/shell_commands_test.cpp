#include "assistant/permissions/shell_commands.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace assistant {
namespace {

// The commands as they were written, one in brackets each; ">" before one that writes a file. "?" when there
// may be more.
std::string split(std::string_view line) {
    const auto found = SplitShellCommands(line);
    if (!found.Complete) return "?";
    std::string out;
    for (const auto& command : found.Commands) out += (command.WritesFile ? ">[" : "[") + command.Text + "]";
    return out;
}

TEST(SplitShellCommands, FindsWhateverWouldRun) {
    const struct {
        std::string_view Line, Want;
    } cases[] = {
        {"make hello", "[make hello]"},
        {"", ""},
        {"  # only a remark", ""},

        // Separators
        {"a; b & c && d || e | f |& g", "[a][b][c][d][e][f][g]"},
        {"a\nb # ; c\n\n d", "[a][b][d]"},
        {"\r; a", "?"},  // the shell looks for a program of that name
        {"a \\\n b", "[a \\\n b]"},
        {"(cd x; a) && b", "[cd x][a][b]"},

        // Quotes and escapes keep separators inside a word
        {"echo 'a; b' \"c && d\" e\\;f x#y", "[echo 'a; b' \"c && d\" e\\;f x#y]"},
        {"echo \"a \\\" ; b\"; c", "[echo \"a \\\" ; b\"][c]"},
        {"echo $'it\\'s; a' ; b", "[echo $'it\\'s; a'][b]"},

        // Substitutions run commands, also inside double quotes; not inside single ones
        {"echo $(rm x)", "[rm x][echo $(rm x)]"},
        {"echo \"now: `date; id`\"", "[date][id][echo \"now: `date; id`\"]"},
        {"echo '$(rm x)' \\$(", "?"},
        {"echo '$(rm x) `y`'", "[echo '$(rm x) `y`']"},
        {"echo \"$(a \"$(b)\")\"", "[b][a \"$(b)\"][echo \"$(a \"$(b)\")\"]"},
        {"echo ${HOME:-a b}/${x##*/}", "[echo ${HOME:-a b}/${x##*/}]"},
        {"diff <(a x) <(b | c)", "[a x][b][c][diff <(a x) <(b | c)]"},
        {"x=$(a)", "[a][x=$(a)]"},

        // Redirections
        {"a 2>&1 | b >&2", "[a 2>&1][b >&2]"},
        {"a > /dev/null 2>/dev/null < in", "[a > /dev/null 2>/dev/null < in]"},
        {"a > out; b", ">[a > out][b]"},
        {"a >> out", ">[a >> out]"},
        {"a >| out", ">[a >| out]"},
        {"a &> out", ">[a &> out]"},
        {"a >& out", ">[a >& out]"},
        {"a > 2", ">[a > 2]"},
        {"a <> out", ">[a <> out]"},
        {"> out", ">[> out]"},
        {"! &> out", ">[&> out]"},
        {"a '>' out", "[a '>' out]"},
        {"a >", "?"},
        {"a 0< in <&3 2>&- 3>&1", "[a 0< in <&3 2>&- 3>&1]"},
        {"a < \"logs/$x\"", "[a < \"logs/$x\"]"},
        {"a < <(b)", "[b][a < <(b)]"},
        {"a 1<in", ">[a 1<in]"},
        {"a >&0", ">[a >&0]"},
        {"a </dev/udp/h/1", ">[a </dev/udp/h/1]"},
        {"a </dev/t${x}/h/1", ">[a </dev/t${x}/h/1]"},
        {"a </dev/{t..t}cp/h/1", ">[a </dev/{t..t}cp/h/1]"},
        {"a >$'/dev/\\null'", ">[a >$'/dev/\\null']"},
        {"a {x}>/dev/null", "?"},
        {"a {x[1]}<in", "?"},

        // Here-documents are text, but for their substitutions
        {"cat <<END && b\nrm x; y\nEND\nc", "[cat <<END][b][c]"},
        {"cat <<END\n$(rm x) \\$(y)\nEND", "[cat <<END][rm x]"},
        {"cat <<'END'\n$(rm x)\nEND", "[cat <<'END']"},
        {"cat <<-END\n\tx\n\tEND\nc", "[cat <<-END][c]"},
        {"cat <<A <<B\nx\nA\ny\nB\nc", "[cat <<A <<B][c]"},
        {"cat <<END\nx\nEN\\\nD\nrm x\nEND", "?"},  // "EN\" and "D" are END
        {"cat <<END\nrm x", "?"},
        {"cat <<$'E'\nE", "?"},
        {"a \"$(cat <<'E'\nMend `x` (again)\nE\n)\"", "[cat <<'E'][a \"$(cat <<'E'\nMend `x` (again)\nE\n)\"]"},
        {"a $(cat <<'E'\n); rm x; (\nE\n)", "?"},
        {"a $(cat <<'E'\nE (x)\nrm x\nE\n)", "?"},
        {"cat <<< 'a; b'; c", "[cat <<< 'a; b'][c]"},

        // The shell's own words are no commands
        {"if a; then b; elif c; then d; else e; fi", "[a][b][c][d][e]"},
        {"for f in $(a) x; do b $f; done", "[a][b $f]"},
        {"while ! a; do { b; }; done > out", "[a][b]>[done > out]"},
        {"'if' a", "['if' a]"},

        // Nothing safe can be said
        {"echo 'open", "?"},
        {"echo \"open", "?"},
        {"echo $(open", "?"},
        {"echo `open", "?"},
        {"a)", "?"},
        {"ls() { rm x; }; ls", "?"},
        {"function ls { rm x; }", "?"},
        {"case $x in a) rm x;; esac", "?"},
        {"x=(a b)", "?"},
        {"a \\", "?"},

        // Each of these runs rm in some bash, though it looks like one ls
        {"ls ${HOME:-$(rm x)}", "?"},
        {"ls \"${x#'\"'}\"; rm x; ls }\" #\"", "?"},
        {"ls ${ rm x; }", "?"},
        {"ls || ls $(( \"((\" )); rm x # ))", "?"},
        {"ls || ls $[ 1 #] '\nls '; rm x; ls '\n'", "?"},
        {"ls \"`ls \\\"'\\\"; rm x; ls \\\"'\\\"`\"", "?"},
        {"ls \"$\\\n(rm x)\"", "?"},
        {"ls $$'\\'; rm x #'", "[ls $$'\\'][rm x]"},
        {"ls $(ls # ); rm x\n)", "?"},
        {"ls <<END $(ls\nrm x\nEND\n)\nEND", "?"},
        {"for x do rm x; done; ls", "?"},
        {"for PATH in .; do ls; done", "?"},
        {"for x in 'a[$(rm x)]'; do ls $((x)); done", "?"},
        {"test -v 'a[$(rm x)]'", "?"},
        {std::string_view("ls \\\0'; rm x; ls '", 19), "?"},
        {"$(a \\", "?"},
    };
    for (const auto& c : cases) EXPECT_EQ(split(c.Line), c.Want) << c.Line;
}

TEST(SplitShellCommands, TellsTheWordsApartFromTheirDress) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"FOO=1 BAR='a b' \"rm\"   -rf  'x y'", "rm -rf x y"},
        {"r\\m \\\n x 2>/dev/null", "rm x"},
        {"<&-rm x", "rm x"},
        {"'A=b/c' ls", "A=b/c ls"},
        {"<in <<<more rm x", "rm x"},
        {"FOO=1", ""},
    };
    for (const auto& [line, want] : cases) {
        const auto found = SplitShellCommands(line);
        std::vector<std::string> words;
        for (const auto& word : found.Commands.at(0).Words) words.push_back(word.Text);
        EXPECT_EQ(text::Join(words, " "), want) << line;
    }
}

TEST(SplitShellCommands, SurvivesDeepNesting) {
    for (std::string_view opener : {"$(", "${x:-", "(", "$((", "<(", "\"$(", "`\\`"}) {
        std::string line;
        for (int i = 0; i < 100'000; i++) line += opener;
        EXPECT_FALSE(SplitShellCommands(line).Complete) << opener;
    }
}

}  // namespace
}  // namespace assistant
