#include "mcp/manager.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "base/threads.h"
#include "mcp/config/manifest.h"
#include "mcp/wire/client.h"

namespace mcp {
namespace {

constexpr std::chrono::seconds timeToRefresh{60};

template <typename Item, typename Work>
void sideBySide(const std::vector<Item>& items, Work work) {
    base::Threads threads;
    for (const auto& item : items)
        if (!threads.Start([&] { work(item); })) work(item);
}

// Each may take its time to end.
void closeAll(const std::vector<ServerRecord>& servers) {
    sideBySide(servers, [](const ServerRecord& server) {
        if (server->Client) server->Client->Close();
    });
}

// The record of a server that must not be started; none when it may be.
std::optional<Server> heldBack(base::Context& ctx, ManifestSource& manifest, const ServerConfig& config) {
    if (config.Disabled) return Server{config, State::Disabled};
    if (config.Waiting) return Server{config, State::NeedsApproval};
    const auto reason = manifest.Current(ctx).BlockedReason(config);
    if (!reason.empty()) return Server{config, State::Failed, base::Error(reason)};
    return std::nullopt;
}

bool sameConnection(ServerConfig one, const ServerConfig& other) {
    one.Advertise = other.Advertise;
    return one == other;
}

std::string errorText(const Server& server) { return server.Err ? server.Err->Text() : ""; }

template <typename Item>
auto gather(base::Context& ctx, const std::vector<ServerRecord>& servers,
            base::Result<std::vector<Item>> (Client::*list)(base::Context&), std::string_view failure) {
    std::map<std::string, std::vector<Item>> all;
    for (const auto& server : servers) {
        auto items = (*server->Client.*list)(ctx);
        if (!items)
            base::log::Debug(failure, {{"server", server->Config.Name}, {"error", items.error()}});
        else if (!items->empty())
            all[server->Config.Name] = *std::move(items);
    }
    return all;
}

}  // namespace

std::string_view String(State state) {
    constexpr std::string_view names[] = {"connected", "failed", "disabled", "needs-approval"};
    return names[std::to_underlying(state)];
}

bool Manager::Reconcile(base::Context& ctx, const std::vector<ServerConfig>& configured) {
    auto held = reconciling.Take(life);  // or an older wish could be the last to be fulfilled
    if (!held || life.Cancelled()) return false;
    bool changed = dropAllBut(configured), tried = false;
    std::size_t awaited = 0;
    const auto done = std::make_shared<base::Queue<bool>>(configured.size());
    for (const auto& config : configured) {
        const auto known = Find(config.Name);
        const bool same = known && sameConnection(known->Config, config);
        if (auto record = heldBack(ctx, manifest, config)) {
            forgetAttempts([&](const auto& name) { return name == config.Name; });
            if (same && known->State == record->State) continue;
            replace(*std::move(record));
            changed = true;
        } else if (!same || known->State != State::Connected || known->Client->HasEnded()) {
            // One that does not even answer would hold up each message in vain.
            const bool isMute = same && known->Err && known->Err->Is(base::ErrDeadline);
            const bool started = start(config, isMute ? nullptr : done);
            tried |= started;
            awaited += started && !isMute;
        } else if (known->Config != config) {
            changed |= update(config.Name, *known->Client, [&](Server& server) { server.Config = config; });
        }
    }
    held->reset();
    if (changed) announceChange();
    while (awaited > 0 && done->Pop(ctx)) awaited--;
    return changed || tried;
}

void Manager::ConnectAgain(base::Context& ctx, const ServerConfig& config) {
    const auto done = std::make_shared<base::Queue<bool>>(1);
    if (start(config, done)) (void)done->Pop(ctx);
}

// False when that very attempt goes on already.
bool Manager::start(const ServerConfig& config, const std::shared_ptr<base::Queue<bool>>& done) {
    {
        std::lock_guard lock(mutex);
        const auto [current, isNew] = attempts.try_emplace(config.Name, config);
        if (!isNew && current->second == config) return false;
        current->second = config;
    }
    const auto work = [this, config, done] {
        attempt(config);
        if (done) done->TryPush(true);
    };
    if (!connecting.Start(work)) work();
    return true;
}

void Manager::attempt(const ServerConfig& config) {
    auto server = connectOne(config);
    {
        std::lock_guard lock(mutex);
        const auto wanted = attempts.find(config.Name);
        if (wanted == attempts.end() || wanted->second != config)
            return;  // not any more: it ends with its client
        attempts.erase(wanted);
    }
    const auto before = Find(config.Name);
    const bool changed = !before || before->State != server.State || before->Tools != server.Tools ||
                         errorText(*before) != errorText(server);
    replace(std::move(server));
    if (changed) announceChange();
}

// Those that go on come to nothing.
void Manager::forgetAttempts(const std::function<bool(const std::string& name)>& matches) {
    std::lock_guard lock(mutex);
    std::erase_if(attempts, [&](const auto& attempt) { return matches(attempt.first); });
}

bool Manager::dropAllBut(const std::vector<ServerConfig>& configured) {
    const auto isOver = [&](const auto& name) {
        return std::ranges::count(configured, name, &ServerConfig::Name) == 0;
    };
    forgetAttempts(isOver);
    std::vector<ServerRecord> dropped;
    for (const auto& server : Servers()) {
        if (!isOver(server->Config.Name)) continue;
        dropped.push_back(server);
        std::lock_guard lock(mutex);
        servers.erase(server->Config.Name);
    }
    closeAll(dropped);
    return !dropped.empty();
}

void Manager::replace(Server server) {
    const auto record = std::make_shared<const Server>(std::move(server));
    ServerRecord old;
    {
        std::lock_guard lock(mutex);
        old = std::exchange(servers[record->Config.Name], record);
    }
    if (old && old->Client) old->Client->Close();
    if (!record->Client) return;
    // Only now: a refresh needs the record.
    record->Client->OnToolsChanged(
        [this, &client = *record->Client](base::Context& ctx) { refreshTools(ctx, client); });
    if (life.Cancelled()) record->Client->Close();  // Close may have looked before it was there
}

// False when the server has gone on to another connection.
bool Manager::update(const std::string& name, const Client& client,
                     const std::function<void(Server&)>& change) {
    std::lock_guard lock(mutex);
    const auto found = servers.find(name);
    if (found == servers.end() || found->second->Client.get() != &client) return false;
    auto changed = *found->second;
    change(changed);
    found->second = std::make_shared<const Server>(std::move(changed));
    return true;
}

void Manager::refreshTools(base::Context& ctx, Client& client) {
    base::Context limited(ctx, timeToRefresh);
    auto tools = client.ListTools(limited);
    if (!tools)
        return base::log::Debug("mcp tool refresh failed",
                                {{"server", client.Name()}, {"error", tools.error()}});
    if (update(client.Name(), client, [&](Server& server) { server.Tools = *std::move(tools); }))
        announceChange();
}

void Manager::OnToolsChanged(std::function<void()> changed) {
    std::lock_guard lock(mutex);
    toolsChanged = std::move(changed);
}

void Manager::announceChange() const {
    std::unique_lock lock(mutex);
    const auto changed = toolsChanged;
    lock.unlock();
    if (changed) changed();
}

void Manager::Close() {
    life.Cancel(base::Error("mcp: the session has ended"));
    closeAll(Servers());
    connecting.Join();
}

std::vector<ServerRecord> Manager::Servers() const {
    std::vector<ServerRecord> all;
    std::lock_guard lock(mutex);
    for (const auto& [name, server] : servers) all.push_back(server);
    return all;
}

std::vector<ServerRecord> Manager::Connected() const {
    auto all = Servers();
    std::erase_if(all, [](const ServerRecord& server) { return server->State != State::Connected; });
    return all;
}

std::vector<std::string> Manager::Starting() const {
    std::vector<std::string> names;
    std::lock_guard lock(mutex);
    for (const auto& [name, config] : attempts)
        if (!servers.contains(name)) names.push_back(name);
    return names;
}

ServerRecord Manager::Find(const std::string& name) const {
    std::lock_guard lock(mutex);
    const auto found = servers.find(name);
    return found == servers.end() ? nullptr : found->second;
}

std::string Manager::Summary() const {
    std::map<State, int> counts;
    std::size_t tools = 0;
    for (const auto& server : Servers()) {
        counts[server->State]++;
        tools += server->Tools.size();
    }
    auto summary = fmt::format("{} server(s) connected, {} tool(s)", counts[State::Connected], tools);
    constexpr std::pair<State, std::string_view> others[] = {{State::Failed, "unavailable"},
                                                             {State::NeedsApproval, "awaiting approval"},
                                                             {State::Disabled, "disabled"}};
    for (const auto& [state, words] : others)
        if (counts[state] > 0) summary += fmt::format(", {} {}", counts[state], words);
    return summary;
}

std::map<std::string, std::vector<Resource>> Manager::Resources(base::Context& ctx) const {
    return gather(ctx, Connected(), &Client::ListResources, "mcp resource listing failed");
}

std::map<std::string, std::vector<Prompt>> Manager::Prompts(base::Context& ctx) const {
    return gather(ctx, Connected(), &Client::ListPrompts, "mcp prompt listing failed");
}

std::map<std::string, std::string> Manager::Instructions() const {
    std::map<std::string, std::string> all;
    for (const auto& server : Connected())
        if (auto text = server->Client->Instructions(); !text.empty())
            all[server->Config.Name] = std::move(text);
    return all;
}

}  // namespace mcp
