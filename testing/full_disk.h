// While it lives, this process can write no byte to any file, also as root.
#pragma once
#include <signal.h>
#include <sys/resource.h>

namespace test {

class FullDisk {
public:
    FullDisk() : handler(::signal(SIGXFSZ, SIG_IGN)) {
        ::getrlimit(RLIMIT_FSIZE, &before);
        const rlimit none{.rlim_cur = 0, .rlim_max = before.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &none);
    }
    ~FullDisk() {
        ::setrlimit(RLIMIT_FSIZE, &before);
        ::signal(SIGXFSZ, handler);
    }
    FullDisk(const FullDisk&) = delete;

private:
    void (*const handler)(int);
    rlimit before{};
};

}  // namespace test
