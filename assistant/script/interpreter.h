// JavaScript with the language's built-ins and a console, and nothing that reaches files, the network or other
// programs. It runs in the helper program kovowenlo-script. Begin with Interpreter::Evaluate.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/context.h"
#include "base/turn.h"

namespace base {
class PipedProgram;
}

namespace script {

struct Reply;

struct Options {
    std::string Helper{};  // the program; empty: the one in this program's bundle
    std::chrono::milliseconds TimeLimit{5000};
    std::chrono::milliseconds Patience{1000};  // with a script that has been told to stop
    std::uint64_t MemoryLimit = 256 << 20;
};

// What one script defines, the next one finds. Safe to use from several threads: they take turns.
class Interpreter {
public:
    explicit Interpreter(Options options = {});
    ~Interpreter();

    // The console's lines, then "=> " and the last statement's value. A script that can't be interrupted or
    // takes too much memory costs what was defined: the error says so, and the next one begins afresh.
    base::Result<std::string> Evaluate(base::Context& ctx, std::string_view code);

private:
    base::Result<Reply> exchange(base::Context& ctx, std::string_view code);
    base::Result<> readLine(base::Context& ctx, std::string& line);

    const Options options;

    // Guarded by turn.
    base::Turn turn;
    std::unique_ptr<base::PipedProgram> helper;  // none until it is needed
};

}  // namespace script
