// The engine as the commands find it: running, or brought up by the desktop application.
#pragma once
#include "base/context.h"
#include "sdk/client.h"

namespace cli {

sdk::Client engineClient();

inline constexpr std::chrono::seconds engineLimit{5};  // for its first word: it is on this computer, mostly

// Makes sure that the engine answers. When nobody listens there and this program was installed by the desktop
// application, that is started hidden and waited for.
base::Result<> checkServerHeartbeat(base::Context& ctx);

// The error of a call to the engine, saying how to start it when it has gone away.
base::Error withStartHint(const base::Error& error);

inline constexpr base::ErrorKind errNoModels{"the cloud offers no models right now"};
// Why `listed` is empty: the engine's reason, an AuthorizationError for who is signed out, else errNoModels.
base::Error whyNoModels(base::Context& ctx, const sdk::ListResponse& listed);
// A model's description. When it is missing because there are none at all, the error says why.
base::Result<sdk::ShowResponse> describeModel(base::Context& ctx, const sdk::ShowRequest& request);

// Fails only for who is signed out: a cloud of one's own has no account service beside it.
base::Result<> checkSignedIn(base::Context& ctx);

// Tells the person to sign in when that is what the error means; then it needs no other report.
bool handleCloudAuthorizationError(const base::Error& error);

}  // namespace cli
