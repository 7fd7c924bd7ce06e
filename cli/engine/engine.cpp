#include "cli/engine/engine.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <filesystem>

#include "base/process/console.h"
#include "config/environment.h"
#include "platform/system.h"

namespace cli {
namespace {

using namespace std::chrono_literals;

constexpr base::ErrorKind errNoServer{
    "could not connect to kovowenlo server, run 'kovowenlo serve' to start it"};

base::Result<> waitForServer(base::Context& ctx) {
    base::Context starting(ctx, 5s);
    while (starting.Sleep(500ms))
        if (engineClient().Version(starting)) return {};  // asked anew: it says where it listens
    TRY(ctx.Check());
    return base::Error("timed out waiting for server to start");
}

// The application installs this program as a link into its bundle.
base::Result<> startApp(base::Context& ctx) {
    static const re2::RE2 bundlePattern(R"(^(.*/KovoWenlo\s?\d*.app))");
    const auto own = platform::OwnPath();
    if (!own) return errNoServer;
    std::error_code failed;
    const auto link = std::filesystem::read_symlink(*own, failed);
    const auto target = std::filesystem::path(*own).replace_filename(link).string();
    std::string bundle;
    if (failed || !re2::RE2::PartialMatch(target, bundlePattern, &bundle)) return errNoServer;
    // The build's output only looks like a bundle: its application must not settle in unasked.
    if (!std::filesystem::exists(bundle + "/Contents/Info.plist", failed)) return errNoServer;
    auto started = platform::StartApplicationHidden(ctx, bundle);
    if (!started && started.error().Is(base::ErrNotExist)) return errNoServer;
    TRY(started);
    return waitForServer(ctx);
}

}  // namespace

sdk::Client engineClient() { return {.Base = ::config::ConnectableHost()}; }

base::Result<> checkServerHeartbeat(base::Context& ctx) {
    const auto client = engineClient();
    base::Context limited(ctx, engineLimit);
    const auto version = client.Version(limited);
    if (!version && version.error().Is(net::ErrRefused)) return startApp(ctx);
    if (!version && (version.error().Is(net::ErrNetwork) || version.error().Is(sdk::ErrGatewayToken)))
        return version.error();
    if (!version || version->empty())
        return base::Error(
            fmt::format("what answers at {} is not Kovo Wenlo's engine; run 'kovowenlo serve' with "
                        "another address in KOVOWENLO_HOST, and set that here too",
                        client.Base.Host));
    return {};
}

base::Error withStartHint(const base::Error& error) {
    // The engine tells the cloud's failures in an answer: only its own absence is a matter of the network.
    if (!error.Is(net::ErrNetwork)) return error;
    return error.WithText(error.Text() +
                          "\nThe engine has gone away; run 'kovowenlo serve' to start it again.");
}

base::Error whyNoModels(base::Context& ctx, const sdk::ListResponse& listed) {
    if (!listed.Reason.empty()) return {errNoModels, listed.Reason};
    TRY(checkSignedIn(ctx));
    return errNoModels;
}

base::Result<sdk::ShowResponse> describeModel(base::Context& ctx, const sdk::ShowRequest& request) {
    const auto client = engineClient();
    auto shown = client.Show(ctx, request);
    const auto* refused = shown ? nullptr : shown.error().As<sdk::StatusError>();
    if (!refused || refused->StatusCode != 404) return shown;
    const auto listed = client.List(ctx);
    if (!listed) return shown;
    if (!listed->Models.empty())
        return shown.error().WithText(shown.error().Text() + "; 'kovowenlo list' shows those that are");
    return whyNoModels(ctx, *listed);
}

base::Result<> checkSignedIn(base::Context& ctx) {
    const auto user = engineClient().Whoami(ctx);
    if (!user && (user.error().As<sdk::AuthorizationError>() || user.error().Is(sdk::ErrGatewayToken)))
        return user.error();
    return {};
}

bool handleCloudAuthorizationError(const base::Error& error) {
    const auto* refused = error.As<sdk::AuthorizationError>();
    if (!refused || refused->StatusCode != 401) return false;
    base::Print(stderr, "You need to be signed in to Kovo Wenlo to run Cloud models.\n\n");
    if (!refused->SigninURL.empty())
        base::Print(stderr, "If your browser did not open, navigate to:\n    {}\n\n", refused->SigninURL);
    return true;
}

}  // namespace cli
