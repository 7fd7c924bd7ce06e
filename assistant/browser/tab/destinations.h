// What a text typed into an address bar may mean.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace browser {

struct Destination {
    std::string Kind;  // "web", "local", "file", "folder", "search" or "page"
    std::string URL, Label, Detail{};
};
constexpr auto JsonFields(const Destination&) {
    return json::Fields{
        json::Field("kind", &Destination::Kind),
        json::Field("url", &Destination::URL),
        json::Field("label", &Destination::Label),
        json::Field("detail", &Destination::Detail),
    };
}

// Best first, never empty. A relative name is also looked for in `folders`.
std::vector<Destination> Destinations(std::string_view typed, const std::vector<std::string>& folders = {});

// None when there is nothing at the path. A leading "~" is the home folder.
std::optional<Destination> PathDestination(std::string_view path, std::string_view displayAddress = {});

std::optional<std::string> FilePath(std::string_view address);  // none unless it names a file of this machine

}  // namespace browser
