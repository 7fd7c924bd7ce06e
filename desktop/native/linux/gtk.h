// GTK from C++.
#pragma once
#include <gtk/gtk.h>

#include <memory>
#include <span>

#include "desktop/native/native.h"

namespace native {

struct Unref {
    void operator()(gpointer object) const { g_object_unref(object); }
};
template <typename T>
using Owned = std::unique_ptr<T, Unref>;

namespace internal {
template <typename Handler, typename Returned, typename... Arguments>
GCallback callerOf(Returned (Handler::*)(Arguments...) const) {
    return reinterpret_cast<GCallback>(+[](Arguments... arguments, gpointer handler) -> Returned {
        return (*static_cast<Handler*>(handler))(arguments...);
    });
}
}  // namespace internal

// `handler` takes exactly the signal's arguments, the object first, and lives as long as the object.
template <typename Handler>
void On(gpointer object, const char* signal, Handler handler) {
    g_signal_connect_data(
        object, signal, internal::callerOf(&Handler::operator()), new Handler(std::move(handler)),
        +[](gpointer ended, GClosure*) { delete static_cast<Handler*>(ended); }, GConnectFlags{});
}

// The window that a dialog belongs over; null while none is shown.
GtkWindow* ShownWindow();

// `actionOf` gives what a role does, or nothing. `keys` may be null.
GtkWidget* NewMenu(std::span<const MenuItem> items, GtkAccelGroup* keys,
                   const std::function<std::function<void()>(Role)>& actionOf);

}  // namespace native
