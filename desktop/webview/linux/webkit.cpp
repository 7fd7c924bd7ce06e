#include "desktop/webview/linux/webkit.h"

#include "base/log.h"
#include "base/text.h"

namespace webview {
namespace {

using native::On;
using native::Owned;

Owned<WebKitSettings> newSettings(bool debug) {
    Owned<WebKitSettings> made(webkit_settings_new());
    auto* settings = made.get();
    webkit_settings_set_enable_developer_extras(settings, debug);
    webkit_settings_set_enable_write_console_messages_to_stdout(settings, debug);
    webkit_settings_set_javascript_can_access_clipboard(settings, true);
    // Not without a press: it can't be told from a frame's, which could carry the task's files off that way.
    webkit_settings_set_javascript_can_open_windows_automatically(settings, false);
    // A third less memory, and no graphics driver that could leave the window blank.
    webkit_settings_set_hardware_acceleration_policy(settings, WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);

    g_autoptr(WebKitFeatureList) features = webkit_settings_get_all_features();
    for (gsize i = 0; i < webkit_feature_list_get_length(features); i++) {
        auto* feature = webkit_feature_list_get(features, i);
        const std::string_view name = webkit_feature_get_identifier(feature);
        if (name == "HiddenPageDOMTimerThrottling" || name == "PageVisibilityBasedProcessSuppression")
            webkit_settings_set_feature_enabled(settings, feature, false);
    }
    return made;
}

// Nothing goes to the disk: the next start has another port, and so another origin.
Owned<WebKitWebContext> newContext() {
    Owned<WebKitWebContext> context(webkit_web_context_new_ephemeral());
    webkit_web_context_set_sandbox_enabled(context.get(), true);
    // A proxy would get the cookie.
    webkit_website_data_manager_set_network_proxy_settings(
        webkit_web_context_get_website_data_manager(context.get()), WEBKIT_NETWORK_PROXY_MODE_NO_PROXY,
        nullptr);
    return context;
}

// Whether the page still answers. When it hangs, and an endless loop in a frame is enough, so do approvals and
// Stop; WebKit's own signal does not notice. But it may also be at work on something large: only the person
// knows whether to wait. Belongs to the view.
class pulse {
public:
    pulse(WebKitWebView* view, const SurfaceOptions& options)
        : view(view),
          options(options),
          timer(g_timeout_add_seconds(
              5,
              [](gpointer self) -> gboolean {
                  static_cast<pulse*>(self)->check();
                  return true;
              },
              this)) {
        g_object_set_data_full(G_OBJECT(view), "pulse", this,
                               [](gpointer self) { delete static_cast<pulse*>(self); });
    }
    ~pulse() { g_source_remove(timer); }

    bool InDialog = false;  // of the page, which waits for its answer

private:
    void check() {
        if (InDialog || !gtk_widget_get_mapped(GTK_WIDGET(view))) return;
        if (unanswered == 3) {
            unanswered = 0;
            base::Context silent;
            waiting = &silent;
            const bool givesUp = options.GivesUp(silent);
            waiting = nullptr;
            if (givesUp) webkit_web_view_terminate_web_process(view);
            return;
        }
        unanswered++;
        const auto answered = [](GObject*, GAsyncResult*, gpointer self) {
            auto* own = static_cast<pulse*>(self);
            own->unanswered = 0;
            if (own->waiting) own->waiting->Cancel();
        };
        webkit_web_view_evaluate_javascript(view, "0", -1, nullptr, nullptr, nullptr, answered, this);
    }

    WebKitWebView* const view;
    const SurfaceOptions& options;
    const guint timer;
    int unanswered = 0;
    base::Context* waiting = nullptr;  // while the person is asked
};

void listen(WebKitWebView* view, const SurfaceOptions& options) {
    auto* content = webkit_web_view_get_user_content_manager(view);
    On(content, "script-message-received::external",
       [&](WebKitUserContentManager*, WebKitJavascriptResult* sent) {
           g_autofree char* text = jsc_value_to_string(webkit_javascript_result_get_js_value(sent));
           if (text) options.OnMessage(text);
       });
    webkit_user_content_manager_register_script_message_handler_in_world(content, "external", privateWorld);

    auto* alive = new pulse(view, options);
    On(view, "script-dialog", [&options, alive](WebKitWebView*, WebKitScriptDialog* dialog) -> gboolean {
        if (webkit_script_dialog_get_dialog_type(dialog) != WEBKIT_SCRIPT_DIALOG_CONFIRM) return true;
        alive->InDialog = true;
        webkit_script_dialog_confirm_set_confirmed(dialog,
                                                   options.Confirm(webkit_script_dialog_get_message(dialog)));
        alive->InDialog = false;
        return true;
    });
}

void keepToOwnPages(WebKitWebView* view, const SurfaceOptions& options) {
    // At the response, since only that tells which frame it is for.
    On(view, "decide-policy",
       [&](WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type) -> gboolean {
           if (type != WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return false;
           auto* response = WEBKIT_RESPONSE_POLICY_DECISION(decision);
           if (!webkit_response_policy_decision_is_main_frame_main_resource(response) ||
               options.MayShow(
                   webkit_uri_response_get_uri(webkit_response_policy_decision_get_response(response))))
               return false;
           webkit_policy_decision_ignore(decision);
           return true;
       });
    // No page of errors in place of ours.
    On(view, "load-failed", [&](WebKitWebView*, WebKitLoadEvent, char* address, GError*) -> gboolean {
        return !options.MayShow(address);
    });
    On(view, "create", [&](WebKitWebView*, WebKitNavigationAction* action) -> GtkWidget* {
        if (const char* address = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action)))
            options.OnNewWindow(address);
        return nullptr;
    });
    On(view, "web-process-terminated", [](WebKitWebView* ended, WebKitWebProcessTerminationReason reason) {
        base::log::Warn("the page's process ended; loading it again", {{"reason", static_cast<int>(reason)}});
        webkit_web_view_reload(ended);
    });
}

bool stays(WebKitContextMenuAction action) {
    switch (action) {
    case WEBKIT_CONTEXT_MENU_ACTION_CUT:
    case WEBKIT_CONTEXT_MENU_ACTION_COPY:
    case WEBKIT_CONTEXT_MENU_ACTION_PASTE:
    case WEBKIT_CONTEXT_MENU_ACTION_PASTE_AS_PLAIN_TEXT:
    case WEBKIT_CONTEXT_MENU_ACTION_SELECT_ALL:
    case WEBKIT_CONTEXT_MENU_ACTION_INSPECT_ELEMENT:  // only offered with the inspector
        return true;
    default:
        return false;
    }
}

// Of all else than the editing commands, and of the separators that then part nothing.
void clear(WebKitContextMenu* menu) {
    bool afterCommand = false;
    for (guint at = 0; auto* item = webkit_context_menu_get_item_at_position(menu, at);) {
        const bool separator = webkit_context_menu_item_is_separator(item);
        if (separator ? afterCommand : stays(webkit_context_menu_item_get_stock_action(item))) {
            afterCommand = !separator;
            at++;
        } else {
            webkit_context_menu_remove(menu, item);
        }
    }
    if (auto* last = webkit_context_menu_last(menu); last && !afterCommand)
        webkit_context_menu_remove(menu, last);
}

WebKitContextMenuItem* newItem(const ContextItem& item, int position, const SurfaceOptions& options) {
    if (item.Separator) return webkit_context_menu_item_new_separator();
    const Owned<GSimpleAction> action(
        g_simple_action_new(("page" + std::to_string(position)).c_str(), nullptr));
    g_simple_action_set_enabled(action.get(), item.Enabled);
    On(action.get(), "activate",
       [&options, label = item.Label](GSimpleAction*, GVariant*) { options.OnContextItem(label); });
    const auto shown = text::ReplaceAll(item.Label, "_", "__");  // a single one would mark a key
    return webkit_context_menu_item_new_from_gaction(G_ACTION(action.get()), shown.c_str(), nullptr);
}

void shapeContextMenu(WebKitWebView* view, const SurfaceOptions& options) {
    On(view, "context-menu",
       [&](WebKitWebView*, WebKitContextMenu* menu, GdkEvent*, WebKitHitTestResult*) -> gboolean {
           clear(menu);
           const auto items = options.ContextItems();
           if (!items.empty() && webkit_context_menu_get_n_items(menu) > 0)
               webkit_context_menu_prepend(menu, webkit_context_menu_item_new_separator());
           for (int position = 0; const auto& item : items) {
               webkit_context_menu_insert(menu, newItem(item, position, options), position);
               position++;
           }
           return webkit_context_menu_get_n_items(menu) == 0;  // true: nothing is shown
       });
}

}  // namespace

WebKitWebView* newView(const SurfaceOptions& options) {
    auto* view = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", newContext().get(),
                                              "settings", newSettings(options.Debug).get(), nullptr));
    listen(view, options);
    keepToOwnPages(view, options);
    shapeContextMenu(view, options);
    return view;
}

}  // namespace webview
