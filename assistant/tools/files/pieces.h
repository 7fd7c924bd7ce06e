// Goes through a file of any size in the same little memory.
#pragma once
#include <unistd.h>

#include <cerrno>
#include <string>

#include "base/context.h"

namespace tools {

class Pieces {
public:
    explicit Pieces(int file) : file(file) {}

    // Valid until the next call. Empty: the file has ended.
    base::Result<std::string_view> Next(base::Context& ctx) {
        for (;;) {
            TRY(ctx.Check());
            const auto count = ::read(file, buffer.data(), buffer.size());
            if (count >= 0) return std::string_view(buffer.data(), static_cast<std::size_t>(count));
            if (errno != EINTR) return base::Error::System("read", errno);
        }
    }

private:
    const int file;
    std::string buffer = std::string(256u << 10, '\0');  // fresh memory for each piece costs more than reading
};

}  // namespace tools
