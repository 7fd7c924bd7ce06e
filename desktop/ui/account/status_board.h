// How the cloud's models are doing, and what its catalogue says about each.
#pragma once
#include <map>
#include <mutex>

#include "desktop/ui/account/service.h"

namespace ui {

// Asks the service for each page once a minute at most. Safe to use from several threads.
class StatusBoard {
public:
    explicit StatusBoard(const AccountService& service, std::function<base::Time()> now = base::Time::Now)
        : service(service), now(std::move(now)) {}

    base::Result<> GetServerlessStatusBoard(Call& call);
    base::Result<> GetServerlessCatalogDetail(Call& call);

private:
    struct entry {
        AccountAnswer Answer;
        base::Time At;
    };
    base::Result<AccountAnswer> fetch(base::Context& ctx, const std::string& path);

    const AccountService& service;
    const std::function<base::Time()> now;

    // Guarded by mutex.
    std::mutex mutex;
    std::map<std::string, entry> cache;  // by path
};

}  // namespace ui
