// The maker's remote configuration document: it can require an update and suggest defaults. The desktop
// application runs one Watcher; everybody else reads its file through a Cache.
#pragma once
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <variant>
#include <vector>

#include "base/json/json.h"
#include "base/queue.h"
#include "net/client.h"

namespace wenloconfig {

// An update that has to be installed before the program works again.
struct Requirement {
    std::string MinimumVersion;  // may be empty: only this very version is retired
    std::string Message;
    bool operator==(const Requirement&) const = default;
};
constexpr auto JsonFields(const Requirement&) {
    return json::Fields{
        json::Field("minimumVersion", &Requirement::MinimumVersion, json::WhenSet),
        json::Field("message", &Requirement::Message),
    };
}

struct Download {
    std::string Channel;
    std::string Version;
    bool operator==(const Download&) const = default;
};
constexpr auto JsonFields(const Download&) {
    return json::Fields{json::Field("channel", &Download::Channel), json::Field("version", &Download::Version)};
}

// Every field is bounded and normalised by whoever reads it from outside (Fetch, Load). Empty, it requires
// nothing.
struct Config {
    std::string MinimumVersion;
    std::vector<std::string> RetiredVersions;
    std::string UpdateMessage;
    std::string DefaultModel;
    std::string DefaultChannel;
    wenloconfig::Download Download;
    std::string UpdatedAt;

    std::optional<Requirement> Required(std::string_view version) const;
    std::string Channel() const;  // "beta" or "stable"
    bool operator==(const Config&) const = default;
};
constexpr auto JsonFields(const Config&) {
    return json::Fields{
        json::Field("minimumVersion", &Config::MinimumVersion),
        json::Field("retiredVersions", &Config::RetiredVersions, json::NullWhenEmpty),
        json::Field("updateMessage", &Config::UpdateMessage),
        json::Field("defaultModel", &Config::DefaultModel),
        json::Field("defaultChannel", &Config::DefaultChannel),
        json::Field("download", &Config::Download),
        json::Field("updatedAt", &Config::UpdatedAt),
    };
}

std::string URL();
std::string CachePath();  // ~/.kovowenlo/wenlo-config.json; empty when there is no home folder

// Asks for the document. Nothing published is an empty Config, not an error.
base::Result<Config> Fetch(base::Context& ctx, const net::Client& http, const std::string& address,
                           std::string_view version, std::string_view userAgent);
// None when there is no file that holds a document.
std::optional<Config> Load(const std::string& path);
base::Result<> Save(const std::string& path, const Config& config);

// The document as the Watcher, in another process, last saved it. Safe to use from several threads.
class Cache {
public:
    struct Options {
        std::string Path{};                         // empty: CachePath()
        std::chrono::milliseconds LookAgain{5000};  // the file is not looked at more often
    };
    Cache() : Cache(Options{}) {}
    explicit Cache(Options options) : options(std::move(options)) {}

    Config Get();

private:
    const Options options;

    // Guarded by mutex, which is held while reading: others wait rather than read again.
    std::mutex mutex;
    std::optional<std::chrono::steady_clock::time_point> looked;
    base::Time modified;
    std::uint64_t size = 0;
    Config config;
};

struct WatcherOptions {
    std::string URL{};   // empty: wenloconfig::URL()
    std::string Path{};  // empty: CachePath()
    std::string Version{};
    std::string UserAgent{};
    net::Client HTTP{.Timeout = std::chrono::seconds(20)};
    std::chrono::milliseconds Interval = std::chrono::minutes(15);
    // Called without a lock: by Start for the saved document, later on the Watcher's own thread.
    std::function<void(const Config&)> OnChange{};
};

// Keeps the document fresh until its own end. What is known stays when a fetch fails. Safe to use from
// several threads.
class Watcher {
public:
    explicit Watcher(WatcherOptions options);
    ~Watcher();

    void Start();  // once; more calls do nothing
    Config Current() const;
    std::optional<Requirement> Required() const;  // of this program's version
    void Refresh();                               // fetches soon; before Start it does nothing

private:
    void run();
    void fetchOnce();

    // Fixed once constructed.
    const WatcherOptions options;

    base::Context ctx;
    base::Queue<std::monostate> refreshes{1};
    bool unsaved = false;  // the thread's own

    // Guarded by mutex.
    mutable std::mutex mutex;
    Config config;
    bool started = false;

    std::jthread thread;  // last, so that it has ended before the fields it uses go
};

}  // namespace wenloconfig
