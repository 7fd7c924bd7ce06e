/*
 * Runs the system's keychain against a gnome-keyring-daemon on a private bus, with its data in a
 * temporary home so that the person's own keyring stays out of it. SetUp starts the bus, puts its
 * address into the environment and only then starts the daemon, which looks for the bus there. The
 * test then stores, removes, locks, and at last takes the bus away.
 */
#include "platform/keychain.h"

#include <gtest/gtest.h>

#include "base/process/piped_program.h"
#include "base/text.h"
#include "testing/home.h"
#include "testing/outcome.h"
#include "testing/server.h"

namespace platform {
namespace {

// A real keyring, on a bus of its own.
class KeychainTest : public testing::Test {
protected:
    void SetUp() override {
        bus = base::PipedProgram::Start({.Arguments = {"dbus-daemon", "--session", "--print-address"}}).value();
        // The bus chooses its address itself and prints it on a line.
        address.emplace("DBUS_SESSION_BUS_ADDRESS", std::string(text::Trim(bus->Read(ctx).value())));
        // The daemon reads the password from its input to the end; printf adds no line break that
        // would become part of it.
        const auto script = "printf password | gnome-keyring-daemon --foreground --unlock --components=secrets";
        keyring = base::PipedProgram::Start({.Arguments = {"sh", "-c", script}}).value();
        // The daemon takes a while to get its name on the bus, and a question asked before that
        // would fail.
        ASSERT_TRUE(test::Eventually([&] {
            return AskBus("org.freedesktop.DBus", "/", {"org.freedesktop.DBus.ListNames"}).contains("secrets");
        }));
    }
    std::string AskBus(const std::string& whom, const std::string& path, std::vector<std::string> question) {
        question.insert(question.begin(), {"dbus-send", "--session", "--print-reply", "--dest=" + whom, path});
        return base::Run(ctx, {.Arguments = question}).value().Output;
    }

    base::Context root;
    base::Context ctx{root, 3 * test::Limit};
    test::TemporaryHome home;
    // Members are destroyed in reverse order, so home has to stand before the variables that hold
    // its path, and address before the programs that use it.
    test::Variable data{"XDG_DATA_HOME", home.Path()}, runtime{"XDG_RUNTIME_DIR", home.Path()};
    test::Variable x11{"DISPLAY", std::nullopt}, wayland{"WAYLAND_DISPLAY", std::nullopt};  // nobody is asked
    std::optional<test::Variable> address;
    std::unique_ptr<base::PipedProgram> bus, keyring;

    const std::unique_ptr<Keychain> keychain = SystemKeychain();
    const KeychainItem item{"Some Service", "key"};
};

TEST_F(KeychainTest, KeepsASecretAndTellsLockedFromMissing) {
    EXPECT_TRUE(keychain->Available(ctx));
    EXPECT_EQ(keychain->Find(ctx, item).value(), std::nullopt);
    ASSERT_EQ(test::Failure(keychain->Store(ctx, item, "first")), "");
    EXPECT_TRUE(keychain->Remove(ctx, item));
    EXPECT_EQ(keychain->Find(ctx, item).value(), std::nullopt);
    EXPECT_TRUE(keychain->Store(ctx, item, "second"));
    EXPECT_EQ(keychain->Find(ctx, item).value(), "second");

    // The item is still there but can no longer be read, so Find has to fail and not say that
    // there is none.
    AskBus("org.freedesktop.secrets", "/org/freedesktop/secrets",
           {"org.freedesktop.Secret.Service.Lock", "array:objpath:/org/freedesktop/secrets/collection/login"});
    EXPECT_NE(test::Failure(keychain->Find(ctx, item)), "");

    keyring.reset();
    bus.reset();
    EXPECT_FALSE(keychain->Available(ctx));
    // Without a bus nothing is known about the item, so this is an error too.
    EXPECT_FALSE(keychain->Find(ctx, item));
}

}  // namespace
}  // namespace platform
