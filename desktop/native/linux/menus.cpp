/*
 * Builds GTK menus from lists of MenuItem and puts one of them behind a tray icon. NewMenu asks
 * actionOf for the work of each item that has a role and connects it so that activation goes
 * through Dispatch. The tray's Show passes no accelerator group and an actionOf that gives
 * nothing, so its menu has neither shortcuts nor role items.
 */
#include <libayatana-appindicator/app-indicator.h>

#include "desktop/native/linux/gtk.h"

namespace native {
namespace {

void addKey(GtkWidget* item, GtkAccelGroup* keys, char key) {
    // The case of the letter picks the modifiers, while the key itself is registered in lower
    // case: 'z' gives Control+z and 'Z' gives Control+Shift+z.
    const auto modifiers = g_ascii_isupper(key) ? GDK_CONTROL_MASK | GDK_SHIFT_MASK : int{GDK_CONTROL_MASK};
    gtk_widget_add_accelerator(item, "activate", keys, gdk_unicode_to_keyval(g_ascii_tolower(key)),
                               static_cast<GdkModifierType>(modifiers), GTK_ACCEL_VISIBLE);
}

class indicator : public StatusItem {
public:
    explicit indicator(std::string iconFolder)
        : iconFolder(std::move(iconFolder)),
          item(app_indicator_new("kovowenlo", pathOf("kovowenlo").c_str(),
                                 APP_INDICATOR_CATEGORY_APPLICATION_STATUS)) {
        app_indicator_set_title(item.get(), "KovoWenlo");
    }

    void Show(const std::string& icon, const std::vector<MenuItem>& items) override {
        app_indicator_set_icon_full(item.get(), pathOf(icon).c_str(), "KovoWenlo");
        app_indicator_set_menu(item.get(), GTK_MENU(NewMenu(items, nullptr, [](Role) { return nullptr; })));
        app_indicator_set_status(item.get(), APP_INDICATOR_STATUS_ACTIVE);
    }

private:
    // Not by name in an icon theme path: with one, the library can crash on a desktop that has no tray.
    std::string pathOf(const std::string& icon) const { return iconFolder + "/" + icon + ".svg"; }

    const std::string iconFolder;
    const Owned<AppIndicator> item;
};

}  // namespace

GtkWidget* NewMenu(std::span<const MenuItem> items, GtkAccelGroup* keys,
                   const std::function<std::function<void()>(Role)>& actionOf) {
    auto* menu = gtk_menu_new();
    bool separate = false;  // only once something follows
    for (const auto& item : items) {
        // The wish for a line outlives items that are skipped below, so two separators around a
        // left-out role draw one line, and a separator at the end draws none.
        separate = separate || item.Role == Role::Separator;
        const auto action = item.Role == Role::None ? item.Action : actionOf(item.Role);
        // A role without an action is left out, whereas a plain item without one stays and is
        // greyed out.
        if (!action && item.Role != Role::None) continue;
        if (std::exchange(separate, false))
            gtk_menu_shell_append(GTK_MENU_SHELL(menu), gtk_separator_menu_item_new());

        auto* made = gtk_menu_item_new_with_label(item.Title.c_str());
        gtk_menu_shell_append(GTK_MENU_SHELL(menu), made);
        gtk_widget_set_sensitive(made, action != nullptr);
        // Once the menu has closed: the action may ask a question, or replace this very menu.
        if (action) On(made, "activate", [action](GtkMenuItem*) { Dispatch(action); });
        if (item.Key && keys) addKey(made, keys, item.Key);
    }
    gtk_widget_show_all(menu);
    return menu;
}

std::unique_ptr<StatusItem> StatusItem::New(const std::string& iconFolder) {
    return std::make_unique<indicator>(iconFolder);
}

}  // namespace native
