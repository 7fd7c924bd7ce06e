/*
 * Searches a registry of MCP servers and turns its entries into views the page can install from.
 * The route makes one query for each search term, fetches them in parallel and merges the pages in
 * the order of the terms. The records at the top mirror the parts of the registry's JSON that are
 * used. For each entry the first usable remote address or package decides how the server would be
 * reached or started. If one fetch fails, the whole search answers 502.
 */
#include "desktop/ui/connections/registry.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <future>
#include <set>

#include "base/text.h"
#include "desktop/ui/http/asked.h"
#include "mcp/config/manifest.h"
#include "net/client.h"

namespace ui {
namespace {

constexpr std::string_view publicRegistry = "https://registry.modelcontextprotocol.io";
constexpr std::chrono::seconds patience{20};
// These bound what one search can cost: how many requests it starts, and how much of each answer
// is read. 8u << 20 is 8,388,608.
constexpr std::size_t mostTerms = 8, longestPage = 8u << 20, longestComplaint = 4096;
constexpr int usualLimit = 20, highestLimit = 50;

struct remote {
    std::string Type, URL;
};
constexpr auto JsonFields(const remote&) {
    return json::Fields{json::Field("type", &remote::Type), json::Field("url", &remote::URL)};
}

struct variable {
    std::string Name, Description;
    bool IsRequired = false, IsSecret = false;
};
constexpr auto JsonFields(const variable&) {
    return json::Fields{
        json::Field("name", &variable::Name),
        json::Field("description", &variable::Description),
        json::Field("isRequired", &variable::IsRequired),
        json::Field("isSecret", &variable::IsSecret),
    };
}

// An empty Version, or "latest", means that no version is pinned.
struct package {
    std::string RegistryType, Identifier, Version;
    std::vector<variable> Variables;
};
constexpr auto JsonFields(const package&) {
    return json::Fields{
        json::Field("registryType", &package::RegistryType),
        json::Field("identifier", &package::Identifier),
        json::Field("version", &package::Version),
        json::Field("environmentVariables", &package::Variables),
    };
}

struct registryServerDetail {
    std::string Name, Title, Description, Version, WebsiteURL;
    std::vector<remote> Remotes;
    std::vector<package> Packages;
};
constexpr auto JsonFields(const registryServerDetail&) {
    return json::Fields{
        json::Field("name", &registryServerDetail::Name),
        json::Field("title", &registryServerDetail::Title),
        json::Field("description", &registryServerDetail::Description),
        json::Field("version", &registryServerDetail::Version),
        json::Field("websiteUrl", &registryServerDetail::WebsiteURL),
        json::Field("remotes", &registryServerDetail::Remotes),
        json::Field("packages", &registryServerDetail::Packages),
    };
}

// The registry wraps each server in an object of its own, under "server".
struct entry {
    registryServerDetail Server;
};
constexpr auto JsonFields(const entry&) { return json::Fields{json::Field("server", &entry::Server)}; }

struct metadata {
    std::string NextCursor;
};
constexpr auto JsonFields(const metadata&) {
    return json::Fields{json::Field("nextCursor", &metadata::NextCursor)};
}

struct registryResponse {
    std::vector<entry> Servers;
    metadata Metadata;
};
constexpr auto JsonFields(const registryResponse&) {
    return json::Fields{
        json::Field("servers", &registryResponse::Servers),
        json::Field("metadata", &registryResponse::Metadata),
    };
}

// Makes a name for the config from letters, digits and dashes: "My Notes (2.0)" becomes
// "my-notes-2-0". Other characters are dropped, so a title without Latin letters or digits gives
// an empty string, which callers must expect. Neighbouring separators are not merged: "a - b"
// gives "a---b".
std::string slug(std::string_view name) {
    std::string kept;
    for (const char c : text::Lower(text::Trim(name))) {
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) kept += c;
        if (std::string_view(" -._").contains(c)) kept += '-';
    }
    return std::string(text::TrimAny(kept, "-"));
}

// Tries the title, then the part after the last slash, then the last label before it, then the
// whole name. "com.example/notes" without a title gives "notes". "com.example/mcp" gives
// "example", as "mcp" alone would say nothing.
std::string suggestedConfigName(const registryServerDetail& server) {
    const std::string_view full = server.Name;
    if (auto name = slug(server.Title); !name.empty()) return name;
    const auto [head, last] = text::CutLast(full, "/").value_or(std::pair(full, full));
    if (auto name = slug(last); !name.empty() && name != "mcp" && name != "mcp-server") return name;
    if (auto name = slug(text::Split(head, ".").back()); !name.empty()) return name;
    return slug(full);
}

// Anybody can publish an entry, and its words become a command's: none may be an option or an address.
bool isPlainWord(std::string_view word) {
    static const RE2 plain(R"([A-Za-z0-9@/._+][A-Za-z0-9@/._+-]*)");
    return RE2::FullMatch(word, plain);
}

// Takes over an https address with a known transport. A refused offer leaves the view untouched,
// so the next one can be tried.
bool offerRemote(const remote& offered, RegistryServerView& view) {
    const bool streamable = offered.Type == "http" || offered.Type == "streamable-http";
    if (!offered.URL.starts_with("https://") || (!streamable && offered.Type != "sse")) return false;
    view.Transport = streamable ? mcp::KindHTTP : mcp::KindSSE;
    view.URL = offered.URL;
    return true;
}

// Turns a package into a command line. All checks come before the first change to the view, so a
// refused package leaves nothing behind.
bool offerPackage(const package& offered, RegistryServerView& view) {
    const bool node = offered.RegistryType == "npm";
    const bool pinned = !offered.Version.empty() && offered.Version != "latest";
    if (!node && offered.RegistryType != "pypi") return false;
    if (!isPlainWord(offered.Identifier) || (pinned && !isPlainWord(offered.Version))) return false;

    view.Transport = mcp::KindStdio;
    view.Command = node ? "npx" : "uvx";
    // Without -y npx may ask before it installs a package, and nobody is there to answer when the
    // server talks over stdin.
    if (node) view.Args.emplace_back("-y");
    view.Args.push_back(pinned ? offered.Identifier + (node ? "@" : "==") + offered.Version
                               : offered.Identifier);
    for (const auto& each : offered.Variables)
        view.EnvVars.push_back({each.Name, each.Description, each.IsRequired, each.IsSecret});
    return true;
}

RegistryServerView registryEntryView(const registryServerDetail& server) {
    RegistryServerView view{
        .Name = suggestedConfigName(server),
        .FullName = server.Name,
        .Description = std::string(text::Trim(server.Description)),
        .Version = server.Version,
        .Website = server.WebsiteURL,
    };
    // The || stops at the first offer that fits, so later ones cannot overwrite it. Remotes go
    // before packages. An entry with neither is still shown, but not as installable.
    for (const auto& each : server.Remotes) view.Installable = view.Installable || offerRemote(each, view);
    for (const auto& each : server.Packages) view.Installable = view.Installable || offerPackage(each, view);
    return view;
}

base::Result<registryResponse> fetchRegistryPage(base::Context& ctx, const std::string& address) {
    constexpr std::string_view unreachable = "the MCP registry could not be reached";
    const net::Client client{.Timeout = patience};
    const auto answer =
        TRY(client.Do(ctx, {.Url = address, .Headers = {{"Accept", "application/json"}}}), unreachable);
    // The start of the registry's own words goes into the error. If they cannot be read, the
    // status has to do.
    if (answer->Status != 200)
        return base::Error(fmt::format("the MCP registry answered {}: {}", net::StatusLine(answer->Status),
                                       text::Trim(net::ReadAll(ctx, *answer, longestComplaint).value_or(""))));
    // A body that fails to arrive is read as an empty text, which is no JSON, so both cases end in
    // the error below.
    auto page = json::Read<registryResponse>(net::ReadAll(ctx, *answer, longestPage).value_or(""));
    if (!page) return base::Error("the MCP registry sent an unreadable response");
    return page;
}

// One for each term of the search.
std::vector<net::Query> queriesOf(const Call& call) {
    const auto search = call.TrimmedQuery("search"), cursor = call.TrimmedQuery("cursor");
    const int limit = text::Parse<int>(call.TrimmedQuery("limit")).value_or(0);
    // A comma makes the search a list of terms. A cursor continues the results of one query, so it
    // is not passed on for a list.
    const bool several = search.contains(',');
    std::vector<net::Query> queries;
    for (const auto piece : text::Split(search, ",")) {
        const auto term = text::Trim(piece);
        // In a list, blank terms are skipped: "a, ,b" makes two queries. A lone blank term stays
        // and asks without a search. Terms beyond the eighth are dropped silently.
        if ((several && term.empty()) || queries.size() == mostTerms) continue;
        auto& query = queries.emplace_back();
        query.Set("version", "latest");
        // A limit out of range is not clamped: 50 stays 50, but 51, 0 and an unreadable one all
        // become 20.
        query.Set("limit", std::to_string(limit >= 1 && limit <= highestLimit ? limit : usualLimit));
        if (!term.empty()) query.Set("search", term);
        if (!several && !cursor.empty()) query.Set("cursor", cursor);
    }
    return queries;
}

}  // namespace

base::Result<> ServerRegistry::McpRegistryRoute(Call& call) const {
    const auto address = Manifest.Current(call.Ctx).EffectiveRegistryURL(publicRegistry) + "/v0/servers?";
    // The destructor of a future from std::async waits for its thread. An early return below
    // therefore still waits for the other fetches, which they need, as they hold a reference to
    // the call's context.
    std::vector<std::future<base::Result<registryResponse>>> fetches;
    for (const auto& query : queriesOf(call))
        fetches.push_back(
            std::async(std::launch::async, fetchRegistryPage, std::ref(call.Ctx), address + query.Text()));

    McpRegistryResponse answer;
    // Several terms can find the same server. It is kept once, by its full registry name, at the
    // place where it came first.
    std::set<std::string> taken;
    for (auto& fetch : fetches) {
        // Results are taken in the order of the terms, not of arrival, so the list has a stable
        // order.
        const auto page = TRY(OrRefuse(502, fetch.get()));
        for (const auto& [server] : page.Servers)
            if (taken.insert(server.Name).second) answer.Servers.push_back(registryEntryView(server));
        // No single cursor could continue several searches, so the answer has one only when there
        // was one fetch.
        if (fetches.size() == 1) answer.NextCursor = page.Metadata.NextCursor;
    }
    return call.Answer(answer);
}

}  // namespace ui
