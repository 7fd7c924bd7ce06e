/*
 * Prepares GTK and drives the main thread: Connect comes first, then Run turns GLib's main context
 * until its Context ends. Other threads pass work in through Dispatch, which queues it on that
 * same main context. Ask turns the context itself while it waits for an answer, so dispatched work
 * goes on running under an open question. The functions that touch windows or settings call GTK
 * directly and belong on the main thread.
 */
#include <signal.h>

#include "base/log.h"
#include "base/thrown.h"
#include "desktop/native/linux/gtk.h"

extern "C" bool JSConfigureSignalForGC(int signal);  // exported, but in no installed header

namespace native {

base::Result<> Connect(const std::string& icon) {
    // Else JavaScriptCore takes SIGUSR1 for itself, and the hand-off signal crashes the program.
    JSConfigureSignalForGC(SIGRTMIN + 1);
    // Else numbers are read and written the person's way, in every thread.
    gtk_disable_setlocale();
    // Takes the person's character encoding alone and leaves numbers in the C locale. The call
    // above has to precede gtk_init_check, which would otherwise set the whole locale.
    setlocale(LC_CTYPE, "");
    g_set_prgname("ai.orvanta.kovowenlo");  // by which the desktop finds our entry
    g_set_application_name("Kovo Wenlo");
    if (!gtk_init_check(nullptr, nullptr))
        return base::Error("there is no display to open a window on; in a terminal, run kovowenlo instead");
    gtk_window_set_default_icon_from_file(icon.c_str(), nullptr);  // without it, the desktop's own
    return {};
}

void Run(base::Context& ctx, const Events&) {
    // An iteration with nothing to do blocks, so a cancellation from another thread has to wake it
    // before the loop can notice.
    const auto wake = ctx.OnCancel([] { g_main_context_wakeup(nullptr); });
    while (!ctx.Cancelled()) g_main_context_iteration(nullptr, true);
}

// May be called from any thread. Work of this one priority runs in the order in which it was
// queued; dialog::Choose relies on that to open its chooser before it deletes the Hold.
void Dispatch(std::function<void()> work) {
    using Work = std::function<void()>;
    const auto call = [](gpointer queued) -> gboolean {
        // An exception must not travel through GLib's C code, so it ends here as a log entry.
        try {
            (*static_cast<Work*>(queued))();
        } catch (...) {
            base::log::Error("work on the main thread failed", {{"error", base::ThrownText()}});
        }
        // Runs the work once; GLib then calls the function that deletes it.
        return G_SOURCE_REMOVE;
    };
    g_idle_add_full(G_PRIORITY_DEFAULT, call, new Work(std::move(work)),
                    [](gpointer done) { delete static_cast<Work*>(done); });
}

GtkWindow* ShownWindow() {
    GtkWindow* found = nullptr;
    GList* windows = gtk_window_list_toplevels();
    for (GList* at = windows; at; at = at->next) {
        auto* window = GTK_WINDOW(at->data);
        // Menus, dialogs and the status icon are windows too.
        if (gtk_window_get_window_type(window) == GTK_WINDOW_TOPLEVEL &&
            G_OBJECT_TYPE(window) == GTK_TYPE_WINDOW && gtk_widget_get_visible(GTK_WIDGET(window)))
            found = window;
    }
    // The list is ours to free, the windows in it are not.
    g_list_free(windows);
    return found;
}

Answer Ask(base::Context& ctx, const Question& question) {
    // The text is passed through "%s", so that a percent sign in it is not read as a format.
    auto* alert = gtk_message_dialog_new(ShownWindow(), GTK_DIALOG_MODAL, GTK_MESSAGE_WARNING, GTK_BUTTONS_NONE,
                                         "%s", question.Message.c_str());
    if (!question.Detail.empty())
        gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(alert), "%s", question.Detail.c_str());
    gtk_window_set_title(GTK_WINDOW(alert), "KovoWenlo");
    gtk_dialog_add_button(GTK_DIALOG(alert), question.Second.c_str(), GTK_RESPONSE_NO);
    // With focus and as the default, the first answer is what Enter gives.
    gtk_widget_grab_focus(gtk_dialog_add_button(GTK_DIALOG(alert), question.First.c_str(), GTK_RESPONSE_YES));
    gtk_dialog_set_default_response(GTK_DIALOG(alert), GTK_RESPONSE_YES);

    // Zero can stand for no answer yet, because GTK's own responses are negative. Closing the
    // alert gives one that is neither yes nor no, and so Answer::None.
    int response = 0;
    On(alert, "response", [&response](GtkDialog*, int given) { response = given; });
    On(alert, "delete-event", [](GtkWidget*, GdkEvent*) -> gboolean { return true; });  // it is ours to destroy
    gtk_window_present(GTK_WINDOW(alert));
    const auto wake = ctx.OnCancel([] { g_main_context_wakeup(nullptr); });
    while (response == 0 && !ctx.Cancelled()) g_main_context_iteration(nullptr, true);
    gtk_widget_destroy(alert);
    gdk_display_flush(gdk_display_get_default());  // the loop may not run for a while
    if (response == GTK_RESPONSE_YES) return Answer::First;
    return response == GTK_RESPONSE_NO ? Answer::Second : Answer::None;
}

void ShowAbout(const std::string& version) {
    gtk_show_about_dialog(ShownWindow(), "version", version.c_str(), "logo-icon-name", nullptr, nullptr);
}

void SetAppearance(Appearance appearance) {
    const char* const setting = "gtk-application-prefer-dark-theme";
    // Drops our own value, so that the desktop's setting applies again.
    if (appearance == Appearance::System)
        return gtk_settings_reset_property(gtk_settings_get_default(), setting);
    g_object_set(gtk_settings_get_default(), setting, gboolean{appearance == Appearance::Dark}, nullptr);
}

// Nothing here slows a program down for being out of sight.
base::Hold BeginActivity(const std::string&) { return {}; }

base::Result<> MoveToTrash(const std::string& path) {
    const Owned<GFile> file(g_file_new_for_path(path.c_str()));
    g_autoptr(GError) failed = nullptr;
    // Where the file system offers no trash, this fails and the file stays in place.
    if (!g_file_trash(file.get(), nullptr, &failed)) return base::Error(failed->message);
    return {};
}

}  // namespace native
