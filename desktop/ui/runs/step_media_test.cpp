#include "desktop/ui/runs/step_media.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "base/files/files.h"
#include "desktop/ui/runs/history.h"
#include "testing/desktop/desktop.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

TEST(StepMedia, AreKeptOnceAndServed) {
    test::Desktop desktop;
    const auto kept = KeepStepMedia({{"IMAGE/PNG", "abc"},
                                     {"image/svg+xml", "<svg/>"},
                                     {"image/png", ""},
                                     {"image/png", std::string((16u << 20) + 1, 'x')},
                                     {"image/png", "abc"},
                                     {"audio/wave", "sound"}});
    ASSERT_EQ(kept.size(), 3);
    EXPECT_EQ(json::Write(kept[0]),
              R"({"type":"IMAGE/PNG","url":"/api/v1/agent/media/ba7816bf8f01cfea414140de5dae2223.png"})");
    EXPECT_EQ(files::List(desktop.Home.File(".kovowenlo/media"))->size(), 2);
    EXPECT_EQ(desktop.Get(kept[0].URL).Text(), "200 abc");
    EXPECT_EQ(desktop.Get(kept[2].URL).Headers.Get("Content-Type"), "audio/wav");

    const std::string at = "/api/v1/agent/media/", digest(32, 'a');
    EXPECT_EQ(desktop.Get(at + digest + ".png").Text(), R"(404 {"error":"this picture is no longer kept"})");
    for (const auto& name : {digest + ".svg", std::string(32, 'A') + ".png", "..%2F" + digest + ".png", digest})
        EXPECT_EQ(desktop.Get(at + name).Text(), R"(404 {"error":"no such picture"})") << name;
}

TEST(StepMedia, AreSweptWhenOldAndUnused) {
    const test::TemporaryHome home;
    store::Store store;
    const auto kept = KeepStepMedia({{"image/png", "used"}, {"image/png", "young"}, {"image/png", "old"}});
    AgentHistory(store, "chat", "large").Observe({.Type = assistant::event::ToolFinished, .Media = {kept[0]}});
    const auto folder = home.File(".kovowenlo/media/");
    ASSERT_TRUE(files::Write(folder + "other.png", ""));
    const auto aged = [&](const std::string& name, std::chrono::hours age) {
        auto path = files::Join(folder, files::Base(name));
        std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() - age);
        return path;
    };
    const std::string paths[] = {aged(kept[0].URL, 99h), aged(kept[1].URL, 23h), aged(kept[2].URL, 25h),
                                 aged("other.png", 99h)};
    SweepStepMedia(store);
    for (const auto& path : paths) EXPECT_EQ(files::Exists(path), path != paths[2]) << path;
}

}  // namespace
}  // namespace ui
