// In which letters a page is written. Most say UTF-8, but many older ones do not.
#pragma once
#include <string>
#include <string_view>

namespace html {

// The page in UTF-8. `contentType` is what its server said; without a word there, an HTML page's own counts.
std::string ToUtf8(std::string_view page, std::string_view contentType);

}  // namespace html
