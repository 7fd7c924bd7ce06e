// The account service's side of the skills. Others begin with library.h.
#pragma once
#include <string>
#include <vector>

#include "base/context.h"
#include "base/json/json.h"
#include "config/home.h"

namespace cloudskills {

inline constexpr config::HomeFile KeyFile{"cloud-key.json"};

struct Skill {
    std::string ID;
    std::string Name;
    std::string Description;
    std::string Source;
    std::int64_t Version = 0;
    std::string Content;
};
constexpr auto JsonFields(const Skill&) {
    return json::Fields{
        json::Field("id", &Skill::ID),
        json::Field("name", &Skill::Name),
        json::Field("description", &Skill::Description),
        json::Field("source", &Skill::Source),
        json::Field("version", &Skill::Version),
        json::Field("content", &Skill::Content),
    };
}

// All skills of that workspace, 500 at most, or none. Gets this device a key for it when it has no good one.
base::Result<std::vector<Skill>> SyncOnce(base::Context& ctx, const std::string& selection);

}  // namespace cloudskills
