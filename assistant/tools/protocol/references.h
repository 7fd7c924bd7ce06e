// The schemas of server tools, in the simpler form that our records and all providers know.
#pragma once
#include <string>

namespace tools {

// With what the schema refers to ("#/$defs/Place") in its place, and what its "allOf" lists. Where it has
// either, the order of its properties is lost.
std::string WithoutReferences(const std::string& schema);

}  // namespace tools
