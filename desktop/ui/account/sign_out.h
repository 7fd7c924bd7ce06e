// Signing out: nothing of the account goes on running, and nothing of it is left for the next person.
#pragma once
#include "desktop/ui/runs/stops.h"
#include "desktop/ui/settings/settings.h"

namespace ui {

struct SignOutResponse {
    std::string Error;
    bool SignedOut = false;
    std::size_t StoppedTasks = 0;  // they stay stopped when signing out fails
};
constexpr auto JsonFields(const SignOutResponse&) {
    return json::Fields{
        json::Field("error", &SignOutResponse::Error, json::WhenSet),
        json::Field("signedOut", &SignOutResponse::SignedOut, json::WhenSet),
        json::Field("stoppedTasks", &SignOutResponse::StoppedTasks),
    };
}

struct SignOut {
    store::Store& Store;
    ui::Settings& Settings;
    RunStops& Stops;
    std::function<base::Result<>()> ForgetCloudSkills, ForgetAccountServers;

    base::Result<> SignoutRoute(Call& call) const;
};

}  // namespace ui
