// Where this computer is, to about a hundred metres, from the system's location service.
#pragma once
#include "base/context.h"

namespace location {

// Each is a sentence for the person.
inline constexpr base::ErrorKind ErrNoAnswer{"no answer from Location Services in time; try again"};
inline constexpr base::ErrorKind ErrNotFound{"where this computer is could not be found; try again"};
#ifdef __APPLE__
inline constexpr base::ErrorKind ErrOff{
    "turn on Location Services for Kovo Wenlo in System Settings → Privacy & Security → Location Services, "
    "then allow again"};
#else
inline constexpr base::ErrorKind ErrOff{
    "turn on Location Services (GeoClue) for Kovo Wenlo in your desktop's privacy settings, then allow again"};
#endif

struct Fix {
    double Latitude = 0, Longitude = 0;
    double Accuracy = 0;  // metres
};

// The system may ask the person first. Waits until the Context's deadline, or 15 s when it has none. Not on the
// main thread.
base::Result<Fix> Current(base::Context& ctx);

base::Result<Fix> locate(base::Context& ctx);  // linux/ and mac/: one attempt

}  // namespace location
