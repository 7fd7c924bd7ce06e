#include "desktop/cloudskills/service.h"

#include <fmt/format.h>

#include "base/text.h"
#include "config/services.h"
#include "identity/identity.h"
#include "net/client.h"

namespace cloudskills {
namespace {

constexpr base::ErrorKind errKeyRefused{"the Kovo key was not accepted"};
constexpr std::size_t mostSkills = 500, perPage = 100;
constexpr std::size_t longestAnswer = 8u << 20;
constexpr std::chrono::seconds patience{10};

struct keyState {
    std::string Key;  // a secret
    std::string WorkspaceID;
    std::string Selection;  // in force when the key was obtained
};
constexpr auto JsonFields(const keyState&) {
    return json::Fields{
        json::Field("key", &keyState::Key),
        json::Field("workspace_id", &keyState::WorkspaceID, json::WhenSet),
        json::Field("selection", &keyState::Selection, json::WhenSet),
    };
}

struct keyRequest {
    bool Rotate = true;
    std::string WorkspaceID;
};
constexpr auto JsonFields(const keyRequest&) {
    return json::Fields{
        json::Field("rotate", &keyRequest::Rotate),
        json::Field("workspace_id", &keyRequest::WorkspaceID, json::WhenSet),
    };
}

struct listed {
    std::string ID;
};
constexpr auto JsonFields(const listed&) { return json::Fields{json::Field("id", &listed::ID)}; }

struct listPage {
    std::vector<listed> Skills;
    std::int64_t Total = 0;
};
constexpr auto JsonFields(const listPage&) {
    return json::Fields{json::Field("skills", &listPage::Skills), json::Field("total", &listPage::Total)};
}

struct answer {
    int Status;
    std::string Body;
};

base::Result<answer> send(base::Context& ctx, net::ClientRequest request) {
    const net::Client client{.Timeout = patience, .Redirects = net::Redirects::SameHost};
    const auto response = TRY(client.Do(ctx, std::move(request)));
    auto body = TRY(net::ReadAll(ctx, *response, longestAnswer));
    return answer{response->Status, std::move(body)};
}

net::Url addressOf(const net::Url& host, std::string_view path,
                   std::initializer_list<std::pair<std::string_view, std::string>> parameters = {}) {
    auto address = host.Join(path);
    auto query = net::Query::Parse(host.Query);
    for (const auto& [key, value] : parameters) query.Set(key, value);
    address.Query = query.Text();
    return address;
}

base::Result<keyState> provision(base::Context& ctx, const net::Url& host, const std::string& selection) {
    const auto now = std::to_string(base::Time::Now().UnixSeconds());
    const auto address = addressOf(host, "/api/api-keys/provision-kovo", {{"ts", now}});
    const auto signature = TRY(identity::Sign(ctx, fmt::format("POST,{}?ts={}", address.Path, now)),
                               "sign provision request (is this device signed in?)");
    const auto given =
        TRY(send(ctx, {.Method = "POST",
                       .Url = address.Text(),
                       .Headers = {{"Authorization", signature}, {"Content-Type", "application/json"}},
                       .Body = json::Write(keyRequest{.WorkspaceID = selection})}));
    if (given.Status != 200 && given.Status != 201)
        return base::Error(fmt::format("provision answered {}", given.Status));

    auto key = TRY(json::Read<keyState>(given.Body));
    if (key.Key.empty()) return base::Error("the Kovo key was provisioned concurrently; retry the sync");
    if (key.WorkspaceID.empty()) key.WorkspaceID = selection;
    key.Selection = selection;
    TRY(KeyFile.Write(json::Write(key)), "store the Kovo key");
    return key;
}

base::Result<answer> get(base::Context& ctx, const net::Url& address, const keyState& key) {
    return send(ctx, {.Url = address.Text(), .Headers = {{"Authorization", "Bearer " + key.Key}}});
}

base::Result<listPage> fetchList(base::Context& ctx, const net::Url& host, const keyState& key, int page) {
    const auto address =
        addressOf(host, "/api/skills", {{"page", std::to_string(page)}, {"per_page", std::to_string(perPage)}});
    const auto given = TRY(get(ctx, address, key));
    if (given.Status == 401 || given.Status == 403) return errKeyRefused;
    if (given.Status != 200) return base::Error(fmt::format("skills list answered {}", given.Status));
    return json::Read<listPage>(given.Body);
}

base::Result<Skill> fetchDetail(base::Context& ctx, const net::Url& host, const keyState& key,
                                std::string_view id) {
    const auto given = TRY(get(ctx, addressOf(host, "/api/skills/" + net::EscapePath(id)), key));
    if (given.Status != 200) return base::Error(fmt::format("skill detail answered {}", given.Status));
    return json::Read<Skill>(given.Body);
}

base::Result<std::vector<Skill>> fetchAll(base::Context& ctx, const net::Url& host, const keyState& key) {
    std::vector<Skill> skills;
    for (int number = 1;; number++) {
        const auto page = TRY(fetchList(ctx, host, key, number));
        for (const auto& each : page.Skills) {
            skills.push_back(TRY(fetchDetail(ctx, host, key, each.ID)));
            if (skills.size() == mostSkills) return skills;
        }
        if (page.Skills.empty() || std::ssize(skills) >= page.Total) return skills;
    }
}

}  // namespace

base::Result<std::vector<Skill>> SyncOnce(base::Context& ctx, const std::string& selection) {
    const auto host = TRY(net::Url::Parse(config::AccountHost()));
    auto key = json::Read<keyState>(KeyFile.Read().value_or("")).value_or(keyState());
    if (text::Trim(key.Key).empty() || key.Selection != selection) key = TRY(provision(ctx, host, selection));

    auto skills = fetchAll(ctx, host, key);
    if (skills || !skills.error().Is(errKeyRefused)) return skills;
    return fetchAll(ctx, host, TRY(provision(ctx, host, selection)));
}

}  // namespace cloudskills
