#include "mcp/config/server_config.h"

#include <fmt/format.h>

#include "base/text.h"
#include "mcp/wire/endpoint.h"

namespace mcp {
namespace {

struct plainText {
    std::string Text;
};
bool ReadJson(json::Reader& in, plainText& out) {
    const auto kind = in.Next();
    if (kind != json::Kind::Number && kind != json::Kind::Bool) return in.Null() || in.Read(out.Text);
    json::Raw written;
    const bool read = in.Read(written);
    out.Text = written.Text;
    return read;
}

struct handwrittenServer {
    std::vector<plainText> Args;
    std::map<std::string, plainText> Env, Headers;
    ServerConfig Config;
    json::Unlisted Others;
};
constexpr auto JsonFields(const handwrittenServer&) {
    return json::Fields{
        json::Field("args", &handwrittenServer::Args),
        json::Field("env", &handwrittenServer::Env),
        json::Field("headers", &handwrittenServer::Headers),
        json::Embed(&handwrittenServer::Config),
        json::Rest(&handwrittenServer::Others),
    };
}

}  // namespace

bool ReadJson(json::Reader& in, StoredServer& out) {
    handwrittenServer written;
    if (!json::ReadFields(in, written)) return false;
    out = {std::move(written.Config), std::move(written.Others)};
    for (auto& value : written.Args) out.Config.Args.push_back(std::move(value.Text));
    for (auto& [name, value] : written.Env) out.Config.Env[name] = std::move(value.Text);
    for (auto& [name, value] : written.Headers) out.Config.Headers[name] = std::move(value.Text);
    // Other programs' words for it.
    if (out.Config.Type == "streamable-http" || out.Config.Type == "streamableHttp") out.Config.Type = KindHTTP;
    return true;
}

bool ReadJson(json::Reader& in, ServerConfig& out) {
    StoredServer stored;
    if (in.Null()) return true;
    if (!ReadJson(in, stored)) return false;
    out = std::move(stored.Config);
    return true;
}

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
