/*
 * Sends a table of requests through one router with two layers and checks the answer, one header
 * field and which layers ran. Every handler and layer leaves a trace: handlers write the matched
 * pattern, layers append their name to a shared string. The router is called directly, with a
 * recording writer and no server.
 */
#include "net/server/router.h"

#include <gmock/gmock.h>

#include "testing/server.h"

namespace net {
namespace {

TEST(Router, ChoosesByMethodAndExactPath) {
    std::string passed;
    auto layer = [&](std::string name) {
        // Takes the name by value, since it outlives this call, but the trace by reference, so
        // that all layers write to the same string.
        return [&passed, name](Handler next) -> Handler {
            return [&passed, name, next](Request& request, ResponseWriter& writer) {
                passed += name;
                next(request, writer);
            };
        };
    };
    auto text = [](std::string text) {
        // Writing Pattern shows that the router set it before it called the handler.
        return [text](Request& request, ResponseWriter& writer) { writer.Write(text + " " + request.Pattern); };
    };
    Router router;
    router.Use(layer("1"));
    router.Use(layer("2"));
    router.Handle("GET", "/", text("home"));
    router.Handle("GET", "/api/version", text("version"));
    router.Handle("POST", "/api/chat", text("chat"));
    router.Handle("PUT", "/api/chat", text("put"));
    router.Handle("GET", "/files/", text("files"));

    // "12" means both layers ran, the first one outermost. Redirects expect an empty trace, as
    // they bypass the layers, and keep the query "q=1".
    const struct {
        std::string method, path;
        int status;
        std::string body, field, value, passed;
    } cases[] = {
        {"GET", "/", 200, "home /", "", "", "12"},
        {"GET", "/api/version", 200, "version /api/version", "", "", "12"},
        {"GET", "/api/version/", 301, "", "Location", "/api/version?q=1", ""},
        {"GET", "/files", 301, "", "Location", "/files/?q=1", ""},
        {"POST", "/api/chat/", 307, "", "Location", "/api/chat?q=1", ""},
        {"GET", "/api/chat", 405, "405 method not allowed", "Allow", "POST, PUT", "12"},
        {"GET", "/api/chat/", 404, "404 page not found", "", "", "12"},
        {"HEAD", "/", 405, "405 method not allowed", "Allow", "GET", "12"},
        {"GET", "/API/version", 404, "404 page not found", "", "", "12"},
        {"GET", "", 301, "", "Location", "/?q=1", ""},
    };
    for (const auto& c : cases) {
        // The trace is shared by all cases and would otherwise grow from one to the next.
        passed.clear();
        base::Context ctx;
        Request request{.Ctx = ctx, .Method = c.method, .Path = c.path, .Query = "q=1"};
        test::RecordingWriter writer;
        router(request, writer);
        const auto name = c.method + " " + c.path;
        EXPECT_EQ(writer.Status(), c.status) << name;
        EXPECT_EQ(writer.Body(), c.body) << name;
        EXPECT_EQ(writer.Headers().Get(c.field), c.value) << name;
        EXPECT_EQ(passed, c.passed) << name;
    }
}

}  // namespace
}  // namespace net
