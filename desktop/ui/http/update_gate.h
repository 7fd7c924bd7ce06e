// While an update is required, the page may look, install the update and sign out, but start nothing.
#pragma once
#include <functional>
#include <optional>
#include <string>

#include "base/json/json.h"
#include "internal/wenloconfig/wenloconfig.h"
#include "net/server/server.h"

namespace ui {

// Asked anew each time. None: no update is required.
using UpdateCheck = std::function<std::optional<wenloconfig::Requirement>()>;

// The body of the answer 426.
struct UpdateRequiredResponse {
    std::string Error;
    std::string MinimumVersion;
    bool UpdateRequired = true;
};
constexpr auto JsonFields(const UpdateRequiredResponse&) {
    return json::Fields{
        json::Field("error", &UpdateRequiredResponse::Error),
        json::Field("minimumVersion", &UpdateRequiredResponse::MinimumVersion),
        json::Field("updateRequired", &UpdateRequiredResponse::UpdateRequired),
    };
}

// In both, an empty `required` requires nothing.
net::Handler UpdateGate(UpdateCheck required, net::Handler next);

// For runs that no request starts.
inline constexpr base::ErrorKind ErrUpdateRequired{"Kovo Wenlo must be updated before it can run tasks"};
base::Result<> CheckNoUpdateRequired(const UpdateCheck& required);

}  // namespace ui
