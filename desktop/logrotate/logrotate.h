// The application's log files: beside app.log stand the two before it, app-1.log and app-2.log.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/descriptor.h"

namespace logrotate {

inline constexpr std::uint64_t SizeLimit = 5u << 20;

std::string LogPath(std::string_view name);  // in ~/.kovowenlo/logs

// For appending. Makes the folder and the file when they are missing.
base::Result<base::Descriptor> Open(const std::string& path);

enum class Way {
    Move,  // its writer has to open the log anew
    Copy,  // and empty it: for a log that another program goes on appending to
};

// Failures are logged and stop nobody.
void Rotate(const std::string& path, Way way = Way::Move);
bool RotateIfLarger(const std::string& path, std::uint64_t limit, Way way);  // whether it was larger

}  // namespace logrotate
