#include "desktop/cloudskills/library.h"

#include <atomic>

#include "base/hold.h"
#include "base/queue.h"
#include "base/threads.h"
#include "config/environment.h"
#include "identity/workspace.h"

namespace cloudskills {
namespace {

constexpr config::HomeFile cacheFile{"cloud-skills.json"};
constexpr std::chrono::minutes freshFor{15};

struct cacheState {
    base::Time FetchedAt;
    std::vector<Skill> Skills;
    std::string Selection;

    bool IsFresh() const {
        const auto now = base::Time::Now();
        return FetchedAt <= now && now - FetchedAt < freshFor;
    }
};
constexpr auto JsonFields(const cacheState&) {
    return json::Fields{
        json::Field("fetched_at", &cacheState::FetchedAt),
        json::Field("skills", &cacheState::Skills),
        json::Field("selection", &cacheState::Selection, json::WhenSet),
    };
}

// Empty when it is another workspace's: those are another team's instructions.
cacheState loadCache(const std::string& selection) {
    auto cache = json::Read<cacheState>(cacheFile.Read().value_or(""));
    return cache && cache->Selection == selection ? *std::move(cache) : cacheState();
}

base::Result<> remove(const config::HomeFile& file) { return files::Remove(TRY(file.Path())); }

}  // namespace

struct Library::refresh {
    const std::string Selection;
    base::Context Ctx{};
    std::optional<std::vector<Skill>> Skills{};  // only to be read once Ended
    std::atomic<bool> Ended = false;
    base::Queue<bool> Done{1};  // closed then
    base::Threads Worker{};     // last: it uses the rest

    void Finish() {
        Ended = true;
        Done.Close();
    }

    void Run() {
        const base::Hold finish([this] { Finish(); });
        auto fetched = SyncOnce(Ctx, Selection);
        if (!fetched) return;
        (void)cacheFile.Write(json::Write(cacheState{base::Time::Now(), *fetched, Selection}));  // or ask again
        Skills = *std::move(fetched);
    }
};

Library::~Library() { stopLocked(); }

std::vector<Skill> Library::Sync(base::Context& ctx) {
    if (config::NoAccount()) return {};
    std::unique_lock lock(mutex);
    const auto selection = identity::CloudWorkspaceID();
    // Before the file is read: a refresh that ends in between has not been missed.
    const bool running = latest && !latest->Ended && latest->Selection == selection;
    auto cache = loadCache(selection);
    if (cache.IsFresh()) return std::move(cache.Skills);
    if (!running) {
        stopLocked();
        latest.reset(new refresh{selection});
        if (!latest->Worker.Start([&own = *latest] { own.Run(); })) latest->Finish();
    }
    const auto shared = latest;
    lock.unlock();

    (void)shared->Done.Pop(ctx);
    return shared->Ended && shared->Skills ? *shared->Skills : std::move(cache.Skills);
}

std::vector<Skill> Library::Cached() const {
    return config::NoAccount() ? std::vector<Skill>() : loadCache(identity::CloudWorkspaceID()).Skills;
}

base::Result<> Library::Forget() {
    std::lock_guard lock(mutex);
    stopLocked();  // it would write both anew
    std::vector<base::Error> failures;
    for (const auto& file : {KeyFile, cacheFile})
        if (const auto removed = remove(file); !removed && !removed.error().Is(base::ErrNotExist))
            failures.push_back(removed.error());
    if (failures.empty()) return {};
    return base::Error::Join(failures);
}

void Library::stopLocked() {
    if (!latest) return;
    latest->Ctx.Cancel();
    latest->Worker.Join();
}

}  // namespace cloudskills
