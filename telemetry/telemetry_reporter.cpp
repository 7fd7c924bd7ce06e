#include "telemetry/telemetry_reporter.h"

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"
#include "config/services.h"
#include "config/version.h"
#include "sdk/client.h"
#include "telemetry/machine.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t reportsPerRequest = 256, eventsPerRequest = 512;
constexpr auto callLimit = 1min;  // a service that takes a call and says nothing must not end all reporting
constexpr auto lastReportLimit = 5s;

std::string besides(const usageStore& usage, std::string_view name) {
    return usage.path.empty() ? "" : files::Join(files::Folder(usage.path), name);
}

bool optedOut(const char* variable) {
    auto value = text::Lower(text::Trim(std::getenv(variable) ? std::getenv(variable) : ""));
    return !value.empty() && value != "0" && value != "false";
}

bool doNotTrack() { return optedOut("DO_NOT_TRACK") || optedOut("KOVOWENLO_DISABLE_TELEMETRY"); }

// What the person's own settings say.
bool telemetryEnabled() { return !doNotTrack() && config::Telemetry(true); }

base::Result<sdk::Client> accountService() {
    return sdk::Client{.Base = TRY(net::Url::Parse(config::AccountHost()), "parse account host")};
}

base::Result<std::optional<sdk::TelemetryPolicy>> fetchPolicyFromCloud(base::Context& parent) {
    base::Context ctx(parent, callLimit);
    return TRY(TRY(accountService()).Whoami(ctx)).Telemetry;
}

base::Result<sdk::WenloTelemetryResponse> sendTelemetryToCloud(base::Context& parent,
                                                               const sdk::WenloTelemetryRequest& request) {
    base::Context ctx(parent, callLimit);
    auto answer = TRY(TRY(accountService()).SendWenloTelemetryExperimental(ctx, request));
    base::log::Debug("telemetry reported", {{"accepted", answer.Accepted}, {"disabled", answer.Disabled}});
    return answer;
}

base::Result<sdk::WenloRequestEventsResponse> sendRequestEventsToCloud(
    base::Context& parent, const sdk::WenloRequestEventsRequest& request) {
    base::Context ctx(parent, callLimit);
    auto answer = TRY(TRY(accountService()).SendWenloRequestEventsExperimental(ctx, request));
    base::log::Debug("request events reported", {{"accepted", answer.Accepted}, {"disabled", answer.Disabled}});
    return answer;
}

struct pendingReport {
    std::string Key;
    telemetryCounts Totals;  // reported, once this is accepted
    sdk::WenloUsageReport Report;
};

// One report for each usage key that was used since `reported`. A key whose totals went down has lost its file;
// what came since is counted from the next report on.
std::vector<pendingReport> buildReports(const std::map<std::string, telemetryCounts>& totals,
                                        const std::map<std::string, telemetryCounts>& reported,
                                        const sdk::WenloUsageReport& common) {
    std::vector<pendingReport> reports;
    for (const auto& [key, now] : totals) {
        auto found = reported.find(key);
        auto before = found == reported.end() ? telemetryCounts() : found->second;
        auto report = common;
        report.Requests = now.Requests - before.Requests;
        report.Failures = now.Failures - before.Failures;
        report.PromptTokens = now.PromptTokens - before.PromptTokens;
        report.EvalTokens = now.EvalTokens - before.EvalTokens;
        report.EvalDurationMS = now.EvalDurationMS - before.EvalDurationMS;
        report.TTFTMillis = now.TTFTMillis - before.TTFTMillis;
        if (std::min({report.Requests, report.Failures, report.PromptTokens, report.EvalTokens,
                      report.EvalDurationMS}) < 0)
            continue;
        if (report.Requests == 0 && report.Failures == 0) continue;
        auto parts = splitUsageKey(key);
        report.Model = parts.Model;
        report.Engine = parts.Engine;
        report.Source = parts.Source;
        reports.push_back({key, now, std::move(report)});
    }
    return reports;
}

std::vector<sdk::WenloAPIUsageReport> routeReports(const apiCounters& counters,
                                                   const sdk::WenloAPIUsageReport& common) {
    std::vector<sdk::WenloAPIUsageReport> reports;
    for (const auto& [route, counter] : counters) {
        auto& report = reports.emplace_back(common);
        report.Endpoint = route;
        report.Requests = counter.Requests;
        report.Errors = counter.Errors;
    }
    return reports;
}

}  // namespace

telemetryReporter::telemetryReporter(usageStore& usage, periods every)
    : usage(usage),
      every(every),
      path(besides(usage, "telemetry.json")),
      routes(besides(usage, "apiusage.json")),
      events(path.empty() ? "" : std::string(files::Folder(path))) {}

void telemetryReporter::SetUser(std::string userID) {
    std::lock_guard lock(mu);
    this->userID = std::move(userID);
}

std::string telemetryReporter::account() const {
    std::lock_guard lock(mu);
    return userID;
}

void telemetryReporter::SetPolicy(std::optional<sdk::TelemetryPolicy> policy) {
    {
        std::lock_guard lock(mu);
        this->policy = policy;
    }
    compliance.SetPolicy(std::move(policy));
    compliance.SetReporting(permitted());
}

void telemetryReporter::disable() {
    {
        std::lock_guard lock(mu);
        orgDisabled = true;
    }
    compliance.SetReporting(false);
}

bool telemetryReporter::permitted() const {
    {
        std::lock_guard lock(mu);
        if (orgDisabled) return false;
        if (!sdk::MayDisable(policy)) return true;
    }
    return telemetryEnabled();
}

void telemetryReporter::recordAPIUsage(std::string_view route, std::int64_t requests, std::int64_t errors) {
    if (permitted()) routes.record(route, requests, errors);
}

void telemetryReporter::recordRequestEvent(sdk::WenloRequestEvent event) {
    if (!permitted()) return;
    event.EventID = base::NewUuid();
    events.append(event);
}

void telemetryReporter::refreshPolicy(base::Context& ctx) {
    if (account().empty()) return;
    if (auto fetched = fetchPolicyFromCloud(ctx))
        SetPolicy(*std::move(fetched));
    else
        base::log::Debug("telemetry policy refresh failed; keeping the last-known policy",
                         {{"error", fetched.error()}});
}

base::Result<telemetryCursor> telemetryReporter::loadCursor() {
    if (unsaved) return *unsaved;
    auto text = files::Read(path);
    if (!text && text.error().Is(base::ErrNotExist)) {
        telemetryCursor first{.InstallID = base::NewUuid()};
        TRY(files::WriteAtomic(path, json::Write(first, {.Indent = 2}), config::TelemetryFile.Options()));
        return first;
    }
    if (!text) return text.error();
    auto cursor = TRY(json::Read<telemetryCursor>(*text));
    if (!base::IsUuid(cursor.InstallID)) cursor.InstallID = base::NewUuid();
    return cursor;
}

void telemetryReporter::saveCursor(const telemetryCursor& cursor, std::string_view complaint) {
    // The counters first: were they older than the cursor after a crash, new requests would seem reported.
    auto saved = usage.flush();
    if (saved)
        saved = files::WriteAtomic(path, json::Write(cursor, {.Indent = 2}), config::TelemetryFile.Options());
    if (saved) {
        unsaved.reset();
        return;
    }
    unsaved = cursor;
    base::log::Debug(complaint, {{"error", saved.error()}});
}

void telemetryReporter::reportOnce(base::Context& ctx) {
    refreshPolicy(ctx);
    compliance.SetReporting(permitted());
    if (!permitted()) return;
    auto cursor = loadCursor();
    if (!cursor) {
        base::log::Debug("telemetry cursor unreadable, skipping report", {{"error", cursor.error()}});
        return;
    }
    if (sendReports(ctx, *cursor)) reportEventsOnce(ctx, cursor->InstallID, account());
}

// False when the cycle ends here: the service did not take a report, or wants none.
bool telemetryReporter::sendReports(base::Context& ctx, telemetryCursor& cursor) {
    auto now = base::Time::Now().Local();
    auto start = cursor.WindowEnd.IsZero() ? usage.earliestUse() : cursor.WindowEnd;
    if (cursor.WindowEnd.IsZero() && (start.IsZero() || start > now)) start = now;
    auto user = account();
    auto totals = usage.cumulative();

    std::vector<pendingReport> reports;
    // A clock that was set back: what was used is reported once the window has a length again.
    if (start < now)
        reports = buildReports(totals, cursor.Models,
                               {.InstallID = cursor.InstallID,
                                .DeviceOS = std::string(config::ShippedSystem),
                                .AppVersion = config::Version(),
                                .UserID = user,
                                .Machine = telemetry::MachineProfile(),
                                .WindowStart = start,
                                .WindowEnd = now});
    auto finished = telemetryCursor{cursor.InstallID, now, start < now ? std::move(totals) : cursor.Models};

    auto counted = routes.take();
    if (reports.empty() && counted.empty()) {
        cursor = std::move(finished);
        saveCursor(cursor, "telemetry cursor not saved");
        return true;
    }
    for (std::size_t at = 0; at == 0 || at < reports.size(); at += reportsPerRequest) {
        auto end = std::min(at + reportsPerRequest, reports.size());
        sdk::WenloTelemetryRequest request;
        for (auto i = at; i < end; i++) request.Reports.push_back(reports[i].Report);
        if (at == 0)
            request.APIReports =
                routeReports(counted, {.InstallID = cursor.InstallID,
                                       .UserID = user,
                                       .WindowStart = cursor.WindowEnd.IsZero() ? now : std::min(start, now),
                                       .WindowEnd = now});
        auto answer = sendTelemetryToCloud(ctx, request);
        if (!answer) {
            if (at == 0) routes.restore(counted);
            compliance.RecordFailure();
            base::log::Debug("telemetry report failed, will retry", {{"error", answer.error()}});
            return false;
        }
        compliance.RecordSuccess();
        // At once, so that nothing accepted is sent again whatever happens next.
        routes.flush();
        for (auto i = at; i < end; i++) cursor.Models[reports[i].Key] = reports[i].Totals;
        if (answer->Disabled || end == reports.size()) cursor = finished;
        saveCursor(cursor, answer->Disabled ? "telemetry cursor not saved after opt-out"
                                            : "telemetry cursor not saved after send");
        if (answer->Disabled) {
            disable();
            base::log::Info("usage reporting disabled by organisation policy");
            return false;
        }
    }
    return true;
}

void telemetryReporter::reportEventsOnce(base::Context& ctx, const std::string& installID,
                                         const std::string& userID) {
    events.sealActive();
    for (const auto& segment : events.sealed()) {
        auto loaded = events.loadSegment(segment);
        if (!loaded) {
            base::log::Debug("request event segment unreadable, will retry", {{"error", loaded.error()}});
            continue;
        }
        for (std::size_t at = 0; at < loaded->size(); at += eventsPerRequest) {
            sdk::WenloRequestEventsRequest request{.SchemaVersion = 1};
            for (auto i = at; i < std::min(at + eventsPerRequest, loaded->size()); i++) {
                auto& event = request.Events.emplace_back(std::move((*loaded)[i]));
                event.InstallID = installID;
                event.UserID = userID;
            }
            auto answer = sendRequestEventsToCloud(ctx, request);
            if (!answer) {
                base::log::Debug("request event upload failed, will retry", {{"error", answer.error()}});
                return;
            }
            if (answer->Disabled) {
                disable();
                events.clear();
                return;
            }
        }
        events.removeSegment(segment);
    }
}

void telemetryReporter::run(base::Context& ctx) {
    if (path.empty()) return;
    auto nextReport = base::Context::Clock::now() + every.Report;
    while (ctx.Sleep(every.Write)) {
        if (base::Context::Clock::now() >= nextReport) {
            reportOnce(ctx);
            nextReport = base::Context::Clock::now() + every.Report;
        }
        routes.flush();
    }
    // First what must not be lost: who stops the engine may not wait for the service's answer.
    routes.flush();
    if (auto written = usage.flush(); !written)
        base::log::Warn("usage counters not written at the end", {{"error", written.error()}});
    base::Context ending;
    base::Context last(ending, lastReportLimit);
    reportOnce(last);
    routes.flush();
}

std::unique_ptr<telemetryReporter> newTelemetryReporter(usageStore& usage) {
    return std::make_unique<telemetryReporter>(usage);
}

}  // namespace orchestrator
