// Answers that are a file, or a part of one.
#pragma once
#include "desktop/ui/http/call.h"

namespace ui {

// Streams it from its start, with Last-Modified, conditional requests and ranges.
base::Result<> AnswerFile(Call& call, std::string_view contentType, int file, std::uint64_t size,
                          base::Time modified);

// The three steps of that.
struct ByteRange {
    std::uint64_t Begin = 0, End = 0;
    std::uint64_t Size() const { return End - Begin; }
};
// Sets Last-Modified. True: the client has this version, and has been answered.
bool AnsweredNotModified(Call& call, base::Time modified);
// What the request wants of `size` bytes. Sets the status and headers that say so.
base::Result<ByteRange> ChooseRange(Call& call, std::uint64_t size);
// A file that has shrunk meanwhile gives an answer that visibly lacks its end.
base::Result<> SendFile(Call& call, std::string_view contentType, int file, ByteRange part);

}  // namespace ui
