/*
 * Builds the table that execute and the help texts read, and ties each entry to the handler that
 * does its work. Where the engine is needed, withEngine wraps the handler: it checks that the
 * engine answers, runs the handler and then sorts its errors. serve, mcp and update go without
 * that check. execute has counted the words before a handler starts, so entries with a Least of 1
 * can take the first word unasked.
 */
#include "cli/commands.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/process/console.h"
#include "cli/account.h"
#include "cli/agent/agent.h"
#include "cli/engine/engine.h"
#include "cli/line/models.h"
#include "cli/line/run.h"
#include "cli/serve.h"
#include "cli/tool_server.h"
#include "cli/update.h"
#include "config/services.h"
#include "config/version.h"

namespace cli {
namespace {

std::string serveDescription() {
    return fmt::format(R"(Start the Kovo Wenlo gateway: the local service the desktop app, Palvo and
this CLI use to reach Orvanta, signed with this device's key. The desktop
app starts it for you; run it yourself only where there is no app.

The gateway is private to Kovo Wenlo, not an API. When the app starts it, it
answers only requests that carry the per-device secret in
~/.kovowenlo/gateway.token (passed to it in KOVOWENLO_GATEWAY_TOKEN).

To call Orvanta models from your own code, use {}
with an API key from {}.)",
                       ::config::PublicApiUrl, ::config::ApiKeysUrl);
}

// Works without an engine as well: a failed request leaves `version` empty, which differs from the
// client's own, so both warnings appear. Equal versions give a single line.
void versionHandler(base::Context& ctx) {
    const auto& own = ::config::Version();
    base::Context limited(ctx, engineLimit);
    const auto running = engineClient().Version(limited);
    if (!running) base::Print(stdout, "Warning: could not connect to a running Kovo Wenlo instance\n");
    const auto version = running.value_or("");
    if (!version.empty()) base::Print(stdout, "kovowenlo version is {}\n", version);
    if (version != own) base::Print(stdout, "Warning: client version is {}\n", own);
}

base::Result<> converse(base::Context& ctx, const Arguments&) {
    TRY(checkTerminal());
    return runAgent(ctx, engineClient());
}

// Taking front() relies on the Least of 1 in the entry for run. Think stays unset without its
// flag, which is not the same as a bare --think, stored by parse as "true".
runArguments runArgumentsOf(const Arguments& given) {
    runArguments out{.Model = given.Words.front(),
                     .Words = {given.Words.begin() + 1, given.Words.end()},
                     .Format = given.Text("format"),
                     .HideThinking = given.Has("hidethinking"),
                     .NoWordWrap = given.Has("nowordwrap"),
                     .Verbose = given.Has("verbose")};
    if (given.Has("think")) out.Think = given.Text("think");
    return out;
}

// The same command under a name that help does not show.
Command hiddenTwin(Command command, std::string_view name) {
    // Usage is only a view, so `name` has to outlive the command, as a literal does. An alias
    // would be listed in the command's own help; a hidden entry leaves no trace there.
    command.Usage = name;
    command.Hidden = true;
    return command;
}

// Makes sure first that the engine answers. Who is signed out is told where to sign in.
auto withEngine(std::function<base::Result<>(base::Context&, const Arguments&)> run) {
    return [run = std::move(run)](base::Context& ctx, const Arguments& given) -> base::Result<> {
        TRY(checkServerHeartbeat(ctx));
        const auto done = run(ctx, given);
        if (done) return {};
        // True means that the person has been told already, so ErrTold takes the error's place and
        // keeps it from being reported twice.
        if (handleCloudAuthorizationError(done.error())) return ErrTold;
        return withStartHint(done.error());
    };
}

}  // namespace

std::vector<Command> NewCLI() {
    // Short only views its text, so these strings are static and outlive the returned commands.
    // Long owns its text and needs no such care.
    static const auto signInText = fmt::format("Sign in to {}", ::config::ServiceDomain);
    static const auto signOutText = fmt::format("Sign out from {}", ::config::ServiceDomain);
    constexpr Flag noWordWrap{.Name = "nowordwrap", .Help = "Don't wrap words to the next line automatically"};
    constexpr Flag timings{.Name = "verbose", .Help = "Show timings for response"};

    const Command signIn{
        .Usage = "signin",
        .Short = signInText,
        .Most = 0,
        .Run = withEngine([](base::Context& ctx, const Arguments&) { return SigninHandler(ctx); }),
    };
    const Command signOut{
        .Usage = "signout",
        .Short = signOutText,
        .Most = 0,
        .Run = withEngine([](base::Context& ctx, const Arguments&) { return SignoutEndpoint(ctx); }),
    };

    std::vector<Command> commands;
    // Has to stay first: execute falls back to it when no name is typed, and the usage lines take
    // the program's name from it.
    commands.push_back({
        .Usage = "kovowenlo",
        .Short = "Kovo Wenlo: an agent that works on your computer, with models on Orvanta",
        .Most = 0,
        .Flags = {{.Name = "version", .Short = 'v', .Help = "Show version information"}, timings, noWordWrap},
        .Run = [](base::Context& ctx, const Arguments& given) -> base::Result<> {
            // Decided before withEngine comes in, so --version works with no engine running.
            if (given.Has("version")) {
                versionHandler(ctx);
                return {};
            }
            // A conversation needs a terminal at both ends; with either one redirected, the help
            // is printed instead.
            if (base::IsTerminal(STDIN_FILENO) && base::IsTerminal(STDOUT_FILENO))
                return withEngine(converse)(ctx, given);
            // The table is built anew because the lambda captures nothing, and printHelp needs the
            // first entry together with the vector it lives in. This happens only when the command
            // runs, so NewCLI does not call itself without end.
            const auto all = NewCLI();
            printHelp(all, all.front());
            return {};
        },
    });
    // Not wrapped in withEngine, since this command starts what that check looks for.
    commands.push_back({
        .Usage = "serve",
        .Short = "Start Kovo Wenlo",
        .Long = serveDescription(),
        .Aliases = {"start"},
        .Most = 0,
        .Variables = {"KOVOWENLO_DEBUG", "KOVOWENLO_HOST", "KOVOWENLO_NO_CLOUD"},
        .Run = [](base::Context&, const Arguments&) { return RunServer(); },
    });
    // Here -v means verbose, for the program it means version: a short letter is looked up only
    // among the flags of the chosen command.
    commands.push_back({
        .Usage = "show MODEL",
        .Short = "Show information for a model",
        .Least = 1,
        .Most = 1,
        .Flags = {{.Name = "verbose", .Short = 'v', .Help = "Show detailed model information"}},
        .Variables = {"KOVOWENLO_HOST"},
        .Run = withEngine([](base::Context& ctx, const Arguments& given) {
            return ShowEndpoint(ctx, given.Words.front(), given.Has("verbose"));
        }),
    });
    // Without Most, the words after the model are free for the prompt. --think takes a value only
    // behind '=', so in "run m --think high" the word "high" belongs to the prompt.
    commands.push_back({
        .Usage = "run MODEL [PROMPT]",
        .Short = "Run a model",
        .Least = 1,
        .Flags = {timings,
                  {.Name = "insecure", .Help = "Use an insecure registry"},
                  noWordWrap,
                  {.Name = "format", .Help = "Response format (e.g. json)", .Takes = Flag::Text},
                  {.Name = "think",
                   .Help = "Enable thinking mode: true/false or high/medium/low for supported models",
                   .Takes = Flag::OptionalText},
                  {.Name = "hidethinking", .Help = "Hide thinking output (if provided)"}},
        .Variables = {"KOVOWENLO_EDITOR", "KOVOWENLO_HOST", "KOVOWENLO_NOHISTORY"},
        .Run = withEngine(
            [](base::Context& ctx, const Arguments& given) { return RunHandler(ctx, runArgumentsOf(given)); }),
    });
    // Help lists the commands in the order of these calls and leaves out the hidden twins.
    commands.push_back(signIn);
    commands.push_back(hiddenTwin(signIn, "login"));
    commands.push_back(signOut);
    commands.push_back(hiddenTwin(signOut, "logout"));
    // Neither Least nor Most is set, so any number of words passes: none gives an empty filter,
    // and of several only the first counts.
    commands.push_back({
        .Usage = "list",
        .Short = "List models",
        .Aliases = {"ls"},
        .Variables = {"KOVOWENLO_HOST"},
        .Run = withEngine([](base::Context& ctx, const Arguments& given) {
            return ListEndpoint(ctx, given.Words.empty() ? std::string() : given.Words.front());
        }),
    });
    commands.push_back({
        .Usage = "mcp",
        .Short = "Serve Kovo Wenlo's read-only tools over the Model Context Protocol (stdio)",
        .Long = R"(Serve Kovo Wenlo's read-only tools (file listing, search, reading, web search
and fetch) over MCP on stdin/stdout, so editors and other agents can use this
machine's context. Nothing exposed can modify anything.)",
        .Most = 0,
        .Run = [](base::Context& ctx, const Arguments&) { return RunToolServer(ctx); },
    });
    commands.push_back({
        .Usage = "update",
        .Short = "Update Kovo Wenlo to the newest version",
        .Long = updateDescription(),
        .Most = 0,
        .Flags = {{.Name = "check", .Help = "only say whether a newer version is out"}},
        .Run = [](base::Context& ctx, const Arguments& given) -> base::Result<> {
            Update(ctx, given.Has("check"));
            return {};
        },
    });
    return commands;
}

}  // namespace cli
