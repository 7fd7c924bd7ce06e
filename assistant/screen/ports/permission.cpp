/*
 * Words the error for a refused permission and judges a report against a scope. OKFor gives the
 * plain yes or no, while Missing lists the states that stand in the way, for telling the person.
 */
#include "assistant/screen/ports/permission.h"

#include <fmt/format.h>

#include "base/text.h"

namespace screen {
namespace {

bool lacks(const PermissionState& state) { return !state.Granted && !state.NotRequired; }

}  // namespace

std::string PermissionError::Text() const {
    if (ID.empty())  // there is no switch that the person could be asked for
        return fmt::format("This was not done, and nobody can allow it on this computer: {}", Detail);
    // An empty Detail takes its leading blank with it, so the sentences stay one blank apart.
    return fmt::format(
        "Kovo Wenlo does not have the {} permission, so this was not done.{}{} If the task needs it, "
        "ask the person to allow it with request_permission (permission {}); do not retry until they have.",
        Name, Detail.empty() ? "" : " ", Detail, text::Quote(ID));
}

bool PermissionReport::OKFor(std::string_view scope) const {
    if (scope == "none") return true;
    if (scope == "screen") return Capture.Granted;
    // Input that is not required passes without a grant. A scope that is none of the three words
    // is refused.
    return scope == "full" && Capture.Granted && !lacks(Input);
}

std::vector<PermissionState> PermissionReport::Missing(std::string_view scope) const {
    std::vector<PermissionState> missing;
    // Capture goes first: if both are lacking, "screen" yields one entry and "full" yields two.
    if (scope != "none" && lacks(Capture)) missing.push_back(Capture);
    if (scope == "full" && lacks(Input)) missing.push_back(Input);
    return missing;
}

}  // namespace screen
