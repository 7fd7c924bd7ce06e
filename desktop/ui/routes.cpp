// All that the page can ask for. The guards are explained in http/route.h.
#include "desktop/ui/rooms.h"
#include "desktop/ui/runs/step_media.h"

namespace ui {
namespace {

template <typename Room, typename Method>
Handler to(Room& room, Method method) {
    return std::bind_front(method, &room);
}

}  // namespace

std::vector<Route> Routes(Rooms& rooms) {
    using enum Guard;
    // clang-format off
    return {
        // Runs.
        {"GET",     "/api/v1/agent",                       Socket,  to(rooms.Agent, &AgentChat::HandleAgentChat)},
        {"GET",     "/api/v1/agent/media/{name}",          Window,  AgentStepMedia},
        {"POST",    "/api/v1/agent/stop-run",              Window,  to(rooms.Stops, &RunStops::StopRun)},

        // Everything else.
        {"OPTIONS", "/",                                   Window,  [](Call& call) { return call.AnswerEmpty(200); }},
        {"GET",     "/",                                   None,    to(rooms.Page, &Page::Serve)},
        {"PUT",     "/",                                   None,    to(rooms.Page, &Page::Serve)},
        {"POST",    "/",                                   None,    to(rooms.Page, &Page::Serve)},
        {"PATCH",   "/",                                   None,    to(rooms.Page, &Page::Serve)},
        {"DELETE",  "/",                                   None,    to(rooms.Page, &Page::Serve)},
    };
    // clang-format on
}

}  // namespace ui
