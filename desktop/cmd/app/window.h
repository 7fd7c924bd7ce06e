// The application's one window, and the functions that its page may call.
#pragma once
#include <atomic>

#include "base/queue.h"
#include "base/threads.h"
#include "desktop/store/store.h"
#include "desktop/webview/webview.h"

namespace app {

struct WindowOptions {
    std::string Origin;  // of the page
    std::string Token;
    std::vector<native::Menu> Menus{};
};

// For the main thread, except IsVisible. The loop must not go on after its end.
class Window {
public:
    Window(base::Context& parent, store::Store& store, WindowOptions options)
        : ctx(parent), store(store), options(std::move(options)) {}
    ~Window() { ctx.Cancel(); }

    // The first call loads the page, which shows the window once it is ready. Later ones keep its document.
    void Open(const std::string& path);
    void Show();  // with the page that it has, if it has one
    bool IsVisible() const { return visible; }

private:
    void create(const std::string& path);
    void bindPageFunctions();
    void pick(const std::string& name, std::function<std::string(base::Context&)> picker);
    void applyStoredSize(std::string_view failure);
    void storeSizes();

    base::Context ctx;
    store::Store& store;
    const WindowOptions options;

    std::atomic<bool> visible = false;
    bool onboarding = false;
    bool ready = false;  // the first page has loaded
    std::string wanted;  // the page that was asked for before
    base::Queue<store::WindowSize> sizes{1024};
    std::unique_ptr<webview::WebView> view;

    base::Threads threads;  // last: they use all the others
};

}  // namespace app
