// Searches the web through a public search engine's page of results. Begin with Search.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"

namespace websearch {

struct Result {
    std::string Title;
    std::string URL;
    std::string Content;  // a snippet; may be empty
};

inline constexpr std::string_view ResultsPage = "https://html.duckduckgo.com/html/";

// `maxResults` 0 or less: 5; never more than 10. Takes 15 seconds at most.
base::Result<std::vector<Result>> Search(base::Context& ctx, std::string_view query, std::int64_t maxResults,
                                         std::string_view page = ResultsPage);

}  // namespace websearch
