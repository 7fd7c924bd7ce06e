#include "assistant/tools/files/lines.h"

#include <fmt/format.h>

#include "assistant/tools/files/pieces.h"

namespace tools {
namespace {

constexpr std::size_t maxTextBytes = 200'000;

}  // namespace

base::Result<> LineSelection::Take(std::string_view piece) {
    while (!piece.empty() && !Complete()) {
        const auto feed = piece.find('\n');
        const auto part = piece.substr(0, feed == piece.npos ? feed : feed + 1);
        if (line >= range.Start) {
            last = line;
            if (!full && Text.size() + part.size() > maxTextBytes) {
                full = true;
                Text.resize(Text.rfind('\n') + 1);  // a line that began fits no more; npos + 1 is 0
                if (Text.empty())
                    return base::Error(
                        fmt::format("line {} is too long to read ({} byte limit)", line, maxTextBytes));
            }
            if (!full) Text += part;
        }
        piece.remove_prefix(part.size());
        if (feed != piece.npos) line++;
    }
    return {};
}

assistant::Passage LineSelection::Passage(std::string file) const {
    return {.Length = Text.size(), .FirstLine = range.Start, .LastLine = last, .File = std::move(file)};
}

base::Result<LineSelection> ReadLines(base::Context& ctx, int file, LineRange range) {
    LineSelection selection(range);
    text::Decoder letters;
    for (Pieces pieces(file); !selection.Complete();) {
        const auto piece = TRY(pieces.Next(ctx));
        TRY(selection.Take(piece.empty() ? letters.End() : letters.Take(piece)));
        if (piece.empty()) break;
    }
    selection.Letters = letters.Found();
    return selection;
}

}  // namespace tools
