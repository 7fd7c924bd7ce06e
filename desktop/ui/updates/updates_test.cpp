/*
 * Checks the update routes over HTTP, once on a desktop without an updater and once with a real
 * one, by reading the status that each request returns.
 */
#include <gmock/gmock.h>

#include "desktop/updater/updater.h"
#include "testing/desktop/desktop.h"

namespace ui {
namespace {

TEST(UpdateRoutes, StoreTheChoiceAlsoWithoutAnUpdater) {
    test::Desktop desktop;
    // No body, no field, null and a wrong type must all get the same refusal.
    for (const char* body : {"", "{}", R"({"enabled":null})", R"({"enabled":"yes"})"})
        EXPECT_EQ(desktop.Post("/api/v1/update/auto", body).Text(), R"(400 {"error":"enabled is required"})");
    // Both values are sent, so the answer cannot match merely because one of them is the default.
    for (const bool enabled : {false, true}) {
        const auto answer =
            desktop.Post("/api/v1/update/auto", json::Write(json::Object{{"enabled", enabled}}));
        EXPECT_EQ(answer.Headers.Get("Cache-Control"), "no-store");
        EXPECT_EQ(answer.As<updater::Status>().State, "development");
        EXPECT_EQ(answer.As<updater::Status>().AutoInstall, enabled);
    }
}

TEST(UpdateRoutes, PassThePersonsChoicesOn) {
    const test::TemporaryHome home;
    updater::Updater updater({.Own = {"1.0.0", home.File("KovoWenlo.app")}});
    test::Desktop desktop({.Updater = &updater});
    const auto post = [&](const std::string& action) {
        return desktop.Post("/api/v1/update/" + action).As<updater::Status>();
    };
    // A wrong body is refused before it reaches the updater, which is why the state is still idle
    // afterwards.
    EXPECT_EQ(desktop.Post("/api/v1/update/install", R"({"force":"yes"})").Text(),
              R"(400 {"error":"invalid request body"})");
    EXPECT_EQ(desktop.Get("/api/v1/update").As<updater::Status>().State, "idle");
    EXPECT_EQ(post("check").State, "checking");
    EXPECT_TRUE(post("install").InstallRequested);
    EXPECT_TRUE(post("later").LaterUntil);

    // This goes through the general settings route, which has to tell the updater too. True comes
    // last, and that is what the updater must report.
    for (const bool enabled : {false, true})
        desktop.Post("/api/v1/settings", json::Write(json::Object{{"AutoUpdateEnabled", enabled}}));
    EXPECT_TRUE(updater.Status().AutoInstall);
}

}  // namespace
}  // namespace ui
