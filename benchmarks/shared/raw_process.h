// The other end of a connection in a process of its own, so that only the client is measured.
#pragma once
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>
#include <string>

#include "testing/sockets/raw_server.h"

namespace bench {

// Serves until its end.
class RawProcess {
public:
    explicit RawProcess(std::function<void(test::RawConnection&)> serve) {
        int ends[2];
        if (pipe(ends) != 0) std::abort();
        process = fork();
        if (process == 0) {
            test::RawServer web(std::move(serve));
            const auto url = web.Url("");
            (void)!write(ends[1], url.c_str(), url.size() + 1);
            while (true) pause();
        }
        char url[100];
        (void)!read(ends[0], url, sizeof url);
        Url = url;
    }
    ~RawProcess() {
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
    }
    RawProcess(const RawProcess&) = delete;

    std::string Url;

private:
    pid_t process;
};

}  // namespace bench
