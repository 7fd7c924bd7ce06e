// Which version this is, and which systems it names.
#pragma once
#include <string>
#include <string_view>

namespace config {

// What requests and answers name as the program's version: "0.0.0", a development build, until the program
// says otherwise. It does so first of all, before other threads read it.
const std::string& Version();
void SetVersion(std::string version);

// The version this tree is built as; `main` gives it to SetVersion.
std::string_view BuildVersion();

// The system that is shipped: named to the release feed and in usage reports, wherever this runs.
inline constexpr std::string_view ShippedSystem = "darwin";
inline constexpr std::string_view ShippedProcessor = "amd64";

// The system that this program really runs on: for the user agent and for the model, which writes commands
// for it.
#if defined(__APPLE__)
inline constexpr std::string_view RunningSystem = "darwin";
#else
inline constexpr std::string_view RunningSystem = "linux";
#endif
#if defined(__aarch64__)
inline constexpr std::string_view RunningProcessor = "arm64";
#else
inline constexpr std::string_view RunningProcessor = "amd64";
#endif

// What the programs are built with, for the user agents.
inline constexpr std::string_view Runtime = "C++/23";

}  // namespace config
