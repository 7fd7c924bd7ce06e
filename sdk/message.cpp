/*
 * Reads and writes the parts of a message that need more than a list of fields: attachments as
 * base64, arguments in the order in which they are held, and roles in lower case. The readers
 * return false when the JSON doesn't fit.
 */
#include "sdk/message.h"

#include <algorithm>

#include "base/random.h"
#include "base/text.h"

namespace sdk {
namespace {

// The model sees its own calls again, and takes their form for the right one.
void writeInOrder(json::Writer& out, const json::Value& value) {
    // Lists and objects are walked at every depth, so an object inside a list keeps its order too;
    // Write gets nothing but single values.
    if (const auto* list = value.if_array()) {
        out.BeginArray();
        for (const auto& element : *list) {
            out.Element();
            writeInOrder(out, element);
        }
        out.EndArray();
    } else if (const auto* object = value.if_object()) {
        out.BeginObject();
        for (const auto& member : *object) {
            out.Key(member.key());
            writeInOrder(out, member.value());
        }
        out.EndObject();
    } else {
        out.Write(value);
    }
}

}  // namespace

bool ReadJson(json::Reader& in, ImageData& out) {
    // A null is accepted and leaves out as it was.
    if (in.Null()) return true;
    std::string_view encoded;
    std::string scratch;
    if (!in.Read(encoded, scratch)) return false;
    auto bytes = base::FromBase64(encoded);
    if (!bytes) return in.Fail(bytes.error().Text());
    out.Bytes = *std::move(bytes);
    return true;
}

void WriteJson(json::Writer& out, const ImageData& value) {
    out.Write(std::string_view(base::ToBase64(value.Bytes)));
}

ToolCallFunctionArguments::ToolCallFunctionArguments(
    std::initializer_list<std::pair<std::string, json::Value>> arguments) {
    for (const auto& [name, argument] : arguments) Set(name, argument);
}

std::string ToolCallFunctionArguments::String() const { return json::Write(*this); }

bool ReadJson(json::Reader& in, ToolCallFunctionArguments& out) {
    // Without the cast the call would choose this same function again and never end.
    return ReadJson(in, static_cast<omap::Map<json::Value>&>(out));
}

void WriteJson(json::Writer& out, const ToolCallFunctionArguments& value) {
    out.BeginObject();
    for (const auto& [name, argument] : value.All()) {
        out.Key(name);
        writeInOrder(out, argument);
    }
    out.EndObject();
}

bool ReadJson(json::Reader& in, Message& out) {
    if (in.Null()) return true;
    if (!json::ReadFields(in, out)) return false;
    auto isLower = [](char c) { return c >= 'a' && c <= 'z'; };
    // Only a role with something other than a to z is converted: "User" becomes "user", and an
    // empty one stays.
    if (!std::ranges::all_of(out.Role, isLower)) out.Role = text::Lower(out.Role);
    return true;
}

}  // namespace sdk
