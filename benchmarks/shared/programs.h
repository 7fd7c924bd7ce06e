// Programs that a benchmark starts, watches and ends.
#pragma once
#include <fcntl.h>
#include <fmt/format.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "benchmarks/shared/event_loop.h"

namespace bench {

// Ends with this object, together with the processes it started.
class program {
public:
    program(const std::vector<std::string>& arguments, const std::vector<std::string>& environment,
            const std::string& log) {
        child = fork();
        must(child >= 0, "fork");
        // The parent leaves here; what follows runs in the child, which never returns to the
        // caller: execvp replaces it or _exit ends it.
        if (child > 0) return;
        int out = open(log.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
        dup2(out, STDERR_FILENO);
        dup2(open("/dev/full", O_WRONLY), STDOUT_FILENO);  // as on a disk without space
        // putenv keeps the pointer itself, so each variable needs a copy that stays.
        for (auto& variable : environment) putenv(strdup(variable.c_str()));
        std::vector<char*> list;
        for (auto& argument : arguments) list.push_back(strdup(argument.c_str()));
        list.push_back(nullptr);
        execvp(list[0], list.data());
        std::perror(list[0]);
        // Not exit, which would run the parent's exit handlers and flush its copied buffers; 127
        // is what shells give for a command not found.
        _exit(127);
    }
    ~program() { Stop(); }
    program(const program&) = delete;

    // As a person or the system would; the exit status, or 128 and the signal's number.
    int Stop() {
        if (child == 0) return 0;
        int status = 0;
        kill(child, SIGTERM);
        // `child` becomes 0 first, so a later Stop, such as the destructor's, does nothing and
        // cannot signal a number that is in use again.
        waitpid(std::exchange(child, 0), &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }
    pid_t Pid() const { return child; }

    double ProcessorSeconds() const {
        double ticks = 0;
        for (auto pid : pids()) {
            std::ifstream file(fmt::format("/proc/{}/stat", pid));
            std::string text(std::istreambuf_iterator<char>(file), {});
            unsigned long user = 0, system = 0;
            // The program's name stands in brackets and may itself hold spaces or brackets, so the
            // fields are counted from after the last one. An unreadable file leaves an empty text
            // and adds 0.
            auto rest = text.substr(std::min(text.size(), text.rfind(')') + 1));
            std::sscanf(rest.c_str(), " %*c %*d %*d %*d %*d %*d %*u %*u %*u %*u %*u %lu %lu", &user, &system);
            ticks += static_cast<double>(user + system);
        }
        return ticks / static_cast<double>(sysconf(_SC_CLK_TCK));
    }

    long MemoryKb() const {  // what it alone uses
        // Adds up the private pages of each process; those shared with others are left out.
        long sum = 0;
        for (auto pid : pids()) {
            std::ifstream file(fmt::format("/proc/{}/smaps_rollup", pid));
            for (std::string line; std::getline(file, line);)
                if (line.starts_with("Private_"))
                    sum += std::strtol(line.c_str() + line.find(':') + 1, nullptr, 10);
        }
        return sum;
    }

private:
    std::vector<int> pids() const {
        std::vector<int> all{child};
        // Only the children started by the main thread, not theirs in turn.
        std::ifstream children(fmt::format("/proc/{0}/task/{0}/children", child));
        for (int pid; children >> pid;) all.push_back(pid);
        return all;
    }
    pid_t child;
};

// What follows `marker` in a file, waiting for it.
inline std::string awaitText(const std::string& path, const std::string& marker) {
    // 2000 tries with 5 ms between them, so about ten seconds before giving up.
    for (int i = 0; i < 2000; i++) {
        std::ifstream file(path);
        std::string text(std::istreambuf_iterator<char>(file), {});
        if (auto at = text.find(marker); at != text.npos) {
            auto from = at + marker.size();
            // Up to the next space, line end or quote, or to the end of the file if none is there.
            return text.substr(from, text.find_first_of(" \n\"", from) - from);
        }
        usleep(5000);
    }
    fmt::print(stderr, "\"{}\" never came in {}\n", marker, path);
    std::exit(1);
}

}  // namespace bench
