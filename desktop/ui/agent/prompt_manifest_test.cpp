#include "desktop/ui/agent/prompt_manifest.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "config/prompt_manifest.h"
#include "desktop/ui/agent/texts.h"
#include "testing/home.h"
#include "testing/server.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

class Guide : public testing::Test {
protected:
    // What a run gets after this time; the refresh that it starts is over when this returns.
    std::string After(std::chrono::minutes time) {
        passed += time.count();
        auto text = guide.Effective();
        EXPECT_TRUE(test::Eventually([&] { return !guide.Refreshing(); }));
        return text;
    }

    const std::string builtIn{texts::presentation_guide};
    test::TemporaryHome home;
    test::ScriptedServer service;
    test::Variable address{"KOVOWENLO_PROMPT_MANIFEST_URL", service.Url() + "/m"};
    std::atomic<std::int64_t> passed = 0;
    PresentationGuide guide{[this] { return PresentationGuide::Clock::time_point(passed.load() * 1min); }};
};

TEST_F(Guide, IsRefreshedEachHourAndSoonerAfterAFailure) {
    service.Answer("GET", "/m", 200, R"({"presentationGuide":" ","appendGuide":" More. "})",
                   {{"ETag", "\"1\""}});
    EXPECT_EQ(After(0min), builtIn);
    const auto extended = builtIn + "\n\nMore.";
    EXPECT_EQ(After(59min), extended);
    EXPECT_EQ(service.Requests().size(), 1);

    service.Answer("GET", "/m", 500, "");
    After(1min);
    After(4min);
    EXPECT_EQ(service.Requests().size(), 2);
    service.Answer("GET", "/m", 304, "");
    After(1min);
    EXPECT_EQ(service.WaitFor("/m", 3).Headers.Get("If-None-Match"), "\"1\"");
    EXPECT_EQ(After(59min), extended);
    EXPECT_EQ(service.Requests().size(), 3);
    EXPECT_EQ(PresentationGuide().Effective(), extended);
}

TEST_F(Guide, HasABound) {
    const auto manifest = [](int letters) {
        return json::Write(
            PromptManifest{.PresentationGuide = text::ReplaceAll(std::string(letters, 'x'), "x", "é")});
    };
    service.Answer("GET", "/m", 200, manifest(40'000));
    After(0min);
    service.Answer("GET", "/m", 200, manifest(20'000));
    EXPECT_EQ(After(5min), builtIn);
    EXPECT_EQ(After(0min).size(), 2 * 16'000);
}

TEST_F(Guide, AsksNothingOfTheMakerWithAnOwnCloud) {
    const test::Variable unset("KOVOWENLO_PROMPT_MANIFEST_URL", std::nullopt);
    const test::Variable cloud("KOVOWENLO_CLOUD_BASE_URL", service.Url()), key("KOVOWENLO_API_KEY", "key");
    EXPECT_EQ(config::PromptManifest(), "");
    const test::Variable account("KOVOWENLO_ACCOUNT_HOST", service.Url());
    After(0min);
    EXPECT_EQ(service.Requests("/api/wenlo/prompt-manifest").size(), 1);
}

}  // namespace
}  // namespace ui
