/*
 * Turns the HTML of a results page into titles, addresses and snippets. parseResults first
 * measures the nesting on the raw text, then lets gumbo build a tree and sends a collector through
 * it in document order. The collector keeps the links that resultURL can resolve to an http or
 * https address, and a snippet goes to the latest result kept before it. The results own their
 * strings, so the tree can be freed on return.
 */
#include "internal/websearch/results_page.h"

#include <gumbo.h>

#include <memory>
#include <set>
#include <unordered_map>

#include "base/text.h"
#include "net/url.h"

namespace websearch {
namespace {

constexpr std::string_view engineDomain = "duckduckgo.com";
constexpr int deepestNesting = 5000;
constexpr int mostRedirects = 5;  // one inside the other, in the address itself

// The parser's time grows with the square of the depth and its clean-up calls itself for each level: 100,000
// open elements, no more than 300 kB, would hang and then end the process.
bool isNestedTooDeeply(std::string_view page) {
    std::unordered_map<std::string_view, int> open;  // by name
    int depth = 0;
    for (auto at = page.find('<'); at != page.npos; at = page.find('<', at + 1)) {
        bool ends = page.substr(at + 1).starts_with('/');
        auto name = page.substr(at + (ends ? 2 : 1));
        name = name.substr(0, name.find_first_of(" \t\n\f\r/><"));
        if (name.empty()) continue;
        auto& count = open[name];
        // An end tag without an open partner must not lower the depth. Otherwise "<b></i>"
        // repeated would seem flat, while each round leaves one more element open in the parser.
        if (ends && count == 0) continue;
        count += ends ? -1 : 1;
        depth += ends ? -1 : 1;
        if (depth > deepestNesting) return true;
    }
    return false;
}

// The view points into the parsed tree and is valid only as long as that is.
std::string_view attributeOf(const GumboElement& element, const char* name) {
    auto attribute = gumbo_get_attribute(&element.attributes, name);
    return attribute ? attribute->value : "";
}

void appendText(const GumboNode& node, std::string& out) {
    // A node keeps its data in a union: elements and templates use v.element, the other kinds met
    // below the root use v.text. Reading the wrong member would be undefined.
    if (node.type != GUMBO_NODE_ELEMENT && node.type != GUMBO_NODE_TEMPLATE) {
        if (node.type != GUMBO_NODE_COMMENT) out += node.v.text.text;
        return;
    }
    const auto& children = node.v.element.children;
    for (unsigned i = 0; i < children.length; i++)
        appendText(*static_cast<const GumboNode*>(children.data[i]), out);
}

// The text below the node, its words separated by single blanks.
std::string textOf(const GumboNode& node) {
    std::string all, words;
    appendText(node, all);
    for (auto word : text::Words(all)) words.append(words.empty() ? "" : " ").append(word);
    return words;
}

class collector {
public:
    explicit collector(std::size_t limit) : limit(limit) {}

    void Visit(const GumboNode& node, bool inAd) {
        if (Found.size() >= limit) return;
        if (node.type != GUMBO_NODE_ELEMENT && node.type != GUMBO_NODE_TEMPLATE) return;
        const auto& element = node.v.element;
        bool isLink = false, isSnippet = false;
        for (auto word : text::Words(attributeOf(element, "class"))) {
            // The flag is passed down by value, so a marked element excludes everything below it
            // but not its siblings.
            inAd |= word == "result--ad";
            isLink |= word == "result__a" && element.tag == GUMBO_TAG_A;
            isSnippet |= word == "result__snippet";
        }
        if (!inAd && isLink) return addLink(node);
        if (!inAd && isSnippet && !Found.empty()) {
            // The first snippet after a result wins; later ones find Content filled.
            if (Found.back().Content.empty()) Found.back().Content = textOf(node);
            return;
        }
        for (unsigned i = 0; i < element.children.length; i++)
            Visit(*static_cast<const GumboNode*>(element.children.data[i]), inAd);
    }

    std::vector<Result> Found;

private:
    void addLink(const GumboNode& link) {
        auto url = resultURL(attributeOf(link.v.element, "href"));
        auto title = textOf(link);
        // The insertion comes last in the condition, so a link with a blank title does not mark
        // its address as seen and a later link with a title can still use it.
        if (url.empty() || title.empty() || !seen.insert(url).second) return;
        Found.push_back({.Title = std::move(title), .URL = std::move(url)});
    }

    const std::size_t limit;
    std::set<std::string> seen;
};

}  // namespace

std::string resultURL(std::string_view link) {
    std::string address(text::Trim(link));
    for (int redirects = 0; redirects < mostRedirects; redirects++) {
        auto url = net::Url::Parse(address.starts_with("//") ? "https:" + address : address);
        if (!url) return "";
        auto host = text::Lower(url->HostName());
        // The dot in front of the domain keeps a host such as notduckduckgo.com from counting as
        // the engine's own.
        if (host != engineDomain && !host.ends_with("." + std::string(engineDomain)))
            return url->Scheme == "http" || url->Scheme == "https" ? url->Text() : "";
        if (url->Path != "/l/") return "";
        auto parameters = net::Query::Parse(url->Query);
        address = text::Trim(parameters.Get("uddg"));
    }
    return "";
}

base::Result<std::vector<Result>> parseResults(std::string_view body, std::size_t limit) {
    if (isNestedTooDeeply(body)) return base::Error("parse search results: the page is nested too deeply");
    auto destroy = [](GumboOutput* output) { gumbo_destroy_output(&kGumboDefaultOptions, output); };
    std::unique_ptr<GumboOutput, decltype(destroy)> page(
        gumbo_parse_with_options(&kGumboDefaultOptions, body.data(), body.size()));
    if (!page) return base::Error("parse search results: not a page");
    collector results(limit);
    results.Visit(*page->root, false);
    // Found is a member, so without the move it would be copied.
    return std::move(results.Found);
}

}  // namespace websearch
