// What the application was started with.
#pragma once
#include <span>
#include <string>

namespace app {

enum class Job { Run, Version, Serve, Background, Launch };  // all but Run do one thing and end

struct Arguments {
    app::Job Job = Job::Run;
    std::string Bundle;  // to launch

    bool Hidden = false;
    bool Dev = false;
    bool FastStartup = false;  // no move, and no update
    bool TakeOver = false;     // ends the copy that runs, also when that is of the same program
    std::string Address;       // "kovowenlo://…"
};

Arguments ParseArguments(std::span<const std::string> words);  // unknown ones are passed over

}  // namespace app
