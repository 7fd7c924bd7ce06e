// Reading what the browser sends. What is missing, or of another type, is empty.
#pragma once
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace browser::devtools {

inline const json::Value& At(const json::Value& value, std::string_view key) {
    // The result refers into `value`, or to this shared null, so it must not outlive `value`.
    static const json::Value none;
    const auto* found = json::Find(value, key);
    return found ? *found : none;
}

inline std::string TextAt(const json::Value& value, std::string_view key) {
    return std::string(json::Text(json::Find(value, key)));
}

inline double NumberAt(const json::Value& value, std::string_view key) {
    const auto& found = At(value, key);
    // A whole number and a fraction are stored as different types, and both are read here; a
    // number in quotes gives 0.
    if (found.is_int64()) return static_cast<double>(found.get_int64());
    return found.is_double() ? found.get_double() : 0;
}

inline int IntAt(const json::Value& value, std::string_view key) {
    const double number = NumberAt(value, key);
    // The bounds keep the cast within what an int holds: 2.7 gives 2, while 3e9 gives 0 and not a
    // cut-off number.
    return number > -2e9 && number < 2e9 ? static_cast<int>(number) : 0;
}

inline bool FlagAt(const json::Value& value, std::string_view key) {
    const auto& found = At(value, key);
    return found.is_bool() && found.get_bool();
}

inline const json::Array& List(const json::Value& value) {
    static const json::Array none;
    // Something other than an array gives an empty one, so callers can loop without a check.
    return value.is_array() ? value.get_array() : none;
}

inline const json::Array& ListAt(const json::Value& value, std::string_view key) {
    return List(At(value, key));
}

}  // namespace browser::devtools
