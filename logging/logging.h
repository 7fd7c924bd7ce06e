// The engine's log: begin with Install.
#pragma once

namespace logging {

// From here on the whole process logs lines on standard error, each with its place in the source, at the
// level that KOVOWENLO_DEBUG asks for.
void Install();

}  // namespace logging
