// The tool servers that are kept in the person's account, and so are there on each of their devices.
#pragma once
#include <mutex>

#include "desktop/ui/account/service.h"
#include "mcp/config/server_config.h"

namespace ui {

// Safe to use from several threads.
class AccountServers {
public:
    explicit AccountServers(const AccountService& service) : service(service) {}

    // Asks once a minute, for 5 s at most. Without an answer the last one holds, also that of an earlier start.
    std::vector<mcp::ServerConfig> Current(base::Context& ctx);
    base::Result<std::vector<mcp::ServerConfig>> Fetch(base::Context& ctx) const;  // as they are now

    base::Result<> Save(base::Context& ctx, const mcp::ServerConfig& server);
    base::Result<> Delete(base::Context& ctx, const std::string& name);
    base::Result<> Forget();  // on this device; they hold the account's passwords

private:
    base::Result<AccountAnswer> send(base::Context& ctx, std::string method, std::string_view name,
                                     std::string body = {}) const;
    void refresh();

    const AccountService& service;

    // Guarded by mutex, which is held while asking: who comes meanwhile wants the same answer.
    std::mutex mutex;
    std::optional<std::vector<mcp::ServerConfig>> servers;
    base::Context::Clock::time_point freshUntil;
};

}  // namespace ui
