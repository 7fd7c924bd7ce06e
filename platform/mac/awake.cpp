/*
 * caffeinate keeps display, disk and system awake until cat ends.
 */
#include "platform/awake.h"

namespace platform {

std::vector<std::string> KeepAwakeCommand(std::string_view) { return {"caffeinate", "-dims", "cat"}; }

}  // namespace platform
