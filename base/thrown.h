// For the top of a thread or a task, where one piece of work may fail but never the program.
#pragma once
#include <exception>
#include <string>

namespace base {

// Inside `catch (...)`: what was thrown, in words.
inline std::string ThrownText() {
    try {
        throw;
    } catch (const std::exception& exception) {
        return exception.what();
    } catch (...) {
        return "unknown exception";
    }
}

}  // namespace base
