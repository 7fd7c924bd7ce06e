// An open file, pipe or socket that is closed when its owner goes.
#pragma once
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "base/error.h"

namespace base {

class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number(number) {}
    Descriptor(Descriptor&& other) noexcept : number(std::exchange(other.number, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(number, other.number);
        return *this;
    }
    ~Descriptor() { Close(); }

    int Number() const { return number; }  // -1: there is none
    bool IsOpen() const { return number >= 0; }
    int Release() { return std::exchange(number, -1); }  // the caller closes it
    // False when closing failed: for a file that was written, its last bytes may be lost.
    bool Close() { return number < 0 || ::close(std::exchange(number, -1)) == 0; }

private:
    int number = -1;
};

// Neither end is seen by programs we start.
struct Pipe {
    Descriptor Read, Write;
};
inline Result<Pipe> NewPipe() {
    int ends[2];
    if (::pipe(ends) != 0) return Error::System("pipe", errno);
    for (int end : ends) ::fcntl(end, F_SETFD, FD_CLOEXEC);
    return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

}  // namespace base
