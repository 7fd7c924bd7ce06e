// Finds the results in the search engine's page.
#pragma once
#include "internal/websearch/websearch.h"

namespace websearch {

// The first `limit` results, each address once, without advertisements.
base::Result<std::vector<Result>> parseResults(std::string_view body, std::size_t limit);

// Where a link of the page leads: out of the engine's redirects; empty when nowhere on the web.
std::string resultURL(std::string_view link);

}  // namespace websearch
