// Where a model reference asks the model to run: "name:cloud", "name:local" or a tag like "name:8b-cloud".
// Begin with ParseRef. What else a model's name may hold is the matter of schema/model.
#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

namespace refname {

enum class Source { None, Local, Cloud };

struct ModelRef {
    std::string Name;  // as written, without the blanks around it
    std::string Base;  // without what names the source
    refname::Source Source = Source::None;
};

inline constexpr base::ErrorKind ErrModelRequired{"model is required"};
inline constexpr base::ErrorKind ErrConflictingSource{"use either :local or :cloud, not both"};

base::Result<ModelRef> ParseRef(std::string_view reference);

struct StrippedRef {
    std::string Name;
    bool Cloud = false;
};
// The base of a cloud reference; anything else trimmed, and not Cloud.
StrippedRef StripCloudSourceTag(std::string_view reference);
bool HasExplicitCloudSource(std::string_view reference);
bool RunsInCloud(std::string_view reference);  // as every model does that is not called ":local"
// The reference, made a cloud reference when it names no source.
std::string WithCloudSource(std::string_view reference);

}  // namespace refname
