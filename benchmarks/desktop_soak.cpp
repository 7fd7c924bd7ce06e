// Bad days of the desktop: its real server, engine and browser, with many chats at once, while the cloud fails
// in all its ways, the engine and the browser are killed and the disk fills up. No word may be lost unless its
// window was told, and when it is quiet again, memory, threads and descriptors must be back where they were.
// Usage: ./bench desktop_soak [SECONDS [PEOPLE]]
#include <fcntl.h>
#include <fmt/format.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <random>
#include <thread>

#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"
#include "benchmarks/shared/programs.h"
#include "desktop/ui/agent/messages.h"
#include "desktop/ui/chats/chat_list_records.h"
#include "desktop/ui/chats/chats.h"
#include "desktop/ui/runs/stops.h"
#include "net/client.h"
#include "net/server/server.h"
#include "net/server/websocket.h"
#include "testing/cloud.h"

namespace bench {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// The server is started with this token, and each request of the windows carries it as a cookie.
constexpr std::string_view token = "soak";

// Gives 0 to limit - 1; the limit must be above zero.
int below(std::mt19937& random, int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }

// A mount that only this process and its children see, so that filling it hurts nobody else.
void mountSmallDisk(const std::string& folder) {
    // Read before unshare, because in a new user namespace the ids show as unmapped until the maps
    // below are written. All this must happen before the first thread starts: the kernel refuses a
    // new user namespace to a process with several threads.
    const auto user = getuid(), group = getgid();
    // A mount namespace alone needs privileges. Without them, a user namespace made along with it
    // grants them inside.
    if (unshare(CLONE_NEWNS) != 0) {
        must(unshare(CLONE_NEWUSER | CLONE_NEWNS) == 0, "get a file system of our own");
        // The kernel lets an unprivileged process write gid_map only after setgroups is denied.
        // Each map holds a single id that stays itself, such as "1000 1000 1", so files keep their
        // owner.
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << fmt::format("{0} {0} 1", user);
        std::ofstream("/proc/self/gid_map") << fmt::format("{0} {0} 1", group);
    }
    // Without this, a mount made here could spread to the namespace we came from.
    must(mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0, "keep the mounts to ourselves");
    must(mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=400m,mode=0700") == 0, "make a small disk");
}

// What went wrong, each kind once with its first example. Safe to use from several threads.
class complaints {
public:
    void Add(const std::string& kind, const std::string& example) {
        std::lock_guard lock(mutex);
        // Later examples of the same kind are only counted, so one fault that keeps coming back
        // does not flood the output.
        if (known[kind]++ == 0) fmt::print("WRONG: {}: {}\n", kind, example);
        std::fflush(stdout);
    }
    // This and Print take no lock: they are for the end, when the threads that add have been
    // joined.
    bool None() const { return known.empty(); }
    void Print() const {
        for (const auto& [kind, count] : known) fmt::print("{} times: {}\n", count, kind);
    }

private:
    std::mutex mutex;
    std::map<std::string, int> known;
};

// A person's words carry what the model is to do, as "[soak:KIND:NUMBER]". It ends with "Answer NUMBER.".
class cloud {
public:
    std::string Url() const { return "http://" + server->Address(); }
    std::string SiteUrl() const { return Url() + "/site"; }
    std::atomic<int> Faults = 0;

private:
    // Plays the model. A request with a marker of a tool kind first gets a tool call; once the
    // tool's result comes back in the next request, it gets the closing answer. Any chat request
    // may meet a fault instead.
    void serve(net::Request& request, net::ResponseWriter& writer) {
        if (request.Path == "/site")
            return writer.Write("<title>Site</title><h1>Hello</h1><button>Press</button>");
        if (request.Path == "/v1/models")
            return writer.Write(
                R"({"data":[{"id":"practice","default":true,"supports_tools":true,"context_length":131072}]})");
        if (request.Path != "/v1/chat/completions") return writer.Status(404);

        // The last marker counts, since the request carries the whole conversation and older
        // prompts stand before the newest.
        const auto at = request.Body.rfind("[soak:");
        const auto marker =
            at == request.Body.npos ? "" : request.Body.substr(at, request.Body.find(']', at) - at);
        // "[soak:shell:12" without its bracket gives three parts, of which the last two are kind
        // and number. A request without a marker is answered as talk.
        const auto words = text::Split(marker, ":");
        std::string kind(words.size() == 3 ? words[1] : "talk"), number(words.size() == 3 ? words[2] : "none");
        int results = 0;
        // Counts only tool results after the marker, so those of earlier turns do not pass for
        // this one's. Without a marker the position is past the end and the loop does not run.
        for (auto from = at; from < request.Body.size() &&
                             (from = request.Body.find(R"("role":"tool")", from + 1)) != request.Body.npos;)
            results++;
        if (fail(request, writer)) return;
        writer.Headers().Set("Content-Type", "text/event-stream");
        if (results == 0 && kind != "talk") return call(writer, kind, number);
        // Thirty words, 10 ms apart, keep a run going for about 0.3 s, which gives kills and
        // closed windows something to interrupt.
        for (int word = 0; word < 30; word++) {
            writer.Write(test::TextEvent(fmt::format("word{} ", word)));
            if (!writer.Flush() || !request.Ctx.Sleep(10ms)) return;
        }
        writer.Write(test::TextEvent(fmt::format("Answer {}.", number)) + test::FinishEvent("stop") +
                     test::UsageEvent(3, 3) + std::string(test::DoneEvent));
    }

    // One time in six.
    bool fail(net::Request& request, net::ResponseWriter& writer) {
        // 7919 leaves 23 when divided by 42 and shares no factor with it, so 42 requests in a row
        // meet each value from 0 to 41 once, and the seven from 0 to 6 fail. The first request
        // gives 23 and passes, the second gives 4 and breaks off.
        const int how = next++ * 7919 % 42;
        if (how > 6) return false;
        Faults++;
        const auto refuse = [&](int status, std::string_view body) {
            writer.Status(status);
            writer.Write(body);
        };
        if (how == 0) refuse(503, R"({"error":{"message":"busy"}})");
        if (how == 1) refuse(502, "<html><h1>Bad gateway</h1></html>");
        if (how == 2) refuse(429, R"({"error":{"message":"slow down"}})");
        if (how == 3) refuse(400, R"({"error":{"message":"I do not like this"}})");
        // The first four are complete refusals. The other three start a good stream and then spoil
        // it: a line cut within its JSON, a silence of up to 30 s, or an exception in the middle
        // of the answer.
        if (how <= 3) return true;
        writer.Headers().Set("Content-Type", "text/event-stream");
        writer.Write(test::TextEvent("Half an "));
        if (how == 4) writer.Write("data: {\"choices\":[{\"delta\":{\"cont");
        (void)writer.Flush();
        if (how == 5) (void)request.Ctx.Sleep(30s);
        if (how == 6) throw std::runtime_error("scripted");
        return true;
    }

    void call(net::ResponseWriter& writer, const std::string& kind, const std::string& number) {
        std::string tool = "bash";
        json::Object arguments;
        if (kind == "shell") {
            // 30000 random bytes become about 40 kB of text, which lands both on the small disk
            // and in the tool's output.
            arguments["command"] =
                fmt::format("head -c 30000 /dev/urandom | base64 > {0}.txt; cat {0}.txt", number);
        } else if (kind == "background") {
            arguments["command"] = "sleep 3; echo ready";
            arguments["run_in_background"] = true;
        } else if (kind == "browse") {
            tool = "browser_navigate";
            // It has to be our own site, as the browser is started with a rule that lets no other
            // host be found.
            arguments["url"] = SiteUrl();
        } else {
            tool = "task";
            arguments["description"] = "a small part";
            // The inner prompt is of kind talk, so the one who gets it answers in words and does
            // not start a further task. It keeps the number, so the outer turn still ends with its
            // own answer.
            arguments["prompt"] = fmt::format("[soak:talk:{}]", number);
        }
        writer.Write(test::CallEvent(0, "call-" + number, tool, json::Write(arguments)) +
                     test::FinishEvent("tool_calls") + test::UsageEvent(3, 3) + std::string(test::DoneEvent));
    }

    std::atomic<int> next = 1;
    // Declared last, so that it starts after the counters its handlers use and is destroyed before
    // them. Port 0 lets the system choose a free one.
    std::unique_ptr<net::Server> server =
        net::Server::Serve(net::Listener::Open("127.0.0.1:0").value(), std::bind_front(&cloud::serve, this))
            .value();
};

// What a process uses, as /proc tells it. A process that is gone, such as an engine just killed,
// shows as zeros and is no error.
struct figures {
    long MemoryKb = 0, Threads = 0, Descriptors = 0;

    static figures Of(pid_t process) {
        const auto entries = [&](const char* folder) {
            const auto list = files::List(fmt::format("/proc/{}/{}", process, folder));
            return list ? std::ssize(*list) : 0;
        };
        figures now{.Threads = entries("task"), .Descriptors = entries("fd")};
        std::ifstream file(fmt::format("/proc/{}/smaps_rollup", process));
        for (std::string line; std::getline(file, line);)
            if (line.starts_with("Private_Dirty"))
                now.MemoryKb += std::strtol(line.c_str() + line.find(':') + 1, nullptr, 10);
        return now;
    }
    std::string Text() const {
        return fmt::format("{:.1f} MB, {} threads, {} descriptors", static_cast<double>(MemoryKb) / 1024,
                           Threads, Descriptors);
    }
};

// The programs, on their small disk.
class desktop {
public:
    // The home folder lies on the small disk, the logs beside it, so that a full disk does not
    // silence them.
    desktop(const std::string& self, const std::string& folder, const std::string& cloud)
        : binaries(std::filesystem::absolute(self).parent_path().string() + "/../bin/"),
          logs(folder),
          Home(folder + "/disk"),
          engineAddress(freeAddress()),
          Address(freeAddress()),
          environment{"HOME=" + Home,
                      "KOVOWENLO_HOST=" + engineAddress,
                      "KOVOWENLO_API_KEY=soak",
                      "KOVOWENLO_ACCOUNT_HOST=http://127.0.0.1:1",
                      "KOVOWENLO_CLOUD_BASE_URL=" + cloud,
                      "KOVOWENLO_NO_BROWSER_PREPARE=1",
                      "KOVOWENLO_HOOKS_ADDR=off"} {
        StartEngine();
        server.emplace(
            std::vector<std::string>{binaries + "desktop_server", "--token", std::string(token), "--port",
                                     Address.substr(Address.find(':') + 1), "--browser-flag",
                                     "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1",
                                     "--browser-flag", "--no-proxy-server"},
            environment, logs + "/server.log");
    }

    // Also used after a kill. Address and environment stay the same, so the running server finds
    // the new engine where the old one was.
    void StartEngine() {
        engine.emplace(std::vector<std::string>{binaries + "kovowenlo", "serve"}, environment,
                       logs + "/engine.log");
    }
    void KillEngine() {
        // SIGKILL comes first so that the engine gets no chance to save or close anything.
        kill(engine->Pid(), SIGKILL);
        engine->Stop();
    }
    // Our server started it, and nobody else's browser has this profile.
    void KillBrowser() const {
        const auto processes = files::List("/proc").value_or(std::vector<files::Entry>());
        for (const auto& entry : processes) {
            // Folders in /proc that are not processes have no number for a name and are passed
            // over.
            const auto process = text::Parse<pid_t>(entry.Name);
            const auto line = process ? files::Read("/proc/" + entry.Name + "/cmdline").value_or("") : "";
            // Chromium's helper processes carry --type= and the main one does not, so only the
            // main one is hit.
            if (line.contains(Home) && line.contains("remote-debugging") && !line.contains("--type="))
                kill(*process, SIGKILL);
        }
    }
    void FillDisk(std::chrono::milliseconds time) const {
        const auto path = Home + "/filler";
        const std::string block(64 << 10, 'x');
        const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600);
        const auto until = Clock::now() + time;
        // A failed write means that the disk is full. Trying again every 5 ms keeps it full for
        // the whole time, even when the programs delete something.
        while (Clock::now() < until)  // what others free is taken too
            if (write(file, block.data(), block.size()) <= 0) std::this_thread::sleep_for(5ms);
        close(file);
        // With the file closed and its name gone, the space is free again at once.
        unlink(path.c_str());
    }

    figures Server() const { return figures::Of(server->Pid()); }
    figures Engine() const { return figures::Of(engine->Pid()); }
    int Stop() { return server->Stop(); }

private:
    // Asks the system for a free port and gives the listener up again, so that the address is
    // known before the program that will use it starts.
    static std::string freeAddress() { return net::Listener::Open("127.0.0.1:0").value().Address(); }

    // Members are initialised in the order in which they stand here, whatever the constructor's
    // list says. The environment is made from Home and the engine's address, so it must stay below
    // both, and the programs below it.
    const std::string binaries, logs;

public:
    const std::string Home;

private:
    const std::string engineAddress;

public:
    const std::string Address;

private:
    const std::vector<std::string> environment;
    std::optional<program> engine, server;
};

struct turn {
    std::string Chat, Prompt, Answer;  // what must be stored; an empty one need not be
};

// The windows of all people together.
class windows {
public:
    windows(const desktop& real, complaints& wrong) : real(real), wrong(wrong) {}

    // Atomic because each person has a thread. Turns also hands out the numbers in the prompts, so
    // no two turns share one.
    std::atomic<int> Turns = 0, Answers = 0, Browsed = 0, Losses = 0;

    void Use(unsigned person, Clock::time_point until) {
        // Seeded with the person's number, so that each makes the same choices in every run,
        // though the timing differs.
        std::mt19937 random(person);
        while (Clock::now() < until) {
            const auto chat = newChat();
            // Expected while the engine is down or the disk is full: wait a little and try again.
            if (chat.empty()) {
                std::this_thread::sleep_for(100ms);
                continue;
            }
            for (int turns = 1 + below(random, 3); turns > 0 && Clock::now() < until; turns--)
                take(chat, random);
            if (below(random, 4) == 0) (void)ask("GET", "/api/v1/chats?limit=50");
        }
    }

    // Gives the body of a 200 answer, and an empty text for every failure, so callers need only
    // one check. The 30 s cover the request and the reading of its body.
    std::string ask(std::string method, std::string_view path, std::string body = {}) const {
        base::Context whole, ctx(whole, 30s);
        const auto answer = http.Do(ctx, {.Method = std::move(method),
                                          .Url = fmt::format("http://{}{}", real.Address, path),
                                          .Headers = cookie(),
                                          .Body = std::move(body)});
        return answer && (*answer)->Status == 200 ? net::ReadAll(ctx, **answer).value_or("") : "";
    }

    bool StopRuns() const {  // false: none was left
        const auto all = json::Read<ui::ChatOverviewResponse>(ask("GET", "/api/v1/chats/overview"));
        // An unreadable answer says nothing about what still runs, so the caller is to ask again.
        if (!all) return true;
        for (const auto& chat : all->Running)
            (void)ask("POST", "/api/v1/agent/stop-run", json::Write(ui::StopRunRequest{chat}));
        return !all->Running.empty();
    }

    // Compares what the windows saw with what the server has stored. It reads the turns without
    // the lock, so all people must have finished.
    void CheckAll() const {
        std::map<std::string, ui::ChatResponse> chats;
        for (const auto& turn : taken) {
            // Each chat is fetched once, however many turns it had. One that cannot be fetched
            // stays empty, and its empty ID shows below as a chat that is gone.
            if (!chats.contains(turn.Chat))
                chats[turn.Chat] = json::Read<ui::ChatResponse>(ask("GET", "/api/v1/chat/" + turn.Chat))
                                       .value_or(ui::ChatResponse());
            const auto& chat = chats[turn.Chat].Chat;
            const auto holds = [&](std::string_view role, const std::string& words) {
                // Empty words count as found, as nothing was promised for them. The full stop in
                // "Answer 1." keeps it from being found in "Answer 12.".
                return words.empty() || std::ranges::any_of(chat.Messages, [&](const auto& message) {
                           return message.Role == role && message.Content.contains(words);
                       });
            };
            if (chat.ID.empty() && !turn.Prompt.empty()) wrong.Add("a chat is gone without a word", turn.Chat);
            if (!holds("user", turn.Prompt))
                wrong.Add("a prompt is gone without a word", turn.Chat + " " + turn.Prompt);
            if (!holds("assistant", turn.Answer))
                wrong.Add("an answer is gone without a word", turn.Chat + " " + turn.Answer);
        }
        fmt::print("{} chats and {} turns were looked for\n", chats.size(), taken.size());
    }

private:
    static net::Headers cookie() { return {{"Cookie", fmt::format("token={}", token)}}; }

    std::string newChat() const {
        const auto made = json::Read<ui::CreateChatResponse>(ask("POST", "/api/v1/create-chat", "{}"));
        return made ? made->ID : "";
    }

    // One prompt and its answer, as a window lives through them. The turn is put down for CheckAll
    // only when the engine took the prompt and the window stayed to the end; each earlier return
    // leaves it out, since a loss could not be held against anyone.
    void take(const std::string& chat, std::mt19937& random) {
        // Repeated names are weights: of nine turns, four are talk and two are shell on average.
        static constexpr std::string_view kinds[] = {"talk",  "talk",       "talk",   "talk", "shell",
                                                     "shell", "background", "browse", "task"};
        const auto kind = kinds[random() % std::size(kinds)];
        const int number = ++Turns;
        turn said{chat, fmt::format("Please [soak:{}:{}]", kind, number), fmt::format("Answer {}.", number)};

        base::Context whole, ctx(whole, 5min);
        const auto socket = net::Connect(ctx, fmt::format("ws://{}/api/v1/agent", real.Address), cookie());
        if (!socket) return;
        const ui::AgentChatClientMsg start{.Type = "start",
                                           .Model = "practice",
                                           .Prompt = said.Prompt,
                                           .Workspace = real.Home,
                                           .Mode = "bypassPermissions",
                                           .ChatID = chat};
        if (!(*socket)->Write(ctx, json::Write(start))) return;

        // Some close the window, some press Stop, and nobody waits for ever.
        const int leavesAfter = below(random, 10) == 0 ? below(random, 20) : 1'000'000;
        // One in ten presses Stop after half a second. All others do so after 20 s, which is
        // sooner than the cloud's silence of 30 s ends.
        const auto stopsAt = Clock::now() + (below(random, 10) == 0 ? 500ms : 20'000ms);
        bool ready = false, stopped = false;
        std::string answer;
        // Leaving this function asks the thread to stop and waits for it, up to 50 ms. It is
        // declared after the socket, so it has ended before the socket goes.
        const std::jthread impatience([&](std::stop_token over) {
            while (!over.stop_requested() && Clock::now() < stopsAt) std::this_thread::sleep_for(50ms);
            if (over.stop_requested()) return;
            stopped = true;
            (void)(*socket)->Write(ctx, R"({"type":"cancel"})");
        });
        // Declared outside the loop, because afterwards it tells a window that left on its own
        // from a connection that ended.
        int count = 0;
        for (; count < leavesAfter; count++) {
            const auto frame = (*socket)->Read(ctx);
            if (!frame) break;
            const auto message = json::Read<ui::AgentChatServerMsg>(frame->Data);
            if (!message) {
                wrong.Add("an unreadable message", frame->Data);
                continue;
            }
            if (message->Type == "ready") ready = message->Error.empty();
            if (!message->Event) continue;
            const auto& event = *message->Event;
            // Words of a helper started by the task tool are left out, or its "Answer 7." would
            // pass for the end of the outer answer.
            if (event.Type == assistant::event::MessageDelta && event.AgentType.empty())
                answer += event.Content;
            if (event.Type == assistant::event::ToolFinished && event.ToolName == "browser_navigate" &&
                event.ToolStatus == assistant::tool_status::Done)
                Browsed++;
            if (event.Type == assistant::event::Error && event.Error.contains("could not be saved")) {
                Losses++;
                return;  // told; what follows may be lost as well
            }
        }
        if (!ready || count == leavesAfter) return;  // or nobody was there to be told
        // An answer must be stored only when it came in full and nobody pressed Stop. After a
        // fault of the cloud, just the prompt is required.
        if (answer.contains(said.Answer) && !stopped)
            Answers++;
        else
            said.Answer.clear();
        std::lock_guard lock(mutex);
        taken.push_back(std::move(said));
    }

    const desktop& real;
    complaints& wrong;
    const net::Client http{.Transport = net::NewTransport()};

    std::mutex mutex;
    std::vector<turn> taken;  // guarded by mutex
};

struct misfortunes {
    int Engine = 0, Browser = 0, Disk = 0;

    void Happen(desktop& desktop, Clock::time_point until) {
        // A fixed seed gives the same row of misfortunes in each run.
        std::mt19937 random(1);
        // No new round begins in the last five seconds. One begun just before may still run past
        // the end, and the caller waits for it.
        while (Clock::now() < until - 5s) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2000 + below(random, 8000)));
            const int what = below(random, 3);
            if (what == 0) {
                Engine++;
                desktop.KillEngine();
                std::this_thread::sleep_for(std::chrono::milliseconds(below(random, 2000)));
                desktop.StartEngine();
            } else if (what == 1) {
                Browser++;
                desktop.KillBrowser();
            } else {
                Disk++;
                desktop.FillDisk(std::chrono::milliseconds(500 + below(random, 2500)));
            }
        }
    }
};

int run(const char* self, std::chrono::seconds time, unsigned people) {
    // Taken away before any program starts, so that these do not lead it to the real display,
    // session bus or settings.
    for (const auto* variable : {"DISPLAY", "WAYLAND_DISPLAY", "DBUS_SESSION_BUS_ADDRESS", "XDG_CONFIG_HOME",
                                 "XDG_DATA_HOME", "XDG_CACHE_HOME"})
        unsetenv(variable);
    std::string folder = "/tmp/kovowenlo-soak-XXXXXX";
    // mkdtemp writes the chosen name over the X's in the string itself.
    must(mkdtemp(folder.data()), "make a folder");
    must(mkdir((folder + "/disk").c_str(), 0700) == 0, "make a folder");
    mountSmallDisk(folder + "/disk");

    base::log::Configure({.Level = base::log::LevelError + 1});  // the scripted cloud's failures are no news
    complaints wrong;
    // The order matters at the end too: the windows go first, then the programs, and last the
    // cloud they talk to.
    cloud cloud;
    desktop desktop(self, folder, cloud.Url());
    windows windows(desktop, wrong);
    while (windows.ask("GET", "/api/version").empty()) std::this_thread::sleep_for(20ms);
    const auto everybody = [&](Clock::time_point until) {
        // The threads are joined when this list goes, so the call returns only when each person
        // has finished.
        std::vector<std::jthread> all;
        for (unsigned person = 0; person < people; person++)
            all.emplace_back([&, person] { windows.Use(person, until); });
    };
    everybody(Clock::now() + 10s);  // what is loaded on first use counts as there from the start

    const auto began = Clock::now(), until = began + time;
    const auto tell = [&](std::string_view when) {
        fmt::print("{:>8}  {:>6} turns   server {}   engine {}\n", when, windows.Turns.load(),
                   desktop.Server().Text(), desktop.Engine().Text());
        std::fflush(stdout);
    };
    tell("start");
    misfortunes bad;
    {
        // Both threads are joined at the end of this block, so from there on nobody starts a run
        // or kills anything.
        const std::jthread fate([&] { bad.Happen(desktop, until); });
        const std::jthread life([&] { everybody(until); });
        // A tenth of the time, but at least 10 s: a run of 60 s reports every 10 s, one of 600 s
        // every 60 s.
        const auto every = std::max<std::chrono::seconds>(time / 10, 10s);
        for (auto next = began + every; next < until; next += every) {
            std::this_thread::sleep_until(next);
            tell(fmt::format("{} s", (next - began) / 1s));
        }
    }
    // Runs whose window has gone go on without it, some of them with a silent cloud.
    while (windows.StopRuns()) std::this_thread::sleep_for(100ms);
    tell("over");
    // Gives memory and threads time to be given back: 20 s after a run of 60 s, and 6 min at most.
    std::this_thread::sleep_for(std::min<std::chrono::seconds>(time / 3, 6min));
    tell("rested");
    windows.CheckAll();
    fmt::print(
        "{} answers, {} pages, {} losses that were told; {} faults of the cloud, engine killed {} times, "
        "browser {}, disk full {}\n",
        windows.Answers.load(), windows.Browsed.load(), windows.Losses.load(), cloud.Faults.load(), bad.Engine,
        bad.Browser, bad.Disk);
    if (const int status = desktop.Stop(); status != 0)
        wrong.Add("the server did not end well", std::to_string(status));
    wrong.Print();
    // Detached, not just unmounted, because the engine still runs and may hold files there. The
    // folder can be removed only once nothing is mounted in it.
    umount2((folder + "/disk").c_str(), MNT_DETACH);
    if (wrong.None()) std::filesystem::remove_all(folder);
    fmt::print("{}\n", wrong.None() ? "all well" : "NOT well; the logs are in " + folder);
    return wrong.None() ? 0 : 1;
}

}  // namespace
}  // namespace bench

int main(int argc, char** argv) {
    // A missing or unreadable argument takes the usual value: 60 seconds and 12 people.
    const auto number = [&](int at, int usual) {
        return argc > at ? text::Parse<int>(argv[at]).value_or(usual) : usual;
    };
    return bench::run(argv[0], std::chrono::seconds(number(1, 60)), static_cast<unsigned>(number(2, 12)));
}
