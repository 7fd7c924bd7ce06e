#include "cli/agent/agent.h"

#include <signal.h>
#include <unistd.h>

#include "base/log.h"
#include "base/process/console.h"
#include "base/process/signals.h"
#include "base/text.h"
#include "cli/agent/host.h"
#include "cli/config/settings.h"
#include "cli/tui/chat/chat.h"

namespace cli {
namespace {

void printWarning(std::string_view warning) {
    constexpr std::string_view word = "warning:";
    const auto line = warning.starts_with(word)
                          ? "\x1b[1mwarning:\x1b[0m" + text::Visible(warning.substr(word.size()))
                          : text::Visible(warning);
    (void)base::Print(STDERR_FILENO, line + "\n");  // there is nowhere else to say it
}

}  // namespace

base::Result<> runAgent(base::Context& ctx, const sdk::Client& client) {
    // A terminal that closes says so several times. After the first, what was started has still to be ended.
    const base::SignalWatch hangUp({SIGHUP}, [&](int) { ctx.Cancel(); });
    agentHost host(client);
    const auto last = config::LastModel(), cloud = config::LastModelCloud();
    auto options = TRY(host.StartOptions(ctx, std::string(text::Trim(last)), cloud));
    if (!options.Model.empty() && options.Model != last) TRY(config::SetLastModel(options.Model, cloud));
    for (const auto& warning : options.TakeWarnings()) printWarning(warning);

    // A line of the log would tear the live view. Who wants it sends standard error to a file.
    if (base::IsTerminal(STDERR_FILENO)) base::log::Configure({.Sink = [](std::string_view) {}});
    TRY(tui::chat::Run(ctx, std::move(options)), "error running agent");
    return {};
}

}  // namespace cli
