/*
 * Asks GeoClue on the system bus for one position. An attempt connects, gets a client object,
 * describes the application to it, starts it and then polls its Location until that names a place,
 * whose properties become the Fix. The steps depend on each other in this order, and TRY leaves at
 * the first that fails. Cancelling the Context also interrupts the D-Bus call under way.
 */
#include <gio/gio.h>

#include "base/log.h"
#include "desktop/location/location.h"

namespace location {
namespace {

constexpr const char* service = "org.freedesktop.GeoClue2";
constexpr const char* clientInterface = "org.freedesktop.GeoClue2.Client";
constexpr const char* properties = "org.freedesktop.DBus.Properties";
constexpr guint32 streetLevel = 6;

using value = std::unique_ptr<GVariant, decltype(&g_variant_unref)>;

// Refused access, a service that nobody provides and a missing bus socket count as switched off.
// Other failures, a timed-out call among them, become ErrNotFound, which Current replaces when its
// Context has ended.
base::Error failure(const GError* error) {
    base::log::Debug("the location service failed", {{"error", error->message}});
    const bool off = g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_ACCESS_DENIED) ||
                     g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN) ||
                     g_error_matches(error, G_IO_ERROR, G_IO_ERROR_NOT_FOUND);
    return off ? ErrOff : ErrNotFound;
}

// On a connection of its own: when that closes, the service stops locating for us.
class attempt {
public:
    explicit attempt(base::Context& ctx) : ctx(ctx) {}
    ~attempt() {
        // `bus` is still null when connecting failed.
        if (bus) g_dbus_connection_close_sync(bus, nullptr, nullptr);
        g_clear_object(&bus);
        g_object_unref(cancellable);
    }

    base::Result<Fix> Run() {
        const auto stop = ctx.OnCancel([this] { g_cancellable_cancel(cancellable); });
        TRY(connect());
        const auto client = pathIn(TRY(call("/org/freedesktop/GeoClue2/Manager",
                                            "org.freedesktop.GeoClue2.Manager", "GetClient", nullptr, "(o)")));
        // Both properties are set before Start, because GeoClue uses the DesktopId to decide
        // whether this application may locate.
        TRY(set(client, "DesktopId", g_variant_new_string("ai.orvanta.kovowenlo")));
        TRY(set(client, "RequestedAccuracyLevel", g_variant_new_uint32(streetLevel)));
        TRY(call(client, clientInterface, "Start", nullptr, "()"));  // answers once the person has
        while (true) {
            // Start returns before there is a position, and until then the path is "/". Polling
            // needs no main loop on this thread, which a signal subscription would.
            const auto place = pathIn(TRY(
                call(client, properties, "Get", g_variant_new("(ss)", clientInterface, "Location"), "(v)")));
            if (place != "/") return read(place);
            TRY(ctx.Sleep(std::chrono::milliseconds(100)));
        }
    }

private:
    // Looks up the bus address and connects to it directly, since g_bus_get_sync would hand out
    // the connection that the whole process shares.
    base::Result<> connect() {
        g_autoptr(GError) failed = nullptr;
        g_autofree char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SYSTEM, cancellable, &failed);
        const auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        if (address)
            bus = g_dbus_connection_new_for_address_sync(address, flags, nullptr, cancellable, &failed);
        // When the address was not found, `bus` is null too, and `failed` then holds the error of
        // that first step.
        if (!bus) return failure(failed);
        return {};
    }

    base::Result<value> call(const std::string& path, const char* interface, const char* method,
                             GVariant* arguments, const char* answerType) {
        // GDBus counts in whole milliseconds, so 3.2 ms left become 4. A deadline that has passed
        // becomes 1, because -1 would ask for GDBus's default timeout.
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(ctx.Deadline() - base::Context::Clock::now());
        g_autoptr(GError) failed = nullptr;
        auto* answer = g_dbus_connection_call_sync(
            bus, service, path.c_str(), interface, method, arguments, G_VARIANT_TYPE(answerType),
            G_DBUS_CALL_FLAGS_NONE, static_cast<int>(std::clamp<std::int64_t>(left.count(), 1, G_MAXINT)),
            cancellable, &failed);
        if (!answer) return failure(failed);
        return value(answer, g_variant_unref);
    }

    // `to` comes in floating, and g_variant_new takes it over.
    base::Result<value> set(const std::string& client, const char* name, GVariant* to) {
        return call(client, properties, "Set", g_variant_new("(ssv)", clientInterface, name, to), "()");
    }

    // "/" stands for none.
    static std::string pathIn(const value& answer) {
        // GetClient answers with the path itself, Get with a variant around it, which is opened
        // first. The inner value has a reference of its own, so `held` can let go of the outer
        // one.
        value held(g_variant_get_child_value(answer.get(), 0), g_variant_unref);
        if (g_variant_is_of_type(held.get(), G_VARIANT_TYPE_VARIANT))
            held.reset(g_variant_get_variant(held.get()));
        if (!g_variant_is_of_type(held.get(), G_VARIANT_TYPE_OBJECT_PATH)) return "/";
        return g_variant_get_string(held.get(), nullptr);
    }

    base::Result<Fix> read(const std::string& place) {
        const auto answer = TRY(call(place, properties, "GetAll",
                                     g_variant_new("(s)", "org.freedesktop.GeoClue2.Location"), "(a{sv})"));
        const value all(g_variant_get_child_value(answer.get(), 0), g_variant_unref);
        Fix fix;
        // The three values must be there as doubles. If one is missing, there is no fix, rather
        // than one with a zero in it.
        if (g_variant_lookup(all.get(), "Latitude", "d", &fix.Latitude) &&
            g_variant_lookup(all.get(), "Longitude", "d", &fix.Longitude) &&
            g_variant_lookup(all.get(), "Accuracy", "d", &fix.Accuracy))
            return fix;
        return ErrNotFound;
    }

    base::Context& ctx;
    GCancellable* const cancellable = g_cancellable_new();
    GDBusConnection* bus = nullptr;
};

}  // namespace

base::Result<Fix> locate(base::Context& ctx) { return attempt(ctx).Run(); }

}  // namespace location
