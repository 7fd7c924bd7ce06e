// The page's own preferences. It keeps them in its local storage, which a new port leaves empty, and here.
#pragma once
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "desktop/ui/http/call.h"

namespace ui {

using UIStateValues = std::map<std::string, std::string>;
using UIStateChanges = std::map<std::string, std::optional<std::string>>;  // none: the key is removed

struct UIStateResponse {
    UIStateValues Values;
};
constexpr auto JsonFields(const UIStateResponse&) {
    return json::Fields{json::Field("values", &UIStateResponse::Values)};
}

struct UIStateRequest {
    std::optional<UIStateChanges> Set;
};
constexpr auto JsonFields(const UIStateRequest&) {
    return json::Fields{json::Field("set", &UIStateRequest::Set)};
}

// Reads its file once, on first use. Safe to use from several threads.
class UIState {
public:
    explicit UIState(std::string path) : path(std::move(path)) {}

    base::Result<> GetUIState(Call& call);
    base::Result<> PutUIState(Call& call);

private:
    UIStateValues& loadLocked();
    base::Result<> apply(const UIStateChanges& changes);  // all or none

    const std::string path;

    // Guarded by mu.
    std::mutex mu;
    std::optional<UIStateValues> values;
};

}  // namespace ui
