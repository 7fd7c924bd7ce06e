// What the Interpreter and its helper program say to each other, a line each. To the helper: a script as a JSON
// text, or an empty line to interrupt it. From the helper: one Reply for each script.
#pragma once
#include <cstddef>
#include <string>

#include "base/json/json.h"

namespace script {

// In bytes. The helper sends a little more of a longer text, so that it shows to be longer.
inline constexpr std::size_t TextLimit = 50'000;

struct Reply {
    std::string Text;  // the console's lines and the value, or what was thrown
    bool Thrown = false;
    bool Interrupted = false;
};
constexpr auto JsonFields(const Reply&) {
    return json::Fields{
        json::Field("text", &Reply::Text),
        json::Field("thrown", &Reply::Thrown, json::WhenSet),
        json::Field("interrupted", &Reply::Interrupted, json::WhenSet),
    };
}

}  // namespace script
