// Known servers, which the person adds by picking one and filling in its credentials.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "mcp/config/server_config.h"

namespace mcp {

struct CredentialField {
    std::string Key;  // of the variable or header that gets the answer
    std::string Label;
    std::string Help;
    bool Secret = false;
    bool Optional = false;
    std::string Placeholder;
    bool IsArgument = false;  // the server takes it on its command line instead
};
constexpr auto JsonFields(const CredentialField&) {
    return json::Fields{
        json::Field("key", &CredentialField::Key),
        json::Field("label", &CredentialField::Label),
        json::Field("help", &CredentialField::Help, json::WhenSet),
        json::Field("secret", &CredentialField::Secret),
        json::Field("optional", &CredentialField::Optional, json::WhenSet),
        json::Field("placeholder", &CredentialField::Placeholder, json::WhenSet),
    };
}

// Found in a failure with Error::As<MissingFieldError>().
struct MissingFieldError {
    CredentialField Field;
    std::string Text() const { return Field.Label + " is required"; }
};

struct CatalogEntry {
    std::string ID;  // letter case does not count
    std::string Name;
    std::string Description;
    std::string Category;
    std::string Auth;  // "fields", "oauth" or "none"
    std::vector<CredentialField> Fields;
    ServerConfig Template;
    std::string DocsURL;
    bool RequiresNode = false;
    std::string Warning;

    // Without a name. `answers` are by the fields' keys; "__args" holds more arguments, parted by blanks.
    base::Result<ServerConfig> BuildServerConfig(const std::map<std::string, std::string>& answers) const;
};
constexpr auto JsonFields(const CatalogEntry&) {
    return json::Fields{
        json::Field("id", &CatalogEntry::ID),
        json::Field("name", &CatalogEntry::Name),
        json::Field("description", &CatalogEntry::Description),
        json::Field("category", &CatalogEntry::Category),
        json::Field("auth", &CatalogEntry::Auth),
        json::Field("fields", &CatalogEntry::Fields, json::WhenSet),
        json::Field("template", &CatalogEntry::Template),
        json::Field("docsUrl", &CatalogEntry::DocsURL, json::WhenSet),
        json::Field("requiresNode", &CatalogEntry::RequiresNode, json::WhenSet),
        json::Field("warning", &CatalogEntry::Warning, json::WhenSet),
    };
}

// A group of the registry's servers.
struct Category {
    std::string Label;
    std::string Terms;  // to search for, parted by commas
};
constexpr auto JsonFields(const Category&) {
    return json::Fields{
        json::Field("label", &Category::Label),
        json::Field("terms", &Category::Terms),
    };
}

// As built in. What the person is shown has the manifest applied (manifest.h).
std::vector<CatalogEntry> Catalog();
std::vector<Category> DefaultCategories();

std::optional<CatalogEntry> CatalogEntryByID(const std::vector<CatalogEntry>& catalog, std::string_view id);

}  // namespace mcp
