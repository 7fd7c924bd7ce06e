#include "assistant/retries.h"

#include <gmock/gmock.h>

#include "net/client.h"
#include "sdk/chat_failure.h"
#include "sdk/error.h"

namespace assistant {
namespace {

using namespace std::chrono_literals;
using base::Error;

Error status(int code, std::string message = "no", std::chrono::seconds after = 0s) {
    return Error::Of(sdk::StatusError{code, "", std::move(message), after});
}

std::string meaning(const Error& error) {
    std::string out;
    if (RetryableModelError(error)) out += "retry ";
    if (ConnectionFailure(error)) out += "connection ";
    if (UploadTooLarge(error)) out += "upload ";
    if (AnswerLost(error)) out += "lost ";
    return out;
}

TEST(Retries, WhatAnErrorMeans) {
    const struct {
        base::Error Error;
        std::string_view Want;
    } cases[] = {
        {Error(base::ErrCancelled).WithKind(sdk::ErrConnection), ""},
        {base::ErrDeadline, ""},
        {net::ErrNetwork, "retry connection "},
        {sdk::ErrConnection, "retry connection "},
        {sdk::ErrAnswerCutOff, ""},
        {sdk::ErrMayPass, "retry "},
        {Error::Of(sdk::AuthorizationError{}), ""},
        {status(400), ""},
        {status(400).WithKind(sdk::ErrToolsRefused), ""},
        {status(400).WithKind(sdk::ErrToolsRefused).WithKind(sdk::ErrMayPass), "retry "},
        {status(408), "upload "},
        {status(408).WithKind(sdk::ErrConnection), "retry connection upload "},
        {status(413), "upload "},
        {status(429), "retry "},
        {status(429).WithKind(sdk::ErrTooLarge), "upload "},
        {status(502).WithKind(sdk::ErrConnection), "retry connection "},
        {status(502).WithKind(sdk::ErrConnection).WithKind(sdk::ErrAnswerCutOff), "retry connection lost "},
        {status(503), "retry "},
        {status(504), "retry lost "},
    };
    for (const auto& c : cases) EXPECT_EQ(meaning(c.Error), c.Want) << c.Error.Text();
}

TEST(Retries, WaitsDoubleUpToTheirCap) {
    const Error network(net::ErrNetwork);
    const struct {
        base::Error Error;
        std::int64_t Attempt;
        std::chrono::nanoseconds Want;
    } cases[] = {
        {status(503), 1, 250ms}, {status(503), 3, 1s},           {status(503), 10, 2s}, {status(503), 11, 60s},
        {status(429), 1, 5s},    {status(429), 4, 40s},          {status(429), 5, 60s}, {network, 6, 8s},
        {network, 7, 15s},       {network, EndlessRetries, 15s},
    };
    for (const auto& c : cases)
        EXPECT_THAT(RetryDelay(c.Attempt, c.Error),
                    testing::AllOf(testing::Ge(c.Want), testing::Le(c.Want * 1.25)))
            << c.Error.Text() << " " << c.Attempt;
    EXPECT_EQ(RetryDelay(9, status(503, "", 3s)), 3s);
    EXPECT_EQ(RetryDelay(1, status(429, "", 120s)), 60s);
}

TEST(Retries, TheirNumberCanBeSet) {
    EXPECT_EQ(MaxRetriesFor(status(503), 0), EndlessRetries);
    EXPECT_EQ(MaxRetriesFor(status(503), 50), 50);
    EXPECT_EQ(MaxRetriesFor(status(503), -1), 0);
    EXPECT_EQ(MaxRetriesFor(status(400).WithKind(sdk::ErrToolsRefused).WithKind(sdk::ErrMayPass), 50), 10);
}

}  // namespace
}  // namespace assistant
