/*
 * Turns a catalog entry and the person's answers into a server configuration that has passed
 * Validate, and finds entries by their ID.
 */
#include "mcp/config/catalog.h"

#include "base/text.h"

namespace mcp {

base::Result<ServerConfig> CatalogEntry::BuildServerConfig(
    const std::map<std::string, std::string>& answers) const {
    auto answerTo = [&](const std::string& key) {
        const auto found = answers.find(key);
        return found == answers.end() ? std::string_view() : text::Trim(found->second);
    };
    // Works on a copy, so the entry can be used again with other answers.
    auto server = Template;
    for (const auto& field : Fields) {
        const auto value = answerTo(field.Key);
        // An answer of nothing but blanks counts as none: an optional field is skipped, a required
        // one ends the build.
        if (value.empty() && field.Optional) continue;
        if (value.empty()) return base::Error::Of(MissingFieldError{field});
        if (field.IsArgument)
            server.Args.emplace_back(value);
        else
            (server.Kind() == KindStdio ? server.Env : server.Headers)[field.Key] = value;
    }
    // Split at white space, so "--port 80" becomes two arguments. They follow those from the
    // template and the fields.
    for (const auto word : text::Words(answerTo("__args"))) server.Args.emplace_back(word);
    TRY(server.Validate());
    return server;
}

std::optional<CatalogEntry> CatalogEntryByID(const std::vector<CatalogEntry>& catalog, std::string_view id) {
    for (const auto& entry : catalog)
        if (text::EqualFold(entry.ID, id)) return entry;
    return std::nullopt;
}

}  // namespace mcp
