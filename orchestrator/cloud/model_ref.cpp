#include "orchestrator/cloud/model_ref.h"

#include "orchestrator/cloud/answer.h"

namespace orchestrator {

base::Result<parsedModelRef> parseAndValidateModelRef(std::string_view reference) {
    auto ref = TRY(refname::ParseRef(reference));
    auto name = schema::model::ParseName(ref.Base);
    if (!name.IsFullyQualified()) return schema::model::Unqualified(name);
    return parsedModelRef{.Name = ref.Name, .Base = ref.Base, .Model = std::move(name), .Source = ref.Source};
}

base::Result<std::string> cloudModelName(std::string_view reference) {
    auto ref = TRY(parseAndValidateModelRef(reference));
    if (ref.Source == refname::Source::Local) return errLocalModel;
    return ref.Base;
}

void writeModelRefParseError(net::ResponseWriter& writer, const base::Error& error, int status,
                             std::string_view fallback) {
    if (error.Is(refname::ErrConflictingSource) || error.Is(errLocalModel))
        answerError(writer, 400, error.Text());
    else if (error.Is(schema::model::ErrUnqualifiedName))
        answerError(writer, 400, "invalid model name");
    else
        answerError(writer, status, fallback);
}

}  // namespace orchestrator
