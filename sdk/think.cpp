/*
 * Reads, writes and interprets the think setting, which is unset, a boolean or an effort word.
 * ReadJson takes only words that isEffort knows, whereas a value built in code may hold any text,
 * so IsValid and Bool check it again.
 */
#include "sdk/think.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"

namespace sdk {
namespace {

bool isEffort(std::string_view word) {
    // The last three are for models that list them among their efforts, as the window then offers them.
    constexpr std::string_view efforts[] = {"high", "medium", "low", "max", "minimal", "xlow", "xhigh"};
    return std::ranges::find(efforts, word) != std::end(efforts);
}

}  // namespace

// Unset and boolean values are valid. The order matters: std::get would throw if there were no
// text.
bool ThinkValue::IsValid() const { return !IsString() || isEffort(std::get<std::string>(Value)); }

bool ThinkValue::Bool() const {
    if (IsBool()) return std::get<bool>(Value);
    return IsString() && IsValid();
}

std::string ThinkValue::String() const {
    if (IsString()) return std::get<std::string>(Value);
    return Bool() ? "medium" : "";
}

bool ReadJson(json::Reader& in, ThinkValue& out) {
    if (in.Null()) {
        out = {};
        return true;
    }
    if (in.Next() == json::Kind::Bool) {
        // Read into a local, here and for the effort below, so that a failed read leaves out
        // unchanged.
        bool think = false;
        if (!in.Read(think)) return false;
        out = think;
        return true;
    }
    constexpr auto allowed = R"("high", "medium", "low", "max", true, or false)";
    if (in.Next() != json::Kind::String)
        return in.Fail(fmt::format("think must be a boolean or string ({})", allowed));
    std::string effort;
    if (!in.Read(effort)) return false;
    if (!isEffort(effort))
        return in.Fail(fmt::format("invalid think value: {} (must be {})", text::Quote(effort), allowed));
    out = std::move(effort);
    return true;
}

// Writes what is held and not what it means: true stays true and does not become "medium".
void WriteJson(json::Writer& out, const ThinkValue& value) {
    if (value.IsBool())
        out.Write(std::get<bool>(value.Value));
    else if (value.IsString())
        out.Write(std::string_view(std::get<std::string>(value.Value)));
    else
        out.Null();
}

}  // namespace sdk
