// The environment variables that people may set, described with their present values, and the log level.
#pragma once
#include <map>
#include <string>
#include <variant>

#include "net/url.h"

namespace config {

// By KOVOWENLO_DEBUG. Smaller than base::log::LevelDebug is possible.
int LogLevel();

struct EnvVar {
    std::string Name;
    std::variant<bool, int, net::Url, std::string> Value;  // int: the log level
    std::string Description;
};
std::map<std::string, EnvVar> AsMap();
// The values as text, for people and logs: without the passwords of proxies.
std::map<std::string, std::string> Values();

}  // namespace config
