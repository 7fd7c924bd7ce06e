// What a host gives for the screen tools to exist.
#pragma once
#include <functional>
#include <memory>

#include "assistant/screen/ports/permission.h"
#include "base/context.h"

namespace screen {
class Controller;
}

namespace tools {

struct ScreenCaptureOptions {
    bool VisionModel = false;  // without it, or without Control, there is no screen tool
    bool CloudModel = false;   // pictures leave this machine
    std::string ModelName{};
    // False: this session gives no pictures and takes no clicks and keys, as Wayland does. Programs can still
    // be read and pressed.
    bool Captures = true;
    std::function<void(const std::string& png)> OnShot{};
    std::shared_ptr<screen::Controller> Control{};
};

struct PermissionAnswer {
    std::string Outcome{};  // "granted", "declined", "needs-restart"; any other word: not granted yet
    bool Answered = false;  // they declined by writing in the chat
    std::string Waited{};   // "a minute"; may be empty
};

// The chat's way to the person, for request_permission.
class PermissionAsker {
public:
    virtual ~PermissionAsker() = default;
    virtual base::Result<PermissionAnswer> AskPermission(base::Context& ctx, const std::string& id,
                                                         const std::string& reason) = 0;
    virtual std::vector<screen::Access> Permissions(base::Context& ctx) = 0;
};

}  // namespace tools
