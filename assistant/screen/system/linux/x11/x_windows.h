// Other programs' windows, by the window manager's hints.
#pragma once
#include "assistant/screen/system/linux/x11/x_server.h"

namespace screen {

struct XWindow {
    xcb_window_t ID = 0;
    xcb_window_t Top = 0;  // the window manager's frame around it
    Rect Frame{};          // of Top
    int PID = 0;
    std::string Title{}, Instance{}, Class{};
    bool Minimized = false;
    bool OnScreen = false;  // neither minimized nor on another desktop
    bool Active = false;    // it has the keyboard
    bool Dialog = false;    // it belongs to another window
};

std::vector<XWindow> ListWindows(XServer& x);           // front to back, without panels and the desktop
std::vector<XWindow> WindowsOf(XServer& x, int pid);    // of one program, the active one first
std::optional<XWindow> WindowAt(XServer& x, Point at);  // an open menu too
bool IsCovered(XServer& x, const XWindow& window);      // or partly off the screen
xcb_window_t ActiveWindow(XServer& x);
int OwnerOf(XServer& x, xcb_window_t window);  // 0 when it does not say

// These only ask the window manager.
void Activate(XServer& x, xcb_window_t window);  // and waits a little for it
bool ActivateProgram(XServer& x, int pid);       // false when it has no window
void PutAbove(XServer& x, xcb_window_t window, xcb_window_t other);
void Minimize(XServer& x, xcb_window_t window);
void AskToClose(XServer& x, xcb_window_t window);

// Until the window's program has dealt with all that was sent to it so far, for two seconds at most.
void AwaitProgram(XServer& x, xcb_window_t window);

}  // namespace screen
