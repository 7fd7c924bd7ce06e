/*
 * Shows desktop notifications through libnotify, with a default action and, if it has a title, a
 * button. Clicks reach the application's callbacks through Dispatch, and the notification object
 * is kept until it closes or fails to show.
 */
#include <libnotify/notify.h>

#include "base/log.h"
#include "desktop/native/linux/gtk.h"

namespace native {
namespace {

void addAction(NotifyNotification* to, const char* name, const std::string& title,
               std::function<void()> action) {
    using Action = std::function<void()>;
    // The notification owns the heap copy and frees it with the last lambda. Dispatch is given a
    // copy of its own, so queued work may outlive the notification.
    notify_notification_add_action(
        to, name, title.c_str(),
        [](NotifyNotification*, char*, gpointer chosen) { Dispatch(*static_cast<Action*>(chosen)); },
        new Action(std::move(action)), [](gpointer ended) { delete static_cast<Action*>(ended); });
}

}  // namespace

void Notify(Notification notification, std::function<void()> delivered) {
    if (!notify_is_initted()) notify_init("Kovo Wenlo");
    auto* shown =
        notify_notification_new(notification.Title.c_str(), notification.Body.c_str(), g_get_prgname());
    addAction(shown, "default", "Open", std::move(notification.Clicked));
    if (!notification.Button.empty())
        addAction(shown, "button", notification.Button, std::move(notification.Pressed));

    g_autoptr(GError) failed = nullptr;
    if (!notify_notification_show(shown, &failed)) {
        base::log::Debug("notification not delivered", {{"error", failed ? failed->message : ""}});
        return g_object_unref(shown);
    }
    On(shown, "closed", [](NotifyNotification* closed) { g_object_unref(closed); });
    delivered();
}

}  // namespace native
