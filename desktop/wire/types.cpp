/*
 * Names records and puts together the text of their TypeScript interfaces. The templates in the
 * header walk the fields and call these functions for each name, list and member line. A fault
 * does not stop the walk: it is kept, and Text then returns all faults in place of the interfaces.
 */
#include "desktop/wire/types.h"

#include <fmt/format.h>

#include <algorithm>
#include <boost/core/demangle.hpp>

#include "base/text.h"

namespace wire {

std::string Types::declare(std::type_index record) {
    // A record in an unnamed namespace loses that part, which demangles to a name in parentheses.
    const auto full = boost::core::demangle(record.name());
    std::string name;
    for (const auto part : text::Split(full, "::"))
        if (part != "ui" && !part.starts_with('('))
            name += text::Upper(part.substr(0, 1)).append(part.substr(1));
    if (!interfaces.emplace(name, "").second) faults.emplace_back("two records are named " + name);
    return known[record] = name;
}

std::string Types::unspelled(std::type_index type) {
    faults.emplace_back(boost::core::demangle(type.name()) + " writes itself: Spell its type");
    // Only fills the place in the member's line; with a fault noted, Text does not give it out.
    return "never";
}

// Without the parentheses, "number | null[]" would mean a number or a list of nulls.
std::string Types::listOf(const std::string& element) {
    return element.contains('|') ? "(" + element + ")[]" : element + "[]";
}

std::string Types::line(std::string_view key, bool optional, const std::string& type) {
    // Any other key is quoted, as "line-colour" is; one with a digit is too, which TypeScript
    // reads as the same key.
    const bool plain = std::ranges::all_of(key, [](unsigned char c) { return std::isalpha(c) || c == '_'; });
    return fmt::format("  {}{}: {};\n", plain ? std::string(key) : json::Write(key), optional ? "?" : "", type);
}

base::Result<std::string> Types::Text() const {
    if (!faults.empty()) return base::Error::Join(faults);
    std::string all;
    for (const auto& [name, members] : interfaces)
        all += fmt::format("\nexport interface {} {{\n{}}}\n", name, members);
    return all;
}

}  // namespace wire
