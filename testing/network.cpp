#include "testing/network.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>
#include <cerrno>
#include <map>
#include <mutex>

#include "net/url.h"

namespace test {
namespace {

std::atomic<bool> staying = false;
std::mutex mutex;
std::function<int(const std::string&)> lookup;          // guarded by mutex
std::map<std::string, std::vector<std::string>> known;  // guarded by mutex

bool isElsewhere(const sockaddr* address) {
    net::IpAddress ip;
    if (address->sa_family == AF_INET)
        ip.Bytes.assign(reinterpret_cast<const char*>(&reinterpret_cast<const sockaddr_in*>(address)->sin_addr),
                        4);
    else if (address->sa_family == AF_INET6)
        ip.Bytes.assign(
            reinterpret_cast<const char*>(&reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr), 16);
    else
        return false;
    return !ip.IsLoopback() && !ip.IsUnspecified();
}

template <typename Function>
Function* next(const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

void StayOnThisMachine() { staying = true; }

SystemLookup::SystemLookup(std::function<int(const std::string& host)> answer) {
    std::lock_guard lock(mutex);
    lookup = std::move(answer);
}

SystemLookup::~SystemLookup() {
    std::lock_guard lock(mutex);
    lookup = nullptr;
}

KnownHost::KnownHost(std::string name, std::vector<std::string> addresses) : name(std::move(name)) {
    std::lock_guard lock(mutex);
    known[this->name] = std::move(addresses);
}

KnownHost::~KnownHost() {
    std::lock_guard lock(mutex);
    known.erase(name);
}

}  // namespace test

// These two stand before the C library's own, for every library of the process.
extern "C" int connect(int socket, const sockaddr* address, socklen_t size) {
    static auto* const real = test::next<int(int, const sockaddr*, socklen_t)>("connect");
    if (test::staying && test::isElsewhere(address)) {
        errno = ENETUNREACH;
        return -1;
    }
    return real(socket, address, size);
}

extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** result) {
    static auto* const real =
        test::next<int(const char*, const char*, const addrinfo*, addrinfo**)>("getaddrinfo");
    if (!test::staying || !host || net::IpAddress::Parse(host) || std::string_view(host) == "localhost")
        return real(host, service, hints, result);
    std::unique_lock lock(test::mutex);
    if (const auto found = test::known.find(host); found != test::known.end()) {
        *result = nullptr;
        auto** end = result;
        for (const auto& address : found->second)
            if (real(address.c_str(), service, hints, end) == 0)
                while (*end) end = &(*end)->ai_next;
        return *result ? 0 : EAI_NONAME;
    }
    const auto answer = test::lookup;
    lock.unlock();
    return answer ? answer(host) : EAI_NONAME;
}
