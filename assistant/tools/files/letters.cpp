#include "assistant/tools/files/letters.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/text.h"

namespace tools {
namespace {

// A page or a script may name its own letters, and programs believe it. `open(path, encoding="utf-8")` and
// `mysql:charset=utf8` name another's.
bool saysUtf8(std::string_view text) {
    static const RE2 word(
        R"re((?im)(?:<meta\s[^>]*charset\s*=|text/\w+;\s*charset=|^@charset\s)\s*["']?utf-?8|)re"
        R"re(^\s*(?:<\?xml\s|#|//|/\*|;|%|--).*coding\s*[:=]\s*["']?utf-?8)re");
    constexpr std::size_t searched = 1024;
    return text.starts_with("\uFEFF") || RE2::PartialMatch(text::CutBytes(text, searched), word);
}

}  // namespace

bool IsAlwaysUtf8(std::string_view path, std::string_view text) {
    static const RE2 format(R"((?i).*\.(go|json|jsonl|pyi?|rs|toml|tsx?|ya?ml))");
    static const RE2 ownLetters(R"(^(.*\n)?\s*#.*coding[:=]\s*["']?[\w.-]+)");
    return RE2::FullMatch(path, format) && !RE2::PartialMatch(text, ownLetters);
}

std::string NoteOn(text::Encoding encoding) {
    // Many programs stumble over it, and nobody sees it.
    if (encoding == text::Encoding::MarkedUtf8)
        return "\n[It begins with a byte order mark, which edit and write keep.]";
    const auto name = String(encoding);
    if (name == String(text::Encoding::Utf8)) return "";
    const auto* doubt =
        encoding == text::Encoding::Windows1252
            ? " If words look wrong, it is another set: `iconv -f WINDOWS-1250 -t UTF-8 FILE`, for one, "
              "shows Polish."
            : "";
    return fmt::format("\n[Read as {}, which edit and write keep.{}]", name, doubt);
}

base::Result<std::string> InLettersOf(std::string_view path, text::Encoding encoding, std::string_view before,
                                      std::string_view text) {
    if (saysUtf8(text) && !saysUtf8(before)) return std::string(text);
    auto encoded = text::Encode(text, encoding);
    if (encoded) return encoded;
    return base::Error(
        fmt::format("{} was not changed: it is not in UTF-8, and {}. Do without that, or convert the file "
                    "first, by `iconv -f SET -t UTF-8` with the set in which its words look right",
                    path, encoded.error().Text()));
}

}  // namespace tools
