/*
 * Looks up a request by path, then by method, and answers by itself when the pair is unknown: with
 * a redirect, a 404 or a 405. Layers are put around a handler at registration, so serving a
 * request only calls functions that are already composed. The two fallback answers are composed
 * again whenever the layers or the not-found handler change.
 */
#include "net/server/router.h"

#include <ranges>

namespace net {
namespace {

void answerText(ResponseWriter& writer, int status, std::string_view text) {
    writer.Headers().Set("Content-Type", "text/plain; charset=utf-8");
    writer.Status(status);
    writer.Write(text);
}

void redirect(const Request& request, ResponseWriter& writer, std::string path) {
    if (!request.Query.empty()) path += "?" + request.Query;
    writer.Headers().Set("Location", path);
    // 307 makes the client repeat its method and body; after a 301 many clients would turn a POST
    // into a GET.
    writer.Status(request.Method == "GET" ? 301 : 307);
}

}  // namespace

Handler Wrap(Handler handler, std::vector<Layer> layers) {
    // Going backwards leaves the first layer outermost: {a, b} gives a(b(handler)).
    for (const auto& layer : std::views::reverse(layers)) handler = layer(std::move(handler));
    return handler;
}

Router::Router()
    : unknown([](Request&, ResponseWriter& writer) { answerText(writer, 404, "404 page not found"); }) {
    wrapErrors();
}

void Router::Use(Layer layer) {
    layers.push_back(std::move(layer));
    wrapErrors();
}

void Router::Handle(std::string method, std::string path, Handler handler) {
    // The layers known now are built in, so a later Use does not reach this route. Registering the
    // same pair again replaces the handler.
    routes[std::move(path)].insert_or_assign(std::move(method), Wrap(std::move(handler), layers));
}

void Router::NotFound(Handler handler) {
    unknown = std::move(handler);
    wrapErrors();
}

// Starts from the bare handlers each time; wrapping notFound itself again would run the earlier
// layers twice.
void Router::wrapErrors() {
    notFound = Wrap(unknown, layers);
    notAllowed = Wrap(
        [](Request&, ResponseWriter& writer) { answerText(writer, 405, "405 method not allowed"); }, layers);
}

const Handler* Router::find(const std::string& method, const std::string& path) const {
    auto route = routes.find(path);
    if (route == routes.end()) return nullptr;
    auto handler = route->second.find(method);
    return handler == route->second.end() ? nullptr : &handler->second;
}

void Router::operator()(Request& request, ResponseWriter& writer) const {
    if (auto* handler = find(request.Method, request.Path)) {
        request.Pattern = request.Path;
        return (*handler)(request, writer);
    }
    // "/files" tries "/files/", "/files/" tries "/files", and an empty path tries "/".
    auto other =
        request.Path.ends_with('/') ? request.Path.substr(0, request.Path.size() - 1) : request.Path + "/";
    if (find(request.Method, other)) return redirect(request, writer, std::move(other));

    // The path may still be known for other methods. The map keeps them sorted, so Allow reads
    // "POST, PUT".
    auto route = routes.find(request.Path);
    if (route == routes.end()) return notFound(request, writer);
    std::string methods;
    for (const auto& [method, handler] : route->second) methods += (methods.empty() ? "" : ", ") + method;
    writer.Headers().Set("Allow", methods);
    notAllowed(request, writer);
}

}  // namespace net
