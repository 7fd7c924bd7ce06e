/*
 * Derives recipe names and site labels from a site's host, and turns the model's arguments into an
 * ordered list of parameters. Labels and names share one helper that picks the telling part of the
 * host, and both cope with a host that has none. Parameters pass through key and value conversion
 * first; entries left empty are dropped before the rest are sorted.
 */
#include "assistant/tools/browser/recipes/making/naming.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <cmath>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/recipes/making/fields.h"
#include "base/text.h"
#include "net/url.h"

namespace tools {
namespace {

// Counted in bytes. By the time a name is cut it holds ASCII alone, so no character can be split.
constexpr std::size_t longestName = 60;
// Matched as prefixes, and the first that fits gives the rank: "from_city" ranks with "from".
constexpr std::string_view paramOrder[] = {"from",       "origin",    "to",   "destination", "date",   "depart",
                                           "return",     "adults",    "fare", "class",       "gender", "title",
                                           "first_name", "last_name", "name", "mobile",      "phone",  "email"};

const re2::LazyRE2 notInName{"[^a-z0-9]+"};

// The port is cut off first. Of "shop.example.com" the last part but one, "example", is taken; a
// host of one part is returned whole, and local or numeric addresses give nothing.
std::string_view ownName(std::string_view site) {
    const auto host = site.substr(0, site.find(':'));
    if (host == "localhost" || host.starts_with('[') || net::IpAddress::Parse(host)) return "";
    const auto parts = text::Split(host, ".");
    return parts.size() < 2 ? host : parts[parts.size() - 2];
}

// A telephone number that came as a number must be typed as its digits.
std::string textOf(const json::Value& value) {
    if (value.is_null()) return "";
    if (value.is_string()) return std::string(text::Trim(json::Text(&value)));
    // 9876543210.0 becomes "9876543210", with no exponent or decimal point. Fractions and values
    // of other types are written as JSON below.
    if (const auto* number = value.if_double(); number && std::trunc(*number) == *number)
        return fmt::format("{:.0f}", *number);
    return json::Write(value);
}

// A name that fits no prefix gets the end of the list and so sorts last; within one rank the names
// sort by alphabet.
auto rankOf(const RecipeParamValue& param) {
    const auto begins = [&](std::string_view prefix) { return param.Name.starts_with(prefix); };
    return std::pair(std::ranges::find_if(paramOrder, begins), std::string_view(param.Name));
}

}  // namespace

std::string SiteLabel(std::string_view site) {
    const auto name = ownName(site), first = text::CutRunes(name, 1);
    return text::Upper(first).append(name.substr(first.size()));
}

std::string RecipeNameFor(std::string_view site, std::string_view text) {
    auto words = text::Lower(fmt::format("{} {}", ownName(site), text));
    RE2::GlobalReplace(&words, *notInName, "-");
    // Trimmed twice, because the cut at the longest length may leave a new hyphen at the end.
    // "Book a vase!" on shop.example.com gives "example-book-a-vase".
    const auto name = text::TrimAny(text::TrimAny(words, "-").substr(0, longestName), "-");
    return std::string(name.empty() ? "site-recipe" : name);
}

RecipeParamValues ParamValues(const assistant::Arguments& arguments) {
    const auto* given = arguments.if_contains("params");
    if (!given || !given->is_object()) return {};
    const auto personal = OptionalStringSlice(arguments, "personal");

    RecipeParamValues params;
    for (const auto& entry : given->get_object()) {
        RecipeParamValue param{RecipeParamKey(entry.key()), textOf(entry.value())};
        // The names in "personal" are compared with the converted key, not with the key as it was
        // given.
        param.Personal =
            std::ranges::any_of(personal, [&](auto& name) { return text::Trim(name) == param.Name; });
        if (!param.Name.empty() && !param.Value.empty()) params.push_back(std::move(param));
    }
    std::ranges::stable_sort(params, {}, rankOf);
    return params;
}

}  // namespace tools
