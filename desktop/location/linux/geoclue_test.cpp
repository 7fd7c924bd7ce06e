/*
 * Plays GeoClue on a test bus and checks what Current makes of its answers. The system bus address
 * is pointed at the session bus, so the code under test finds this service in place of a real one.
 * After serve() has claimed the name, a message filter replies to method calls according to
 * `mood`, which the test changes between its requests.
 */
#include <gio/gio.h>
#include <gtest/gtest.h>

#include <thread>

#include "desktop/location/location.h"
#include "testing/display/display.h"
#include "testing/outcome.h"
#include "testing/server.h"

namespace location {
namespace {

// GeoClue's side of the talk, on the test's bus.
class Locating : public testing::Test {
protected:
    // Refuses and Fails both turn down Start, with different errors; Searches accepts it but
    // leaves the location at "/".
    enum class Mood { Answers, Refuses, Fails, Searches };
    ~Locating() override {
        // The filter holds `this`, so the connection is closed while the members still exist. It
        // is null in a test that did not call serve().
        if (bus) g_dbus_connection_close_sync(bus, nullptr, nullptr);
        g_clear_object(&bus);
    }
    void serve() {
        const auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        bus = g_dbus_connection_new_for_address_sync(std::getenv("DBUS_SESSION_BUS_ADDRESS"), flags, nullptr,
                                                     nullptr, nullptr);
        // Installed before the name is requested, so that a call to the service cannot arrive
        // without an answer.
        g_dbus_connection_add_filter(bus, answer, this, nullptr);
        g_variant_unref(g_dbus_connection_call_sync(bus, "org.freedesktop.DBus", "/", "org.freedesktop.DBus",
                                                    "RequestName",
                                                    g_variant_new("(su)", "org.freedesktop.GeoClue2", 0),
                                                    nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
    }
    // GDBus runs filters on its worker thread while the test waits in Current, hence the atomic
    // `mood`.
    static GDBusMessage* answer(GDBusConnection* bus, GDBusMessage* call, gboolean incoming, gpointer self) {
        // Other messages pass unchanged, among them the reply to RequestName, which serve() is
        // waiting for.
        if (!incoming || g_dbus_message_get_message_type(call) != G_DBUS_MESSAGE_TYPE_METHOD_CALL) return call;
        const Mood mood = static_cast<Locating*>(self)->mood;
        const std::string_view method = g_dbus_message_get_member(call);
        // The empty tuple answers Set, and Start when it succeeds.
        const char* body = "()";
        // In GVariant's text form, the trailing comma makes a tuple of one, and the angle brackets
        // further down box a variant.
        if (method == "GetClient") body = "(objectpath '/Client/1',)";
        if (method == "Get")
            body = mood == Mood::Searches ? "(<objectpath '/'>,)" : "(<objectpath '/Location/0'>,)";
        if (method == "GetAll") body = "({'Latitude': <52.5>, 'Longitude': <13.4>, 'Accuracy': <80.0>},)";
        g_autoptr(GDBusMessage) reply = nullptr;
        if (method == "Start" && (mood == Mood::Refuses || mood == Mood::Fails)) {
            // GDBus knows the first name as its access-denied error, which becomes ErrOff. The
            // second is no standard error and ends as ErrNotFound.
            reply = g_dbus_message_new_method_error_literal(
                call, mood == Mood::Refuses ? "org.freedesktop.DBus.Error.AccessDenied" : "org.example.Broken",
                "no");
        } else {
            reply = g_dbus_message_new_method_reply(call);
            g_dbus_message_set_body(reply, g_variant_new_parsed(body));
        }
        g_dbus_connection_send_message(bus, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
        // Returning null means that the filter has consumed the message, so its reference is
        // dropped here.
        g_object_unref(call);
        return nullptr;
    }

    test::Display display;
    test::Variable systemBus{"DBUS_SYSTEM_BUS_ADDRESS", std::getenv("DBUS_SESSION_BUS_ADDRESS")};
    std::atomic<Mood> mood = Mood::Answers;
    GDBusConnection* bus = nullptr;
    base::Context ctx;
};

TEST_F(Locating, GivesAFixOrASentence) {
    // Nobody owns the service's name yet, and that counts as switched off.
    EXPECT_EQ(test::Failure(Current(ctx)), ErrOff.Text);
    serve();
    const auto fix = Current(ctx).value();
    EXPECT_EQ(std::tuple(fix.Latitude, fix.Longitude, fix.Accuracy), std::tuple(52.5, 13.4, 80.0));
    mood = Mood::Refuses;
    EXPECT_EQ(test::Failure(Current(ctx)), ErrOff.Text);
    mood = Mood::Fails;
    EXPECT_EQ(test::Failure(Current(ctx)), ErrNotFound.Text);
    mood = Mood::Searches;
    // The first request polls until the 300 ms are over and gives ErrNoAnswer. The second finds
    // the deadline already past, before it makes an attempt, and so gives the Context's own error.
    base::Context brief(ctx, std::chrono::milliseconds(300));
    EXPECT_EQ(test::Failure(Current(brief)), ErrNoAnswer.Text);
    EXPECT_EQ(test::Failure(Current(brief)), base::ErrDeadline.Text);
}

}  // namespace
}  // namespace location
