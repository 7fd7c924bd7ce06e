// The accessibility bus (AT-SPI), and calls to the programs on it, many at a time.
#pragma once
#include <gio/gio.h>

#include <deque>
#include <map>
#include <mutex>

#include "assistant/screen/ports/accessibility.h"

namespace screen {

struct BusAddress {
    std::string Name{}, Path{};
    bool operator==(const BusAddress&) const = default;
};
inline constexpr const char* RootPath = "/org/a11y/atspi/accessible/root";  // of every program

using BusConnection = std::shared_ptr<GDBusConnection>;

// Safe to use from several threads.
class Bus {
public:
    explicit Bus(std::string sessionAddress) : sessionAddress(std::move(sessionAddress)) {}

    BusConnection Connection();                          // made at first need; null when there is no bus
    std::vector<std::pair<std::string, int>> Members();  // the programs on it: bus name and process
    // Tells the session that somebody reads trees, whereupon Qt programs join. The desktop remembers it.
    void SwitchOn(base::Context& ctx);

    // Of a program that let a read time out just now nothing more is asked: one operation costs one time-out.
    void NoteSilence(const std::string& name);
    bool IsSilent(const std::string& name);

private:
    const std::string sessionAddress;

    // Guarded by connecting.
    std::mutex connecting;
    BusConnection connection;

    // Guarded by mutex.
    std::mutex mutex;
    std::map<std::string, int> processes;  // a bus name is never given twice
    std::map<std::string, base::Context::Clock::time_point> silentUntil;
};

// To a bus, or straight to a program. Null when it is not there in time.
enum class Peer { Bus, Program };
BusConnection Connect(base::Context& ctx, const std::string& address, Peer peer);

// What a call gave. A part that is missing or of another type, as a stranger's may be, reads as empty.
class Reply {
public:
    explicit Reply(AXCode code = AXCode::NoAnswer) : Code(code) {}
    explicit Reply(GVariant* owned);
    explicit operator bool() const { return Code == AXCode::Done; }

    std::size_t Size() const;  // of a tuple or an array
    Reply operator[](std::size_t index) const;
    std::string Text() const;
    double Number() const;  // a truth value is 1 or 0
    int Whole() const;
    std::optional<BusAddress> Address() const;

    AXCode Code;

private:
    std::shared_ptr<GVariant> value;
};

// Calls that travel together, which takes a fifth of the time of one after the other. For one thread.
class Calls {
public:
    using Then = std::function<void(const Reply&)>;  // it may ask more
    Calls(base::Context& ctx, BusConnection connection, std::chrono::milliseconds limit = AXTimeout);
    Calls(base::Context& ctx, Bus& bus);  // for reading: it minds the bus's silences

    // `method` is "Interface.Method", under org.a11y.atspi unless it begins with "org.". `then` gets the first
    // result.
    void Ask(const BusAddress& to, std::string_view method, GVariant* arguments, Then then);
    void Get(const BusAddress& of, std::string_view property, Then then);
    void Run();  // until all are answered; after one time-out the others are given up

    Reply AskNow(const BusAddress& to, std::string_view method, GVariant* arguments = nullptr);
    Reply GetNow(const BusAddress& of, std::string_view property);

private:
    struct call {
        Calls* Owner;
        BusAddress To;
        std::string Method;
        std::shared_ptr<GVariant> Arguments;
        Then Answer;
    };
    void send(call one);
    static void answered(GObject* source, GAsyncResult* result, gpointer data);

    base::Context& ctx;
    const BusConnection connection;
    const std::chrono::milliseconds limit;
    Bus* bus = nullptr;
    std::deque<call> waiting;
    int inFlight = 0;
    GCancellable* givenUp = nullptr;  // while it runs
};

}  // namespace screen
