#include "internal/freshconn/lookup.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/log.h"
#include "config/services.h"
#include "net/lookup.h"

namespace freshconn {
namespace {

using namespace std::chrono_literals;
using Clock = base::Context::Clock;

constexpr auto resolverLimit = 4s;
constexpr auto answerLife = 2min;

struct cachedAnswer {
    std::vector<net::IpAddress> ips;
    Clock::time_point until;
};

struct {
    std::mutex Mutex;  // never held during a query
    std::map<std::string, cachedAnswer> Answers;
} cache;

// What a person has set is the system's to resolve: the names of private hosts are nobody's business.
resolver forMakersHosts(resolver ask) {
    return [ask = std::move(ask)](base::Context& ctx, const std::string& host) {
        return config::IsMakersHost(host) ? ask(ctx, host) : std::vector<net::IpAddress>();
    };
}

}  // namespace

resolver systemResolver() { return publicResolver(""); }

resolver publicResolver(std::string_view server) {
    return [server = std::string(server)](base::Context& ctx, const std::string& host) {
        return net::LookupAt(ctx, server, host);
    };
}

std::vector<resolver> systemAndPublicResolvers() {
    std::vector<resolver> resolvers{systemResolver()};
    for (auto server : publicServers) resolvers.push_back(forMakersHosts(publicResolver(server)));
    return resolvers;
}

net::TransportOptions withDNSFallback(net::TransportOptions options, std::vector<resolver> resolvers) {
    options.Lookup = [resolvers = std::move(resolvers)](base::Context& ctx, const std::string& host,
                                                        const std::string& error) {
        return lookupDirect(ctx, host, resolvers, error);
    };
    return options;
}

std::vector<net::IpAddress> lookupDirect(base::Context& ctx, const std::string& host,
                                         const std::vector<resolver>& resolvers, const std::string& systemError,
                                         const std::function<Clock::time_point()>& now) {
    {
        std::lock_guard lock(cache.Mutex);
        const auto known = cache.Answers.find(host);
        if (known != cache.Answers.end() && now() < known->second.until) return known->second.ips;
    }
    for (const auto& ask : resolvers) {
        base::Context limited(ctx, resolverLimit);
        auto answer = ask(limited, host);
        if (!answer || answer->empty()) continue;
        std::ranges::stable_partition(*answer, &net::IpAddress::IsIPv4);
        {
            std::lock_guard lock(cache.Mutex);
            cache.Answers[host] = {*answer, now() + answerLife};
        }
        base::log::Info("the system could not resolve a host; connecting from a direct DNS lookup",
                        {{"host", host}, {"system_error", systemError}});
        return *answer;
    }
    return {};
}

}  // namespace freshconn
