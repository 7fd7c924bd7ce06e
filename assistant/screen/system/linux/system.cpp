/*
 * Reads the desktop session from environment variables and builds the Linux ports on it. The
 * accessibility, applications and permissions ports share one Bus, while input, display and idle
 * get the session alone. The permissions port tries the bus or the X server when it is asked, and
 * turns a failure into a sentence for the person.
 */
#include "assistant/screen/system/system.h"

#include "assistant/screen/system/linux/bus.h"
#include "assistant/screen/system/linux/x11/x_server.h"
#include "assistant/screen/words/lines.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/environment.h"

namespace screen {
namespace {

// A variable that is set but empty counts as unset, so the default applies to both.
std::string variableOr(const char* name, std::string otherwise) {
    auto value = config::QuotedVar(name);
    return value.empty() ? otherwise : value;
}

Session currentSession() {
    Session session{
        .Display = config::Var("DISPLAY"),
        .Wayland = !config::Var("WAYLAND_DISPLAY").empty(),
        .BusAddress = variableOr("DBUS_SESSION_BUS_ADDRESS",
                                 "unix:path=" + config::QuotedVar("XDG_RUNTIME_DIR") + "/bus"),
        .DataFolders = {variableOr("XDG_DATA_HOME", files::Home().value_or("") + "/.local/share")},
    };
    const auto shared = variableOr("XDG_DATA_DIRS", "/usr/local/share:/usr/share");
    // The XDG rules ask for absolute paths, so relative pieces are dropped, and so is the empty
    // one in "/a::/b". The person's own folder is in the list already and stays first.
    for (auto folder : text::Split(shared, ":"))
        if (folder.starts_with('/')) session.DataFolders.emplace_back(folder);
    return session;
}

// Nothing has to be allowed here: the session can do it or it cannot.
class permissions : public PermissionsPort {
public:
    permissions(Session session, std::shared_ptr<Bus> bus) : session(std::move(session)), bus(std::move(bus)) {}

    bool Allowed(Ability ability) override { return Obstacle(ability).empty(); }

    // An empty string means that nothing is in the way; Allowed relies on that.
    std::string Obstacle(Ability ability) override {
        if (ability == Ability::ReadControls)
            return bus->Connection()
                       ? ""
                       : "This session has no accessibility bus (the package at-spi2-core brings it).";
        // Abilities other than ReadControls need the X server. The connection opened here serves
        // only as a test and closes on return.
        const auto x = XServer::Open(session);
        return x ? "" : Capitalize(x.error().Text()) + ".";
    }

    base::Result<> TryCapture(base::Context&) override { return {}; }
    void Request(Ability) override {}
    base::Result<> OpenSettings(const std::string&) override {
        return base::Error("this system has no such settings");
    }

private:
    const Session session;
    const std::shared_ptr<Bus> bus;
};

}  // namespace

Ports SystemPorts() {
    const auto session = currentSession();
    const auto bus = std::make_shared<Bus>(session.BusAddress);
    return {.System = System::Linux,
            .Accessibility = NewAccessibility(session, bus),
            .Applications = NewApplications(session, bus),
            .Input = NewInput(session),
            .Display = NewDisplay(session),
            .Idle = NewIdle(session),
            .Permissions = std::make_shared<permissions>(session, bus)};
}

}  // namespace screen
