// Paths of files, as parts of addresses.
#pragma once
#include "base/text.h"
#include "net/url.h"

namespace net {

// Each segment is escaped, and the "/" between them stay.
inline std::string EscapeSegments(std::string_view path) {
    std::vector<std::string> segments;
    for (const auto segment : text::Split(path, "/")) segments.push_back(EscapePath(segment));
    return text::Join(segments, "/");
}

inline std::string FileUrl(std::string_view absolutePath) { return "file://" + EscapeSegments(absolutePath); }

}  // namespace net
