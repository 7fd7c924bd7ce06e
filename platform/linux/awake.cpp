/*
 * systemd-inhibit holds its lock while cat runs, and cat runs until its input ends.
 */
#include "platform/awake.h"

namespace platform {

std::vector<std::string> KeepAwakeCommand(std::string_view reason) {
    return {"systemd-inhibit", "--what=idle:sleep", "--who=Kovo Wenlo", "--why=" + std::string(reason), "cat"};
}

}  // namespace platform
