#include "telemetry/reporter.h"

#include <sys/file.h>

#include <algorithm>

#include "base/files/state_file.h"
#include "base/log.h"
#include "base/random.h"
#include "config/environment.h"
#include "config/home.h"
#include "config/services.h"
#include "config/version.h"
#include "sdk/client.h"
#include "telemetry/machine.h"

namespace telemetry {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t reportsPerRequest = 256, eventsPerRequest = 512;
constexpr auto callLimit = 1min;  // a service that takes a call and says nothing must not end all reporting
constexpr auto lastReportLimit = 5s;

std::string besides(const UsageStore& usage, const config::HomeFile& file) {
    return usage.Path.empty() ? "" : files::Join(files::Folder(usage.Path), file.Name);
}

// What the person's own settings say.
bool telemetryEnabled() { return !config::DoNotTrack() && config::Telemetry(true); }

// The right to report, for as long as the descriptor is open: two engines at once would both send the same
// counts. None while another one has it; that one finds our counts in the files. Not the folder's lock, for
// which everybody would wait as long as the service takes.
std::optional<base::Descriptor> takeTurn(const std::string& cursorPath) {
    // Where the disk is full or has no locks, reports still have to go out.
    (void)files::MakeFolders(std::string(files::Folder(cursorPath)), config::HomeFolderMode);
    base::Descriptor turn(::open((cursorPath + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (::flock(turn.Number(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return std::nullopt;
    return turn;
}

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

base::Result<> writeCursor(const std::string& path, const Cursor& cursor) {
    return files::WriteAtomic(path, json::Write(cursor, {.Indent = 2}), config::TelemetryFile.Options());
}

struct pendingReport {
    std::string Key;
    Counts Totals;  // reported, once this is accepted
    sdk::WenloUsageReport Report;
};

// One report for each usage key that was used since `reported`. A key whose totals went down has lost its file;
// what came since is counted from the next report on.
std::vector<pendingReport> buildReports(const std::map<std::string, Counts>& totals,
                                        const std::map<std::string, Counts>& reported,
                                        const sdk::WenloUsageReport& common) {
    std::vector<pendingReport> reports;
    for (const auto& [key, now] : totals) {
        if (SplitUsageKey(key).Source == UnreportedSource) continue;
        auto found = reported.find(key);
        auto before = found == reported.end() ? Counts() : found->second;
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
        auto parts = SplitUsageKey(key);
        report.Model = parts.Model;
        report.Engine = parts.Engine;
        report.Source = parts.Source;
        reports.push_back({key, now, std::move(report)});
    }
    return reports;
}

std::vector<sdk::WenloAPIUsageReport> routeReports(const APICounters& counters,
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

Reporter::Reporter(UsageStore& usage, Periods every)
    : usage(usage),
      every(every),
      hasAccount(!config::NoAccount()),
      path(besides(usage, config::TelemetryFile)),
      routes(besides(usage, config::RouteUsageFile)),
      events(path.empty() ? "" : std::string(files::Folder(path))) {
    if (!hasAccount) SetPolicy(NoReporting);
}

void Reporter::SetUser(std::string userID) {
    std::lock_guard lock(mutex);
    this->userID = std::move(userID);
}

std::string Reporter::account() const {
    std::lock_guard lock(mutex);
    return userID;
}

void Reporter::SetPolicy(std::optional<sdk::TelemetryPolicy> policy) {
    {
        std::lock_guard lock(mutex);
        this->policy = policy;
    }
    Compliance.SetPolicy(std::move(policy));
    Compliance.SetReporting(Permitted());
}

void Reporter::disable() {
    {
        std::lock_guard lock(mutex);
        orgDisabled = true;
    }
    Compliance.SetReporting(false);
}

bool Reporter::Permitted() const {
    if (!hasAccount) return false;
    {
        std::lock_guard lock(mutex);
        if (orgDisabled) return false;
        if (!sdk::MayDisable(policy)) return true;
    }
    return telemetryEnabled();
}

void Reporter::RecordAPIUsage(std::string_view route, std::int64_t requests, std::int64_t errors) {
    if (Permitted()) routes.Record(route, requests, errors);
}

void Reporter::RecordRequestEvent(sdk::WenloRequestEvent event) {
    if (!Permitted()) return;
    event.EventID = base::NewUuid();
    events.Append(event);
}

void Reporter::refreshPolicy(base::Context& ctx) {
    // Who uses only the terminal never asks for the account: but a policy may allow them to report nothing.
    if (account().empty() && (telemetryEnabled() || !Permitted())) return;
    if (auto fetched = fetchPolicyFromCloud(ctx))
        SetPolicy(*std::move(fetched));
    else
        base::log::Debug("telemetry policy refresh failed; keeping the last-known policy",
                         {{"error", fetched.error()}});
}

base::Result<Cursor> Reporter::loadCursor() {
    if (unsaved) return *unsaved;
    auto cursor = TRY(files::ReadState<Cursor>(path));
    if (base::IsUuid(cursor.InstallID)) return cursor;
    cursor.InstallID = base::NewUuid();
    TRY(writeCursor(path, cursor));
    return cursor;
}

void Reporter::saveCursor(const Cursor& cursor, std::string_view complaint) {
    // The counters first: were they older than the cursor after a crash, new requests would seem reported.
    auto saved = usage.Flush();
    if (saved) saved = writeCursor(path, cursor);
    if (saved) {
        unsaved.reset();
        return;
    }
    unsaved = cursor;
    base::log::Debug(complaint, {{"error", saved.error()}});
}

void Reporter::ReportOnce(base::Context& ctx) {
    refreshPolicy(ctx);
    Compliance.SetReporting(Permitted());
    if (!Permitted()) return;
    const auto turn = takeTurn(path);
    if (!turn) return;
    (void)usage.Flush();  // for what other engines have counted; ours are known without it
    auto cursor = loadCursor();
    if (!cursor) {
        base::log::Debug("telemetry cursor unreadable, skipping report", {{"error", cursor.error()}});
        return;
    }
    if (sendReports(ctx, *cursor)) reportEventsOnce(ctx, cursor->InstallID, account());
}

// False when the cycle ends here: the service did not take a report, or wants none.
bool Reporter::sendReports(base::Context& ctx, Cursor& cursor) {
    auto now = base::Time::Now().Local();
    auto start = cursor.WindowEnd.IsZero() ? usage.EarliestUse() : cursor.WindowEnd;
    if (cursor.WindowEnd.IsZero() && (start.IsZero() || start > now)) start = now;
    auto user = account();
    auto totals = usage.Cumulative();

    std::vector<pendingReport> reports;
    // A clock that was set back: what was used is reported once the window has a length again.
    if (start < now)
        reports = buildReports(totals, cursor.Models,
                               {.InstallID = cursor.InstallID,
                                .DeviceOS = std::string(config::ShippedSystem),
                                .AppVersion = config::Version(),
                                .UserID = user,
                                .Machine = MachineProfile(),
                                .WindowStart = start,
                                .WindowEnd = now});
    auto finished = Cursor{cursor.InstallID, now, start < now ? std::move(totals) : cursor.Models};

    auto counted = routes.Pending();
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
            Compliance.RecordFailure();
            base::log::Debug("telemetry report failed, will retry", {{"error", answer.error()}});
            return false;
        }
        Compliance.RecordSuccess();
        // At once, so that nothing accepted is sent again whatever happens next.
        if (at == 0) routes.Settle(counted);
        routes.Flush();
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

void Reporter::reportEventsOnce(base::Context& ctx, const std::string& installID, const std::string& userID) {
    events.SealActive();
    for (const auto& segment : events.Sealed()) {
        auto loaded = events.LoadSegment(segment);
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
                events.Clear();
                return;
            }
        }
        events.RemoveSegment(segment);
    }
}

void Reporter::Run(base::Context& ctx) {
    if (path.empty()) return;
    auto nextReport = base::Context::Clock::now() + every.Report;
    while (ctx.Sleep(every.Write)) {
        // Whoever is cut off should not wait for half an hour once the service answers again.
        if (base::Context::Clock::now() >= nextReport || !Compliance.State().OK) {
            ReportOnce(ctx);
            nextReport = base::Context::Clock::now() + every.Report;
        }
        routes.Flush();
    }
    // First what must not be lost: who stops the engine may not wait for the service's answer.
    routes.Flush();
    if (auto written = usage.Flush(); !written)
        base::log::Warn("usage counters not written at the end", {{"error", written.error()}});
    base::Context ending;
    base::Context last(ending, lastReportLimit);
    ReportOnce(last);
    routes.Flush();
}

}  // namespace telemetry
