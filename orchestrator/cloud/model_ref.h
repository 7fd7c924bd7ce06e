// Turns the model reference of a request into the cloud's name for that model.
#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "internal/refname/refname.h"
#include "net/server/server.h"
#include "schema/model/name.h"

namespace orchestrator {

class serverlessStatusCache;

inline constexpr base::ErrorKind errLocalModel{
    "local models are not available: Kovo Wenlo runs every model on Orvanta; use the model's name without the "
    "local suffix"};

struct parsedModelRef {
    std::string Name;  // as written
    std::string Base;  // without the suffix that names a source
    schema::model::Name Model;
    refname::Source Source = refname::Source::None;
};
base::Result<parsedModelRef> parseAndValidateModelRef(std::string_view reference);

base::Result<std::string> cloudModelName(std::string_view reference);
// The same on a person's own cloud, whose names follow no rule of ours: "~maker/big-latest", "big:120b-cloud".
base::Result<std::string> ownCloudModelName(serverlessStatusCache& models, std::string_view reference);

// The answer to a reference that failed above. `status` and `fallback` are for the missing name, which each
// endpoint answers in its own way.
void writeModelRefParseError(net::ResponseWriter& writer, const base::Error& error, int status,
                             std::string_view fallback);

}  // namespace orchestrator
