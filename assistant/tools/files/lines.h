// Takes a range of lines out of a text of any length, as it arrives.
#pragma once
#include <string>

#include "assistant/tool.h"
#include "base/context.h"
#include "base/text_encoding.h"

namespace tools {

struct LineRange {
    std::int64_t Start = 1, End = 0;  // an end of 0 or less: none
};

class LineSelection {
public:
    explicit LineSelection(LineRange range) : range(range) {}

    // An error when its first line alone is too long. Of what is too long together the beginning is kept.
    base::Result<> Take(std::string_view piece);
    bool Complete() const { return range.End > 0 && line > range.End; }

    // The result of a tool that has read these lines. With `file`, as one of several.
    assistant::Passage Passage(std::string file = {}) const;
    std::string Text;
    text::Encoding Letters = text::Encoding::Utf8;  // of the file

private:
    const LineRange range;
    std::int64_t line = 1, last = 0;  // the current one, and the last one with anything in it
    bool full = false;
};

// Of an open file.
base::Result<LineSelection> ReadLines(base::Context& ctx, int file, LineRange range = {});

}  // namespace tools
