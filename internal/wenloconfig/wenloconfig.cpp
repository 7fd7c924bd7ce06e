/*
 * Fetches, cleans, stores and watches a remote JSON document that can demand an update. Both ways
 * in, Fetch and Load, pass the document through clean, so its limits hold for what a Watcher or a
 * Cache hands out. A Watcher starts from the saved file, then fetches on its own thread, saves
 * what changed and calls OnChange. A Cache follows that file without any network, and
 * Config::Required turns a document and a version into a demand or nothing.
 */
#include "internal/wenloconfig/wenloconfig.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"
#include "config/home.h"
#include "config/services.h"
#include "internal/updatecheck/updatecheck.h"

namespace wenloconfig {
namespace {

constexpr std::size_t maxDocument = 64 << 10;
constexpr std::size_t maxRetired = 200;
constexpr std::size_t maxMessage = 1000;
constexpr std::size_t maxModel = 200;

std::string cleanChannel(std::string_view channel) {
    // An empty channel stays empty, so that "not given" remains distinct; other text is
    // normalised, as "nightly" to "stable".
    return text::Trim(channel).empty() ? "" : updatecheck::NormalizeChannel(channel);
}

Config clean(const Config& sent) {
    Config config{
        .MinimumVersion = updatecheck::Normalize(sent.MinimumVersion),
        .UpdateMessage = std::string(text::CutBytes(text::Trim(sent.UpdateMessage), maxMessage)),
        .DefaultModel = std::string(text::Trim(sent.DefaultModel)),
        .DefaultChannel = cleanChannel(sent.DefaultChannel),
        .Download = {cleanChannel(sent.Download.Channel), updatecheck::Normalize(sent.Download.Version)},
        .UpdatedAt = std::string(text::Trim(sent.UpdatedAt))};
    // An overlong model name is dropped whole, since a cut one would name something else; a cut
    // message can still be read.
    if (config.DefaultModel.size() > maxModel) config.DefaultModel.clear();
    for (const auto& version : sent.RetiredVersions) {
        // This counts the versions kept, so blank entries take up no room.
        if (config.RetiredVersions.size() == maxRetired) break;
        auto normal = updatecheck::Normalize(version);
        if (!normal.empty()) config.RetiredVersions.push_back(std::move(normal));
    }
    return config;
}

base::Result<> checkAddress(const std::string& address) {
    auto url = TRY(net::Url::Parse(address), "config address");
    if (!updatecheck::IsTrusted(url))
        return base::Error(fmt::format("the config address must use https ({})", text::Quote(address)));
    return {};
}

std::string orCachePath(const std::string& path) { return path.empty() ? CachePath() : path; }

}  // namespace

std::string URL() { return config::RemoteConfig(); }

std::string CachePath() { return config::RemoteConfigFile.Path().value_or(""); }

std::optional<Requirement> Config::Required(std::string_view version) const {
    auto current = updatecheck::Normalize(version);
    if (!updatecheck::IsRelease(current)) return std::nullopt;

    auto minimum = updatecheck::Normalize(MinimumVersion);
    // A minimum such as "soon" becomes empty. Compare then gives 0, and only the list of retired
    // versions can still demand an update.
    if (!updatecheck::IsRelease(minimum)) minimum.clear();
    bool tooOld = updatecheck::Compare(current, minimum) == -1;
    // Each entry is normalised as it is compared, because a Config built directly has not passed
    // through clean.
    bool retired = std::ranges::find(RetiredVersions, current, updatecheck::Normalize) != RetiredVersions.end();
    if (!tooOld && !retired) return std::nullopt;

    std::string message(text::Trim(UpdateMessage));
    if (message.empty())
        message = "This version of Kovo Wenlo is no longer supported. Update to keep using it.";
    return Requirement{minimum, message};
}

std::string Config::Channel() const { return updatecheck::NormalizeChannel(DefaultChannel); }

base::Result<Config> Fetch(base::Context& ctx, const net::Client& http, const std::string& address,
                           std::string_view version, std::string_view userAgent) {
    // The check comes first, so a refused address is never contacted.
    TRY(checkAddress(address));
    net::ClientRequest request{.Url = address,
                               .Headers = {{"Accept", "application/json"}, {"Cache-Control", "no-cache"}}};
    if (!version.empty()) request.Headers.Set("X-KovoWenlo-Client-Version", version);
    if (!userAgent.empty()) request.Headers.Set("User-Agent", userAgent);
    auto response = TRY(http.Do(ctx, std::move(request)), "couldn't reach Orvanta");

    // Only 404 means that nothing is published. Any other status has to be an error, or a Watcher
    // would replace the document it knows with an empty one.
    if (response->Status == 404) return Config{};
    if (response->Status != 200)
        return base::Error(fmt::format("the config endpoint answered {}", response->Status));

    bool whole = false;
    auto body = TRY(net::ReadAll(ctx, *response, maxDocument, &whole), "reading the config");
    // A cut body could still parse, so the size is checked before the JSON: 65,536 bytes pass,
    // 65,537 don't.
    if (!whole) return base::Error("the config is too large");
    return clean(TRY(json::Read<Config>(body), "the config is not valid"));
}

std::optional<Config> Load(const std::string& path) {
    auto text = files::Read(path);
    if (!text) return std::nullopt;
    auto config = json::Read<Config>(*text);
    if (!config) return std::nullopt;
    // The file is cleaned again, as it may have been changed since Save wrote it.
    return clean(*config);
}

base::Result<> Save(const std::string& path, const Config& config) {
    if (path.empty()) return base::Error("no place to keep the config");
    return files::WriteAtomic(path, json::Write(config, {.Indent = 2}) + "\n",
                              ::config::RemoteConfigFile.Options());
}

Config Cache::Get() {
    std::lock_guard lock(mutex);
    auto now = std::chrono::steady_clock::now();
    if (looked && now - *looked < options.LookAgain) return config;
    // Set before the file is examined, so a missing or broken file also waits for LookAgain before
    // the next try.
    looked = now;

    auto path = orCachePath(options.Path);
    auto info = files::Stat(path);
    if (!info) {
        // Forgetting time and size makes a file that comes back count as changed.
        modified = {};
        size = 0;
        return config = {};
    }
    if (info->Modified != modified || info->Size != size) {
        modified = info->Modified;
        size = info->Size;
        // A broken file gives an empty document, not the previous one. Its time and size are
        // already noted, so it is not parsed again until it changes.
        config = Load(path).value_or(Config{});
    }
    return config;
}

Watcher::Watcher(WatcherOptions options) : options(std::move(options)) {}

// Cancelling ends a running fetch or wait. The thread's destructor joins right after this body and
// would otherwise wait for a loop that never ends.
Watcher::~Watcher() { ctx.Cancel(); }

void Watcher::Start() {
    std::optional<Config> saved;
    {
        std::lock_guard lock(mutex);
        // Test and set happen under one lock, so of two simultaneous calls only one goes on.
        if (started) return;
        started = true;
        saved = Load(orCachePath(options.Path));
        if (saved) config = *saved;
    }
    // The lock is released by now, so the callback may call Current or Refresh, which take it
    // themselves. The thread starts afterwards, so the saved document is announced before any
    // fetched one.
    if (saved && options.OnChange) options.OnChange(*saved);
    thread = std::jthread([this] { run(); });
}

void Watcher::run() {
    // An interval of zero or less would make the loop fetch without a pause.
    const auto interval = options.Interval.count() > 0 ? options.Interval : std::chrono::minutes(15);
    while (!ctx.Cancelled()) {
        fetchOnce();
        // The wait ends with the interval, a refresh or the Watcher. A refresh that arrived during
        // the fetch is still in the queue and ends it at once.
        base::Context turn(ctx, interval);
        (void)refreshes.Pop(turn);  // asked for, due, or the end: the loop tells which
    }
}

void Watcher::fetchOnce() {
    base::Context limited(ctx, std::chrono::seconds(30));
    auto fetched = Fetch(limited, options.HTTP, options.URL.empty() ? wenloconfig::URL() : options.URL,
                         options.Version, options.UserAgent);
    if (!fetched) {
        base::log::Info("wenlo config: fetch failed; keeping the last one", {{"error", fetched.error()}});
        return;
    }

    bool changed = false;
    {
        std::lock_guard lock(mutex);
        // Compared and replaced under the lock, because other threads read config through Current.
        changed = *fetched != config;
        config = *fetched;
    }
    // After a failed save the next successful fetch tries again, even when the document is the
    // same.
    if (changed || unsaved) {
        auto saved = Save(orCachePath(options.Path), *fetched);
        if (!saved) base::log::Warn("wenlo config: keeping it on disk", {{"error", saved.error()}});
        unsaved = !saved;
    }
    if (!changed) return;
    base::log::Info("wenlo config changed", {{"minimumVersion", fetched->MinimumVersion},
                                             {"retired", fetched->RetiredVersions.size()},
                                             {"defaultChannel", fetched->DefaultChannel},
                                             {"defaultModel", fetched->DefaultModel}});
    // By now Current returns the new document and the attempt to save it is over.
    if (options.OnChange) options.OnChange(*fetched);
}

Config Watcher::Current() const {
    std::lock_guard lock(mutex);
    return config;
}

// Current takes the lock and returns a copy. Locking here as well would deadlock, as the mutex is
// not recursive.
std::optional<Requirement> Watcher::Required() const { return Current().Required(options.Version); }

void Watcher::Refresh() {
    std::lock_guard lock(mutex);
    if (started) refreshes.TryPush({});  // one that waits already is enough
}

}  // namespace wenloconfig
