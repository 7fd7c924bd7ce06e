// Good and bad days at once: an engine between a cloud that refuses, breaks off, falls silent or answers
// nonsense, and clients that vanish, never read or send rubbish. Whoever behaves must be served as if nothing
// were wrong, every chat must be counted, and nothing may pile up. Usage: ./bench soak [SECONDS]
#include <fmt/format.h>
#include <sys/resource.h>

#include <atomic>
#include <map>
#include <mutex>
#include <random>
#include <thread>

#include "base/json/json.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "benchmarks/shared/load_client.h"
#include "benchmarks/shared/programs.h"
#include "net/client.h"
#include "net/server/server.h"
#include "testing/cloud.h"

namespace bench {
namespace {

using namespace std::chrono_literals;

// What the cloud does stands in the model's name.
void answerAsAsked(net::Request& request, net::ResponseWriter& writer) {
    // Looks for the name with its quotes in the raw body, so that "html" does not match
    // "htmlstream".
    auto asked = [&](std::string_view what) { return request.Body.find(what) != std::string::npos; };
    auto refuse = [&](int status, std::string_view body) {
        writer.Status(status);
        writer.Write(body);
    };
    // False once the client can no longer be written to, which is what ends the flood.
    auto send = [&](std::string_view text) {
        writer.Write(test::TextEvent(text));
        return writer.Flush().has_value();
    };
    if (request.Path != "/v1/chat/completions") return refuse(404, "{}");
    if (asked("\"refuses\"")) return refuse(503, R"({"error":{"message":"busy"}})");
    if (asked("\"html\"")) return refuse(502, "<html><h1>Bad gateway</h1></html>");
    if (asked("\"crashes\"")) throw std::runtime_error("scripted");

    writer.Headers().Set("Content-Type", "text/event-stream");
    if (asked("\"flood\"")) {
        while (send(std::string(1000, 'x'))) {
        }
        return;
    }
    if (asked("\"htmlstream\"")) return refuse(200, "<html>\n<h1>All is well</h1>\n</html>");
    // 9 MB in one event that never ends; Behave expects the complaint about its length.
    if (asked("\"toolong\"")) return refuse(200, "data: " + std::string(9 << 20, 'x'));
    // Whatever has not returned by now gets three words first, so "breaks" and "silent" go wrong
    // in the middle of an answer.
    for (auto word : {"One", " two", " three"}) {
        if (!send(word)) return;
        if (!request.Ctx.Sleep(5ms)) return;
    }
    if (asked("\"breaks\"")) {
        // Half an event, then the exception breaks the answer off inside the JSON.
        writer.Write("data: {\"choices\":[{\"delta\":{\"cont");
        (void)writer.Flush();
        throw std::runtime_error("scripted");
    }
    if (asked("\"silent\"")) return (void)request.Ctx.Sleep(1h);
    writer.Write(test::FinishEvent("stop") + test::UsageEvent(3, 3) + std::string(test::DoneEvent));
}

std::string chat(std::string_view model, std::string_view more = "") {
    return fmt::format(R"({{"model":"{}","messages":[{{"role":"user","content":"hi"}}]{}}})", model, more);
}

// What went wrong, each kind once with its number.
class complaints {
public:
    // Called from many threads at once, hence the lock. Only the first of a kind is printed; the
    // whole text is the key, so differing details make separate kinds.
    void Add(const std::string& what) {
        std::lock_guard lock(mutex);
        if (known[what]++ == 0) fmt::print("WRONG: {}\n", what);
    }
    // Takes no lock, so it is for when the threads have ended, as in `run`.
    std::size_t Count() const { return known.size(); }

private:
    std::mutex mutex;
    std::map<std::string, int> known;
};

class clients {
public:
    clients(std::string address, complaints& wrong)
        : wrong(wrong), port(static_cast<std::uint16_t>(std::stoi(address.substr(address.rfind(':') + 1)))) {}

    std::atomic<int> Counted = 0;  // chats that the engine must have in its books

    void Behave(std::mt19937& random) {
        static const std::map<std::string, std::string> expected = {
            {"fine", R"("done":true)"},
            {"refuses", "busy"},
            {"html", "Bad gateway"},
            {"crashes", "Internal Server Error"},
            {"htmlstream", "the model's response was cut off before it completed: unexpected EOF"},
            {"toolong", "an event is longer than"},
            {"breaks", "the model's response was cut off before it completed: "},
        };
        auto at = std::next(expected.begin(), static_cast<int>(random() % expected.size()));
        // Half of the draws are "fine" outright and the other half fall evenly on the seven
        // models, so about 4 in 7 chats are "fine".
        auto& [model, want] = random() % 2 ? *expected.find("fine") : *at;
        auto body = ask(chat(model));
        Counted++;
        if (body.find(want) == body.npos)
            wrong.Add(fmt::format("{}: \"{}\" expected, got {}", model, want, body));
        // The closing line alone would not show that the words came through, so the last of the
        // three is looked for too.
        if (model == "fine" && body.find(R"("content":" three")") == body.npos)
            wrong.Add("words are missing: " + body);
    }

    void Misbehave(std::mt19937& random) {
        static const target engine{"engine", 0, "/api/chat"};
        auto to = engine;
        to.port = port;
        // Writes raw bytes without the HTTP client, so a request may be broken in any way; the
        // caller closes the socket.
        auto open = [&](std::string_view text) {
            int socket = connectTo(to);
            send(socket, text.data(), text.size(), MSG_NOSIGNAL);
            return socket;
        };
        // The stated length is separate from the body, so that a request can promise more than it
        // sends, as 1000 bytes with only 8 following.
        auto post = [](std::string_view body, std::size_t length) {
            return fmt::format("POST /api/chat HTTP/1.1\r\nHost: localhost\r\nContent-Length: {}\r\n\r\n{}",
                               length, body);
        };
        char buffer[1000];
        auto kind = random() % 7;
        if (kind == 0) {  // leaves in the middle
            auto body = chat(random() % 2 ? "silent" : "flood");
            int socket = open(post(body, body.size()));
            // Waiting for the first bytes makes sure that the engine has taken the chat up; only
            // then must it be in the books.
            recv(socket, buffer, sizeof buffer, 0);
            close(socket);
            Counted++;
        } else if (kind == 1) {  // reads nothing for a while
            auto body = chat("flood");
            int socket = open(post(body, body.size()));
            // One byte shows that the answer has begun. Then the flood meets a client that does
            // not read, and fills the connection's buffers for 300 ms.
            recv(socket, buffer, 1, 0);
            std::this_thread::sleep_for(300ms);
            close(socket);
            Counted++;
        } else if (kind == 2) {
            if (auto body = ask(R"({"model":"fine","messages":[{"role")"); body.find("error") == body.npos)
                wrong.Add("broken JSON was answered with " + body);
        } else if (kind == 3) {  // never sends the rest
            int socket = open(post("{\"model\"", 1000));
            std::this_thread::sleep_for(10ms);
            close(socket);
        } else if (kind == 4) {
            close(open("\x16\x03\x01 this is no HTTP\r\n\r\n"));
        } else if (kind == 5 && random() % 20 == 0) {
            // About one call in 140 gets here; the other draws of 5 go on to the last branch. An
            // error text, status 413 or no answer at all are accepted.
            if (auto body = ask(std::string(200u << 20, ' '));
                body.find("error") == body.npos && !tooLarge(body))
                wrong.Add("200 MB were answered with " + body.substr(0, 200));
        } else {  // gone before the answer begins
            // Not counted: the engine may see the client leave before it begins the chat, or
            // after.
            auto body = chat("fine");
            close(open(post(body, body.size())));
        }
    }

    // Failures come back as text too, so callers search one string whatever happened: the status
    // and the body, "no answer: " or, after the status, "broken off: ".
    std::string ask(std::string body, std::string path = "/api/chat", std::string method = "POST") {
        base::Context ctx;
        auto answer = http.Do(ctx, {.Method = method,
                                    .Url = fmt::format("http://127.0.0.1:{}{}", port, path),
                                    .Body = std::move(body)});
        if (!answer) return "no answer: " + answer.error().Text();
        auto text = net::ReadAll(ctx, **answer);
        return fmt::format("{} {}", (*answer)->Status, text ? *text : "broken off: " + text.error().Text());
    }

private:
    static bool tooLarge(std::string_view body) {
        return body.starts_with("413") || body.starts_with("no answer");
    }

    complaints& wrong;
    const std::uint16_t port;
    // The limit turns a hung engine into a text that gets reported, not an endless wait.
    const net::Client http{.Transport = net::NewTransport(), .Timeout = 60s};
};

int threadsOf(int pid) {
    int count = 0;
    for ([[maybe_unused]] auto& entry : std::filesystem::directory_iterator(
             fmt::format("/proc/{}/task", pid), std::filesystem::directory_options::skip_permission_denied))
        count++;
    return count;
}

std::int64_t counted(const json::Value& stats, std::string_view name) {
    auto* found = json::Find(stats, name);
    // A missing name, or a value that is no number, counts as 0, so the sums fall short and are
    // reported.
    return found && found->is_number() ? found->to_number<std::int64_t>() : 0;
}

int run(const char* self, int seconds) {
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    // Raised before the engine starts, as a child inherits the limit; the hard limit is the most
    // that may be asked for.
    files.rlim_cur = std::min<rlim_t>(files.rlim_max, 65536);
    setrlimit(RLIMIT_NOFILE, &files);

    base::log::Configure({.Level = base::log::LevelError + 1});  // the scripted cloud's failures are no news
    complaints wrong;
    auto cloud = *net::Server::Serve(*net::Listener::Open("127.0.0.1:0"), answerAsAsked);
    std::string folder = "/tmp/kovowenlo-soak-XXXXXX";
    // mkdtemp replaces the X's in the string itself, so `folder` holds the real name afterwards.
    must(mkdtemp(folder.data()), "make a folder");
    auto binary = std::filesystem::absolute(self).parent_path().string() + "/../bin/kovowenlo";
    auto log = folder + "/engine.out";
    program engine(
        {binary, "serve"},
        {"HOME=" + folder, "KOVOWENLO_HOST=127.0.0.1:0", "KOVOWENLO_API_KEY=soak",
         "KOVOWENLO_ACCOUNT_HOST=http://127.0.0.1:1", "KOVOWENLO_CLOUD_BASE_URL=http://" + cloud->Address()},
        log);
    // awaitText returns only when the engine has written its address, so no client comes too
    // early.
    clients all(awaitText(log, "Listening on "), wrong);

    auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    long early = 0;
    {
        std::vector<std::jthread> people;
        for (unsigned i = 0; i < 24; i++)
            people.emplace_back([&, i] {
                // Seeded by its own number, each thread draws the same sequence in every run. The
                // 8 of the 24 whose number divides by 3 misbehave, the other 16 behave.
                std::mt19937 random(i);
                while (std::chrono::steady_clock::now() < end)
                    i % 3 ? all.Behave(random) : all.Misbehave(random);
            });
        // Taken under load but well after the start; memory that piles up shows as growth from
        // here to the end.
        std::this_thread::sleep_for(std::chrono::seconds(seconds) / 3);
        early = engine.MemoryKb();
    }
    // Those who left were noticed, or will be at once.
    std::int64_t books = 0;
    // Up to 200 looks 20 ms apart, so about 4 s for the engine to notice those who vanished.
    for (int i = 0; i < 200; i++) {
        auto stats = all.ask("", "/api/stats", "GET");
        // Drops the status and its space, such as "200 ", in front of the JSON.
        auto parsed = json::Parse(stats.substr(std::min<std::size_t>(4, stats.size())));
        books = parsed ? counted(*parsed, "requests") + counted(*parsed, "failures") : 0;
        // More than `Counted` is fine, since chats left at once may be in the books as well.
        if (books >= all.Counted) break;
        std::this_thread::sleep_for(20ms);
    }
    if (books < all.Counted) wrong.Add(fmt::format("{} chats, but {} in the books", all.Counted.load(), books));
    fmt::print(
        "{} chats and {} more that hardly began; memory {} kB after a third of the time, {} kB at the end; "
        "{} threads\n",
        all.Counted.load(), books - all.Counted, early, engine.MemoryKb(), threadsOf(engine.Pid()));

    // A stop with a hundred streams open.
    std::vector<std::jthread> open;
    std::atomic<int> begun = 0;
    for (int i = 0; i < 100; i++)
        open.emplace_back([&] {
            begun++;
            (void)all.ask(chat("silent"));
        });
    while (begun < 100) std::this_thread::sleep_for(10ms);
    // `begun` rises before the request is sent, so the requests need a moment more to reach the
    // engine.
    std::this_thread::sleep_for(500ms);
    auto stopping = std::chrono::steady_clock::now();
    auto status = engine.Stop();
    auto took = std::chrono::duration<double>(std::chrono::steady_clock::now() - stopping).count();
    open.clear();
    fmt::print("stopped with 100 streams open in {:.2f} s, status {}\n", took, status);
    if (status != 0 || took > 6) wrong.Add("the engine did not stop as it should");

    std::ifstream usage(folder + "/.kovowenlo/usage.json");
    auto saved = json::Parse(std::string(std::istreambuf_iterator<char>(usage), {}));
    // Must reach the books from before the stop plus the 100 open streams. It stays 0 if the file
    // is missing or broken, which then shows as chats not saved.
    std::int64_t kept = 0;
    if (saved && saved->is_array())
        for (auto& record : saved->get_array())
            kept += counted(record, "requests") + counted(record, "failures");
    // One that hardly began may have been counted since.
    if (kept < books + 100) wrong.Add(fmt::format("{} chats were counted, {} were saved", books + 100, kept));

    // The engine's stderr went to this file, and the sanitizers write there by default.
    std::ifstream output(log);
    std::string text(std::istreambuf_iterator<char>(output), {});
    if (text.find("Sanitizer") != text.npos || text.find("runtime error") != text.npos)
        wrong.Add("the checkers found something, see " + log);
    // Kept after a complaint, so that the log can be read.
    if (wrong.Count() == 0) std::filesystem::remove_all(folder);
    fmt::print("{}\n", wrong.Count() == 0 ? "all well" : "NOT well; the engine's log is " + log);
    return wrong.Count() == 0 ? 0 : 1;
}

}  // namespace
}  // namespace bench

int main(int argc, char** argv) {
    return bench::run(argv[0], argc > 1 ? text::Parse<int>(argv[1]).value_or(60) : 60);
}
