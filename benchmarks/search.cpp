// The search tool over a real tree, beside rg and grep; and what reading far into a huge file costs in memory.
//   ./bench search [FOLDER]
#include <fmt/format.h>
#include <sys/resource.h>

#include <algorithm>

#include "assistant/tools/files/tools.h"
#include "base/files/files.h"
#include "base/process/process.h"
#include "benchmarks/shared/measure.h"

namespace {

using Clock = base::Context::Clock;

constexpr int rounds = 5;

// None has 200 matches: there the tool would stop, and the others go on.
constexpr const char* patterns[] = {
    "pthread_mutexattr_setrobust", "(?i)Pthread_Mutexattr_SetRobust",
    R"(\w+_setrobust\s*\()",       "inotify_rm_watch|fanotify_mark|landlock_ruleset_attr",
    R"(\b[A-Z]{9}\d{5}\b)",  // no plain text to look for first
};

template <typename T>
T must(base::Result<T> result) {
    if (result) return *std::move(result);
    fmt::print(stderr, "{}\n", result.error().Text());
    std::exit(1);
}

void compare(const std::string& folder, const char* pattern) {
    base::Context ctx;
    const auto tool = tools::NewSearchTool();
    auto search = [&] {
        return must(tool->Execute(ctx, {.WorkingDir = folder}, {{"pattern", pattern}})).Content;
    };
    auto run = [&](std::vector<std::string> command) {
        command.insert(command.end(), {pattern, "."});
        return bench::MillisecondsOf([&] { must(base::Run(ctx, {.Arguments = command, .Folder = folder})); });
    };
    // In turns, so that whatever else the machine does meets all of them.
    double ours = 1e9, rg = 1e9, grep = 1e9;
    for (int round = 0; round < rounds; round++) {
        ours = std::min(ours, bench::MillisecondsOf(search));
        rg = std::min(rg, run({"rg", "-j1", "-n", "--no-ignore", "--hidden"}));
        grep = std::min(grep, run({"grep", "-rnP"}));
    }
    const auto found = search();
    fmt::print("{}\n  search {:.0f} ms ({:.2f} of rg), rg -j1 {:.0f} ms, grep -r {:.0f} ms; {}\n", pattern,
               ours, ours / rg, rg, grep, found.substr(found.rfind('\n') + 1));
}

long peakKb() {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}

void readFarIn() {
    const auto folder = must(files::MakeTemporaryFolder("bench-search-*"));
    base::Context ctx;
    must(base::Run(
        ctx, {.Arguments = {"sh", "-c", "yes $(printf %01073d 0) | head -n 1000000 >huge"}, .Folder = folder}));
    const auto before = peakKb();
    std::string line;
    const auto took = bench::MillisecondsOf([&] {
        const assistant::Arguments call{{"path", "huge"}, {"start", 900'000}, {"end", 900'000}};
        line = must(tools::NewReadTool()->Execute(ctx, {.WorkingDir = folder}, call)).Content;
    });
    fmt::print("line 900,000 of 1 GB: {} bytes in {:.0f} ms, {} kB more memory\n", line.size(), took,
               peakKb() - before);
    (void)files::RemoveAll(folder);  // only a leftover
}

}  // namespace

int main(int count, char** arguments) {
    readFarIn();  // first: the peak never falls
    for (const char* pattern : patterns) compare(count > 1 ? arguments[1] : "/usr/include", pattern);
}
