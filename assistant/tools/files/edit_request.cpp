#include "assistant/tools/files/edit_request.h"

#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"

namespace tools {
namespace {

// Models also send the list as a text, and the keys in another spelling.
base::Result<std::vector<EditReplacement>> parseEditArray(json::Value value) {
    if (value.is_string()) value = json::Parse(json::Text(&value)).value_or(json::Value());
    if (!value.is_array()) return base::Error("edits must be an array of {old_text, new_text} objects");
    std::vector<EditReplacement> edits;
    for (const auto& element : value.get_array()) {
        auto member = [&](std::string_view key, std::string_view otherKey) -> std::optional<std::string> {
            if (!element.is_object()) return std::nullopt;
            auto found = AnyString(element.get_object(), key);
            return found ? found : AnyString(element.get_object(), otherKey);
        };
        const auto oldText = member("old_text", "oldText"), newText = member("new_text", "newText");
        if (!oldText || !newText)
            return base::Error(
                fmt::format("edits[{}] must be an object with old_text and new_text", edits.size()));
        edits.push_back({*oldText, *newText});
    }
    return edits;
}

}  // namespace

base::Result<EditRequest> ParseEditArgs(const Arguments& arguments) {
    std::vector<EditReplacement> edits;
    if (const auto* list = arguments.if_contains("edits")) edits = TRY(parseEditArray(*list));
    if (const auto oldText = AnyString(arguments, "old_text")) {
        const auto newText = AnyString(arguments, "new_text");
        if (!newText) return base::Error("new_text parameter is required");
        edits.push_back({*oldText, *newText});
    }
    if (edits.empty()) return base::Error("edits parameter is required");
    for (std::size_t i = 0; i < edits.size(); i++) {
        if (!edits[i].OldText.empty()) continue;
        if (edits.size() == 1) return base::Error("old_text parameter is required");
        return base::Error(fmt::format("edits[{}].old_text must not be empty", i));
    }
    const bool replaceAll = OptionalBool(arguments, "replace_all");
    if (replaceAll && edits.size() > 1) return base::Error("replace_all only applies to a single edit");
    return EditRequest{std::move(edits), replaceAll};
}

}  // namespace tools
