/*
 * Sends requests straight through the guards to small handlers, with no network between, and
 * checks who gets in, which route answers and what is logged. The fixture keeps the settings of a
 * request in fields that a test changes as it goes; each request builds its table and guards anew
 * from them, so a change counts from the next request on. Status and body come back as one string,
 * while the headers stay in a field until the next request overwrites them.
 */
#include "desktop/ui/http/guards.h"

#include <gmock/gmock.h>

#include "testing/home.h"
#include "testing/log.h"
#include "testing/outcome.h"
#include "testing/server.h"

namespace ui {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;

const net::Headers cookie{{"Cookie", "token=secret"}};

class Guards : public testing::Test {
protected:
    // "200 the matched pattern, its value"
    std::string Ask(std::string method, std::string path, net::Headers headers = cookie) {
        const Handler echo = [](Call& call) {
            return call.AnswerBytes("text/plain", call.Request.Pattern + "," + call.PathValue);
        };
        std::vector<Route> routes{
            {"GET", "/", Guard::None, echo},
            {"POST", "/", Guard::None, echo},
            {"OPTIONS", "/", Guard::Window, echo},
            {"GET", "/api/chat/{id}", Guard::Window, echo},
            {"GET", "/api/chat/new", Guard::Window, echo},
            {"POST", "/api/chat/{id}/cut", Guard::Window, echo},
            {"GET", "/api/preview/", Guard::None, echo},
            {"POST", "/api/me", Guard::Session, echo},
            {"POST", "/api/redeem", Guard::Pairing, echo},
            {"GET", "/api/socket", Guard::Socket, echo},
            {"GET", "/api/own", Guard::Window, Own},
        };
        base::Context ctx;
        // Set last, so that the name under test stands whatever headers the test passed.
        headers.Set("Host", Host);
        net::Request request{ctx, std::move(method), std::move(path), "", std::move(headers)};
        test::RecordingWriter writer;
        Guarded(std::move(routes), Options)(request, writer);
        Answered = writer.Headers();
        return std::to_string(writer.Status()) + " " + writer.Body();
    }
    // std::stoi stops at the space after the number, so "403 {...}" gives 403.
    int Status(std::string method, std::string path, net::Headers headers = cookie) {
        return std::stoi(Ask(std::move(method), std::move(path), std::move(headers)));
    }

    GuardOptions Options{.Token = "secret"};
    std::string Host = "127.0.0.1:3001";
    Handler Own;
    net::Headers Answered;
    test::Log Log;
};

// "a%2Fb" is one segment with the value "a/b", as the path is split before it is decoded.
// "/api/chat/" has an empty third segment, which {id} does not take, so it falls to "/". A POST to
// "/api/chat/7" does too, since the table has that path only for GET.
TEST_F(Guards, TheMostSpecificRouteAnswers) {
    const struct {
        std::string method, path, want;
    } cases[] = {
        {"GET", "/api/chat/7", "200 GET /api/chat/{id},7"},
        {"HEAD", "/api/chat/a%2Fb", "200 GET /api/chat/{id},a/b"},
        {"GET", "/api/chat/new", "200 GET /api/chat/new,"},
        {"POST", "/api/chat/new/cut", "200 POST /api/chat/{id}/cut,new"},
        {"GET", "/api/chat/", "200 GET /,api/chat/"},
        {"POST", "/api/chat/7", "200 POST /,api/chat/7"},
        {"GET", "/api/preview/p/a%20b.css", "200 GET /api/preview/,p/a b.css"},
        {"GET", "/", "200 GET /,"},
        {"TRACE", "/api/chat/7", "405 Method Not Allowed\n"},
    };
    for (const auto& c : cases) EXPECT_EQ(Ask(c.method, c.path), c.want) << c.method << " " << c.path;
}

// The near misses are a shortened token, a lengthened one and a cookie whose name merely ends in
// "token". Where two cookies are called token, one right value is enough, even as the last. "/x"
// is guarded through the OPTIONS route of "/".
TEST_F(Guards, OnlyTheWindowsCookieLetsIn) {
    const std::pair<std::string, std::string> guarded[] = {
        {"GET", "/api/chat/7"}, {"POST", "/api/me"}, {"GET", "/api/socket"}, {"OPTIONS", "/x"}};
    for (const auto& [method, path] : guarded) {
        for (const auto* wrong : {"", "token=", "token=secre", "token=secrets", "mytoken=secret"}) {
            EXPECT_EQ(Ask(method, path, {{"Cookie", wrong}}), "403 {\"error\":\"Token is required\"}\n")
                << path;
            EXPECT_FALSE(Answered.Has("X-Request-ID"));
        }
        EXPECT_EQ(Status(method, path, {{"Cookie", "token=another; a=b; token=secret"}}), 200) << path;
        EXPECT_FALSE(Answered.Has("Set-Cookie"));
    }
    Options.Token = "";
    EXPECT_EQ(Status("GET", "/api/chat/7", {{"Cookie", "token="}}), 403);
    Options.Dev = true;
    // Dev asks for no cookie, yet a socket still depends on the origin: localhost passes on
    // another port, a foreign site does not.
    EXPECT_EQ(Status("GET", "/api/socket", {{"Origin", "http://localhost:5173"}}), 200);
    EXPECT_EQ(Status("GET", "/api/socket", {{"Origin", "https://site.example"}}), 403);
}

TEST_F(Guards, AnotherPageOnThisMachineOnlyReads) {
    const auto from = [](std::string origin) {
        return net::Headers{{"Cookie", "token=secret"}, {"Origin", origin}};
    };
    // Scheme, host and port all count, so https on the window's own address is another origin too.
    // "/unguarded" falls to the POST route with Guard::None: its refusal has nothing to do with
    // the cookie.
    for (const auto* other : {"http://127.0.0.1:8080", "https://127.0.0.1:3001", "null", ""}) {
        EXPECT_EQ(Status("GET", "/api/chat/7", from(other)), 200) << other;
        EXPECT_EQ(Status("GET", "/api/socket", from(other)), 403) << other;
        for (const auto* path : {"/api/chat/7/cut", "/api/me", "/unguarded"})
            EXPECT_EQ(Status("POST", path, from(other)), 403) << other << path;
    }
    EXPECT_EQ(Status("POST", "/api/chat/7/cut", from("http://127.0.0.1:3001")), 200);
    EXPECT_EQ(Status("GET", "/api/socket", from("http://127.0.0.1:3001")), 200);
}

TEST_F(Guards, OnlyPairedDevicesComeByAnotherName) {
    // The port plays no part in whether a name is our own, and Dev changes none of these answers.
    // Even Guard::None refuses a foreign name, while the pairing route takes it without a cookie.
    for (const bool dev : {false, true}) {
        Options.Dev = dev;
        for (const auto* own : {"localhost:3001", "[::1]:80", "127.0.0.1"}) {
            Host = own;
            EXPECT_EQ(Status("GET", "/"), 200) << own;
        }
        for (const auto* other : {"site.example:3001", "127.0.0.1.site.example", "a.localhost:3001", "", "@"}) {
            Host = other;
            for (const auto* path : {"/", "/api/chat/7", "/api/preview/p", "/api/socket"})
                EXPECT_EQ(Status("GET", path), 403) << other << path;
            EXPECT_EQ(Status("POST", "/api/redeem", {}), 200);
        }
    }
    // Host is still "@" and Dev still on from the last round. The hold opens the socket without a
    // cookie, while the chat route stays shut under that name although the cookie is sent.
    Options.AdmitDevice = [](net::Request&) { return std::optional<base::Hold>(std::in_place); };
    EXPECT_EQ(Status("GET", "/api/socket", {}), 200);
    EXPECT_EQ(Status("GET", "/api/chat/7"), 403);
}

TEST_F(Guards, CrossOriginHeadersFollowTheEnvironment) {
    const test::Variable on("KOVOWENLO_CORS", "yes");
    // The body is empty where the echo handler would have named its pattern, so the request is
    // answered before it gets there. A GET still needs the cookie.
    EXPECT_EQ(Ask("OPTIONS", "/api/chat/7", {}), "200 ");
    EXPECT_EQ(Answered.Get("Access-Control-Allow-Origin"), "*");
    EXPECT_EQ(Status("GET", "/api/chat/7", {}), 403);
    const test::Variable off("KOVOWENLO_CORS", " false ");
    EXPECT_EQ(Status("OPTIONS", "/api/chat/7", {}), 403);
    EXPECT_FALSE(Answered.Has("Access-Control-Allow-Origin"));
}

TEST_F(Guards, AHandlersEndIsAnsweredAndLogged) {
    const struct {
        Handler handler;
        std::string answer, logged;
    } cases[] = {
        {[](Call& call) { return call.AnswerEmpty(); }, "204 ", "level=DEBUG [^\n]*http.status=204"},
        {[](Call&) { return Refusal(409, "busy"); }, "409 {\"error\":\"busy\"}\n",
         "level=INFO [^\n]*status=409"},
        {[](Call&) { return PlainRefusal(503, "later"); }, "503 later\n", "level=WARN [^\n]*status=503"},
        {[](Call&) { return base::Error("<a>"); }, "500 {\"error\":\"\\u003ca\\u003e\"}\n",
         "level=ERROR [^\n]*error=<a> http.method=GET http.path=/api/own [^\n]*status=500"},
        {[](Call&) -> base::Result<> { throw std::runtime_error("secret"); },
         "500 {\"error\":\"internal server error\"}\n", "level=ERROR [^\n]*panic=secret"},
    };
    // The text of a returned error reaches the client, escaped; that of an exception goes to the
    // log alone.
    for (const auto& c : cases) {
        Own = c.handler;
        EXPECT_EQ(Ask("GET", "/api/own"), c.answer);
        EXPECT_THAT(Log.Text(), ContainsRegex(c.logged));
        EXPECT_EQ(Answered.Get("X-Frame-Options"), "DENY");
    }
    // Answered still belongs to the last case, the handler that threw.
    EXPECT_EQ(Answered.Get("Connection"), "close");
    Ask("GET", "/api/preview/p");
    EXPECT_FALSE(Answered.Has("X-Frame-Options"));
}

TEST_F(Guards, ARequiredUpdateLetsNothingStart) {
    Options.UpdateRequired = [] { return wenloconfig::Requirement{"2.0.0", "Too old."}; };
    // No cookie is sent, and yet the answer is 426 and not 403: the gate stands before the guard.
    EXPECT_EQ(Ask("POST", "/api/chat/7/cut", {}),
              "426 {\"error\":\"Too old.\",\"minimumVersion\":\"2.0.0\",\"updateRequired\":true}\n");
    EXPECT_EQ(Status("GET", "/api/socket", {{"Upgrade", "WebSocket"}}), 426);
    // The first only begins like the open path "/api/v1/update"; the second starts with "/api/"
    // once %61 is decoded to "a".
    for (const auto* path : {"/api/v1/updates", "/%61pi/chat/7/cut"})
        EXPECT_EQ(Status("POST", path), 426) << path;
    for (const auto* path : {"/api/v1/update", "/api/v1/update/install", "/api/v1/settings", "/api/me",
                             "/api/signout", "/elsewhere"})
        EXPECT_EQ(Status("POST", path), 200) << path;
    EXPECT_EQ(Status("GET", "/api/chat/7"), 200);
    EXPECT_EQ(Status("OPTIONS", "/api/chat/7"), 200);
    EXPECT_THAT(test::Failure(CheckNoUpdateRequired(Options.UpdateRequired)), HasSubstr("run tasks: Too old."));
}

}  // namespace
}  // namespace ui
