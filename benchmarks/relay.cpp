// What the engine costs a streamed word, beside nginx that only copies: the same scripted cloud is read
// directly, through nginx and through the engine. Usage: ./bench relay [quick] [one] [many] [together] [speed]
// [leaving] [memory]
#include <sys/resource.h>

#include <map>
#include <mutex>
#include <set>

#include "benchmarks/shared/load_client.h"
#include "benchmarks/shared/load_cloud.h"
#include "benchmarks/shared/measure.h"
#include "benchmarks/shared/programs.h"

namespace bench {
namespace {

// Reads one scripted cloud in three ways, directly, through nginx and through the engine, and
// prints a column for each. The run function starts the cloud first, since both relays are given
// its port, then waits for the relays and hands all three ways to the comparison. Its measurements
// collect lists of numbers by the name of the way, and a table row shows their medians. What a
// relay adds is its median less that of the direct way.
constexpr int rounds = 3;

// The path is made absolute first, because a program name without a folder has an empty parent.
std::string folderOf(const char* program) { return std::filesystem::absolute(program).parent_path(); }

std::string nginxSettings(const std::string& folder, std::uint16_t port, std::uint16_t cloud) {
    auto path = folder + "/nginx.conf";
    // The stream is a temporary, so the file is written and closed at the end of this statement,
    // before nginx is told its path.
    std::ofstream(path) << fmt::format(R"(
daemon off; worker_processes 4; pid {0}/nginx.pid; error_log {0}/nginx.log;
events {{ worker_connections 8192; }}
http {{
  access_log off; client_body_temp_path {0}/body; proxy_temp_path {0}/proxy; fastcgi_temp_path {0}/fastcgi;
  uwsgi_temp_path {0}/uwsgi; scgi_temp_path {0}/scgi;
  upstream cloud {{ server 127.0.0.1:{2}; keepalive 1024; }}
  server {{
    listen 127.0.0.1:{1} backlog=4096;
    location / {{ proxy_pass http://cloud; proxy_http_version 1.1; proxy_set_header Connection ""; proxy_buffering off; }}
  }}
}})",
                                       folder, port, cloud);
    return path;
}

// Binds a socket without choosing a port, asks the kernel which one it gave and closes the socket
// again. Nothing holds the port afterwards, so it is free only until some program takes it.
std::uint16_t freePort() {
    int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    auto address = loopback(0);
    must(bind(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0, "bind");
    socklen_t size = sizeof address;
    getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    close(socket);
    return ntohs(address.sin_port);
}

// Together is steadier: whatever else happens on the machine disturbs all alike.
enum class turns { Alone, Together };

// The direct way has a null program, so every use of processor time or memory has to check for it.
// The cloud and the programs are only referred to and must outlive this object. The order of the
// ways is the order of the columns.
class comparison {
public:
    comparison(loadCloud& cloud, std::vector<std::pair<target, const program*>> ways)
        : cloud(cloud), ways(std::move(ways)) {
        // The widths, 62 and then 12 for each way, must be the same as in the rows.
        fmt::print("{:62}", "");
        for (auto& [to, _] : this->ways) fmt::print("{:>12}", to.name);
        fmt::print("\n");
    }

    void Delay(const char* what, int streams, int words, int microseconds, turns how = turns::Alone) {
        std::mutex mutex;
        std::map<std::string, std::vector<double>> half, most, cost;
        // Each round adds one number per way, so the rows show medians of three. Processor time is
        // scaled to a million words: 0.24 s for 48,000 words become 5.
        each(how, [&](const target& to, const program* relay) {
            auto before = relay ? relay->ProcessorSeconds() : 0;
            auto result = runChats(to, streams, words, microseconds);
            auto used = relay ? relay->ProcessorSeconds() - before : 0;
            // When run together, the ways write into the same maps. The lock is taken after the
            // measuring, so that no way waits for another while it is timed.
            std::lock_guard lock(mutex);
            half[to.name].push_back(result.Delay(0.5));
            most[to.name].push_back(result.Delay(0.99));
            if (relay) cost[to.name].push_back(used * 1e6 / static_cast<double>(result.words));
        });
        row(fmt::format("{}: delay of a word, median, µs", what), half);
        row("    99 of 100 are below, µs", most);
        added("    added to direct, median, µs", half);
        added("    added to direct, 99 of 100, µs", most);
        if (streams > 1) row("    processor seconds for a million words", cost);
    }

    void Speed(int streams, int words) {
        std::map<std::string, std::vector<double>> speed, cost;
        // No lock is needed here: run alone, each thread is joined before the next starts.
        each(turns::Alone, [&](const target& to, const program* relay) {
            auto before = relay ? relay->ProcessorSeconds() : 0;
            auto result = runChats(to, streams, words, 0, 3);
            speed[to.name].push_back(static_cast<double>(result.words) / result.seconds / 1000);
            if (relay)
                cost[to.name].push_back((relay->ProcessorSeconds() - before) * 1e6 /
                                        static_cast<double>(result.words));
        });
        row(fmt::format("{} streams at full speed: thousand words a second", streams), speed);
        row("    processor seconds for a million words", cost);
    }

    void Memory() {
        constexpr int streams = 1000;
        std::map<std::string, std::vector<double>> each, growth;
        for (auto& [to, relay] : ways) {
            if (!relay) continue;
            // This first run leaves the relay with whatever it keeps for reuse, so that the
            // reading after it already includes that, and the next difference shows what open
            // streams need.
            runChats(to, streams, 2, 1000);
            auto before = relay->MemoryKb();
            // These streams have to be open still when memory is read: 12 words at 0.2 s last for
            // over two seconds, while the pause below, once all are open, is 0.6 s.
            std::jthread open([&] { runChats(to, streams, 12, 200'000); });
            while (cloud.Open() < streams) usleep(1000);
            usleep(600'000);  // every stream has had some words
            each[to.name].push_back(static_cast<double>(relay->MemoryKb() - before) / streams);
            open.join();
            // A shorter run of the same kind comes first, so that growth from its first use is not
            // counted. The second has 50 streams with 200 chats each, the 10,000 in the label.
            runChats(to, 50, 10, 0, 2, 20);
            before = relay->MemoryKb();
            runChats(to, 50, 10, 0, 2, 200);
            growth[to.name].push_back(static_cast<double>(relay->MemoryKb() - before));
        }
        row("memory of an open stream beside what is kept for reuse, kB", each);
        row("memory gained by 10,000 chats more, kB", growth);
    }

    void Leaving() {
        std::map<std::string, std::vector<double>> half, most;
        for (auto& [to, _] : ways) {
            std::vector<double> delays;
            for (int i = 0; i < 30; i++) {
                // The last departure is remembered before connecting, so that the waiting loop can
                // tell this client's departure from the one before.
                auto before = cloud.LastGone();
                int socket = connectTo(to);
                auto request = chatRequest(to, 1000, 5000);
                must(send(socket, request.data(), request.size(), MSG_NOSIGNAL) > 0, "ask");
                char word[4096];
                // A first word must have arrived, so that the answer is under way through the
                // whole chain when the client leaves.
                must(recv(socket, word, sizeof word, 0) > 0, "read");
                auto left = nanoseconds();
                close(socket);
                while (cloud.LastGone() == before) usleep(20);
                // Both times are in nanoseconds: a difference of 2,500,000 is 2.5 ms.
                delays.push_back(static_cast<double>(cloud.LastGone() - left) / 1e6);
            }
            half[to.name].push_back(Median(delays));
            most[to.name].push_back(std::ranges::max(delays));
        }
        row("client leaves → cloud sees it, median of 30, ms", half);
        row("    the slowest, ms", most);
    }

private:
    template <typename Run>
    void each(turns how, Run run) {
        // Alone, each thread is joined as soon as it is started, so the ways follow one another.
        // Together, they are joined when the list goes away at the end of the round, so rounds do
        // not overlap in either case.
        for (int round = 0; round < rounds; round++) {
            std::vector<std::jthread> running;
            for (auto& [to, relay] : ways) {
                running.emplace_back([&] { run(to, relay); });
                if (how == turns::Alone) running.back().join();
            }
        }
    }
    void row(const std::string& what, const std::map<std::string, std::vector<double>>& values) {
        // fmt counts "µ" and "→" as one column, as a terminal does.
        fmt::print("{:62}", what);
        // Goes by the ways and not by the map, whose order is alphabetical. A way without numbers,
        // such as the direct one for processor time, gets an empty cell, which keeps the columns
        // in place. Below 10 two decimals are shown: 3.14159 becomes 3.14 and 42.7 becomes 43.
        for (auto& [to, _] : ways) {
            auto found = values.find(to.name);
            if (found == values.end())
                fmt::print("{:>12}", "");
            else
                fmt::print("{:12.{}f}", Median(found->second), Median(found->second) < 10 ? 2 : 0);
        }
        fmt::print("\n");
        std::fflush(stdout);
    }
    void added(const std::string& what, const std::map<std::string, std::vector<double>>& values) {
        // Needs numbers under the name "direct"; without them at() throws. With medians of 40 for
        // direct and 55 for the engine, the row shows 15.
        auto direct = Median(values.at("direct"));
        std::map<std::string, std::vector<double>> difference;
        for (auto& [name, list] : values)
            if (name != "direct") difference[name] = {Median(list) - direct};
        row(what, difference);
    }

    loadCloud& cloud;
    const std::vector<std::pair<target, const program*>> ways;
};

int run(const char* self, const std::set<std::string>& asked) {
    constexpr auto nginxPath = "/usr/sbin/nginx";
    if (!std::filesystem::exists(nginxPath)) {
        fmt::print(stderr, "nginx is needed to compare with; its package is called nginx-light\n");
        return 1;
    }
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    // A thousand streams need more descriptors than the usual soft limit allows. It may be raised
    // only up to the hard limit, and this is done before the programs start, as child processes
    // inherit it.
    files.rlim_cur = std::min<rlim_t>(files.rlim_max, 65536);
    setrlimit(RLIMIT_NOFILE, &files);

    // mkdtemp replaces the six X in place, so the name must be in writable memory.
    std::string folder = "/tmp/kovowenlo-bench-XXXXXX";
    must(mkdtemp(folder.data()), "make a folder");
    {
        // At the end of this block the engine, nginx and the cloud are destroyed in that order,
        // before the folder with their files is removed.
        loadCloud cloud(2);
        auto nginxPort = freePort();
        auto settings = nginxSettings(folder, nginxPort, cloud.Port());
        program nginx({nginxPath, "-p", folder, "-e", folder + "/nginx.log", "-c", settings}, {},
                      folder + "/nginx.out");
        // The port has just been given up again, so the engine's account host is an address where
        // nothing is expected to answer.
        auto nowhere = fmt::format("http://127.0.0.1:{}", freePort());
        program engine({folderOf(self) + "/../bin/kovowenlo", "serve"},
                       {"HOME=" + folder, "KOVOWENLO_HOST=127.0.0.1:0", "KOVOWENLO_API_KEY=bench",
                        "KOVOWENLO_ACCOUNT_HOST=" + nowhere,
                        fmt::format("KOVOWENLO_CLOUD_BASE_URL=http://127.0.0.1:{}", cloud.Port())},
                       folder + "/engine.out");
        auto address = awaitText(folder + "/engine.out", "Listening on ");
        // The engine is told port 0 and so picks its own; the real one is the number after the
        // last colon of the address it prints.
        auto enginePort = static_cast<std::uint16_t>(std::stoi(address.substr(address.rfind(':') + 1)));
        awaitText(folder + "/nginx.pid", "");
        usleep(200'000);

        comparison compare(cloud, {{{"direct", cloud.Port()}, nullptr},
                                   {{"nginx", nginxPort}, &nginx},
                                   {{"engine", enginePort, "/api/chat"}, &engine}});
        auto scale = asked.contains("quick") ? 1 : 4;
        // With no arguments, or only "quick", the two counts are equal and every part runs. With
        // "quick one" they are 2 and 1, so only the named part does.
        auto wanted = [&](const char* part) {
            return asked.size() == asked.count("quick") || asked.contains(part);
        };
        if (wanted("one")) compare.Delay("1 stream, 200 words a second", 1, 250 * scale, 5000);
        if (wanted("many")) compare.Delay("1,000 streams, 10 words a second each", 1000, 15 * scale, 100'000);
        if (wanted("together"))
            compare.Delay("300 streams each at the same time", 300, 40 * scale, 100'000, turns::Together);
        if (wanted("speed")) {
            compare.Speed(64, 5000 * scale);
            compare.Speed(1000, 400 * scale);
        }
        if (wanted("leaving")) compare.Leaving();
        if (wanted("memory")) compare.Memory();
    }
    std::filesystem::remove_all(folder);
    return 0;
}

}  // namespace
}  // namespace bench

int main(int argc, char** argv) { return bench::run(argv[0], std::set<std::string>(argv + 1, argv + argc)); }
