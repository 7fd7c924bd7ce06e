// Rows of styled text, of which everything on the terminal is made. A row holds no escape and no control
// character, whatever was put into it: escapes are made only by Write.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace cli::term {

struct Style {
    bool Bold = false, Faint = false, Italic = false, Underline = false, Struck = false, Reverse = false;
    std::int16_t Colour = -1, Background = -1;  // of the terminal's 256; -1: its own

    bool operator==(const Style&) const = default;
};
Style operator|(Style below, Style above);  // the marks of both; the colours of `above` where it has some

struct Span {
    std::string Text;
    term::Style Style;

    bool operator==(const Span&) const = default;
};

class Row {
public:
    Row() = default;
    explicit Row(std::string_view text, Style style = {}) { Add(text, style); }

    // Control characters come in visible form, a line feed too ("^J"); a tab becomes blanks.
    Row& Add(std::string_view text, Style style = {});
    Row& Add(const Row& more);

    const std::vector<Span>& Spans() const { return spans; }
    std::string Text() const;
    int Width() const { return width; }  // in columns
    bool IsEmpty() const { return spans.empty(); }
    bool operator==(const Row&) const = default;

private:
    std::vector<Span> spans;
    int width = 0;
};
using Rows = std::vector<Row>;

int Width(std::string_view text);  // of the Row that it would make

// Each gives one row at least. Wrap ends rows at blanks, which go, and inside a word only where that is longer
// than a row. Break ends them at the last column and loses nothing: for code and commands.
Rows Wrap(const Row& row, int width);
Rows Break(const Row& row, int width);
// The same for each line of a text.
Rows WrapText(std::string_view text, int width, Style style = {});
Rows BreakText(std::string_view text, int width, Style style = {});

Row Cut(const Row& row, int width, std::string_view ending = {});  // `ending` shows that something was cut
Row Pad(Row row, int width, Style style = {});                     // with blanks behind it
Row Styled(const Row& row, Style below);
Row Repeat(std::string_view text, int times, Style style = {});

Rows Hang(const Row& mark, const Rows& rows);  // `mark` before the first row, as many blanks before the others
Rows Indent(int columns, const Rows& rows);
void Append(Rows& to, Rows more);

std::string Text(const Rows& rows);               // without styles, a line feed between them
std::string Write(const Row& row, bool colours);  // for the terminal

}  // namespace cli::term
