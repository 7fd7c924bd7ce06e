// How an application that runs from a bundle settles in: its place, the command line's link, its registrations.
// Failures are logged, and the start goes on.
#pragma once
#include <string>

#include "base/context.h"

namespace app {

// Asks the person. True: the copy in the Applications folder is starting, and this one should end.
bool MaybeMoveAndRestart(base::Context& ctx, const std::string& bundle);
// What is `installed` there goes only once the new copy is whole.
base::Result<> CopyBundle(base::Context& ctx, const std::string& bundle, const std::string& installed);

void InstallSymlink(base::Context& ctx, const std::string& bundle,
                    const std::string& link = "/usr/local/bin/kovowenlo");

// $PATH as the person's login shell has it; empty when the shell does not tell in time.
std::string LoginPath(base::Context& ctx, const std::string& shell);

// The rest is filled in by linux/ and mac/.

// Makes the programs found that the person has installed, where a start by a click leaves them out. Before any
// other thread runs.
void TakeLoginPath();

base::Result<> LaunchApp(const std::string& bundle);  // a new copy, which ends one that runs

// To start at login, unless the person has switched that off, and to be given "kovowenlo://" addresses.
void Register(base::Context& ctx, const std::string& bundle);
void Unregister();

}  // namespace app
