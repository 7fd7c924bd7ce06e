// What language servers say, as far as we read it. Lines and characters count from 0.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace lsp {

std::string UriOf(std::string_view path);
std::string PathOf(std::string_view uri);  // servers differ in what they encode, so paths are compared

struct Position {
    std::int32_t Line = 0, Character = 0;
};
constexpr auto JsonFields(const Position&) {
    return json::Fields{json::Field("line", &Position::Line), json::Field("character", &Position::Character)};
}

struct Range {
    Position Start;
};
constexpr auto JsonFields(const Range&) { return json::Fields{json::Field("start", &Range::Start)}; }

struct Location {
    std::string Uri;
    lsp::Range Range;
};
constexpr auto JsonFields(const Location&) {
    return json::Fields{json::Field("uri", &Location::Uri), json::Field("range", &Location::Range)};
}

struct Diagnostic {
    lsp::Range Range;
    std::int64_t Severity = 0;
    std::string Message, Source;
};
constexpr auto JsonFields(const Diagnostic&) {
    return json::Fields{
        json::Field("range", &Diagnostic::Range),
        json::Field("severity", &Diagnostic::Severity),
        json::Field("message", &Diagnostic::Message),
        json::Field("source", &Diagnostic::Source),
    };
}

// Of an outline (Range and Children), of a flat list (Location) or of a call hierarchy (Uri and Range).
struct Symbol {
    std::string Name;
    std::int64_t Kind = 0;
    std::string Uri;
    lsp::Range Range;
    std::vector<Symbol> Children;
    std::optional<lsp::Location> Location;
};
constexpr auto JsonFields(const Symbol&) {
    return json::Fields{
        json::Field("name", &Symbol::Name),         json::Field("kind", &Symbol::Kind),
        json::Field("uri", &Symbol::Uri),           json::Field("range", &Symbol::Range),
        json::Field("children", &Symbol::Children), json::Field("location", &Symbol::Location),
    };
}

std::string_view SeverityName(std::int64_t severity);
std::string_view KindName(std::int64_t kind);

// Each reads all the forms that an answer may have; anything else is no answer.
std::vector<Location> DecodeLocations(std::string_view answer);
std::string HoverText(std::string_view answer);

}  // namespace lsp
