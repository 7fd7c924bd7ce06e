// What the skills page sends and gets.
#pragma once
#include "base/json/json.h"

namespace ui {

// One entry of a skill's recent use, sent only within SkillDetailResponse.
struct SkillUseView {
    base::Time At;
    std::string Request;
};
constexpr auto JsonFields(const SkillUseView&) {
    // An empty request has no key at all, so a reader must not count on it.
    return json::Fields{
        json::Field("at", &SkillUseView::At),
        json::Field("request", &SkillUseView::Request, json::WhenSet),
    };
}

// One row of the skills list and the base of the detail. A field added here reaches the page only
// once SkillFields names it too, and then appears in both.
struct AgentSkillView {
    std::string Name;
    std::string Description;
    std::string What, Trigger;  // the description in its two parts
    std::string Dir;
    std::string Source;  // of a skill from the account
    std::string Scope;
    std::string Origin;  // the Source, or "builtin", "plugin", "project", "imported", "yours"
    std::string ImportedFrom;
    std::string Kind;
    bool Enabled = false;
    bool Editable = false;
    bool Deletable = false;
    std::int64_t Tokens = 0;
    std::int64_t Uses = 0;
    std::int64_t UsesWeek = 0;
    // Optional, so that a skill without a last use can be told from one with a real time. The list
    // then has no "lastUsed" key.
    std::optional<base::Time> LastUsed;
};
// The list leaves out what is not set; the detail has every key.
template <typename View>
constexpr auto SkillFields(json::Written unset) {
    // The member pointers are taken through View, so the same table serves a row and the detail
    // that inherits from it. `unset` decides for the keys that the two treat differently; "dir"
    // doesn't follow it and is left out when empty in both. The flags and counts carry no
    // condition, so false and 0 are sent as they are.
    return json::Fields{
        json::Field("name", &View::Name),
        json::Field("description", &View::Description),
        json::Field("what", &View::What, unset),
        json::Field("trigger", &View::Trigger, unset),
        json::Field("dir", &View::Dir, json::WhenSet),
        json::Field("source", &View::Source, unset),
        json::Field("scope", &View::Scope, unset),
        json::Field("origin", &View::Origin),
        json::Field("importedFrom", &View::ImportedFrom, unset),
        json::Field("kind", &View::Kind, unset),
        json::Field("enabled", &View::Enabled),
        json::Field("editable", &View::Editable),
        json::Field("deletable", &View::Deletable),
        json::Field("tokens", &View::Tokens),
        json::Field("uses", &View::Uses),
        json::Field("usesWeek", &View::UsesWeek),
        json::Field("lastUsed", &View::LastUsed, unset),
    };
}
// For a row without a Kind, say, the "kind" key is missing and not an empty string.
constexpr auto JsonFields(const AgentSkillView&) { return SkillFields<AgentSkillView>(json::WhenSet); }

// Everything a row has, and what would be too much to send for each skill in a list.
struct SkillDetailResponse : AgentSkillView {
    std::vector<SkillUseView> RecentUse;  // the newest first
    std::vector<std::string> Resources;
    std::string Content;
};
// This overload is needed although the base has one: a detail would convert to AgentSkillView and
// be written without its own three keys. As the exact match it is preferred.
constexpr auto JsonFields(const SkillDetailResponse&) {
    // Without any use "recentUse" is null and not an empty array, so a reader has to take both.
    return SkillFields<SkillDetailResponse>(json::Always)
        .With(json::Field("recentUse", &SkillDetailResponse::RecentUse, json::NullWhenEmpty),
              json::Field("resources", &SkillDetailResponse::Resources),
              json::Field("content", &SkillDetailResponse::Content));
}

// The whole list in one answer, with what concerns no single skill beside it.
struct SkillsResponse {
    std::vector<AgentSkillView> Skills;
    std::vector<std::string> Diagnostics;
    std::string Dir;
    std::size_t UsedThisWeek = 0;
};
constexpr auto JsonFields(const SkillsResponse&) {
    // The rows are plain AgentSkillViews, so they are written in the short form, without their
    // unset keys.
    return json::Fields{
        json::Field("skills", &SkillsResponse::Skills),
        json::Field("diagnostics", &SkillsResponse::Diagnostics),
        json::Field("dir", &SkillsResponse::Dir),
        json::Field("usedThisWeek", &SkillsResponse::UsedThisWeek),
    };
}

// Asks for a deletion, and answers what has changed a skill.
struct NamedSkill {
    std::string Name;
    std::string Dir;  // of one that was created
};
// With no Dir to tell, this is just {"name":"x"}, which is also all that a deletion has to send.
constexpr auto JsonFields(const NamedSkill&) {
    return json::Fields{
        json::Field("name", &NamedSkill::Name),
        json::Field("dir", &NamedSkill::Dir, json::WhenSet),
    };
}

// Replaces text that the page has edited as one piece: Content is a single string here, where
// SkillCreateRequest has the description and the body apart.
struct SkillSaveRequest {
    std::string Workspace;
    std::string Name;
    std::string Content;
};
constexpr auto JsonFields(const SkillSaveRequest&) {
    // Only the workspace may be missing. An empty name or content is still written, so the
    // receiver sees it as empty.
    return json::Fields{
        json::Field("workspace", &SkillSaveRequest::Workspace, json::WhenSet),
        json::Field("name", &SkillSaveRequest::Name),
        json::Field("content", &SkillSaveRequest::Content),
    };
}

// Asked for, and answered.
struct SkillToggle {
    // Together with Enabled this names the state that is wanted and not a flip, so the same
    // request sent twice ends the same way.
    std::string Name;
    bool Enabled = false;
};
constexpr auto JsonFields(const SkillToggle&) {
    return json::Fields{
        json::Field("name", &SkillToggle::Name),
        json::Field("enabled", &SkillToggle::Enabled),
    };
}

// Has no directory: the answer to a creation tells it, in NamedSkill.
struct SkillCreateRequest {
    std::string Name;
    std::string Description;
    std::string Body;
};
constexpr auto JsonFields(const SkillCreateRequest&) {
    return json::Fields{
        json::Field("name", &SkillCreateRequest::Name),
        json::Field("description", &SkillCreateRequest::Description),
        json::Field("body", &SkillCreateRequest::Body),
    };
}

// A skill found in a source, before anything is imported. Status says what stands in the way, if
// anything does.
struct SkillCandidateView {
    std::string Name;
    std::string Description;
    std::string Status;  // "new", "installed", "conflict", "invalid"
    std::string Detail;
    std::string ImportAs;
};
constexpr auto JsonFields(const SkillCandidateView&) {
    // No key here depends on being set, unlike in the skills list, so a candidate has the same
    // five keys whatever its status.
    return json::Fields{
        json::Field("name", &SkillCandidateView::Name),
        json::Field("description", &SkillCandidateView::Description),
        json::Field("status", &SkillCandidateView::Status),
        json::Field("detail", &SkillCandidateView::Detail),
        json::Field("importAs", &SkillCandidateView::ImportAs),
    };
}

// One place that skills can be imported from, with what was found there.
struct SkillSourceView {
    std::string Source;
    std::string SourceDir;
    // Tells a source that isn't there from one that is there but has no candidates, since the list
    // is empty in both cases.
    bool Available = false;
    // Need not equal the number of candidates, which may also be in conflict or invalid.
    int Importable = 0;
    std::vector<SkillCandidateView> Candidates;
};
constexpr auto JsonFields(const SkillSourceView&) {
    return json::Fields{
        json::Field("source", &SkillSourceView::Source),
        json::Field("sourceDir", &SkillSourceView::SourceDir),
        json::Field("available", &SkillSourceView::Available),
        json::Field("importable", &SkillSourceView::Importable),
        json::Field("candidates", &SkillSourceView::Candidates),
    };
}

// The sources are wrapped in an object, so another key can be added later without changing the
// shape that readers know.
struct SkillImportPreviewResponse {
    std::vector<SkillSourceView> Sources;
};
constexpr auto JsonFields(const SkillImportPreviewResponse&) {
    return json::Fields{json::Field("sources", &SkillImportPreviewResponse::Sources)};
}

// Takes from one source at a time; several sources need a request each.
struct SkillImportRequest {
    std::string Source;
    // An absent list and an empty one are different values: the first asks for all, the second
    // names no skill.
    std::optional<std::vector<std::string>> Names;  // none: all
};
constexpr auto JsonFields(const SkillImportRequest&) {
    return json::Fields{
        json::Field("source", &SkillImportRequest::Source),
        json::Field("names", &SkillImportRequest::Names, json::WhenSet),
    };
}

// Ties an error to the skill it belongs to, so that one failure can be reported beside the imports
// that worked.
struct SkillFailureView {
    std::string Name;
    std::string Error;
};
constexpr auto JsonFields(const SkillFailureView&) {
    return json::Fields{
        json::Field("name", &SkillFailureView::Name),
        json::Field("error", &SkillFailureView::Error),
    };
}

// The outcome of one import. It may be mixed: the same answer can list imported skills, existing
// ones and failures, so a reader has to look at Failures even when Imported isn't empty.
struct SkillImportResponse {
    std::string Source;
    std::string SourceDir;
    std::vector<std::string> Imported;
    std::vector<std::string> Existing;
    // Written as a JSON object, as in {"notes":"notes-2"}. Being a map, it holds one new name for
    // each old one and lists them in the order of the old names.
    std::map<std::string, std::string> Renamed;  // the name there, the name here
    std::vector<SkillFailureView> Failures;
};
constexpr auto JsonFields(const SkillImportResponse&) {
    return json::Fields{
        json::Field("source", &SkillImportResponse::Source),
        json::Field("sourceDir", &SkillImportResponse::SourceDir),
        json::Field("imported", &SkillImportResponse::Imported),
        json::Field("existing", &SkillImportResponse::Existing),
        json::Field("renamed", &SkillImportResponse::Renamed),
        json::Field("failures", &SkillImportResponse::Failures),
    };
}

}  // namespace ui
