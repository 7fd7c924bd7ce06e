#include "desktop/cloudskills/library.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>

#include "base/queue.h"
#include "identity/identity.h"
#include "net/url.h"
#include "testing/home.h"
#include "testing/server.h"

namespace cloudskills {
namespace {

using namespace std::chrono_literals;

constexpr auto provision = "/api/api-keys/provision-kovo", list = "/api/skills";
constexpr config::HomeFile cacheFile{"cloud-skills.json"};

class CloudSkills : public testing::Test {
protected:
    CloudSkills() {
        identity::EnsureKey().value();
        service.On("POST", provision,
                   [this](auto&, auto& writer) { writer.Write(fmt::format(R"({{"key":"k{}"}})", ++keys)); });
        Offer(1);
    }

    void Offer(int count, std::optional<int> total = {}) {
        service.On("GET", list, [=, this](net::Request& request, net::ResponseWriter& writer) {
            if (held) (void)release.Pop(request.Ctx);
            const int page = std::stoi(std::string(net::Query::Parse(request.Query).Get("page")));
            std::vector<Skill> skills;
            for (int i = (page - 1) * 100; i < std::min(page * 100, count); i++)
                skills.push_back({.ID = "a/b"});
            writer.Write(
                fmt::format(R"({{"skills":{},"total":{}}})", json::Write(skills), total.value_or(count)));
        });
        for (const auto* path : {"/api/skills/a%2Fb", "/api/skills/a/b"})
            service.Answer("GET", path, 200, R"({"id":"a/b","name":"new"})");
    }
    void KeepOldCopy() const {
        const auto then = base::Time::Now() + -16min;
        cacheFile.Write(R"({"fetched_at":")" + then.Text() + R"(","skills":[{"name":"old"}]})").value();
    }
    std::string Names(base::Context::Clock::duration limit = 4 * test::Limit) {
        base::Context always, ctx(always, limit);
        std::string names;
        for (const auto& skill : library.Sync(ctx)) names += skill.Name;
        return names;
    }

    test::TemporaryHome home;
    std::atomic<int> keys = 0;
    std::atomic<bool> held = false;
    base::Queue<bool> release{1};
    test::ScriptedServer service;
    test::Variable host{"KOVOWENLO_ACCOUNT_HOST", service.Url() + "/"};
    Library library;
};

TEST_F(CloudSkills, GetsAKeyOnceAndKeepsACopy) {
    EXPECT_EQ(Names(), "new");
    const auto asked = service.WaitFor(provision);
    base::Context ctx;
    EXPECT_EQ(asked.Body, R"({"rotate":true})");
    EXPECT_EQ(asked.Headers.Get("Authorization"),
              *identity::Sign(ctx, "POST," + asked.Path + '?' + asked.Query));
    EXPECT_EQ(service.WaitFor(list).Query, "page=1&per_page=100");
    EXPECT_EQ(files::Stat(*KeyFile.Path())->Mode, 0600u);

    EXPECT_EQ(Names(), "new");
    EXPECT_EQ(service.Requests().size(), 3u);
    KeepOldCopy();
    EXPECT_EQ(library.Cached().at(0).Name, "old");
    EXPECT_EQ(Names(), "new");
    EXPECT_EQ(service.WaitFor(list, 2).Headers.Get("Authorization"), "Bearer k1");
}

TEST_F(CloudSkills, AnotherWorkspaceHasItsOwnKeyAndNeverSeesThisCopy) {
    EXPECT_EQ(Names(), "new");
    const test::Variable other("KOVOWENLO_WORKSPACE_ID", "w2");
    service.Answer("GET", list, 500, "");
    EXPECT_EQ(Names(), "");
    EXPECT_TRUE(library.Cached().empty());
    EXPECT_EQ(service.WaitFor(provision, 2).Body, R"({"rotate":true,"workspace_id":"w2"})");
    EXPECT_EQ(*KeyFile.Read(), R"({"key":"k2","workspace_id":"w2","selection":"w2"})");
}

TEST_F(CloudSkills, AnyFailureLeavesTheOldCopy) {
    KeepOldCopy();
    service.Answer("GET", list, 403, "");
    EXPECT_EQ(Names(), "old");
    EXPECT_EQ(keys, 2);  // the first one, and one in its place
    service.Answer("GET", list, 200, R"({"skills":[{"id":"gone"}],"total":1})");
    EXPECT_EQ(Names(), "old");
    EXPECT_EQ(keys, 2);
}

TEST_F(CloudSkills, StopsAtFiveHundredOrAnEmptyPage) {
    base::Context ctx;
    Offer(1234);
    EXPECT_EQ(SyncOnce(ctx, "")->size(), 500u);
    EXPECT_EQ(service.Requests(list).size(), 5u);
    Offer(3, 99);
    EXPECT_EQ(SyncOnce(ctx, "")->size(), 3u);
}

TEST_F(CloudSkills, ASlowRefreshIsSharedAndGoesOnWithoutItsCallers) {
    KeepOldCopy();
    held = true;
    EXPECT_EQ(Names(10ms), "old");
    service.WaitFor(list);
    EXPECT_EQ(Names(10ms), "old");
    release.Close();
    EXPECT_TRUE(test::Eventually([&] { return library.Cached().at(0).Name == "new"; }));
    EXPECT_EQ(service.Requests().size(), 3u);
}

TEST_F(CloudSkills, ForgettingEndsARefreshToo) {
    EXPECT_TRUE(library.Forget());
    KeepOldCopy();
    held = true;
    Names(10ms);
    service.WaitFor(list);
    EXPECT_TRUE(library.Forget());
    EXPECT_FALSE(KeyFile.Read() || cacheFile.Read());
    held = false;
    EXPECT_EQ(Names(), "new");
    EXPECT_EQ(keys, 2);
}

}  // namespace
}  // namespace cloudskills
