#include "assistant/tools/protocol/references.h"

#include "base/json/json.h"
#include "base/text.h"

namespace tools {
namespace {

// What is to hold beside the rest, as an "allOf" says it; the rest goes first.
void addTo(json::Object& schema, const json::Object& further) {
    for (const auto& member : further) {
        auto& own = schema[member.key()];
        if (own.is_object() && member.value().is_object())
            for (const auto& property : member.value().get_object()) own.get_object().insert(property);
        else if (own.is_array() && member.value().is_array() && member.key() == "required")
            for (const auto& name : member.value().get_array()) own.get_array().push_back(name);
        else if (own.is_null())
            own = member.value();
    }
}

// A reference that leads into itself ends after some rounds.
class referenceInliner {
public:
    explicit referenceInliner(const json::Value& schema) : whole(schema) {}

    json::Value Inline(const json::Value& schema, int depth = 0) {
        written += 1 + json::Text(&schema).size();
        if (schema.is_array()) {
            json::Array items;
            for (const auto& item : schema.get_array()) items.push_back(Inline(item, depth));
            return items;
        }
        if (!schema.is_object()) return schema;
        json::Object members;
        const auto reference = json::Text(json::Find(schema, "$ref"));
        if (const auto* target = depth < deepest && written < mostWritten ? find(reference) : nullptr)
            if (auto meant = Inline(*target, depth + 1); meant.is_object())
                members = std::move(meant.get_object());
        for (const auto& member : schema.get_object())  // beside a reference: what this place is for
            if (member.key() != "$defs" && (member.key() != "$ref" || reference.empty()))
                members[member.key()] = Inline(member.value(), depth);
        if (const auto* all = members.if_contains("allOf"); all && all->is_array()) {
            const auto parts = all->get_array();
            members.stable_erase("allOf");
            for (const auto& part : parts)
                if (part.is_object()) addTo(members, part.get_object());
        }
        return members;
    }

private:
    static constexpr int deepest = 4;
    static constexpr std::size_t mostWritten = 100'000;  // values and bytes of text: a few can refer to many

    const json::Value* find(std::string_view reference) const {
        if (!reference.starts_with("#/")) return nullptr;
        const auto* at = &whole;
        for (const auto step : text::Split(reference.substr(2), "/")) {
            const auto index = at->is_array() ? text::Parse<std::size_t>(step) : std::nullopt;
            at = index ? at->get_array().if_contains(*index) : json::Find(*at, step);
            if (!at) return nullptr;
        }
        return at;
    }

    const json::Value& whole;
    std::size_t written = 0;
};

// With its members as they were declared, which is also how a model fills them in.
void writeInOrder(json::Writer& out, const json::Value& value) {
    if (value.is_array()) {
        out.BeginArray();
        for (const auto& item : value.get_array()) {
            out.Element();
            writeInOrder(out, item);
        }
        out.EndArray();
    } else if (value.is_object()) {
        out.BeginObject();
        for (const auto& member : value.get_object()) {
            out.Key(member.key());
            writeInOrder(out, member.value());
        }
        out.EndObject();
    } else {
        out.Write(value);
    }
}

}  // namespace

std::string WithoutReferences(const std::string& schema) {
    if (!schema.contains("\"$ref\"") && !schema.contains("\"allOf\"")) return schema;
    const auto whole = json::Parse(schema);
    if (!whole) return schema;
    std::string inlined;
    json::Writer out(inlined);
    writeInOrder(out, referenceInliner(*whole).Inline(*whole));
    return inlined;
}

}  // namespace tools
