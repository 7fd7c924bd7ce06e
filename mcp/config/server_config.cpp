#include "mcp/config/server_config.h"

#include <fmt/format.h>

#include "base/text.h"
#include "mcp/wire/endpoint.h"

namespace mcp {

std::string_view String(Scope scope) {
    constexpr std::string_view names[] = {"account", "user", "project", "local", "enterprise"};
    return names[std::to_underlying(scope)];
}

std::string_view ServerConfig::Kind() const {
    if (!Type.empty()) return Type;
    return URL.empty() ? KindStdio : KindHTTP;
}

base::Result<> ServerConfig::Validate() const {
    auto fault = [&](std::string_view what) {
        return base::Error(fmt::format("mcp server {} {}", text::Quote(Name), what));
    };
    const auto kind = Kind();
    if (kind == KindStdio) {
        if (text::Trim(Command).empty()) return fault("is stdio but has no command");
        return {};
    }
    if (kind != KindHTTP && kind != KindSSE) return fault("has unknown type " + text::Quote(Type));
    if (text::Trim(URL).empty()) return fault(fmt::format("is {} but has no url", kind));
    TRY(ValidateEndpoint(URL));
    return {};
}

std::string ServerConfig::Record() const {
    auto spelled = *this;
    spelled.Type = Kind();
    return json::Write(spelled);
}

}  // namespace mcp
