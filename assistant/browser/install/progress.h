// How far our own build of the browser is.
#pragma once
#include <cstdint>
#include <string>

#include "base/json/json.h"

namespace browser {

struct EngineState {
    std::string State = "missing";  // or "downloading", "unpacking", "installed", "failed"
    std::string Version;
    std::int64_t Received = 0, Total = 0;
    std::string Error;
};
constexpr auto JsonFields(const EngineState&) {
    return json::Fields{
        json::Field("state", &EngineState::State),       json::Field("version", &EngineState::Version),
        json::Field("received", &EngineState::Received), json::Field("total", &EngineState::Total),
        json::Field("error", &EngineState::Error),
    };
}

}  // namespace browser
