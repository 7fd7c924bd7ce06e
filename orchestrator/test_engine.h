// A whole engine between a test and the scripted cloud.
#pragma once
#include <gtest/gtest.h>

#include <map>

#include "base/files/files.h"
#include "base/json/json.h"
#include "base/text.h"
#include "net/client.h"
#include "orchestrator/cloud/cloud.h"
#include "orchestrator/server.h"
#include "testing/cloud.h"

namespace orchestrator {

// Status 0 means that no response came; Ask then puts the error's text into Body.
struct answered {
    int Status = 0;
    net::Headers Headers;
    std::string Body;

    // Gives the answer's "error" member, or the whole body marked "not JSON", so that a failed
    // comparison shows what came instead.
    std::string Error() const {
        auto body = json::Parse(text::Trim(Body));
        return body ? std::string(json::Text(json::Find(*body, "error"))) : "not JSON: " + Body;
    }
};

class engine {
public:
    // Must be built first: the account variable and the choice of cloud both need its address.
    test::Cloud Cloud;

private:
    test::Variable account;

public:
    // Used without Serve, so there is no flusher, reporter, engine note or signal watch around it.
    orchestrator::Server Server;

    struct Options {
        std::string Token;
        std::string Address;  // of another cloud than the scripted one
        std::string Path;     // of the cloud's address
        bool Makers = false;  // the scripted cloud stands for the maker's
        bool NoAccount = false;
    };
    engine() : engine(Options()) {}
    explicit engine(Options options)
        : account("KOVOWENLO_ACCOUNT_HOST", options.NoAccount ? "" : Cloud.Server.Url()),
          Server({.Address = "127.0.0.1:11434",
                  .GatewayToken = options.Token,
                  .Cloud = choose(options),
                  .RequestLogger = *initRequestLogging("127.0.0.1:11434")}) {
        // Any free port will do, so several engines can run at once. The Server is still told
        // 11434, which is not where it listens.
        auto listener = net::Listener::Open("127.0.0.1:0");
        EXPECT_TRUE(listener) << listener.error().Text();
        serving = *net::Server::Serve(*std::move(listener), Server.Handler());
    }

    std::string Url(std::string_view path) const { return "http://" + serving->Address() + std::string(path); }

    base::Result<std::unique_ptr<net::Response>> Open(const std::string& method, std::string_view path,
                                                      std::string body = "", net::Headers headers = {}) {
        return net::Client{.Redirects = net::Redirects::Refuse}.Do(
            ctx, {.Method = method, .Url = Url(path), .Headers = std::move(headers), .Body = std::move(body)});
    }
    // If the response began but its body could not be read, the status stays and Body holds the
    // read error.
    answered Ask(const std::string& method, std::string_view path, std::string body = "",
                 net::Headers headers = {}) {
        auto response = Open(method, path, std::move(body), std::move(headers));
        if (!response) return {.Body = response.error().Text()};
        auto text = net::ReadAll(ctx, **response);
        return {(*response)->Status, (*response)->Headers, text ? *text : text.error().Text()};
    }
    // A chat of one message; `more` are further members of the request.
    answered Chat(std::string_view more = "") {
        // `more` has to begin with a comma: `,"stream":false` gives
        // `"messages":[...],"stream":false}`.
        return Ask(
            "POST", "/api/chat",
            R"({"model":"practice","messages":[{"role":"user","content":"hi"}])" + std::string(more) + "}");
    }

    // Closes only the HTTP side, so later requests fail while Server and its state live on.
    void Stop() { serving->Close(); }

private:
    // Runs while Server is being initialised, when only the members above it exist. The variable
    // lasts just for this call, long enough for chooseCloud to read it. A given Address replaces
    // the scripted cloud's, and Path is then not used.
    cloudAccess choose(const Options& options) {
        const test::Variable address("KOVOWENLO_CLOUD_BASE_URL", options.Address.empty()
                                                                     ? Cloud.Server.Url() + options.Path
                                                                     : options.Address);
        auto cloud = chooseCloud();
        // Set by hand, so that Makers decides it, whatever chooseCloud made of the scripted
        // address.
        cloud.own = !options.Makers;
        return cloud;
    }

    base::Context ctx;
    std::unique_ptr<net::Server> serving;  // last: its handlers use what stands above
};

}  // namespace orchestrator
