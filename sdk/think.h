// Whether a model is asked to reason before it answers, and how hard.
#pragma once
#include <string>
#include <variant>

#include "base/json/json.h"

namespace sdk {

// Nothing, true or false, or one of the effort words "high", "medium", "low" and "max".
struct ThinkValue {
    std::variant<std::monostate, bool, std::string> Value;

    ThinkValue() = default;
    ThinkValue(bool think) : Value(think) {}                        // NOLINT: `request.Think = true`
    ThinkValue(std::string effort) : Value(std::move(effort)) {}    // NOLINT
    ThinkValue(const char* effort) : Value(std::string(effort)) {}  // NOLINT: else it would be a bool

    bool IsZero() const { return std::holds_alternative<std::monostate>(Value); }
    bool IsBool() const { return std::holds_alternative<bool>(Value); }
    bool IsString() const { return std::holds_alternative<std::string>(Value); }
    bool IsValid() const;  // false for a text that is no effort word

    bool Bool() const;           // whether to think: true, or any effort word
    std::string String() const;  // the effort: plain true means "medium", false and nothing are empty

    bool operator==(const ThinkValue&) const = default;
};
bool ReadJson(json::Reader& in, ThinkValue& out);
void WriteJson(json::Writer& out, const ThinkValue& value);

}  // namespace sdk
