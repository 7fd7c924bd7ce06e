/*
 * Keeps downloaded builds of the browser in one folder, each in a subfolder named by its version;
 * what is on disk decides what counts as installed. Prepare starts at most one update at a time on
 * another thread: it reads the release list, fetches and unpacks a newer build in a scratch
 * folder, renames it into place and removes old ones. Await polls until that has ended. State
 * gives the last reported progress or, before any report, what the disk shows.
 */
#include "assistant/browser/install/builds.h"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>

#include "assistant/browser/install/archive.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "net/client.h"
#include "net/url.h"
#include "platform/browsers.h"

namespace browser {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t longestManifest = 4u << 20;
constexpr std::int64_t largestArchive = 1ll << 30;
constexpr int mostRedirects = 10;
constexpr std::size_t keptBuilds = 2;  // the one before may still be running
constexpr std::string_view unfinished = ".unfinished-";

// Empty for what is no version. It becomes a folder's name.
std::vector<int> numbersOf(std::string_view version) {
    std::vector<int> numbers;
    for (const auto part : text::Split(version, ".")) {
        // Eight digits fit an int: 99,999,999 is below 2,147,483,647. One bad part rejects the
        // whole, so "checked" and ".unfinished-12" are not taken for versions.
        if (!text::IsDigits(part) || part.size() > 8) return {};
        numbers.push_back(*text::Parse<int>(part));
    }
    return numbers;
}

struct release {
    std::string Version, Address;
};

// Follows redirects itself: only encryption vouches for the program that we will run, so no step may drop it.
base::Result<std::unique_ptr<net::Response>> get(base::Context& ctx, const std::string& address) {
    // With redirects refused here, a 3xx answer comes back to the loop below, which can check its
    // target.
    const net::Client client{.Redirects = net::Redirects::Refuse};
    auto url = TRY(net::Url::Parse(address));
    // Eleven requests at most: the first address and ten redirects.
    for (int redirects = 0; redirects <= mostRedirects; redirects++) {
        auto response = TRY(client.Do(ctx, {.Url = url.Text(), .HeaderTimeout = 30s, .SilenceTimeout = 60s}));
        if (response->Status == 200) return response;
        const auto location = response->Headers.Get("Location");
        if (response->Status / 100 != 3 || location.empty())
            return base::Error(fmt::format("HTTP {}", response->Status));
        // Location may be relative, so it is resolved against the address that was just asked.
        auto next = TRY(url.Resolve(location));
        // Compared with the step before, not with the first address: http may lead to http or
        // https, but once a step is https, the rest must be too.
        if (next.Scheme != "https" && next.Scheme != url.Scheme)
            return base::Error("it redirects to an address that is not encrypted");
        url = std::move(next);
    }
    return base::Error("it redirects too often");
}

base::Result<release> newestRelease(base::Context& ctx, const std::string& manifestAddress) {
    const auto response = TRY(get(ctx, manifestAddress));
    const auto manifest = TRY(json::Parse(TRY(net::ReadAll(ctx, *response, longestManifest))));
    const auto* channels = json::Find(manifest, "channels");
    // Each missing level passes a null on to the next, so a list of another shape ends in the "no
    // build" error below.
    const auto* stable = channels ? json::Find(*channels, "Stable") : nullptr;
    const auto* downloads = stable ? json::Find(*stable, "downloads") : nullptr;
    const auto* offers = downloads ? json::Find(*downloads, "chrome") : nullptr;
    const auto platform = platform::TestingBrowser().Platform;
    for (const auto& offer : offers && offers->is_array() ? offers->get_array() : json::Array()) {
        const release found{std::string(json::Text(json::Find(*stable, "version"))),
                            std::string(json::Text(json::Find(offer, "url")))};
        if (json::Text(json::Find(offer, "platform")) != platform || numbersOf(found.Version).empty()) continue;
        // It is a program that we will run.
        if (manifestAddress.starts_with("https:") && !found.Address.starts_with("https:"))
            return base::Error("its download is not encrypted");
        return found;
    }
    return base::Error("it has no build for " + platform);
}

class builds : public Builds {
public:
    builds(std::string folder, std::string manifest)
        : folder(std::move(folder)), manifest(std::move(manifest)) {}
    // Cancels the network reads and the unpacking of an update that is still running, before the
    // members are destroyed.
    ~builds() override { life.Cancel(); }

    std::string Program() const override {
        const auto all = versions();
        return all.empty() ? "" : programOf(all.front());
    }

    void Prepare() override;
    base::Result<std::string> Await(base::Context& ctx) override;
    EngineState State() const override;

    base::Hold OnChange(std::function<void()> told) override {
        std::lock_guard lock(mutex);
        changed = std::move(told);
        // The hold refers to this object and must not outlive it.
        return base::Hold([this] {
            std::lock_guard held(mutex);
            changed = nullptr;
        });
    }

private:
    std::string programOf(const std::string& version) const {
        return files::Join(files::Join(folder, version), platform::TestingBrowser().Program);
    }
    std::string checkedFile() const { return files::Join(folder, "checked"); }
    std::vector<std::string> versions() const;  // the newest first
    base::Result<> update();
    base::Result<> install(const release& newest);
    base::Result<> download(const release& newest, const std::string& path);
    void sweep();
    void report(EngineState now);

    const std::string folder, manifest;
    base::Context life;

    // Guarded by mutex.
    mutable std::mutex mutex;
    bool working = false;
    std::optional<EngineState> state;  // none: nobody has looked yet
    std::function<void()> changed;

    // Declared last and so destroyed first, while the mutex, the state and `life` that its thread
    // uses still exist.
    base::Threads work;
};

std::vector<std::string> builds::versions() const {
    std::vector<std::string> all;
    // A folder without the program in it does not count, so a partly removed build is not offered.
    for (const auto& entry : files::List(folder).value_or(std::vector<files::Entry>()))
        if (!numbersOf(entry.Name).empty() && files::Exists(programOf(entry.Name))) all.push_back(entry.Name);
    // Ordered by numbers, not text: "100.0" comes before "99.0", which text would put the other
    // way round.
    std::ranges::sort(all, std::greater(), numbersOf);
    return all;
}

EngineState builds::State() const {
    std::unique_lock lock(mutex);
    if (state) return *state;
    // The disk is read without the lock, so a slow folder does not hold up a report.
    lock.unlock();
    const auto all = versions();
    return all.empty() ? EngineState{} : EngineState{"installed", all.front()};
}

void builds::report(EngineState now) {
    std::lock_guard lock(mutex);
    state = std::move(now);
    // Called with the mutex held, so the callback must not call State, Prepare or OnChange: they
    // take the same mutex.
    if (changed) changed();
}

void builds::Prepare() {
    std::lock_guard lock(mutex);
    if (working) return;
    // The lock is held until `working` is set below. Even an update that ends at once has to wait
    // for it before clearing `working`, so the flag can't stay true after the work is over.
    const auto started = work.Start([this] {
        const auto done = update();
        if (!done) base::log::Warn("the browser was not installed", {{"error", done.error()}});
        const auto all = versions();
        // Reported before `working` is cleared, because Await reads the error as soon as it sees
        // the flag down. A failed update with an older build on disk is still "installed", with
        // the error beside it.
        report({.State = all.empty() ? "failed" : "installed",
                .Version = all.empty() ? "" : all.front(),
                .Error = done ? "" : done.error().Text()});
        std::lock_guard held(mutex);
        working = false;
    });
    working = started.has_value();
}

base::Result<std::string> builds::Await(base::Context& ctx) {
    Prepare();
    // The flag is read with the lock held, and the lock is given up for each sleep. It ends with
    // the loop, so State can take it below.
    for (std::unique_lock lock(mutex); working; lock.lock()) {
        lock.unlock();
        // If the caller's context ends, only this wait ends: the update runs under `life`.
        TRY(ctx.Sleep(50ms));
    }
    if (auto program = Program(); !program.empty()) return program;
    return base::Error(State().Error);
}

base::Result<> builds::update() {
    const auto installed = versions();
    const auto checked = files::Stat(checkedFile());
    // The daily pause needs an installed build; without one, each Prepare looks again.
    if (!installed.empty() && checked && base::Time::Now() - checked->Modified < 24h) return {};
    const auto newest = TRY(newestRelease(life, manifest), "read the list of releases");
    TRY(files::MakeFolders(folder, 0700));
    // Compared number by number, so 120.0.10 is newer than 120.0.9. A release older than the
    // installed build is passed over.
    if (installed.empty() || numbersOf(newest.Version) > numbersOf(installed.front())) TRY(install(newest));
    sweep();
    // Written last: an error above leaves the old time in place, and the next Prepare tries again
    // instead of waiting a day.
    return files::Write(checkedFile(), base::Time::Now().Text());
}

// In a folder of its own, which takes the version's name only when it is whole.
base::Result<> builds::install(const release& newest) {
    // Inside the same folder, so that the final rename need not cross file systems; the process
    // number keeps two running copies apart.
    const auto scratch = files::Join(folder, fmt::format("{}{}", unfinished, ::getpid()));
    const auto archive = files::Join(scratch, "archive.zip"), unpacked = files::Join(scratch, "build");
    // An earlier process with the same number may have left its files, and Unpack needs an empty
    // folder.
    TRY(files::RemoveAll(scratch));
    // Runs at each return from here on, and so also clears the archive after a success.
    const base::Hold leftovers([&] { (void)files::RemoveAll(scratch); });  // else a later sweep takes them
    TRY(files::MakeFolders(unpacked));
    TRY(download(newest, archive), "download the browser");
    report({"unpacking", newest.Version});
    TRY(Unpack(life, archive, unpacked), "unpack the browser");
    if (!files::Exists(files::Join(unpacked, platform::TestingBrowser().Program)))
        return base::Error("the archive holds no browser");
    // Looked at only now, since the download and unpacking leave another process plenty of time.
    if (files::Exists(programOf(newest.Version))) return {};  // another copy of us was quicker
    // A folder of this name without the program may be left over, and a rename does not replace a
    // folder that holds files.
    TRY(files::RemoveAll(files::Join(folder, newest.Version)));
    return files::Rename(unpacked, files::Join(folder, newest.Version));
}

base::Result<> builds::download(const release& newest, const std::string& path) {
    const auto response = TRY(get(life, newest.Address));
    EngineState now{"downloading", newest.Version};
    // Zero when the server states no usable length.
    now.Total = text::Parse<std::int64_t>(response->Headers.Get("Content-Length")).value_or(0);
    for (report(now);; report(now)) {
        const auto piece = TRY(response->Read(life));
        if (piece.empty()) return {};
        now.Received += std::ssize(piece);
        // Counts what has arrived, so the limit of 1 GiB holds whatever length was stated.
        if (now.Received > largestArchive) return base::Error("it is too large");
        TRY(files::Append(path, piece));
    }
}

// What can't be removed is tried again tomorrow.
void builds::sweep() {
    const auto all = versions();
    // The list starts with the newest: of three builds, the third is removed.
    for (std::size_t old = keptBuilds; old < all.size(); old++)
        (void)files::RemoveAll(files::Join(folder, all[old]));
    for (const auto& entry : files::List(folder).value_or(std::vector<files::Entry>())) {
        const auto path = files::Join(folder, entry.Name);
        const auto info = files::Stat(path);
        // A younger scratch folder may belong to another process that is still downloading.
        if (entry.Name.starts_with(unfinished) && info && base::Time::Now() - info->Modified > 24h)
            (void)files::RemoveAll(path);
    }
}

}  // namespace

std::shared_ptr<Builds> NewBuilds(std::string folder, std::string manifestAddress) {
    return std::make_shared<builds>(std::move(folder), std::move(manifestAddress));
}

}  // namespace browser
