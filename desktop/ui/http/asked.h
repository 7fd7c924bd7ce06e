// For the routes that refuse in plain text.
#pragma once
#include "desktop/ui/http/call.h"

namespace ui {

// The body, which has to end within `limit` bytes; else 400 "invalid request body".
template <typename Record>
base::Result<Record> Asked(const Call& call, std::size_t limit = SIZE_MAX) {
    auto record = call.Body<Record>({.Limit = limit});
    if (!record) return PlainRefusal(400, "invalid request body");
    return record;
}

// A failure as a refusal with its text: `TRY(OrRefuse(502, save()))`.
template <typename T>
base::Result<T> OrRefuse(int status, base::Result<T> result) {
    if (!result) return PlainRefusal(status, result.error().Text());
    return result;
}

}  // namespace ui
