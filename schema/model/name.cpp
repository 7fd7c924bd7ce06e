/*
 * Splits a model's name into its parts, fills in what was left out, checks the parts and joins
 * them again for display, paths and URLs. ParseName has ParseNameBare cut the text from the right
 * and passes the result to Merge for the defaults. Parsing reports no error: a part that is empty
 * beside its separator becomes a marker, which the check refuses later.
 */
#include "schema/model/name.h"

#include <algorithm>

#include "base/text.h"
#include "config/services.h"

namespace schema::model {
namespace {

constexpr std::string_view defaultNamespace = "library";
constexpr std::string_view missing = "!MISSING!";  // never valid, so that "m:" and "/m" aren't names

struct partRule {
    std::size_t MaxLength;
    std::string_view Punctuation;  // allowed after the first character
};
constexpr partRule hostRule{350, "_-.:"}, namespaceRule{80, "_-"}, modelRule{80, "_-."}, tagRule{80, "_-."};

// Counts bytes and takes ASCII only, so "é" is refused. As the first character must be a letter,
// digit or underscore, no part can be "..", and as no rule allows a slash, Filepath yields exactly
// four parts.
bool isValidPart(const partRule& rule, std::string_view part) {
    auto isWord = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
    };
    auto isAllowed = [&](char c) { return isWord(c) || rule.Punctuation.find(c) != std::string_view::npos; };
    return !part.empty() && part.size() <= rule.MaxLength && isWord(part.front()) &&
           std::ranges::all_of(part, isAllowed);
}

// Takes what follows the last `separator` off the text; all of it when there is none. False then.
bool cutLast(std::string_view& text, char separator, std::string& right) {
    auto at = text.rfind(separator);
    right = at == text.npos ? text : text.substr(at + 1);
    if (at == text.npos) return false;
    // With "m:" the right side gets the marker, with "/m" the left side does. Left empty, they
    // would look like parts that were not given, and Merge would put the defaults there.
    if (right.empty()) right = missing;
    text = at == 0 ? missing : text.substr(0, at);
    return true;
}

}  // namespace

bool Name::IsFullyQualified() const {
    return isValidPart(hostRule, Host) && isValidPart(namespaceRule, Namespace) &&
           isValidPart(modelRule, Model) && isValidPart(tagRule, Tag);
}

std::string Name::String() const {
    std::string text;
    for (const auto& part : {Host, Namespace})
        if (!part.empty()) text += part + "/";
    text += Model;
    if (!Tag.empty()) text += ":" + Tag;
    return text;
}

std::string Name::DisplayShortest() const {
    std::string text;
    // For another registry the namespace is shown even when it is the default: "h/library/m" gives
    // "h/library/m:latest", because in "h/m:latest" the h would be read as the namespace.
    bool foreign = !text::EqualFold(Host, config::ModelRegistryHost);
    if (foreign) text += Host + "/";
    if (foreign || !text::EqualFold(Namespace, defaultNamespace)) text += Namespace + "/";
    return text + Model + ":" + Tag;
}

std::string Name::DisplayNamespaceModel() const { return Namespace + "/" + Model; }

std::string Name::Filepath() const {
    return IsFullyQualified() ? Host + "/" + Namespace + "/" + Model + "/" + Tag : "";
}

net::Url Name::BaseURL() const { return {.Scheme = ProtocolScheme, .Host = Host}; }

Name ParseNameBare(std::string_view text) {
    Name name;
    auto slash = text.rfind('/'), colon = text.rfind(':');
    // A colon before the last slash is not a tag's: in "reg:5000/ns/m" it stays with the host, and
    // the tag stays empty.
    if (colon != text.npos && (slash == text.npos || colon > slash)) cutLast(text, ':', name.Tag);
    if (!cutLast(text, '/', name.Model)) return name;
    if (!cutLast(text, '/', name.Namespace)) return name;
    auto scheme = text::Cut(text, "://");
    if (scheme) name.ProtocolScheme = scheme->first;
    name.Host = scheme ? scheme->second : text;
    return name;
}

Name ParseName(std::string_view text) {
    return Merge(ParseNameBare(text), {.Host = std::string(config::ModelRegistryHost),
                                       .Namespace = std::string(defaultNamespace),
                                       .Tag = "latest",
                                       .ProtocolScheme = "https"});
}

Name Merge(Name a, const Name& b) {
    for (auto part : {&Name::Host, &Name::Namespace, &Name::Tag, &Name::ProtocolScheme})
        if ((a.*part).empty()) a.*part = b.*part;
    return a;
}

bool EqualFold(const Name& a, const Name& b) {
    auto parts = {&Name::Host, &Name::Namespace, &Name::Model, &Name::Tag};
    return std::ranges::all_of(parts, [&](auto part) { return text::EqualFold(a.*part, b.*part); });
}

base::Error Unqualified(const Name& name) {
    return {ErrUnqualifiedName, std::string(ErrUnqualifiedName.Text) + ": " + name.String()};
}

}  // namespace schema::model
