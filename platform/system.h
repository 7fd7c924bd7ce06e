// What the system around us does for us. linux/ and mac/ fill this in; where the system lacks the tool for
// something, the error says so.
#pragma once
#include <string>
#include <vector>

#include "base/context.h"

namespace platform {

// Shows a web page or writes a mail, with the person's own program for it. Returns once that is starting. Any
// address is passed on: whoever calls decides which ones may be opened.
base::Result<> OpenAddress(const std::string& address);

// The desktop application, by its bundle ("/Applications/KovoWenlo.app"). Both return once it is starting.
base::Result<> StartApplicationHidden(base::Context& ctx, const std::string& bundle);
// Lets it act on "kovowenlo://…" without coming to the front; starts it when it does not run.
base::Result<> HandToApplication(base::Context& ctx, const std::string& bundle, const std::string& address);

// The absolute path by which this program was started. Links in it are not resolved: the one in a folder of
// $PATH leads to the application that installed it.
base::Result<std::string> OwnPath();
// What this program was started with, its own name first.
base::Result<std::vector<std::string>> OwnArguments();

std::string HostName();  // this computer's; empty when it has none
int UsableProcessors();  // those that this process may run on

}  // namespace platform
