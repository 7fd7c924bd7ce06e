/*
 * Serves pprof pages over HTTP in front of another handler: an index, the process's arguments, a
 * timed CPU profile and address lookup. withProfiling decides at wrapping time whether they exist,
 * then sends each request by its path to the pages or onwards. The page functions reply through
 * one shared helper, and profile runs are kept apart by a lock within the process.
 */
#include "orchestrator/profiling.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <fmt/format.h>
#include <gperftools/profiler.h>

#include <chrono>
#include <cstdlib>
#include <memory>
#include <mutex>

#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"
#include "config/variables.h"
#include "net/server/router.h"
#include "net/url.h"
#include "platform/system.h"

namespace orchestrator {
namespace {

void answer(net::ResponseWriter& writer, int status, std::string_view type, std::string_view text) {
    writer.Headers().Set("Content-Type", type);
    writer.Status(status);
    writer.Write(text);
}

void index(net::Request&, net::ResponseWriter& writer) {
    // The links are relative, so they resolve only because the page's own path ends in a slash:
    // "cmdline" becomes /debug/pprof/cmdline.
    answer(writer, 200, "text/html; charset=utf-8",
           "<!doctype html><title>/debug/pprof/</title><h1>Profiles of the engine</h1><ul>"
           "<li><a href=\"profile?seconds=10\">profile</a>: where the processor's time goes, for ?seconds=N"
           "<li><a href=\"cmdline\">cmdline</a>: how the engine was started"
           "<li><a href=\"symbol\">symbol</a>: names of addresses, for the profile's reader</ul>");
}

void cmdline(net::Request&, net::ResponseWriter& writer) {
    auto arguments = platform::OwnArguments();
    if (!arguments) return answer(writer, 500, "text/plain; charset=utf-8", arguments.error().Text());
    // The explicit length of 1 keeps the NUL separator; built from the bare literal, the view
    // would be empty and the arguments would run together.
    answer(writer, 200, "text/plain; charset=utf-8", text::Join(*arguments, std::string_view("\0", 1)));
}

void profile(net::Request& request, net::ResponseWriter& writer) {
    static std::mutex one;  // a process has one profiler
    // A second request is refused at once instead of queueing. The lock is held until the profile
    // has been read and answered.
    std::unique_lock lock(one, std::try_to_lock);
    if (!lock)
        return answer(writer, 500, "text/plain; charset=utf-8",
                      "Could not enable CPU profiling: cpu profiling already in use\n");
    auto seconds = text::Parse<int>(net::Query::Parse(request.Query).Get("seconds")).value_or(0);
    // Missing, zero and negative values all become 30: "seconds=-5" samples for 30 seconds,
    // "seconds=10" for 10.
    if (seconds <= 0) seconds = 30;

    auto send = [&]() -> base::Result<> {
        auto folder = TRY(files::MakeTemporaryFolder("kovowenlo-profile-*"));
        auto path = files::Join(folder, "cpu");
        auto sample = [&]() -> base::Result<std::string> {
            if (!ProfilerStart(path.c_str())) return base::Error("Could not enable CPU profiling");
            auto slept = request.Ctx.Sleep(std::chrono::seconds(seconds));
            // Stops before the sleep's result is looked at, so an interrupted wait can't leave the
            // profiler running. Stopping also flushes the samples to the file read below.
            ProfilerStop();
            TRY(std::move(slept));
            return files::Read(path);
        };
        // Kept unopened until the folder is gone, so a failed sample cleans up too.
        auto data = sample();
        (void)files::RemoveAll(folder);  // small, and in the temporary folder
        // TRY leaves before answer is entered, so on failure nothing has been written and the 500
        // below can still go out.
        answer(writer, 200, "application/octet-stream", TRY(std::move(data)));
        return {};
    };
    if (auto sent = send(); !sent) answer(writer, 500, "text/plain; charset=utf-8", sent.error().Text() + "\n");
}

std::string symbolAt(std::uintptr_t address) {
    Dl_info found{};
    if (!dladdr(reinterpret_cast<void*>(address), &found) || !found.dli_sname) return "";
    int status = 0;
    // The demangler allocates with malloc, hence free. It gives null for names that aren't
    // mangled, such as a C function's, and the raw name is then returned.
    std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(found.dli_sname, nullptr, nullptr, &status), std::free);
    return name ? name.get() : found.dli_sname;
}

// The reader of profiles asks first whether there are names at all, then sends "0x1234+0x5678".
void symbol(net::Request& request, net::ResponseWriter& writer) {
    std::string names = "num_symbols: 1\n";
    for (auto part : text::Split(request.Method == "POST" ? request.Body : request.Query, "+")) {
        std::uintptr_t address = 0;
        if (!part.starts_with("0x")) continue;
        // Skips "0x" and reads hex: "0x1234" gives 4660, printed again as 0x1234. Addresses
        // without a name are left out of the reply.
        std::from_chars(part.data() + 2, part.data() + part.size(), address, 16);
        if (auto name = symbolAt(address); !name.empty()) names += fmt::format("{:#x} {}\n", address, name);
    }
    answer(writer, 200, "text/plain; charset=utf-8", names);
}

}  // namespace

net::Handler withProfiling(net::Handler next) {
    // Read once, here: a later change of level neither adds nor removes the pages.
    if (config::LogLevel() >= -3) return next;
    net::Router pages;
    for (auto method : {"GET", "POST"}) {
        pages.Handle(method, "/debug/pprof/", index);
        pages.Handle(method, "/debug/pprof/cmdline", cmdline);
        pages.Handle(method, "/debug/pprof/profile", profile);
        pages.Handle(method, "/debug/pprof/symbol", symbol);
    }
    base::log::Warn("pprof profiling endpoints enabled under /debug/pprof/ (debug logging is on)");
    return [pages, next = std::move(next)](net::Request& request, net::ResponseWriter& writer) {
        if (request.Path.starts_with("/debug/pprof/")) return pages(request, writer);
        next(request, writer);
    };
}

}  // namespace orchestrator
