#include "orchestrator/request_log.h"

#include <fmt/format.h>

#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "config/environment.h"
#include "config/gateway_token.h"
#include "config/home.h"

namespace orchestrator {
namespace {

// "/api/chat" → "api_chat"
std::string sanitizeRouteForFilename(std::string_view route) {
    if (route.starts_with('/')) route.remove_prefix(1);
    if (route.empty()) return "root";
    std::string name(route);
    for (auto& c : name)
        if (!(c >= 'a' && c <= 'z') && !(c >= 'A' && c <= 'Z') && !(c >= '0' && c <= '9')) c = '_';
    return name;
}

// "20260102T150405.123456789Z"
std::string stampOf(const base::Time& now) {
    auto nanos = now - base::Time::Unix(now.UnixSeconds());
    return fmt::format("{}.{:09}Z", now.Utc().Format("%Y%m%dT%H%M%S"), nanos.count());
}

}  // namespace

void inferenceRequestLogger::Log(std::string_view route, std::string_view method, std::string_view contentType,
                                 std::string_view body) {
    auto stem =
        fmt::format("{}-{:06}_{}", stampOf(base::Time::Now()), ++counter, sanitizeRouteForFilename(route));
    auto bodyName = stem + "_body.json";
    auto bodyPath = files::Join(Dir, bodyName), scriptPath = files::Join(Dir, stem + "_request.sh");
    if (auto written = files::Write(bodyPath, body, 0600); !written) {
        base::log::Warn("failed to write debug request body", {{"route", route}, {"error", written.error()}});
        return;
    }
    // The token is looked up when the script runs: a file that people send around must not hold it.
    auto script = fmt::format(
        "#!/bin/sh\n"
        "SCRIPT_DIR=\"$(CDPATH= cd -- \"$(dirname -- \"$0\")\" && pwd)\"\n"
        "curl --request {} --url {} --header {} "
        "--header \"{}: ${{KOVOWENLO_GATEWAY_TOKEN:-$(cat ~/{}/{} 2>/dev/null)}}\" "
        "--data-binary @\"${{SCRIPT_DIR}}/{}\"\n",
        text::ShellQuote(method), text::ShellQuote(engine + std::string(route)),
        text::ShellQuote(
            fmt::format("Content-Type: {}", contentType.empty() ? "application/json" : contentType)),
        config::GatewayTokenHeader, config::FolderName, config::GatewayTokenFile.Name, bodyName);
    if (auto written = files::Write(scriptPath, script, 0600); !written)
        base::log::Warn("failed to write debug request replay command",
                        {{"route", route}, {"error", written.error()}});
    base::log::Info(fmt::format("logged to {}, replay using curl with `sh {}`", bodyPath, scriptPath));
}

base::Result<std::unique_ptr<inferenceRequestLogger>> initRequestLogging(const std::string& address) {
    if (!config::DebugLogRequests()) return nullptr;
    auto dir =
        TRY(files::MakeTemporaryFolder("kovowenlo-request-logs-*"), "enable KOVOWENLO_DEBUG_LOG_REQUESTS");
    base::log::Info(
        fmt::format("request debug logging enabled; inference request logs will be stored in {} and "
                    "include request bodies and replay curl commands",
                    dir));
    return std::make_unique<inferenceRequestLogger>(dir, "http://" + address);
}

net::Layer withInferenceRequestLogging(inferenceRequestLogger& logger, std::string route) {
    return [&logger, route](net::Handler next) -> net::Handler {
        return [&logger, route, next](net::Request& request, net::ResponseWriter& writer) {
            auto method = request.Method;
            auto contentType = std::string(request.Headers.Get("Content-Type"));
            auto body = request.Body;  // the endpoint may take it
            next(request, writer);
            logger.Log(route, method, contentType, body);
        };
    };
}

}  // namespace orchestrator
