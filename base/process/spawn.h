// How every program is started. Others begin with base/process/process.h.
#pragma once
#include <sys/types.h>

#include <string>

#include "base/process/process.h"

namespace base {

// Where a program's standard streams lead. -1: nowhere.
struct Streams {
    int Input = -1, Output = -1, Errors = -1;
    std::string Terminal{};   // when set, all three lead to this terminal, which becomes the program's own
    bool Foreground = false;  // in our own process group: the program may use our terminal while we wait
};

// The program inherits no other open files, and leads a process group of its own unless it is in the
// foreground. Its parent must wait for it.
Result<pid_t> Spawn(const ProcessOptions& options, const Streams& streams);

}  // namespace base
