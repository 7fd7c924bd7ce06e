// The endpoints for the account that this device is signed in to.
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/services.h"
#include "identity/identity.h"
#include "identity/workspace.h"
#include "internal/cloudgate/cloudgate.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/signin.h"
#include "orchestrator/server.h"
#include "sdk/client.h"
#include "telemetry/reporter.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;

constexpr auto disconnectLimit = 10s, whoamiLimit = 5s;

std::string accountDisplayName(const sdk::UserResponse& user) {
    auto name = text::Trim(user.Name);
    if (!name.empty()) return std::string(name);
    auto both = std::string(text::Trim(user.FirstName)) + " " + std::string(text::Trim(user.LastName));
    if (auto full = text::Trim(both); !full.empty()) return std::string(full);
    auto email = text::Trim(user.Email);
    if (auto parts = text::Cut(email, "@"); parts && !parts->first.empty()) return std::string(parts->first);
    return email.empty() ? "Orvanta account" : std::string(email);
}

// Who is always signed in where there is no account. The id is the same everywhere: it never leaves the
// machine.
sdk::UserResponse localUser() {
    return {.ID = {"00000000-0000-4000-8000-000000000001"},
            .Name = "Local user",
            .Plan = "local",
            .Telemetry = telemetry::NoReporting};
}

void answerSignIn(net::ResponseWriter& writer) {
    auto address = signinURL();
    if (address)
        return answerJson(writer, 401, json::Value{{"error", "unauthorized"}, {"signin_url", *address}});
    base::log::Error("no sign-in address", {{"error", address.error()}});
    answerError(writer, 500, "error getting authorization details");
}

// The account service forgets the key, if it can be reached; the key is replaced in any case.
void disconnect(base::Context& parent) {
    auto key = identity::GetPublicKey();
    auto account = net::Url::Parse(config::AccountHost());
    if (!key || !account) return;
    base::Context ctx(parent, disconnectLimit);
    auto gone = sdk::Client{.Base = *account}.Disconnect(ctx, base::ToBase64(*key, base::Base64::Url));
    if (!gone)
        base::log::Info("sign out: the platform did not forget this device's key; it is replaced here instead",
                        {{"error", gone.error()}});
}

}  // namespace

void Server::StatusEndpoint(net::Request&, net::ResponseWriter& writer) {
    auto gate = cloudgate::Status();
    answerJson(writer, 200,
               sdk::StatusResponse{{.Disabled = gate.Blocked, .Source = std::string(gate.Source)}});
}

void Server::WhoamiEndpoint(net::Request& request, net::ResponseWriter& writer) {
    if (config::NoAccount()) return answerJson(writer, 200, localUser());
    auto account = net::Url::Parse(config::AccountHost());
    if (!account) {
        base::log::Error("the account service's address is no address", {{"error", account.error()}});
        return answerError(writer, 500, "URL parse error");
    }
    base::Context ctx(request.Ctx, whoamiLimit);
    auto user = sdk::Client{.Base = *account}.Whoami(ctx);
    if (!user && user.error().As<sdk::AuthorizationError>()) return answerSignIn(writer);
    if (!user) {
        base::log::Error("account unavailable", {{"error", user.error()}});
        return answerError(writer, 503, "account unavailable");
    }
    bool hasID = user->ID != sdk::Uuid();
    if (hasID) UsageReporter.SetUser(user->ID.Text);
    UsageReporter.SetPolicy(user->Telemetry);
    if (!hasID && text::Trim(user->Email).empty()) return answerSignIn(writer);
    user->Name = accountDisplayName(*user);
    if (text::Trim(user->Plan).empty()) {
        base::log::Debug("account plan was not set; defaulting to free");
        user->Plan = "free";
    }
    answerJson(writer, 200, *user);
}

void Server::SignoutEndpoint(net::Request& request, net::ResponseWriter& writer) {
    if (!config::NoAccount()) disconnect(request.Ctx);
    if (auto replaced = identity::ReplaceKey(); !replaced) {
        base::log::Error("sign out: replacing the device key failed", {{"error", replaced.error()}});
        return answerError(writer, 500, "couldn't sign out: " + replaced.error().Text());
    }
    identity::SetCloudWorkspaceID("");
    UsageReporter.SetUser("");
    base::log::Info("signed out: this device's key was replaced");
    answerText(writer, 200, "null");
}

}  // namespace orchestrator
