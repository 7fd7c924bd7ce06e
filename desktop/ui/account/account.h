// Who is signed in, what they have left and what they have used.
#pragma once
#include "desktop/store/store.h"
#include "desktop/ui/account/service.h"
#include "sdk/account.h"

namespace ui {

struct WalletResponse {
    bool SignedIn = false;
    std::int64_t BalanceCents = 0;
    std::string BalanceDollars;
    std::string Currency;
};
constexpr auto JsonFields(const WalletResponse&) {
    return json::Fields{
        json::Field("signedIn", &WalletResponse::SignedIn),
        json::Field("balanceCents", &WalletResponse::BalanceCents),
        json::Field("balanceDollars", &WalletResponse::BalanceDollars),
        json::Field("currency", &WalletResponse::Currency),
    };
}

// Safe to use from several threads.
class Account {
public:
    Account(const AccountService& service, store::Store& store) : service(service), store(store) {}

    // For the application's start: asks who is signed in, and remembers them in the store.
    base::Result<sdk::UserResponse> UserData(base::Context& ctx);

    base::Result<> GetWallet(Call& call);
    base::Result<> GetCloudUsageModels(Call& call);

private:
    const AccountService& service;
    store::Store& store;
};

}  // namespace ui
