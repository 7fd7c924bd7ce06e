/*
 * Separates a model reference from the suffix that says where it runs. ParseRef trims the text and
 * applies parseSourceSuffix twice, the second time to catch another source in what is left. The
 * other functions build on ParseRef and turn its errors into an answer of their own, so they
 * cannot fail.
 */
#include "internal/refname/refname.h"

#include <fmt/format.h>

#include <optional>

#include "base/text.h"

namespace refname {
namespace {

struct split {
    std::string Base;
    refname::Source Source;
};

// Looks behind the last colon only. The suffix is compared in lower case and without blanks, but
// the base stays as written, with any blank before the colon.
std::optional<split> parseSourceSuffix(std::string_view reference) {
    auto parts = text::CutLast(reference, ":");
    if (!parts) return std::nullopt;
    auto [before, after] = *parts;
    auto suffix = text::Trim(after);
    auto lower = text::Lower(suffix);
    if (lower == "cloud") return split{std::string(before), Source::Cloud};
    if (lower == "local") return split{std::string(before), Source::Local};
    constexpr std::string_view ending = "-cloud";
    // With a "/" it is no tag: the colon stands before the port of a registry.
    if (suffix.find('/') != suffix.npos || !lower.ends_with(ending)) return std::nullopt;
    // Cut from `suffix` rather than `lower` to keep the tag's case: "m:8B-CLOUD" gives "m:8B".
    return split{fmt::format("{}:{}", before, suffix.substr(0, suffix.size() - ending.size())), Source::Cloud};
}

}  // namespace

base::Result<ModelRef> ParseRef(std::string_view reference) {
    auto name = text::Trim(reference);
    if (name.empty()) return ErrModelRequired;
    auto found = parseSourceSuffix(name);
    if (!found) return ModelRef{.Name = std::string(name), .Base = std::string(name)};
    // "name:local:cloud" leaves "name:local", which names a source again.
    if (parseSourceSuffix(found->Base))
        return base::Error(ErrConflictingSource,
                           fmt::format("{}: {}", ErrConflictingSource.Text, text::Quote(name)));
    return ModelRef{.Name = std::string(name), .Base = std::move(found->Base), .Source = found->Source};
}

StrippedRef StripCloudSourceTag(std::string_view reference) {
    auto parsed = ParseRef(reference);
    if (parsed && parsed->Source == Source::Cloud) return {std::move(parsed->Base), true};
    return {std::string(text::Trim(reference)), false};
}

bool HasExplicitCloudSource(std::string_view reference) { return StripCloudSourceTag(reference).Cloud; }

bool RunsInCloud(std::string_view reference) {
    const auto parsed = ParseRef(reference);
    // An empty or conflicting reference counts as cloud.
    return !parsed || parsed->Source != Source::Local;
}

std::string WithCloudSource(std::string_view reference) {
    std::string name(text::Trim(reference));
    auto parsed = ParseRef(name);
    // "m:7b" becomes "m:7b:cloud"; a reference that ParseRef refuses comes back trimmed but
    // otherwise unchanged.
    if (parsed && parsed->Source == Source::None) name += ":cloud";
    return name;
}

}  // namespace refname
