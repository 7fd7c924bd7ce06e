/*
 * Parses a model reference, refuses one that names the local source, and gives back the base name,
 * the part without the source suffix. The plain route insists on a fully qualified name; the other
 * asks the listed models first and otherwise wants only that the name is not empty. What fails in
 * either is turned into an HTTP answer by the last function.
 */
#include "orchestrator/cloud/model_ref.h"

#include "base/text.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/model_list.h"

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

base::Result<std::string> ownCloudModelName(serverlessStatusCache& models, std::string_view reference) {
    reference = text::Trim(reference);
    // First as it is listed: what looks like the name of a source may be part of the model's own.
    if (auto parts = text::CutLast(reference, ":");
        parts && parts->second == "cloud" && models.Lists(parts->first))
        return std::string(parts->first);
    // With "big:cloud" the list is asked for "big" first, then for the whole text; only a name
    // found neither way is parsed.
    if (models.Lists(reference)) return std::string(reference);

    auto ref = TRY(refname::ParseRef(reference));
    if (ref.Source == refname::Source::Local) return errLocalModel;
    if (ref.Base.empty()) return refname::ErrModelRequired;
    return ref.Base;
}

void writeModelRefParseError(net::ResponseWriter& writer, const base::Error& error, int status,
                             std::string_view fallback) {
    // These refusals are 400 whatever `status` says, as they fault the reference itself.
    if (error.Is(refname::ErrConflictingSource) || error.Is(errLocalModel))
        answerError(writer, 400, error.Text());
    else if (error.Is(schema::model::ErrUnqualifiedName))
        answerError(writer, 400, "invalid model name");
    else
        answerError(writer, status, fallback);
}

}  // namespace orchestrator
