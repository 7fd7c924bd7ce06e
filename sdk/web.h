// Web search and fetch through the engine.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace sdk {

// Describes the JSON exchanged for a web search and for fetching one page: a query yields a list
// of results, a URL yields a title, content and links. A JsonFields overload beside each struct
// fixes its wire names and marks the values that may be left out.
struct WebSearchRequest {
    std::string Query{};
    // Marked WhenSet below, so the default zero means that the caller asked for no particular
    // number.
    std::int64_t MaxResults = 0;
};
constexpr auto JsonFields(const WebSearchRequest&) {
    return json::Fields{
        json::Field("query", &WebSearchRequest::Query),
        json::Field("max_results", &WebSearchRequest::MaxResults, json::WhenSet),
    };
}

struct WebSearchResult {
    std::string Title{};
    std::string URL{};
    std::string Content{};
};
constexpr auto JsonFields(const WebSearchResult&) {
    return json::Fields{
        json::Field("title", &WebSearchResult::Title),
        json::Field("url", &WebSearchResult::URL),
        json::Field("content", &WebSearchResult::Content),
    };
}

struct WebSearchResponse {
    std::vector<WebSearchResult> Results{};
};
constexpr auto JsonFields(const WebSearchResponse&) {
    return json::Fields{json::Field("results", &WebSearchResponse::Results)};
}

struct WebFetchRequest {
    std::string URL{};
};
constexpr auto JsonFields(const WebFetchRequest&) {
    return json::Fields{json::Field("url", &WebFetchRequest::URL)};
}

struct WebFetchResponse {
    std::string Title{};
    std::string Content{};
    // Marked WhenSet, unlike title and content, which are written even when empty.
    std::vector<std::string> Links{};
};
constexpr auto JsonFields(const WebFetchResponse&) {
    return json::Fields{
        json::Field("title", &WebFetchResponse::Title),
        json::Field("content", &WebFetchResponse::Content),
        json::Field("links", &WebFetchResponse::Links, json::WhenSet),
    };
}

}  // namespace sdk
