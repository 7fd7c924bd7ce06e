// A window that shows the pages of one origin, and the functions that they may call. Only that origin's top
// frame gets scripts and functions; every other address stays outside. For the main thread.
#pragma once
#include <map>
#include <span>

#include "base/json/json.h"
#include "desktop/webview/surface.h"

namespace webview {

struct Options {
    std::string Origin;  // "http://127.0.0.1:4711"
    std::string Title{};
    bool Debug = false;
    std::vector<native::Menu> Menus{};

    std::function<void(const std::string& path)> OnLocalLink;
    std::function<void(const std::string& address)> OnOutsideLink;  // of any scheme
    std::function<void(bool visible)> OnVisibility = [](bool) {};
};

class WebView {
public:
    WebView(base::Context& ctx, Options options);  // a question of the page ends with the Context

    void Init(std::string_view script);  // runs before the page's own, in the order of these calls
    void Eval(std::string_view script);
    void Navigate(const std::string& path, const Cookie& cookie);

    // Before Navigate. In the page it gives a promise of what `function` returns: nothing, or a Result.
    template <typename... Arguments, typename Function>
    void Bind(const std::string& name, Function function);

    double GetZoom() const { return surface->Zoom(); }
    void SetZoom(double factor);  // within what the page is laid out for

    // The page's handleContextMenuResult gets the chosen label.
    void SetContextItems(std::vector<ContextItem> items) { contextItems = std::move(items); }

    Surface& Window() { return *surface; }

private:
    using binding = std::function<base::Result<json::Raw>(std::span<const json::Raw>)>;
    void bind(const std::string& name, binding function);
    void receive(const std::string& text);
    void follow(const std::string& address);
    void askToOpen(base::Context& ctx, const std::string& address);
    std::string onlyHere(std::string_view script) const;

    const Options options;
    std::map<std::string, binding> bindings;
    std::vector<ContextItem> contextItems;
    bool asking = false;               // the person, whether a frame may open an address
    std::unique_ptr<Surface> surface;  // last: it calls back
};

template <typename... Arguments, typename Function>
void WebView::Bind(const std::string& name, Function function) {
    bind(name, [function](std::span<const json::Raw> given) -> base::Result<json::Raw> {
        if (given.size() != sizeof...(Arguments)) return base::Error("function arguments mismatch");
        std::tuple<Arguments...> values;
        base::Result<> read;
        [[maybe_unused]] auto next = given.begin();
        [[maybe_unused]] const auto take = [&](auto& value) {
            if (read) read = json::ReadInto(json::Write(*next++), value);
        };
        std::apply([&](auto&... each) { (take(each), ...); }, values);
        TRY(read);
        if constexpr (std::is_void_v<std::invoke_result_t<Function, Arguments...>>) {
            std::apply(function, std::move(values));
            return json::Raw{};
        } else {
            return json::Raw{json::Write(TRY(std::apply(function, std::move(values))))};
        }
    });
}

}  // namespace webview
