// The HTTP client against plain libcurl calls, over loopback: requests per second, time to the first byte,
// time until a cancelled read returns, memory and descriptors of an open stream.
#include <curl/curl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "benchmarks/shared/measure.h"
#include "benchmarks/shared/raw_process.h"
#include "net/client.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Microseconds = std::chrono::duration<double, std::micro>;

// One scripted server function answers all the measurements here, told apart by the path asked
// for. Request speed is measured with a factory that each thread calls once, so that a thread
// keeps its own requester, and the plain libcurl factory and the one for net::Client do the same
// work on the same answer. The other measurements need bodies that stay open or come slowly, which
// the paths /stream and /pieces give. Costs are taken as differences between two readings of
// process time, memory or descriptors.
constexpr std::string_view answer = R"({"version":"0.1.0"})";

constexpr int pieces = 2000;

// Answers requests on one connection until an empty one says that there are no more. The /stream
// answer sends a first chunk but never the closing one, so a client's second read finds nothing
// and waits; cancelling and open streams are measured in that state.
void serve(test::RawConnection& connection) {
    for (auto request = connection.Request(); !request.empty(); request = connection.Request()) {
        if (request.starts_with("GET /stream")) {
            connection.Send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n");
            return connection.WaitForEnd();
        }
        if (request.starts_with("GET /pieces")) {
            connection.Send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n");
            // The pause before each piece makes one such answer last at least a second: 2000 times
            // 500 µs. The empty chunk after the loop ends the body, so the connection can take a
            // further request.
            for (int i = 0; i < pieces; i++) {
                std::this_thread::sleep_for(500us);
                connection.Send("5\r\nhello\r\n");
            }
            connection.Send("0\r\n\r\n");
            continue;
        }
        connection.Answer(answer);
    }
}

// The same variable is read twice because the second field of statm is the resident size; the
// first, the total size, is overwritten. The result is in kB: 1000 pages of 4096 bytes give 4000.
double resident() {
    std::ifstream file("/proc/self/statm");
    double pages = 0;
    file >> pages >> pages;
    return pages * static_cast<double>(sysconf(_SC_PAGESIZE)) / 1024;
}

// The count includes the descriptor that is open for reading the directory itself. It is there in
// both readings, so it drops out of their difference.
auto descriptors() { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); }

// Takes its own copy to sort and needs at least one time. Of 500 times, the median is the one at
// index 250 and p99 the one at index 495.
std::string spread(std::vector<Microseconds> times) {
    std::ranges::sort(times);
    return fmt::format("p50 {:.0f} µs, p99 {:.0f} µs", times[times.size() / 2].count(),
                       times[times.size() * 99 / 100].count());
}

// `request` makes one request, reads the whole answer and says when its first byte had come.
template <typename NewRequest>
void measureRequests(std::string_view name, int threads, NewRequest newRequest) {
    constexpr auto time = 1s;
    // Each thread has a list of its own, so none needs a lock. All lists exist before the first
    // thread starts, and the references to them stay valid.
    std::vector<std::vector<Microseconds>> firstBytes(static_cast<std::size_t>(threads));
    const auto used = bench::ProcessSeconds();
    {
        // The threads join at the end of this block, so the lists are complete before they are put
        // together and counted.
        std::vector<std::jthread> running;
        for (auto& times : firstBytes)
            running.emplace_back([&] {
                // The requester is made before the end time is set, so making it takes nothing
                // from the measured second. A request begun just before the end is still finished
                // and counted.
                auto request = newRequest();
                const auto end = Clock::now() + time;
                for (auto begin = Clock::now(); begin < end; begin = Clock::now())
                    times.push_back(request() - begin);
            });
    }
    std::vector<Microseconds> all;
    for (const auto& times : firstBytes) all.insert(all.end(), times.begin(), times.end());
    fmt::print("{:<12} {} threads: {:7} requests/s, first byte {}, {:.0f} µs CPU each\n", name, threads,
               all.size(), spread(all),
               (bench::ProcessSeconds() - used) * 1e6 / static_cast<double>(all.size()));
}

auto plainRequests(const std::string& url) {
    return [url] {
        // The shared pointer lets the lambda be copied and frees the handle with the last copy.
        std::shared_ptr<CURL> easy(curl_easy_init(), curl_easy_cleanup);
        return [easy, url, first = std::make_shared<Clock::time_point>()] {
            // A reset clears the options but keeps live connections, so later requests can reuse
            // the connection of the first.
            curl_easy_reset(easy.get());
            curl_easy_setopt(easy.get(), CURLOPT_URL, url.c_str());
            curl_easy_setopt(easy.get(), CURLOPT_WRITEDATA, first.get());
            // The plus turns the lambda into a plain function pointer, which the variadic
            // curl_easy_setopt needs. libcurl passes 1 as the second argument and the number of
            // bytes as the third; returning fewer would make the transfer fail.
            curl_easy_setopt(
                easy.get(), CURLOPT_WRITEFUNCTION, +[](char*, std::size_t, std::size_t size, void* first) {
                    *static_cast<Clock::time_point*>(first) = Clock::now();
                    return size;
                });
            if (curl_easy_perform(easy.get()) != CURLE_OK) std::abort();
            return *first;
        };
    };
}

auto ownRequests(const std::string& url) {
    return [url] {
        return [url, ctx = std::make_shared<base::Context>()] {
            auto response = net::Client().Do(*ctx, {.Url = url});
            // The first read must give the whole answer and the next an empty text, the end of the
            // body; otherwise the benchmark aborts, so a broken answer cannot count as a fast one.
            if (!response || (*response)->Read(*ctx).value() != answer) std::abort();
            const auto first = Clock::now();
            if (!(*response)->Read(*ctx).value().empty()) std::abort();
            return first;
        };
    };
}

void measureCancelling(const std::string& url) {
    std::vector<Microseconds> times;
    for (int round = 0; round < 500; round++) {
        // Each round cancels its context, so the next one needs a new one. The read before the
        // thread starts takes the one chunk that the server sends, which leaves the second read
        // nothing to return.
        base::Context ctx;
        auto response = net::Client().Do(ctx, {.Url = url}).value();
        (void)response->Read(ctx);
        Clock::time_point returned;
        std::jthread reader([&] {
            (void)response->Read(ctx);
            returned = Clock::now();
        });
        std::this_thread::sleep_for(1ms);  // the reader waits by now
        const auto cancelled = Clock::now();
        ctx.Cancel();
        // The join comes before the subtraction because the reader writes this plain variable;
        // after it the value is there and no longer changes.
        reader.join();
        times.push_back(returned - cancelled);
    }
    fmt::print("cancel to the end of a waiting read: {}\n", spread(times));
}

// What a model's answer costs while it arrives word by word.
void measurePieces(const std::string& url) {
    // Reads are counted apart from pieces, since one read may return several that came together.
    // The 20 streams bring 40,000 pieces, but the CPU time is divided by the reads.
    constexpr int streams = 20;
    std::atomic<int> reads = 0;
    const auto used = bench::ProcessSeconds();
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < streams; i++)
            threads.emplace_back([&] {
                base::Context ctx;
                auto response = net::Client().Do(ctx, {.Url = url}).value();
                while (!response->Read(ctx).value().empty()) ++reads;
            });
    }
    fmt::print("{} streams, {} pieces in {} reads: {:.1f} µs CPU a read\n", streams, streams * pieces,
               reads.load(), (bench::ProcessSeconds() - used) * 1e6 / reads);
}

// The responses are kept in a list so that their streams stay open until the final readings. One
// read from each makes sure that its body has begun. If opening fails, the loop stops and the
// costs are divided by the number that did open.
void measureStreams(const std::string& url) {
    constexpr int count = 2000;
    base::Context ctx;
    std::vector<std::unique_ptr<net::Response>> streams;
    const auto memory = resident();
    const auto files = descriptors();
    const auto used = bench::ProcessSeconds();
    for (int i = 0; i < count; i++) {
        auto response = net::Client().Do(ctx, {.Url = url});
        if (!response) {
            fmt::print("after {} streams: {}\n", i, response.error().Text());
            break;
        }
        (void)(*response)->Read(ctx);
        streams.push_back(*std::move(response));
    }
    const auto open = static_cast<double>(streams.size());
    fmt::print("{} open streams: {:.1f} kB, {:.1f} descriptors and {:.0f} µs CPU each\n", open,
               (resident() - memory) / open, static_cast<double>(descriptors() - files) / open,
               (bench::ProcessSeconds() - used) * 1e6 / open);
}

}  // namespace

int main() {
    bench::RawProcess server(serve);
    for (int threads : {1, 4}) {
        measureRequests("libcurl", threads, plainRequests(server.Url));
        measureRequests("net::Client", threads, ownRequests(server.Url));
    }
    measureCancelling(server.Url + "/stream");
    measurePieces(server.Url + "/pieces");
    measureStreams(server.Url + "/stream");
}
