// Model names: [[SCHEME://]HOST/][NAMESPACE/]MODEL[:TAG]. Begin with ParseName.
#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "net/url.h"

namespace schema::model {

inline constexpr base::ErrorKind ErrUnqualifiedName{"unqualified name"};

// An empty part is one that was not given.
struct Name {
    std::string Host{};  // may hold a port
    std::string Namespace{};
    std::string Model{};
    std::string Tag{};
    std::string ProtocolScheme{};

    bool IsFullyQualified() const;  // every part but the scheme is there and well formed
    bool IsValid() const { return IsFullyQualified(); }

    std::string String() const;           // as written, without the scheme; for logs too
    std::string DisplayShortest() const;  // without the registry and the namespace that are the default
    std::string DisplayNamespaceModel() const;
    std::string Filepath() const;  // HOST/NAMESPACE/MODEL/TAG; empty when a part is missing
    net::Url BaseURL() const;      // of the registry
};

// With the defaults: the maker's registry over https, the namespace "library", the tag "latest". Any text
// gives a Name; ask IsValid whether it is one.
Name ParseName(std::string_view text);
Name ParseNameBare(std::string_view text);  // without the defaults

// `a`, with what it lacks taken from `b`, except the model.
Name Merge(Name a, const Name& b);
bool EqualFold(const Name& a, const Name& b);  // without regard to letter case and scheme
base::Error Unqualified(const Name& name);

}  // namespace schema::model
