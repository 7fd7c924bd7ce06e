// The window keeps the desktop's own title bar, and carries the main menu below it.
#include "desktop/webview/linux/webkit.h"
#include "net/url.h"

namespace webview {
namespace {

using native::On;
using native::Role;

constexpr int titleBar = 40;  // its height is only known once the window shows, and differs between desktops

class gtkSurface : public Surface {
public:
    explicit gtkSurface(SurfaceOptions given) : options(std::move(given)) {
        gtk_window_set_title(window, options.Title.c_str());
        gtk_window_set_position(window, GTK_WIN_POS_CENTER);
        addMenus();
        auto* column = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0);
        gtk_box_pack_start(GTK_BOX(column), menuBar, false, false, 0);
        gtk_box_pack_start(GTK_BOX(column), GTK_WIDGET(view), true, true, 0);
        gtk_container_add(GTK_CONTAINER(window), column);
        // Shows what is inside but not the window itself, which waits for Show().
        gtk_widget_show_all(column);
        gtk_widget_grab_focus(GTK_WIDGET(view));
        watch();
    }
    ~gtkSurface() override {
        // GTK holds the reference to a toplevel window, so it has to be destroyed explicitly. The
        // menu bar and the view go with it.
        gtk_widget_destroy(GTK_WIDGET(window));
        gdk_display_flush(gdk_display_get_default());  // the loop may have ended
    }

    // Scripts run before the page's own and only in the top frame, not in frames within it. Those
    // for privateWorld run in the world where the "external" message handler is registered, which
    // the page's own scripts can't reach.
    void AddScript(World world, const std::string& source) override {
        const auto frames = WEBKIT_USER_CONTENT_INJECT_TOP_FRAME;
        const auto time = WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START;
        g_autoptr(WebKitUserScript) script =
            world == World::Page ? webkit_user_script_new(source.c_str(), frames, time, nullptr, nullptr)
                                 : webkit_user_script_new_for_world(source.c_str(), frames, time, privateWorld,
                                                                    nullptr, nullptr);
        webkit_user_content_manager_add_script(webkit_web_view_get_user_content_manager(view), script);
    }

    // Returns before the script has run. Without a callback, its result and its errors are
    // dropped.
    void Eval(const std::string& script) override {
        webkit_web_view_evaluate_javascript(view, script.data(), std::ssize(script), nullptr, nullptr, nullptr,
                                            nullptr, nullptr);
    }

    // The address is loaded from the callback of the cookie's storing, because the first request
    // must already carry the cookie.
    void Navigate(const std::string& address, const Cookie& cookie) override {
        const auto host = net::Url::Parse(address).value_or(net::Url{}).HostName();
        // An age of -1 makes it a session cookie, without an expiry date.
        g_autoptr(SoupCookie) made =
            soup_cookie_new(cookie.Name.c_str(), cookie.Value.c_str(), host.c_str(), "/", -1);
        soup_cookie_set_http_only(made, true);
        soup_cookie_set_same_site_policy(made, SOUP_SAME_SITE_POLICY_STRICT);
        // Holds its own reference to the view and nothing of the surface, since the surface may be
        // destroyed before the callback comes.
        struct load {
            native::Owned<WebKitWebView> View;
            std::string Address;
        };
        const auto whenSet = [](GObject*, GAsyncResult*, gpointer waiting) {
            // Frees the struct and its reference to the view on either path, loaded or not.
            const std::unique_ptr<load> next(static_cast<load*>(waiting));
            if (gtk_widget_get_parent(GTK_WIDGET(next->View.get())))  // else its window has gone meanwhile
                webkit_web_view_load_uri(next->View.get(), next->Address.c_str());
        };
        webkit_cookie_manager_add_cookie(
            webkit_web_context_get_cookie_manager(webkit_web_view_get_context(view)), made, nullptr, whenSet,
            new load{native::Owned<WebKitWebView>(g_object_ref(view)), address});
    }

    std::vector<std::string> DraggedFiles() const override { return dragged; }

    double Zoom() const override { return webkit_web_view_get_zoom_level(view); }
    void SetZoom(double factor) override { webkit_web_view_set_zoom_level(view, factor); }

    // `size` is that of the page; the height of the menu bar is added wherever the window's own
    // size is meant. Minimum only sets the lower bound and leaves the window as it is.
    void SetSize(Size size, Hint hint) override {
        if (hint != Hint::None) gtk_widget_set_size_request(GTK_WIDGET(view), size.Width, size.Height);
        if (hint == Hint::Minimum) return;
        // A maximized window would not take the fixed size.
        if (hint == Hint::Fixed) gtk_window_unmaximize(window);
        int above = 0;
        gtk_widget_get_preferred_height(menuBar, nullptr, &above);
        if (const auto room = workArea(); hint == Hint::None && room.height > 0) {
            // A taller window would keep its lower edge, with the message field, below the screen's.
            size.Width = std::min(size.Width, room.width);
            // In a work area 1000 high with a menu bar of 30, the page gets at most 1000 - 30 - 40
            // = 930. With the menu bar and the allowance for the title bar that makes 1000 again.
            size.Height = std::min(size.Height, room.height - above - titleBar);
        }
        // By bounds: a window that is not resizable would take the size of the page's content.
        fixed = hint == Hint::Fixed;
        // For Fixed, the size request above is the lower bound and this the upper one, which
        // together leave a single size. Otherwise the empty mask lifts the limit that an earlier
        // Fixed had set.
        GdkGeometry bounds{.max_width = size.Width, .max_height = size.Height + above};
        gtk_window_set_geometry_hints(window, nullptr, &bounds, fixed ? GDK_HINT_MAX_SIZE : GdkWindowHints{});
        // The default size counts for a window not shown yet, the resize below for one that is.
        gtk_window_set_default_size(window, size.Width, size.Height + above);
        resizeAboutMiddle(size.Width, size.Height + above);
        // Once realized, the window gives the view its place itself.
        if (gtk_widget_get_realized(GTK_WIDGET(window))) return;
        // The page loads before the window shows, and would lay itself out for no width at all.
        GtkAllocation place{0, above, size.Width, size.Height};
        gtk_widget_get_preferred_size(GTK_WIDGET(view), nullptr, nullptr);  // GTK wants to be asked first
        gtk_widget_size_allocate(GTK_WIDGET(view), &place);
    }

    void Show() override { gtk_window_present(window); }
    void Hide() override { gtk_widget_hide(GTK_WIDGET(window)); }

    void Drag() override {
        if (!gtk_widget_get_mapped(GTK_WIDGET(window))) return;
        auto* mouse = gdk_seat_get_pointer(gdk_display_get_default_seat(gdk_display_get_default()));
        // After a quick click the button is up again, and the window would stick to the mouse.
        GdkModifierType held{};
        gdk_window_get_device_position(gtk_widget_get_window(GTK_WIDGET(window)), mouse, nullptr, nullptr,
                                       &held);
        if (!(held & GDK_BUTTON1_MASK)) return;
        int x = 0, y = 0;
        // Measured from the screen's corner, as gtk_window_begin_move_drag expects, not from the
        // window's.
        gdk_device_get_position(mouse, nullptr, &x, &y);
        gtk_window_begin_move_drag(window, GDK_BUTTON_PRIMARY, x, y, GDK_CURRENT_TIME);
    }

    void DoubleClick() override {
        g_autofree char* action = nullptr;
        g_object_get(gtk_settings_get_default(), "gtk-titlebar-double-click", &action, nullptr);
        // g_strcmp0 accepts a null setting. Whatever is not "minimize" goes on to zoom().
        if (g_strcmp0(action, "minimize") == 0) return gtk_window_iconify(window);
        zoom();
    }

private:
    // What the desktop's own bars leave free of the window's screen; empty without a screen.
    GdkRectangle workArea() const {
        auto* display = gdk_display_get_default();
        auto* shown = gtk_widget_get_window(GTK_WIDGET(window));
        // Before the window is realized it has no GdkWindow and so no monitor of its own; the
        // primary one is used then.
        auto* monitor = shown ? gdk_display_get_monitor_at_window(display, shown)
                              : gdk_display_get_primary_monitor(display);
        if (!monitor) monitor = gdk_display_get_monitor(display, 0);  // under Wayland none is the primary one
        GdkRectangle room{};
        if (monitor) gdk_monitor_get_workarea(monitor, &room);
        return room;
    }

    // A window manager would keep the top left corner in its place.
    void resizeAboutMiddle(int width, int height) {
        // Read before the resize, since the new place is worked out from the old position and
        // size.
        int x = 0, y = 0, oldWidth = 0, oldHeight = 0;
        gtk_window_get_position(window, &x, &y);
        gtk_window_get_size(window, &oldWidth, &oldHeight);
        gtk_window_resize(window, width, height);
        // Before it is shown, GTK_WIN_POS_CENTER places the window.
        if (!gtk_widget_get_mapped(GTK_WIDGET(window))) return;
        const auto room = workArea();
        // A window larger than the room makes `free` negative. Raised to 0, it pins the window to
        // the near edge and keeps the bounds of std::clamp in order, without which its result is
        // undefined.
        const auto inside = [](int at, int from, int free) {
            return std::clamp(at, from, from + std::max(free, 0));
        };
        // Growing from 800 to 1200 at x = 100 gives 100 + (800 - 1200) / 2 = -100, which is moved
        // to 0 if the work area begins there.
        gtk_window_move(window, inside(x + (oldWidth - width) / 2, room.x, room.width - width),
                        inside(y + (oldHeight - height) / 2, room.y, room.height - height - titleBar));
    }

    void zoom() {
        // Tested before `fixed`, so a maximized window can be restored in either case.
        if (gtk_window_is_maximized(window)) return gtk_window_unmaximize(window);
        if (!fixed) gtk_window_maximize(window);
    }

    std::function<void()> actionOf(Role role) {
        // Captures the bare pointer: the commands are string literals and outlive the menu.
        const auto edit = [this](const char* command) {
            return [this, command] { webkit_web_view_execute_editing_command(view, command); };
        };
        // clang-format off
        switch (role) {
            case Role::Hide:
            case Role::CloseWindow: return [this] { Hide(); };
            case Role::Undo:        return edit(WEBKIT_EDITING_COMMAND_UNDO);
            case Role::Redo:        return edit(WEBKIT_EDITING_COMMAND_REDO);
            case Role::Cut:         return edit(WEBKIT_EDITING_COMMAND_CUT);
            case Role::Copy:        return edit(WEBKIT_EDITING_COMMAND_COPY);
            case Role::Paste:       return edit(WEBKIT_EDITING_COMMAND_PASTE);
            case Role::SelectAll:   return edit(WEBKIT_EDITING_COMMAND_SELECT_ALL);
            case Role::Minimize:    return [this] { gtk_window_iconify(window); };
            case Role::Zoom:        return [this] { zoom(); };
            // Becomes an empty std::function, which tells the caller that the role has no action
            // here.
            default:                return nullptr;
        }
        // clang-format on
    }

    void addMenus() {
        // The window and the menu items share this group, so shortcuts work while the menus are
        // closed. The window keeps its own reference when this one is released.
        const native::Owned<GtkAccelGroup> keys(gtk_accel_group_new());
        gtk_window_add_accel_group(window, keys.get());
        for (const auto& menu : options.Menus) {
            auto* title = gtk_menu_item_new_with_label(menu.Title.c_str());
            gtk_menu_item_set_submenu(
                GTK_MENU_ITEM(title),
                native::NewMenu(menu.Items, keys.get(), [this](Role role) { return actionOf(role); }));
            gtk_menu_shell_append(GTK_MENU_SHELL(menuBar), title);
        }
    }

    void watch() {
        // Returning true stops GTK from destroying the window, which the surface still uses and
        // may show again.
        On(window, "delete-event", [this](GtkWidget*, GdkEvent*) -> gboolean {
            Hide();
            return true;
        });
        On(window, "window-state-event", [this](GtkWidget*, GdkEventWindowState* event) -> gboolean {
            // A hidden window is withdrawn and a minimized one iconified; both count as not
            // visible.
            options.OnVisibility(
                !(event->new_window_state & (GDK_WINDOW_STATE_WITHDRAWN | GDK_WINDOW_STATE_ICONIFIED)));
            return false;
        });
        // The page before the menus: in its terminal Ctrl+W rubs out a word. What it leaves comes by again.
        On(window, "key-press-event", [this](GtkWidget*, GdkEventKey* event) -> gboolean {
            if (!gtk_window_propagate_key_event(window, event) && !gtk_window_activate_key(window, event))
                gtk_bindings_activate_event(G_OBJECT(window), event);
            // True in any case: GTK's own handler would otherwise offer the same key to the menus
            // and the page a second time.
            return true;
        });
        On(view, "drag-data-received",
           [this](GtkWidget*, GdkDragContext*, int, int, GtkSelectionData* data, guint, guint) {
               g_auto(GStrv) addresses = gtk_selection_data_get_uris(data);
               // A drag without addresses, such as one of text, leaves the earlier list in place.
               if (!addresses) return;
               dragged.clear();
               // An address that is no local file, such as one on the web, gives null and is
               // skipped.
               for (char** address = addresses; *address; address++)
                   if (g_autofree char* path = g_filename_from_uri(*address, nullptr, nullptr))
                       dragged.emplace_back(path);
           });
        // A page that does not load never says that it is ready.
        On(view, "load-failed", [this](WebKitWebView*, WebKitLoadEvent, char*, GError*) -> gboolean {
            // The view's handler from keepToOwnPages was connected earlier and ends the signal for
            // addresses that may not be shown, so the window appears for failures of the app's own
            // pages.
            Show();
            return false;
        });
    }

    // Must stay above `view`: members are initialized in this order, and newView() keeps
    // references to these options for its signal handlers.
    const SurfaceOptions options;
    GtkWindow* const window = GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL));
    GtkWidget* const menuBar = gtk_menu_bar_new();
    WebKitWebView* const view = newView(options);
    // Whether the last SetSize that reached the bounds was Fixed; zoom() then refuses to maximize.
    bool fixed = false;
    std::vector<std::string> dragged;
};

}  // namespace

std::unique_ptr<Surface> Surface::New(SurfaceOptions options) {
    return std::make_unique<gtkSurface>(std::move(options));
}

}  // namespace webview
