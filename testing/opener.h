// In place of the system's opener, which would start the person's browser or another application.
#pragma once
#include "base/files/files.h"
#include "base/text.h"
#include "config/environment.h"
#include "testing/home.h"
#include "testing/server.h"

namespace test {

class Opener {
public:
    // It lies in `home`. `then` is a shell's command, which finds what is opened in $1.
    explicit Opener(const TemporaryHome& home, const std::string& then = {})
        : log(home.File("opened")), path("PATH", home.File("opener:") + config::QuotedVar("PATH")) {
        const auto script = "#!/bin/sh\necho \"$1\" >>" + text::ShellQuote(log) + '\n' + then;
        for (const auto* name : {"opener/open", "opener/xdg-open"})
            files::WriteAtomic(home.File(name), script, {.Mode = 0755}).value();
    }

    std::string Opened() const { return files::Read(log).value_or(""); }  // a line for each
    bool WaitFor(const std::string& lines) const {
        return Eventually([&] { return Opened() == lines; });
    }

private:
    const std::string log;
    const Variable path;
};

}  // namespace test
