// How long a person waits for `kovowenlo --help` and `kovowenlo -v`, beside a program that does nothing.
#include <fmt/format.h>

#include <algorithm>

#include "base/files/files.h"
#include "base/process/process.h"
#include "testing/server.h"

namespace {

using Clock = base::Context::Clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr int rounds = 100;

// Times a whole run, from before the process starts until it has ended. A run that fails ends the
// benchmark, so that no quick failure is counted as a good time.
double measure(const base::ProcessOptions& program) {
    base::Context ctx;
    const auto started = Clock::now();
    const auto ended = base::Run(ctx, program);
    const auto took = Milliseconds(Clock::now() - started).count();
    if (!ended || ended->Status != 0) {
        fmt::print(stderr, "{}: {}\n", program.Arguments.front(), ended ? ended->Errors : ended.error().Text());
        std::exit(1);
    }
    return took;
}

}  // namespace

int main(int, char** argv) {
    // The programs find this engine by KOVOWENLO_HOST, so the times do not hang on a real one
    // running here.
    test::ScriptedServer engine;
    engine.Answer("GET", "/api/version", 200, R"({"version":"0.1.0"})");
    // Found from the benchmark's own path, so it works from whichever folder it is started in.
    const auto kovowenlo = std::string(files::Folder(argv[0])) + "/../bin/kovowenlo";
    struct {
        std::string_view Name;
        std::vector<std::string> Arguments;
        std::vector<double> Times{};
    } programs[] = {
        {"kovowenlo --help", {kovowenlo, "--help"}}, {"kovowenlo -v", {kovowenlo, "-v"}}, {"true", {"true"}}};

    // In turns, so that whatever else the machine does meets all of them.
    for (int round = 0; round < rounds; round++)
        for (auto& program : programs)
            program.Times.push_back(measure(
                {.Arguments = program.Arguments, .Environment = {"KOVOWENLO_HOST=" + engine.Address()}}));

    for (auto& program : programs) {
        std::ranges::sort(program.Times);
        // The times are sorted by now, so the ends are the extremes. Of 100 times, index 50 is the
        // upper of the two in the middle.
        fmt::print("{:<18} {:5.1f} ms, fastest {:.1f}, slowest {:.1f}\n", program.Name,
                   program.Times[rounds / 2], program.Times.front(), program.Times.back());
    }
}
