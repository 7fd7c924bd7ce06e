/*
 * Finds the accessibility bus and carries calls over it in batches. Bus asks the session bus for
 * the address, keeps one connection and remembers the processes behind bus names. Calls queues
 * requests until Run sends them and turns a private GLib context until each is answered, so
 * callbacks run on the thread that called Run and may queue more. Results reach them as Reply
 * values, which read as empty where something is missing. A time-out gives up the rest of the run,
 * and through a shared Bus it can keep other threads from asking that program for a moment.
 */
#include "assistant/screen/system/linux/bus.h"

#include <algorithm>

#include "base/text.h"

namespace screen {
namespace {

using clock = base::Context::Clock;

// Counts calls sent and not yet answered; the 65th stays in the queue until an answer comes in.
constexpr int mostInFlight = 64;
constexpr std::chrono::milliseconds silence{500};

// The launcher is asked over the session bus, the registry and the daemon over the accessibility
// bus.
const BusAddress launcher{"org.a11y.Bus", "/org/a11y/bus"};
const BusAddress registry{"org.a11y.atspi.Registry", RootPath};
const BusAddress daemon{"org.freedesktop.DBus", "/org/freedesktop/DBus"};

// What is still queued holds the context, and neither would ever be freed.
void drainAndRelease(GMainContext* context) {
    while (g_main_context_iteration(context, false)) continue;
    g_main_context_unref(context);
}

// While it lives, GLib brings the answers to this thread's calls here, and not to the window's loop.
class ownLoop {
public:
    explicit ownLoop(base::Context& ctx)
        : Cancel(g_cancellable_new()),
          link(new base::Context::Subscription(ctx.OnCancel([this] { g_cancellable_cancel(Cancel); }))) {
        g_main_context_push_thread_default(context);
    }
    ~ownLoop() {
        // The subscription goes first, so that a cancelled context can't reach Cancel after its
        // release. The pop has to come on the thread that pushed.
        link.reset();
        g_main_context_pop_thread_default(context);
        drainAndRelease(context);
        g_object_unref(Cancel);
    }

    // Blocks until something is dispatched, so it may be called only while an answer or a timer is
    // due.
    void Step() { g_main_context_iteration(context, true); }
    GMainContext* Context() const { return context; }

    GCancellable* const Cancel;

private:
    GMainContext* const context = g_main_context_new();
    std::unique_ptr<base::Context::Subscription> link;
};

// Rounds up and gives at least 1, because GLib takes -1 for its own default time-out. With 0.3 ms
// left, or with the deadline 1 ms past, the result is 1.
int millisecondsLeft(base::Context& ctx, std::chrono::milliseconds limit) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(
        std::min<clock::duration>(ctx.Deadline() - clock::now(), limit));
    return std::max(int(left.count()), 1);
}

// "Interface.Member" in its two parts.
std::pair<std::string, std::string> splitMember(std::string_view name) {
    // The name must hold a dot, as the result of the cut is used unchecked. "Accessible.GetState"
    // gives "org.a11y.atspi.Accessible" and "GetState"; a name that begins with "org." keeps its
    // interface as it is.
    const auto [interface, member] = *text::CutLast(name, ".");
    return {(name.starts_with("org.") ? "" : "org.a11y.atspi.") + std::string(interface), std::string(member)};
}

// A call that timed out or was cancelled gets the same code as one that `send` never sent, so
// callers need only one test for silence.
AXCode codeOf(const GError* error) {
    if (error->domain == G_IO_ERROR &&
        (error->code == G_IO_ERROR_TIMED_OUT || error->code == G_IO_ERROR_CANCELLED))
        return AXCode::NoAnswer;
    if (error->domain != G_DBUS_ERROR) return AXCode::Failure;
    switch (error->code) {
    case G_DBUS_ERROR_SERVICE_UNKNOWN:
    case G_DBUS_ERROR_NAME_HAS_NO_OWNER:
    case G_DBUS_ERROR_NO_REPLY:
        return AXCode::Gone;  // it left the bus instead
    // Qt says "unknown object" for a method that it lacks.
    default:
        return AXCode::NotImplemented;
    }
}

}  // namespace

BusConnection Connect(base::Context& ctx, const std::string& address, Peer peer) {
    // A semicolon separates alternative addresses, which GLib tries in turn, so a later one could
    // lead elsewhere than to a local socket.
    if (peer == Peer::Program && (!address.starts_with("unix:") || address.contains(';'))) return nullptr;
    ownLoop loop(ctx);
    g_autoptr(GSource) timer = g_timeout_source_new(millisecondsLeft(ctx, AXTimeout));
    const auto expired = [](gpointer cancel) -> gboolean {
        g_cancellable_cancel(G_CANCELLABLE(cancel));
        return G_SOURCE_REMOVE;
    };
    // Expiry only cancels. The attempt then finishes with an error, `done` stores null, and the
    // loop below ends in the usual way.
    g_source_set_callback(timer, expired, loop.Cancel, nullptr);
    g_source_attach(timer, loop.Context());

    // Empty means still under way, while a null inside means that the attempt failed.
    std::optional<GDBusConnection*> made;
    const auto done = [](GObject*, GAsyncResult* result, gpointer to) {
        *static_cast<decltype(made)*>(to) = g_dbus_connection_new_for_address_finish(result, nullptr);
    };
    // On a bus GLib must first say hello to be given a name; a program at the other end of a
    // direct connection is no bus.
    const int flags = G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                      (peer == Peer::Bus ? G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION : 0);
    g_dbus_connection_new_for_address(address.c_str(), GDBusConnectionFlags(flags), nullptr, loop.Cancel, done,
                                      &made);
    while (!made) loop.Step();
    // The context holds its own reference to the timer and may outlive this function with the
    // connection. Left attached, the timer could fire during the drain in `release`, when
    // loop.Cancel is long gone.
    g_source_destroy(timer);
    if (!*made) return nullptr;
    // It closes with its last reference. If it closes earlier, it tells the context that it was made in, and
    // that news holds both, and a descriptor, until it is delivered.
    const auto release = [home = g_main_context_ref(loop.Context())](GDBusConnection* connection) {
        g_object_unref(connection);
        drainAndRelease(home);
    };
    return {*made, release};
}

BusConnection Bus::Connection() {
    // Held throughout, so that a second thread waits for the connection instead of making another.
    // The silences have a different lock and are not held up by this.
    std::lock_guard lock(connecting);
    if (connection && !g_dbus_connection_is_closed(connection.get())) return connection;
    base::Context ctx;
    // The connection to the session bus lasts for this statement only. If it can't be made, the
    // call is answered with SwitchedOff, the address is empty and the result is null.
    const auto address =
        Calls(ctx, Connect(ctx, sessionAddress, Peer::Bus)).AskNow(launcher, "org.a11y.Bus.GetAddress").Text();
    connection = address.empty() ? nullptr : Connect(ctx, address, Peer::Bus);
    std::lock_guard names(mutex);
    // Names are unique only within the life of one bus, so a new connection must not inherit the
    // old processes.
    processes.clear();
    return connection;
}

std::vector<std::pair<std::string, int>> Bus::Members() {
    base::Context ctx;
    Calls calls(ctx, Connection());
    const auto listed = calls.AskNow(registry, "Accessible.GetChildren");
    // Copied, so that the lock isn't held while calls travel.
    const auto known = [&] {
        std::lock_guard lock(mutex);
        return processes;
    }();
    std::map<std::string, int> now;
    for (std::size_t i = 0; i < listed.Size(); i++) {
        const auto member = listed[i].Address();
        if (!member) continue;
        // Elements of a map don't move, so the callback can write through this reference during
        // Run although more members are added. A PID of 0 stands for unknown, and only such names
        // cost a call.
        auto& pid = now[member->Name] = known.contains(member->Name) ? known.at(member->Name) : 0;
        if (pid == 0)
            calls.Ask(daemon, "org.freedesktop.DBus.GetConnectionUnixProcessID",
                      g_variant_new("(s)", member->Name.c_str()),
                      [&pid](const Reply& reply) { pid = reply.Whole(); });
    }
    calls.Run();
    // Unknown ones are dropped and not remembered, so the next call asks for them again.
    std::erase_if(now, [](const auto& member) { return member.second == 0; });
    std::lock_guard lock(mutex);
    // Replaced as a whole, which also forgets the programs that have left.
    processes = now;
    return {now.begin(), now.end()};
}

void Bus::SwitchOn(base::Context& ctx) {
    // Goes to the session bus directly, since the launcher has the switch, and ignores the
    // outcome.
    Calls(ctx, Connect(ctx, sessionAddress, Peer::Bus))
        .AskNow(launcher, "org.freedesktop.DBus.Properties.Set",
                g_variant_new("(ssv)", "org.a11y.Status", "IsEnabled", g_variant_new_boolean(true)));
}

void Bus::NoteSilence(const std::string& name) {
    std::lock_guard lock(mutex);
    silentUntil[name] = clock::now() + silence;
}

bool Bus::IsSilent(const std::string& name) {
    std::lock_guard lock(mutex);
    // Sweeping at each question keeps the map small, and whatever is left after it is still
    // silent.
    std::erase_if(silentUntil, [](const auto& each) { return each.second < clock::now(); });
    return silentUntil.contains(name);
}

// Takes over the caller's reference. One layer of variant is removed, so a property that arrives
// as a variant holding "OK" reads as plain text. The inner value has its own reference and
// survives the release of the outer one.
Reply::Reply(GVariant* owned) : Code(AXCode::Done), value(owned, g_variant_unref) {
    if (g_variant_is_of_type(owned, G_VARIANT_TYPE_VARIANT))
        value.reset(g_variant_get_variant(owned), g_variant_unref);
}

std::size_t Reply::Size() const {
    return value && g_variant_is_container(value.get()) ? g_variant_n_children(value.get()) : 0;
}

Reply Reply::operator[](std::size_t index) const {
    // Past the end the reply is empty but keeps the code, so a method that returns nothing still
    // counts as done.
    return index < Size() ? Reply(g_variant_get_child_value(value.get(), index)) : Reply(Code);
}

std::string Reply::Text() const {
    // D-Bus has no maybe type, so that class can stand for a missing value here and in Number.
    const auto kind = value ? g_variant_classify(value.get()) : G_VARIANT_CLASS_MAYBE;
    if (kind != G_VARIANT_CLASS_STRING && kind != G_VARIANT_CLASS_OBJECT_PATH) return "";
    return g_variant_get_string(value.get(), nullptr);
}

double Reply::Number() const {
    switch (value ? g_variant_classify(value.get()) : G_VARIANT_CLASS_MAYBE) {
    case G_VARIANT_CLASS_BOOLEAN:
        return g_variant_get_boolean(value.get());
    case G_VARIANT_CLASS_INT32:
        return g_variant_get_int32(value.get());
    case G_VARIANT_CLASS_UINT32:
        return g_variant_get_uint32(value.get());
    case G_VARIANT_CLASS_DOUBLE:
        return g_variant_get_double(value.get());
    default:
        return 0;
    }
}

int Reply::Whole() const {
    const double number = Number();
    // Fractions are cut off. What doesn't fit gives 0, such as 3000000000 from an unsigned value,
    // and so does NaN, for which both comparisons fail.
    return number >= INT_MIN && number <= INT_MAX ? int(number) : 0;
}

std::optional<BusAddress> Reply::Address() const {
    BusAddress address{(*this)[0].Text(), (*this)[1].Text()};
    // GLib refuses a call to a malformed name or path without ever calling back, which would leave
    // Run waiting. Missing parts read as "" and fail here too.
    if (!g_dbus_is_name(address.Name.c_str()) || !g_variant_is_object_path(address.Path.c_str()))
        return std::nullopt;
    // AT-SPI uses this path to say that there is no object.
    if (address.Path == "/org/a11y/atspi/null") return std::nullopt;
    return address;
}

Calls::Calls(base::Context& ctx, BusConnection connection, std::chrono::milliseconds limit)
    : ctx(ctx), connection(std::move(connection)), limit(limit) {}

// Only this constructor sets `bus`; calls made on a bare connection neither heed silences nor note
// them.
Calls::Calls(base::Context& ctx, Bus& bus) : Calls(ctx, bus.Connection()) { this->bus = &bus; }

void Calls::Ask(const BusAddress& to, std::string_view method, GVariant* arguments, Then then) {
    // A new variant has a floating reference. Sinking it makes the queue its owner, so it is freed
    // even if the call is never sent.
    auto held = arguments ? std::shared_ptr<GVariant>(g_variant_ref_sink(arguments), g_variant_unref) : nullptr;
    waiting.push_back({this, to, std::string(method), std::move(held), std::move(then)});
}

void Calls::Get(const BusAddress& of, std::string_view property, Then then) {
    const auto [interface, name] = splitMember(property);
    Ask(of, "org.freedesktop.DBus.Properties.Get", g_variant_new("(ss)", interface.c_str(), name.c_str()),
        std::move(then));
}

void Calls::Run() {
    if (waiting.empty()) return;
    ownLoop loop(ctx);
    givenUp = loop.Cancel;
    while (!waiting.empty() || inFlight > 0) {
        // With 100 calls waiting, 64 go out at once, and each step that brings answers makes room
        // for as many more.
        if (waiting.empty() || inFlight == mostInFlight) {
            loop.Step();
            continue;
        }
        // Taken off the queue before it is sent, because `send` may answer on the spot and the
        // callback may add to the queue.
        auto next = std::move(waiting.front());
        waiting.pop_front();
        send(std::move(next));
    }
}

void Calls::send(call one) {
    if (!connection) return one.Answer(Reply(AXCode::SwitchedOff));
    // Tested at sending and not in Ask, so calls that were queued before a time-out are answered
    // at once instead of waiting for their own.
    if (ctx.Cancelled() || g_cancellable_is_cancelled(givenUp) || (bus && bus->IsSilent(one.To.Name)))
        return one.Answer(Reply(AXCode::NoAnswer));
    const auto [interface, method] = splitMember(one.Method);
    const auto* sent = new call(std::move(one));  // `answered` is called in every case, and takes it
    inFlight++;
    // An empty name becomes null, as on a direct connection, where there are no bus names.
    g_dbus_connection_call(connection.get(), sent->To.Name.empty() ? nullptr : sent->To.Name.c_str(),
                           sent->To.Path.c_str(), interface.c_str(), method.c_str(), sent->Arguments.get(),
                           nullptr, G_DBUS_CALL_FLAGS_NONE, millisecondsLeft(ctx, limit), givenUp, answered,
                           const_cast<call*>(sent));
}

void Calls::answered(GObject* source, GAsyncResult* result, gpointer data) {
    const std::unique_ptr<call> one(static_cast<call*>(data));
    auto& calls = *one->Owner;
    // Must happen for failures too, or Run would never see the count reach 0.
    calls.inFlight--;
    g_autoptr(GError) error = nullptr;
    if (auto* results = g_dbus_connection_call_finish(G_DBUS_CONNECTION(source), result, &error))
        return one->Answer(Reply(results)[0]);
    if (g_error_matches(error, G_IO_ERROR, G_IO_ERROR_TIMED_OUT)) {
        // Cancels what is in flight and makes `send` turn away the rest, for other programs as
        // well, so the whole run costs one time-out. If the context itself was cancelled, the
        // program isn't blamed for it.
        g_cancellable_cancel(calls.givenUp);
        if (calls.bus && !calls.ctx.Cancelled()) calls.bus->NoteSilence(one->To.Name);
    }
    one->Answer(Reply(codeOf(error)));
}

Reply Calls::AskNow(const BusAddress& to, std::string_view method, GVariant* arguments) {
    Reply answer;
    // Run also sends whatever was queued earlier, so those callbacks run in here as well. It
    // returns only when all are answered, which is why the callback may refer to a local.
    Ask(to, method, arguments, [&](const Reply& reply) { answer = reply; });
    Run();
    return answer;
}

Reply Calls::GetNow(const BusAddress& of, std::string_view property) {
    Reply answer;
    Get(of, property, [&](const Reply& reply) { answer = reply; });
    Run();
    return answer;
}

}  // namespace screen
