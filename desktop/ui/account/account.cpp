#include "desktop/ui/account/account.h"

#include <fmt/format.h>

#include "base/log.h"
#include "config/website.h"

namespace ui {
namespace {

struct wallet {
    std::int64_t EffectiveBalanceCents = 0;
    std::string BalanceDollars;
    std::string Currency;
};
constexpr auto JsonFields(const wallet&) {
    return json::Fields{
        json::Field("effective_balance_cents", &wallet::EffectiveBalanceCents),
        json::Field("balance_dollars", &wallet::BalanceDollars),
        json::Field("currency", &wallet::Currency),
    };
}

}  // namespace

base::Result<sdk::UserResponse> Account::UserData(base::Context& ctx) {
    const auto answer = TRY(service.Send(ctx, {.Method = "POST", .Path = "/api/me"}));
    if (answer.Status != 200) return base::Error(fmt::format("unexpected status code: {}", answer.Status));
    auto user = TRY(json::Read<sdk::UserResponse>(answer.Body), "failed to parse user response");
    user.AvatarURL = config::Website() + '/' + user.AvatarURL;
    if (const auto cached = store.SetUser({user.Name, user.Email, user.Plan}); !cached)
        base::log::Warn("failed to cache user data", {{"error", cached.error()}});
    return user;
}

base::Result<> Account::GetWallet(Call& call) {
    const auto answer = TRY(service.Send(call.Ctx, {.Path = "/api/wenlo/wallet"}));
    if (answer.SignedOut()) return call.Answer(WalletResponse{});
    if (answer.Status != 200) return answer.Unexpected();
    const auto held = TRY(json::Read<wallet>(answer.Body), "failed to parse wallet");
    return call.Answer(WalletResponse{true, held.EffectiveBalanceCents, held.BalanceDollars, held.Currency});
}

base::Result<> Account::GetCloudUsageModels(Call& call) {
    return service.ProxySignedIn(call, "/api/wenlo/usage/models", ForwardedQuery(call, {"window"}));
}

}  // namespace ui
