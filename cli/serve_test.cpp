/*
 * Runs the whole engine inside the test process, with a temporary home and a local port, and
 * checks what it prints and which key files it leaves. serveOnce is one full life of the engine;
 * the first test repeats it with changed key files in between, and the second makes RunServer fail
 * by holding the port itself.
 */
#include "cli/serve.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include <thread>

#include "base/files/files.h"
#include "net/client.h"
#include "testing/cloud.h"

namespace cli {
namespace {

using testing::HasSubstr;

// Starts the engine, waits until it answers, stops it as a terminal does, and gives what it printed before.
std::string serveOnce() {
    std::string address;
    {
        // Port 0 lets the system choose a free one; the listener closes with this block, so that
        // RunServer can open the same address.
        auto free = *net::Listener::Open("127.0.0.1:0");
        address = free.Address();
    }
    test::Variable host("KOVOWENLO_HOST", address);
    testing::internal::CaptureStdout();
    std::optional<base::Result<>> result;
    std::jthread serving([&] { result.emplace(RunServer()); });
    // An answer also shows that the engine is up; a SIGINT that nobody watches for would end the
    // test process.
    EXPECT_TRUE(test::Eventually([&] {
        base::Context ctx;
        return net::Client().Do(ctx, {.Url = "http://" + address + "/api/version"}).has_value();
    }));
    kill(getpid(), SIGINT);
    // The thread fills result, so it may be read only after the join.
    serving.join();
    EXPECT_TRUE(*result) << result->error().Text();
    return testing::internal::GetCapturedStdout();
}

TEST(Serve, MakesTheDevicesKeyOnce) {
    test::TemporaryHome home;
    test::Cloud cloud;
    auto key = home.File(".kovowenlo/id_ed25519");
    auto printed = serveOnce();
    auto line = files::Read(key + ".pub");
    ASSERT_TRUE(line);
    EXPECT_THAT(printed, HasSubstr("Couldn't find '" + key +
                                   "'. Generating new private key.\n"
                                   "Your new public key is: \n\n" +
                                   *line + "\n"));
    EXPECT_EQ(files::Stat(key)->Mode, 0600u);
    EXPECT_EQ(files::Stat(key + ".pub")->Mode, 0644u);

    // The private key alone is enough: the public half is made from it again, and nothing is
    // printed about it.
    auto before = *files::Read(key);
    ASSERT_TRUE(files::Remove(key + ".pub"));
    EXPECT_THAT(serveOnce(), testing::Not(HasSubstr("key")));
    EXPECT_EQ(*files::Read(key), before);
    EXPECT_EQ(files::Read(key + ".pub").value_or(""), *line);

    // A public key that does not belong to the private one is replaced too.
    ASSERT_TRUE(files::Write(key + ".pub", "ssh-ed25519 of the key before\n"));
    serveOnce();
    EXPECT_EQ(files::Read(key + ".pub").value_or(""), *line);
    EXPECT_EQ(files::Stat(home.File(".kovowenlo"))->Mode, 0700u);
}

TEST(Serve, SaysWhenItsPortIsTaken) {
    test::TemporaryHome home;
    // It accepts no request, so the version question gets no answer and RunServer passes on the
    // listener's own error.
    auto taken = *net::Listener::Open("127.0.0.1:0");
    test::Variable host("KOVOWENLO_HOST", taken.Address());
    auto served = RunServer();
    ASSERT_FALSE(served);
    EXPECT_THAT(served.error().Text(), HasSubstr("address already in use"));
}

}  // namespace
}  // namespace cli
