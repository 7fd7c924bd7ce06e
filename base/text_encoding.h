// Files whose letters are not UTF-8: what banks, Outlook and Excel export is mostly Windows-1252, or UTF-16.
// Nothing is lost on the way to UTF-8 and back.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace base::text {

enum class Encoding { Utf8, MarkedUtf8, LittleUtf16, BigUtf16, Windows1252 };
std::string_view String(Encoding encoding);  // as iconv and the web call it

// Of a whole text. Any other set of single bytes looks like Windows-1252, and what is no text like UTF-8.
Encoding EncodingOf(std::string_view text);
// In UTF-8, without the mark in front.
std::string Decode(std::string_view text, Encoding encoding);
// With the mark again. An error names the letter that the encoding lacks.
Result<std::string> Encode(std::string_view text, Encoding encoding);

// Decodes a text of any length, as it arrives, each piece by all that is known until then: one broken letter at
// the beginning of a log says nothing of the others.
class Decoder {
public:
    // Valid until the next call, and as long as the piece: a text in UTF-8 is not copied.
    std::string_view Take(std::string_view piece);
    std::string_view End();
    Encoding Found() const;

private:
    std::string_view decode(std::string_view text);

    std::optional<Encoding> marked;
    int moreWhole = 0;  // letters of UTF-8 than broken ones
    bool begun = false;
    std::string rest;  // of a letter that was cut through
    std::string joined, decoded;
};

}  // namespace base::text

namespace text = base::text;
