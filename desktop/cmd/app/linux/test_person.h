// A person at a test's display, who finds things by how their names begin: in windows as a screen reader does,
// and in the status item's menu as a tray does.
#pragma once
#include <gio/gio.h>

#include <memory>
#include <optional>
#include <string>

#include "testing/server.h"

namespace test {

// Eventually, for what takes the whole application seconds even on a quiet machine: under the address checks it
// is a program of 200 MB.
inline bool Patiently(const std::function<bool()>& condition) {
    // The clock is read only after a failed Eventually, so the condition is tried at least once,
    // and the last round may run past the end.
    const auto end = std::chrono::steady_clock::now() + 4 * Limit;
    while (!Eventually(condition))
        if (std::chrono::steady_clock::now() > end) return false;
    return true;
}

// Talks on two buses: the session bus for the status menu, and the accessibility bus, whose
// address the session bus gives, for windows. No element is kept between calls; each search walks
// the tree anew, since windows and pages come and go.
class Person {
public:
    bool SeesNow(const std::string& name) { return find(name).has_value(); }
    bool Sees(const std::string& name) {
        return Patiently([&] { return SeesNow(name); });
    }
    bool Presses(const std::string& name) { return actsOn(name, "org.a11y.atspi.Action", "DoAction", "(0,)"); }
    bool Focuses(const std::string& name) {
        return actsOn(name, "org.a11y.atspi.Component", "GrabFocus", "()");
    }

    bool ChoosesInStatusMenu(const std::string& title) {
        return Patiently([&] {
            const auto names =
                call(session, {"org.freedesktop.DBus", "/"}, "org.freedesktop.DBus", "ListNames", "()");
            // Each connection has one unique name, beginning with a colon. Well-known names are
            // only further names for the same connections and would have them asked twice.
            for (const auto& name : childrenOf(childrenOf(names).at(0)))
                if (textOf(name).starts_with(':') && chooses(textOf(name), title)) return true;
            return false;
        });
    }

private:
    using value = std::shared_ptr<GVariant>;
    using bus = std::shared_ptr<GDBusConnection>;
    struct element {
        std::string Owner, Path;
    };

    static bus connect(const std::string& address) {
        // The second flag makes the connection introduce itself to the bus, which gives it the
        // unique name that `chooses` compares with.
        const auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        return {g_dbus_connection_new_for_address_sync(address.c_str(), flags, nullptr, nullptr, nullptr),
                g_object_unref};
    }
    // Null when it fails.
    static value call(const bus& on, const element& of, const char* interface, const char* method,
                      const std::string& arguments, std::chrono::milliseconds limit = Limit) {
        // The arguments are GVariant text and must form a tuple: (0,) holds one number, ()
        // nothing. The call takes over the floating reference, so nothing is left to free.
        auto* answer = g_dbus_connection_call_sync(on.get(), of.Owner.c_str(), of.Path.c_str(), interface,
                                                   method, g_variant_new_parsed(arguments.c_str()), nullptr,
                                                   G_DBUS_CALL_FLAGS_NONE, static_cast<int>(limit.count()),
                                                   nullptr, nullptr);
        return answer ? value(answer, g_variant_unref) : nullptr;
    }
    // Null has no children, so a failed call can be passed straight in. Each child holds a
    // reference of its own and may outlive its parent.
    static std::vector<value> childrenOf(const value& parent) {
        std::vector<value> children;
        for (gsize i = 0; parent && i < g_variant_n_children(parent.get()); i++)
            children.emplace_back(g_variant_get_child_value(parent.get(), i), g_variant_unref);
        return children;
    }
    // The first text in it, however deep.
    static std::string textOf(const value& held) {
        // Follows the first child at each level, so a name that comes as a string in a variant in
        // a tuple is reached in three steps. No container on the way may be empty, and what lies
        // at the end must be a string or an object path.
        if (!held) return "";
        return g_variant_is_container(held.get()) ? textOf(childrenOf(held).at(0))
                                                  : g_variant_get_string(held.get(), nullptr);
    }

    // Searches depth first and gives the first element whose name begins with `name`, a parent
    // before its children. The root's children are the applications.
    std::optional<element> find(const std::string& name,
                                const element& in = {"org.a11y.atspi.Registry",
                                                     "/org/a11y/atspi/accessible/root"}) {
        if (textOf(call(reader, in, "org.freedesktop.DBus.Properties", "Get",
                        "('org.a11y.atspi.Accessible', 'Name')"))
                .starts_with(name))
            return in;
        // One by one: GetChildren leaves out the page, which another process shows.
        for (int index = 0;; index++) {
            const auto child = call(reader, in, "org.a11y.atspi.Accessible", "GetChildAtIndex",
                                    "(" + std::to_string(index) + ",)");
            if (!child) return std::nullopt;
            // The answer is a tuple around a pair of bus name and object path: the first text in
            // it is the owner, the second member of the pair is the path. A path ending in /null
            // means that there is no child at this index.
            const element next{textOf(child), textOf(childrenOf(childrenOf(child).at(0)).at(1))};
            if (next.Path.ends_with("/null")) return std::nullopt;
            if (auto found = find(name, next)) return found;
            // Where a process embeds another's tree, each index gives that same child, and the
            // loop would never end. The registry is exempt, because its children all belong to
            // other processes.
            if (next.Owner != in.Owner && in.Owner != "org.a11y.atspi.Registry")
                return std::nullopt;  // at any index
        }
    }
    bool actsOn(const std::string& name, const char* interface, const char* method,
                const std::string& arguments) {
        return Patiently([&] {
            // Looked up again in each try: an element can vanish between the search and the call,
            // which then gives null.
            const auto found = find(name);
            return found && call(reader, *found, interface, method, arguments);
        });
    }

    bool chooses(const std::string& owner, const std::string& title) {
        // The list of names includes this connection, which offers no menu.
        if (owner == g_dbus_connection_get_unique_name(session.get())) return false;
        const element menu{owner, "/org/ayatana/NotificationItem/kovowenlo/Menu"};
        // Briefly: not everybody on the bus answers.
        const auto layout =
            call(session, menu, "com.canonical.dbusmenu", "GetLayout", "(0, 1, ['label'])", Limit / 4);
        if (!layout) return false;
        // The answer is a revision and the root item; an item is its id, its properties and its
        // children, each child boxed in a variant. Depth 1 was asked for, so submenus are not
        // searched.
        for (const auto& boxed : childrenOf(childrenOf(childrenOf(layout).at(1)).at(2))) {
            const auto item = childrenOf(childrenOf(boxed).at(0));
            const char* label = "";
            // Here the whole label must match, whereas `find` takes a beginning.
            if (!g_variant_lookup(item.at(1).get(), "label", "&s", &label) || label != title) continue;
            const auto id = std::to_string(g_variant_get_int32(item.at(0).get()));
            call(session, menu, "com.canonical.dbusmenu", "Event", "(" + id + ", 'clicked', <0>, uint32 0)");
            return true;
        }
        return false;
    }

    // Must stay before `reader`: members are initialised in the order of their declaration, and
    // `reader` asks this bus for its address.
    const bus session = connect(std::getenv("DBUS_SESSION_BUS_ADDRESS"));
    const bus reader =
        connect(textOf(call(session, {"org.a11y.Bus", "/org/a11y/bus"}, "org.a11y.Bus", "GetAddress", "()")));
};

}  // namespace test
